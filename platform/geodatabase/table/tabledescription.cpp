// Tables: their fields, indexes, subtypes and what else describes them.
#include <algorithm>

#include "platform/com/classid.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/annotation.h"
#include "platform/geodatabase/schema/indexobject.h"
#include "platform/geodatabase/table/tableobject.h"
#include "platform/geodatabase/workspace/changes.h"
#include "platform/geodatabase/workspace/workspaceobject.h"

namespace qiro {
namespace {

// Walks the subtypes of one description. The shared pointer keeps that description alive, so the
// enumeration can outlast the table object it came from.
class SubtypeEnumeration final : public Object<IEnumSubtype> {
 public:
  explicit SubtypeEnumeration(std::shared_ptr<const store::TableInfo> table) : table_(std::move(table)) {}
  HRESULT Next(std::int32_t* code, BSTR* name) override {
    if (!code || !name) return E_POINTER;
    *name = nullptr;
    // With two subtypes, two calls give S_OK and the third S_FALSE. At the end name is null and
    // code keeps what the caller had in it.
    if (next_ == table_->subtypes.size()) return S_FALSE;
    *code = table_->subtypes[next_].code;
    return answerText(table_->subtypes[next_++].name, name);
  }
  HRESULT Reset() override {
    next_ = 0;
    return S_OK;
  }

 private:
  std::shared_ptr<const store::TableInfo> table_;
  std::size_t next_ = 0;
};

// The strict lookup: an unknown code throws. The reference points into the table's vector, so
// adding or erasing subtypes makes it invalid.
store::SubtypeInfo& subtypeOf(store::TableInfo& table, std::int32_t code) {
  const auto found = std::ranges::find(table.subtypes, code, &store::SubtypeInfo::code);
  if (found == table.subtypes.end()) {
    throw Failure{E_INVALIDARG, L"The table has no subtype " + std::to_wstring(code) + L"."};
  }
  return *found;
}

// What a subtype says about a field; null when it says nothing.
const store::SubtypeInfo::FieldRule* ruleOf(const store::TableInfo& table, std::int32_t code,
                                            std::wstring_view field) {
  // Unlike subtypeOf, an unknown code is no error here, so that the getters can fall back to what
  // the field itself says.
  const auto subtype = std::ranges::find(table.subtypes, code, &store::SubtypeInfo::code);
  if (subtype == table.subtypes.end()) return nullptr;
  const auto rule =
      std::ranges::find_if(subtype->rules, [&](const auto& each) { return equalNoCase(each.field, field); });
  return rule == subtype->rules.end() ? nullptr : &*rule;
}

// Finds the rule to be written and makes an empty one when there is none, which ruleOf doesn't do.
// An unknown subtype or field throws before anything is added, so a failed call leaves the table
// as it was.
store::SubtypeInfo::FieldRule& ruleFor(store::TableInfo& table, std::int32_t code, const wchar_t* field) {
  store::SubtypeInfo& subtype = subtypeOf(table, code);
  const std::int32_t at = table.find(field ? field : L"");
  if (at < 0) throw Failure{E_INVALIDARG, L"The table has no such field."};
  // The rule is stored under the table's own spelling of the field and not the caller's. Comparing
  // without case finds an existing rule, so a field gets no second one.
  const std::wstring& name = table.fields[static_cast<std::size_t>(at)].name;
  for (store::SubtypeInfo::FieldRule& rule : subtype.rules) {
    if (equalNoCase(rule.field, name)) return rule;
  }
  return subtype.rules.emplace_back(store::SubtypeInfo::FieldRule{name, {}, {}});
}

HRESULT answerClassId(const GUID& guid, IUID** classId) {
  if (!classId) return E_POINTER;
  *classId = nullptr;
  // An empty class id means that there is none, which callers see as S_OK with a null pointer.
  return guid == GUID{} ? S_OK : makeUid(guid).copyTo(classId);
}

}  // namespace

// Used where callers learn the positions of fields, as in FindField and get_Fields: numbers_ is
// told which description those positions came from.
std::shared_ptr<const store::TableInfo> TableObject::infoToTell() {
  auto now = info();
  numbers_.tell(now);
  return now;
}
// The counterpart for reading rows: numbers_ gets the current description before rows are asked
// for fields by number.
std::shared_ptr<const store::TableInfo> TableObject::infoForRows() {
  auto now = info();
  numbers_.need(now);
  return now;
}

HRESULT TableObject::FindField(const wchar_t* name, std::int32_t* index) {
  if (!index) return E_POINTER;
  *index = -1;
  return answer([&] { *index = infoToTell()->find(name ? name : L""); });
}
HRESULT TableObject::get_Fields(IFields** fields) {
  if (!fields) return E_POINTER;
  *fields = nullptr;
  return answer([&] {
    const auto table = infoToTell();
    TablePart* const own = part();
    if (!own) return make<Fields>(table->fields).copyTo(fields);
    // The shared description is const and others may be reading it, so the part describes its
    // fields on a copy.
    std::vector<store::FieldInfo> described = table->fields;
    own->describe(described);
    return make<Fields>(described).copyTo(fields);
  });
}
HRESULT TableObject::get_Indexes(IIndexes** indexes) {
  if (!indexes) return E_POINTER;
  *indexes = nullptr;
  return answer([&] { return make<Indexes>(store_->indexes(), *info()).copyTo(indexes); });
}
HRESULT TableObject::AddField(IField* field) {
  if (!field) return E_POINTER;
  return answer([&] {
    numbers_.forget(true);
    store_->addField(infoOf(field));
    noteChange(*this);
  });
}
HRESULT TableObject::DeleteField(IField* field) {
  if (!field) return E_POINTER;
  return answer([&] {
    // Positions told earlier no longer fit once a field goes: with the field at 2 deleted, the one
    // at 3 moves to 2. They are forgotten before the store changes, and stay forgotten if it then
    // refuses.
    numbers_.forget();
    store_->deleteField(nameOf(field));
    noteChange(*this);
  });
}
HRESULT TableObject::AddIndex(IIndex* index) {
  return answer([&] { store_->addIndex(infoOf(index)); });
}
HRESULT TableObject::DeleteIndex(IIndex* index) {
  return answer([&] { store_->deleteIndex(infoOf(index).name); });
}
HRESULT TableObject::get_HasOID(VARIANT_BOOL* has) {
  return answer([&] { return answerBool(info()->oid >= 0, has); });
}
HRESULT TableObject::get_OIDFieldName(BSTR* name) {
  return answer([&] {
    const auto table = info();
    return answerText(
        table->oid < 0 ? std::wstring() : table->fields[static_cast<std::size_t>(table->oid)].name, name);
  });
}
HRESULT TableObject::get_CLSID(IUID** classId) {
  return answer([&] {
    const auto table = info();
    // A table without a row class of its own answers with the general class for features or rows,
    // so this never gives null, while get_EXTCLSID can.
    const GUID plain = table->shape >= 0 ? CLSID_Feature : CLSID_Row;
    return answerClassId(table->rowClass == GUID{} ? plain : table->rowClass, classId);
  });
}
HRESULT TableObject::get_EXTCLSID(IUID** classId) {
  return answer([&] { return answerClassId(info()->extensionClass, classId); });
}
HRESULT TableObject::get_Extension(IUnknown** extension) {
  if (!extension) return E_POINTER;
  *extension = nullptr;
  return answer([&]() -> HRESULT {
    const GUID classId = info()->extensionClass;
    // No extension is a normal state: S_OK with a null pointer.
    if (classId == GUID{}) return S_OK;
    const auto made = create<IUnknown>(classId);  // none when the component is not installed
    // An extension that wants to know its class is told before the caller sees it. If it refuses,
    // its error is returned and the caller gets no extension.
    if (const auto own = query<IClassExtension>(made))
      RETURN_IF_FAILED(own->putref_Class(objectClass().get()));
    return made.copyTo(extension);
  });
}
HRESULT TableObject::get_ExtensionProperties(IPropertySet** properties) {
  return create<IPropertySet>(CLSID_PropertySet).copyTo(properties);
}

// All changes to the description except those of fields and indexes pass through here. Alone, an
// edit is applied to a copy and written at once; between BeginChanges and EndChanges it only
// gathers in altered_. An edit that throws never reaches the store.
HRESULT TableObject::alter(const std::function<void(store::TableInfo&)>& edit) {
  return answer([&] {
    if (altered_) {
      edit(altered_->table);
      // Set after the edit, so one that throws doesn't by itself cause a write. Getters go on
      // reading info(), so gathered edits don't show until EndChanges writes them.
      altered_->isOther = true;
      return;
    }
    store::TableInfo changed = *info();
    edit(changed);
    numbers_.forget(), store_->alter(changed);
  });
}
// The position is looked up in the copy being edited, not in the stored description, so the index
// fits the vector that is changed.
HRESULT TableObject::alterField(const wchar_t* name, const std::function<void(store::FieldInfo&)>& edit) {
  return alter([&](store::TableInfo& table) {
    const std::int32_t at = table.find(name ? name : L"");
    if (at < 0) throw Failure{E_INVALIDARG, L"The table has no such field."};
    edit(table.fields[static_cast<std::size_t>(at)]);
  });
}

HRESULT TableObject::AlterDomain(const wchar_t* field, IDomain* domain) {
  return alterField(field, [&](store::FieldInfo& info) { info.domain = domain; });
}
HRESULT TableObject::AlterDefaultValue(const wchar_t* field, const VARIANT& value) {
  return alterField(field, [&](store::FieldInfo& info) { info.defaultValue = Variant(value); });
}
HRESULT TableObject::AlterFieldAliasName(const wchar_t* field, const wchar_t* alias) {
  return alterField(field, [&](store::FieldInfo& info) { info.alias = alias ? alias : L""; });
}
HRESULT TableObject::AlterAliasName(const wchar_t* alias) {
  return alter([&](store::TableInfo& table) { table.alias = alias ? alias : L""; });
}

HRESULT TableObject::BeginChanges() {
  return answer([&] {
    // A second BeginChanges keeps the copy already there, or the edits gathered so far would be
    // lost. Calls don't nest: the first EndChanges ends them all.
    if (!altered_) altered_ = Altered{*info()};
  });
}
HRESULT TableObject::EndChanges() {
  return answer([&] {
    // The copy is taken out before the store is called, so a failing write ends the group too and
    // its edits are gone. Without a BeginChanges, or without an edit since, nothing is written.
    const auto altered = std::exchange(altered_, std::nullopt);
    if (altered && altered->isOther) store_->alter(altered->table);
  });
}

HRESULT TableObject::get_HasSubtype(VARIANT_BOOL* has) {
  return answer([&] { return answerBool(!info()->subtypes.empty(), has); });
}
HRESULT TableObject::get_SubtypeFieldName(BSTR* name) {
  return answer([&] { return answerText(info()->subtypeField, name); });
}
HRESULT TableObject::put_SubtypeFieldName(const wchar_t* name) {
  return alter([&](store::TableInfo& table) {
    const std::wstring wanted = name ? name : L"";
    const std::int32_t at = table.find(wanted);
    // The test relies on the order of the enum: types up to qiroFieldTypeInteger count as whole
    // numbers. A field that isn't found has at = -1 and fails before the index is used.
    const bool whole = at >= 0 && table.fields[static_cast<std::size_t>(at)].type <= qiroFieldTypeInteger;
    if (!wanted.empty() && !whole) throw Failure{E_INVALIDARG, L"Subtypes need a field of whole numbers."};
    table.subtypeField = wanted;
    // Subtypes are values of that field, so without it they are dropped together with their rules.
    if (wanted.empty()) table.subtypes.clear();
  });
}
HRESULT TableObject::get_SubtypeFieldIndex(std::int32_t* index) {
  return answer([&] {
    const auto table = info();
    // Without a subtype field the answer is -1 and S_OK, not an error.
    return answerValue(table->subtypeField.empty() ? -1 : table->find(table->subtypeField), index);
  });
}
HRESULT TableObject::get_Subtypes(IEnumSubtype** subtypes) {
  if (!subtypes) return E_POINTER;
  *subtypes = nullptr;
  return answer([&] { return make<SubtypeEnumeration>(info()).copyTo(subtypes); });
}
HRESULT TableObject::get_SubtypeName(std::int32_t code, BSTR* name) {
  return answer([&] {
    // subtypeOf wants a table it may change, and the shared description is const, hence the copy.
    // The copy also has to outlive the reference into it until the name is answered.
    store::TableInfo table = *info();
    return answerText(subtypeOf(table, code).name, name);
  });
}
HRESULT TableObject::AddSubtype(std::int32_t code, const wchar_t* name) {
  return alter([&](store::TableInfo& table) {
    if (table.subtypeField.empty()) throw Failure{E_FAIL, L"The table has no field for subtypes."};
    // A known code is only renamed and keeps its rules: adding 2 again under a new name leaves the
    // defaults and domains of 2 in place. That also keeps codes unique, which the lookups by first
    // match rely on.
    const auto known = std::ranges::find(table.subtypes, code, &store::SubtypeInfo::code);
    if (known != table.subtypes.end())
      known->name = name ? name : L"";
    else
      table.subtypes.push_back({code, name ? name : L"", {}});
  });
}
HRESULT TableObject::DeleteSubtype(std::int32_t code) {
  return alter([&](store::TableInfo& table) {
    // Called only for its exception: erase_if alone would pass over an unknown code in silence.
    subtypeOf(table, code);
    std::erase_if(table.subtypes, [&](const store::SubtypeInfo& subtype) { return subtype.code == code; });
  });
}
HRESULT TableObject::get_DefaultSubtypeCode(std::int32_t* code) {
  return answer([&] { return answerValue(info()->defaultSubtype, code); });
}
HRESULT TableObject::put_DefaultSubtypeCode(std::int32_t code) {
  // Going through subtypeOf refuses a code the table doesn't have, so the default can't be set to
  // a missing subtype.
  return alter([&](store::TableInfo& table) { table.defaultSubtype = subtypeOf(table, code).code; });
}
// A field without a rule of the subtype has its own default and domain.
HRESULT TableObject::get_DefaultValue(std::int32_t code, const wchar_t* field, VARIANT* value) {
  if (!field) return E_POINTER;
  return answer([&] {
    const auto table = info();
    const std::int32_t at = table->find(field);
    if (at < 0) throw Failure{E_INVALIDARG, L"The table has no such field."};
    // If the field's own default is 5 and subtype 2 has a rule with 7, code 2 gives 7 and code 3
    // gives 5. A code the table doesn't know gives 5 too, while an unknown field has already
    // failed.
    const auto* rule = ruleOf(*table, code, field);
    const Variant& own = table->fields[static_cast<std::size_t>(at)].defaultValue;
    return (rule && !rule->defaultValue.isEmpty() ? rule->defaultValue : own).copyTo(value);
  });
}
HRESULT TableObject::put_DefaultValue(std::int32_t code, const wchar_t* field, const VARIANT& value) {
  // Storing an empty value keeps the rule, but get_DefaultValue then answers with the field's own
  // default again.
  return alter([&](store::TableInfo& table) { ruleFor(table, code, field).defaultValue = Variant(value); });
}
HRESULT TableObject::get_Domain(std::int32_t code, const wchar_t* field, IDomain** domain) {
  if (!field || !domain) return E_POINTER;
  *domain = nullptr;
  return answer([&] {
    const auto table = info();
    const std::int32_t at = table->find(field);
    if (at < 0) throw Failure{E_INVALIDARG, L"The table has no such field."};
    // Domain and default share one rule, so a rule made for a default alone has no domain, and the
    // field's own is used.
    const auto* rule = ruleOf(*table, code, field);
    const ComPtr<IDomain>& own = table->fields[static_cast<std::size_t>(at)].domain;
    return (rule && rule->domain ? rule->domain : own).copyTo(domain);
  });
}
HRESULT TableObject::putref_Domain(std::int32_t code, const wchar_t* field, IDomain* domain) {
  // A null domain takes the subtype's own away, and get_Domain falls back to that of the field.
  return alter([&](store::TableInfo& table) { ruleFor(table, code, field).domain = domain; });
}

}  // namespace qiro
