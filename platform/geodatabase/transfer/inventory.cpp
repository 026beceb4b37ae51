#include "platform/geodatabase/inventory.h"

#include <algorithm>
#include <map>
#include <optional>

#include "platform/com/answer.h"
#include "platform/com/losses.h"
#include "platform/geodatabase/condition.h"
#include "platform/geodatabase/domaincopy.h"
#include "platform/geodatabase/relationship.h"
#include "platform/geodatabase/store/domaincells.h"
#include "platform/geodatabase/table/tableobject.h"
#include "platform/geodatabase/workspace/keptproperties.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/os/utf8.h"

namespace qiro {

using store::FieldInfo;
using store::Note;
using store::TableInfo;

struct Inventory::Contents {
  std::shared_ptr<const TableInfo> table;
  std::wstring key;  // of a table on a server, where its makers have named it; else empty
  std::vector<Note> notes;
  std::vector<store::IndexInfo> indexes;
  std::vector<store::KeptObject> objects;
  bool hasOtherShapes = false;  // points that are made from coordinates in a table of features
};

namespace {

using Things = std::vector<std::wstring>;

std::wstring inQuotes(const std::wstring& name) { return L"'" + name + L"'"; }

// A title, for one, may be known as an alias and as a note.
void tellOnce(const Things& missing) {
  Things different;
  for (const std::wstring& thing : missing) {
    if (std::ranges::find(different, thing) == different.end()) different.push_back(thing);
  }
  Losses::missing(different);
}

std::wstring wordsFor(const Note& note) {
  const std::wstring about = note.field.empty() ? L"" : L" of the field " + inQuotes(note.field);
  switch (note.kind) {
    case Note::Kind::title:
      return L"the title" + about;
    case Note::Kind::description:
      return L"the description" + about;
    case Note::Kind::document:
      return L"the document" + about + (note.standard.empty() ? L"" : L" by the standard " + note.standard);
    default:
      return note.text + about;
  }
}

// The condition with the copy's names; nothing when it cannot be written there.
std::optional<std::wstring> renamed(const std::wstring& condition, const NameInCopy& nameInCopy) {
  if (condition.empty()) return condition;
  struct Names final : store::Dialect {
    explicit Names(const NameInCopy& names) : names_(names) {}
    std::string column(const std::vector<std::wstring>& name,
                       std::span<const store::TableUse>) const override {
      const std::wstring own = names_(name.back());
      if (own.empty()) throw Failure{E_FAIL, L"The copy does not have the field."};
      return Dialect::column({own}, {});
    }
    const NameInCopy& names_;
  };
  try {
    return fromUtf8(store::sqlOf(store::parsedCondition(condition), Names(nameInCopy)));
  } catch (const Failure&) {
    return {};
  }
}

// A table that a workspace of ours keeps; null for others.
TableObject* ownTable(ITable& table) { return dynamic_cast<TableObject*>(&table); }

// In a join a field is shown as its own table calls it: "NAME" is no title of "owners.NAME".
bool hasTitle(const FieldInfo& field) {
  return !field.alias.empty() && field.alias != field.name && !field.name.ends_with(L"." + field.alias);
}

// Who has named a key refers to it by that name, in other tables or programs. Ids that are no column, and those that
// have the name that we give them, mean nothing to others.
std::wstring keyOf(const TableInfo& table, store::WorkspaceStore& store) {
  if (!store.server() || table.oid < 0) return {};
  const FieldInfo& id = table.fields[static_cast<std::size_t>(table.oid)];
  return id.computed || equalNoCase(id.name, L"OBJECTID") ? L"" : id.name;
}

// What fields say and files of a folder do not keep.
void addSettings(const TableInfo& source, const NameInCopy& nameInCopy, Things& missing) {
  if (!source.alias.empty() && !equalNoCase(source.alias, source.name)) missing.push_back(L"the title");
  for (const FieldInfo& field : source.fields) {
    if (nameInCopy(field.name).empty()) continue;
    if (field.domain) missing.push_back(L"the domain " + inQuotes(store::nameOfDomain(field.domain.get())));
    if (hasTitle(field)) missing.push_back(L"the title of the field " + inQuotes(field.name));
    if (!field.defaultValue.isEmpty())
      missing.push_back(L"the default value of the field " + inQuotes(field.name));
  }
}

// What the table works out by itself: the copy has the values, and perhaps not the rule.
void addRules(const TableInfo& source, const TableInfo& copy, const NameInCopy& nameInCopy, Things& missing) {
  for (const FieldInfo& field : source.fields) {
    const std::int32_t at = copy.find(nameInCopy(field.name));
    if (at < 0) continue;
    if (field.computed && field.type != qiroFieldTypeOID)
      missing.push_back(L"the rule that computes the field " + inQuotes(field.name));
    if (!field.defaultRule.empty() && copy.fields[static_cast<std::size_t>(at)].defaultRule.empty())
      missing.push_back(L"the computed default of the field " + inQuotes(field.name));
  }
}

// Nothing but a rule for a field that the copy does not have.
std::vector<store::SubtypeInfo::FieldRule> rulesInCopy(const store::SubtypeInfo& subtype,
                                                       const TableInfo& copy, IWorkspaceDomains& domains,
                                                       const NameInCopy& nameInCopy) {
  std::vector<store::SubtypeInfo::FieldRule> rules;
  for (const store::SubtypeInfo::FieldRule& rule : subtype.rules) {
    const std::wstring name = nameInCopy(rule.field);
    if (name.empty() || copy.find(name) < 0) continue;
    rules.push_back({name, rule.defaultValue, rule.domain ? domainIn(domains, rule.domain) : nullptr});
  }
  return rules;
}

// Answers whether the copy has the subtypes now, or had them before.
bool takeSubtypes(const TableInfo& source, TableInfo& copy, IWorkspaceDomains& domains,
                  const NameInCopy& nameInCopy) {
  if (!copy.subtypes.empty()) return true;
  const std::int32_t field = copy.find(nameInCopy(source.subtypeField));
  if (field < 0 || copy.fields[static_cast<std::size_t>(field)].type > qiroFieldTypeInteger) return false;
  copy.subtypeField = copy.fields[static_cast<std::size_t>(field)].name;
  copy.defaultSubtype = source.defaultSubtype;
  for (const store::SubtypeInfo& subtype : source.subtypes)
    copy.subtypes.push_back({subtype.code, subtype.name, rulesInCopy(subtype, copy, domains, nameInCopy)});
  return true;
}

// Names the fields of the copy. False where it lacks one.
bool takeFieldNames(store::KeptObject& object, const NameInCopy& nameInCopy) {
  const auto properties = propertiesIfKnown(object.bytes);
  bool isChanged = false;
  for (const auto& [property, field] : fieldsNamedIn(properties.get())) {
    const std::wstring name = nameInCopy(field);
    if (name.empty()) return false;
    if (name == field) continue;
    check(properties->SetProperty(property.c_str(), Variant(name.c_str())));
    isChanged = true;
  }
  if (isChanged) object.bytes = bytesOf(properties.get());
  return true;
}

void keepObjects(const std::vector<store::KeptObject>& objects, store::WorkspaceStore& store,
                 const std::wstring& table, const NameInCopy& nameInCopy, Things& missing) {
  const auto has = [](const std::vector<store::KeptObject>& known, std::wstring store::KeptObject::*part,
                      const std::wstring& text) {
    return std::ranges::any_of(known, [&](const auto& each) { return equalNoCase(each.*part, text); });
  };
  std::map<std::wstring, bool> isGiven;  // by kinds: whoever made the copy may have given it its own already
  for (const store::KeptObject& object : objects)
    isGiven.try_emplace(object.kind, has(store.keptObjects(object.kind), &store::KeptObject::table, table));
  for (store::KeptObject object : objects) {
    if (isGiven[object.kind]) continue;
    if (!takeFieldNames(object, nameInCopy)) {
      missing.push_back(inQuotes(object.name) + L", which needs a field that the copy has not");
      continue;
    }
    const auto known = store.keptObjects(object.kind);
    const std::wstring wanted = object.name;
    for (int number = 1; has(known, &store::KeptObject::name, object.name); ++number)
      object.name = wanted + L"_" + std::to_wstring(number);
    object.table = table;
    store.keepObject(object.kind, object);
  }
}

bool isOfTableItself(const store::IndexInfo& index, const TableInfo& table) {
  return std::ranges::any_of(index.fields, [&](const std::wstring& field) {
    const std::int32_t at = table.find(field);
    return at >= 0 && (at == table.oid || at == table.shape);
  });
}

}  // namespace

Inventory::Inventory(ITable& source) {
  TableObject* const own = ownTable(source);
  if (!own) return;
  store::WorkspaceStore& store = own->workspace().store();
  const auto table = own->info();
  Contents contents{table, keyOf(*table, store), {}, own->store().indexes(), {}};
  // What is made of a table is called like none, or like another one.
  contents.hasOtherShapes = own->store().derivedName() != nullptr;
  if (!contents.hasOtherShapes && !query<IRelQueryTable>(&source))
    contents.notes = store.notes(table->name), contents.objects = store.keptObjects(L"");
  std::erase_if(contents.objects,
                [&](const auto& object) { return !equalNoCase(object.table, table->name); });
  std::erase_if(contents.indexes, [&](const auto& index) { return isOfTableItself(index, *table); });
  contents_ = std::make_unique<Contents>(std::move(contents));
}

Inventory::~Inventory() = default;

std::wstring Inventory::lossOf(std::wstring_view field) const {
  for (const Note& note : contents_ ? contents_->notes : std::vector<Note>())
    if (note.kind == Note::Kind::other && equalNoCase(note.field, field)) return note.text;
  return {};
}

void Inventory::changeNotes(const ChangeOfNote& change) {
  if (!contents_) return;
  std::erase_if(contents_->notes, [&](Note& note) {
    if (note.kind != Note::Kind::document && note.kind != Note::Kind::description) return false;
    note.text = change(note.text);
    return note.text.empty();
  });
}

void Inventory::tellFields(const NameInCopy& nameInCopy) const {
  if (!contents_) return;
  const TableInfo& table = *contents_->table;
  Things missing;
  std::vector<std::pair<std::wstring, std::wstring>> names;
  for (std::size_t i = 0; i < table.fields.size(); ++i) {
    // Ids and shapes have the names that the workspace gives them.
    if (static_cast<std::int32_t>(i) == table.oid || static_cast<std::int32_t>(i) == table.shape) continue;
    if (contents_->hasOtherShapes && table.fields[i].type == qiroFieldTypeGeometry) continue;
    const std::wstring& field = table.fields[i].name;
    names.emplace_back(field, nameInCopy(field));
    if (names.back().second.empty()) missing.push_back(L"the field " + inQuotes(field)), names.pop_back();
  }
  Losses::missing(missing);
  tellNewNames(names);
}

void tellNewNames(const std::vector<std::pair<std::wstring, std::wstring>>& names) {
  std::wstring changed;
  for (const auto& [from, to] : names) {
    if (!equalNoCase(from, to))
      changed += (changed.empty() ? L"" : L", ") + inQuotes(from) + L" is " + inQuotes(to);
  }
  if (!changed.empty()) Losses::tell(L"fields have other names in the output: " + changed);
}

void Inventory::offerTo(ITable& copy, const NameInCopy& nameInCopy) const {
  TableObject* const own = ownTable(copy);
  if (!contents_ || !own) return;
  const TableInfo& source = *contents_->table;
  store::WorkspaceStore& store = own->workspace().store();
  std::vector<Note> notes;
  Things missing;
  for (Note note : contents_->notes) {
    // What is about a field goes where that goes.
    if (!note.field.empty() && (note.field = nameInCopy(note.field)).empty()) continue;
    notes.push_back(std::move(note));
  }
  store.keepNotes(own->info()->name, notes);
  for (const Note& note : notes) missing.push_back(wordsFor(note));
  addRules(source, *own->info(), nameInCopy, missing);

  if (const auto domains = query<IWorkspaceDomains>(&own->workspace())) {
    TableInfo changed = *own->info();
    const bool hadSubtypes = !changed.subtypes.empty();
    if (!source.subtypes.empty() && !takeSubtypes(source, changed, *domains, nameInCopy))
      missing.push_back(L"the subtypes");
    const bool takesAlias = !source.alias.empty() && changed.alias.empty();
    if (takesAlias) changed.alias = source.alias;
    if (takesAlias || changed.subtypes.empty() == hadSubtypes) own->store().alter(changed);
    keepObjects(contents_->objects, store, changed.name, nameInCopy, missing);
  } else {
    if (!contents_->key.empty())
      missing.push_back(L"the key " + inQuotes(contents_->key) + L", as files number their rows themselves");
    addSettings(source, nameInCopy, missing);
    if (!source.subtypes.empty()) missing.push_back(L"the subtypes");
    if (!contents_->objects.empty()) missing.push_back(L"the settings of its drawings and extensions");
  }
  tellOnce(missing);
}

void copyBelongings(IWorkspace& source, IWorkspace& target) {
  auto* const own = dynamic_cast<WorkspaceObject*>(&source);
  if (!own) return;
  Things missing;
  for (const Note& note : own->store().notes(L"")) missing.push_back(wordsFor(note));
  const auto domains = query<IWorkspaceDomains>(&target);
  for (const ComPtr<IDomain>& domain : own->store().domains(L"")) {
    if (domains)
      domainIn(*domains, domain);
    else
      missing.push_back(L"the domain " + inQuotes(store::nameOfDomain(domain.get())));
  }
  Losses::missing(missing);
}

namespace {

// Values that are all different in the source may be the same in the copy: rows of tables that inherit from
// each other have the same ids, and times are finer elsewhere.
void addIndexTo(store::TableStore& copy, store::IndexInfo index, Things& missing) {
  try {
    copy.addIndex(index);
  } catch (const Failure&) {
    if (!index.unique) throw;
    index.unique = false;
    copy.addIndex(index);
    missing.push_back(L"the rule that values are unique, of the index " + inQuotes(index.name));
  }
}

}  // namespace

void Inventory::offerIndexesTo(ITable& copy, const NameInCopy& nameInCopy) const {
  TableObject* const own = ownTable(copy);
  if (!contents_ || !own) return;
  Things missing;
  const bool keeps = own->workspace().store().isDatabase();
  const std::vector<store::IndexInfo> known =
      keeps ? own->store().indexes() : std::vector<store::IndexInfo>();
  for (store::IndexInfo index : contents_->indexes) {
    bool fits = keeps && !index.fields.empty();
    for (std::wstring& field : index.fields) fits = !(field = nameInCopy(field)).empty() && fits;
    const auto condition = renamed(index.condition, nameInCopy);
    // Some kinds of tables are made with indexes.
    const auto isSame = [&](const store::IndexInfo& other) {
      return other.fields == index.fields && other.condition == condition && other.unique >= index.unique;
    };
    if (fits && std::ranges::any_of(known, isSame)) continue;
    if (fits && condition) {
      index.condition = *condition;
      addIndexTo(own->store(), index, missing);
    } else if (keeps || index.unique) {  // files are read as fast without
      missing.push_back((index.unique ? L"the rule that values are unique, of the index " : L"the index ") +
                        inQuotes(index.name));
    }
  }
  Losses::missing(missing);
}

}  // namespace qiro
