/*
 * Matches each field that a layer showed before copying with its name in the copy. The constructor
 * builds the list once, in the order of the old fields; find, lossOf and inText look up a place in
 * it by name. table does the same for another table that a condition reads: it packs that table
 * and wraps a second CopiedFields in the functions it returns. The run is held by reference and
 * has to outlive all of them.
 */
#include "src/consolidation/maps/copiedfields.h"

#include <map>

#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/inventory.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/meantfield.h"
#include "platform/text/bstring.h"
#include "platform/text/told.h"
#include "src/consolidation/copydata.h"

namespace qiro::consolidation {
namespace {

std::vector<String> namesOf(IFields* fields) {
  std::vector<String> names;
  for (const ComPtr<IField>& field : elementsOf(fields)) {
    BString name;
    check(field->get_Name(name.out()));
    names.emplace_back(name.c_str());
  }
  return names;
}

ComPtr<IName> fullNameOf(const ComPtr<ITable>& table) {
  ComPtr<IName> name;
  if (const auto dataset = query<IDataset>(table)) check(dataset->get_FullName(name.out()));
  return name;
}

// What a table shows each field of its tables as. Two may differ in the case of their letters alone.
class ShownFields {
 public:
  ShownFields(ITable& table, IFields* fields) {
    const auto origins = originsOfFields(&table);
    std::size_t index = 0;
    for (const String& name : namesOf(fields)) {
      // Names and origins run in step, one origin for each field, so the index ties them together.
      const FieldOrigin& origin = origins.at(index++);
      exact_[{origin.place, origin.field.str()}] = name;
      // The first of two names that differ in case alone stays here; find asks the exact spelling
      // first, so the second is still reached by its own.
      others_.try_emplace({origin.place, lower(origin.field)}, name);
    }
  }
  const String* find(std::size_t table, const String& field) const {
    const auto exact = exact_.find({table, field.str()});
    if (exact != exact_.end()) return &exact->second;
    const auto other = others_.find({table, lower(field)});
    return other == others_.end() ? nullptr : &other->second;
  }

 private:
  static std::wstring lower(String name) {
    name.MakeLower();
    return name.str();
  }
  std::map<std::pair<std::size_t, std::wstring>, String> exact_, others_;
};

bool isOnServer(const ComPtr<ITable>& table) {
  ComPtr<IWorkspace> workspace;
  // What has no workspace keeps this value and so counts as not on a server.
  auto type = qiroFileSystemWorkspace;
  if (const auto dataset = query<IDataset>(table)) check(dataset->get_Workspace(workspace.out()));
  if (workspace) check(workspace->get_Type(&type));
  return type == qiroRemoteDatabaseWorkspace;
}

// As its database's conditions name it: those of servers may have an owner before it.
std::vector<std::wstring> nameInConditions(const ComPtr<ITable>& table) {
  BString name;
  check(query<IDataset>(table)->get_Name(name.out()));
  const bool hasOwner = isOnServer(table);
  std::vector<std::wstring> parts;
  std::wstring_view rest = name.view();
  // On a server "gis.town.lots" gives "gis", "town" and "lots". Elsewhere a dot does not part
  // anything, and the whole name is the one part.
  for (std::size_t dot; hasOwner && (dot = rest.find(L'.')) != rest.npos; rest.remove_prefix(dot + 1))
    parts.emplace_back(rest.substr(0, dot));
  parts.emplace_back(rest);
  return parts;
}

}  // namespace

ComPtr<ITable> tableBeside(const ComPtr<ITable>& table, const String& name) {
  // Asking for a table that is not there is no failure: the result of OpenTable is not checked,
  // and null answers the caller.
  const KeptError quiet;
  ComPtr<ITable> other;
  const auto tables = query<IFeatureWorkspace>(told(table, &IDataset::get_Workspace));
  if (tables) tables->OpenTable(name, other.out());
  return other;
}

CopiedFields::CopiedFields(PackageRun& run, ITable* before, ITable* now) : run_(run) {
  // The new fields are kept even without a table before, since fieldsNow gives them out. With
  // fieldsBefore_ null, the lookups find nothing.
  if (now) check(now->get_Fields(fieldsNow_.out()));
  if (!before || !now) return;
  check(before->get_Fields(fieldsBefore_.out()));
  const auto tablesNow = tablesIn(ComPtr<ITable>(now));
  auto tablesBefore = tablesIn(ComPtr<ITable>(before));
  // With "lots" and "owners" joined before and one table now, places of joined tables no longer
  // match. The join is then taken as a single table whose fields are called what it shows.
  const bool isOneNow = tablesBefore.size() > tablesNow.size();  // a join that was copied as a table
  if (isOneNow) tablesBefore = {ComPtr<ITable>(before)};
  std::vector<const NamesInCopy*> told;
  for (const auto& table : tablesBefore) told.push_back(run.copies.fieldsOf(fullNameOf(table).get()));

  firstBefore_ = tablesBefore.front(), firstNow_ = tablesNow.front();

  const ShownFields shown(*now, fieldsNow_.get());
  const auto origins = isOneNow ? std::vector<FieldOrigin>() : originsOfFields(before);
  std::size_t index = 0;
  for (const String& name : namesOf(fieldsBefore_.get())) {
    const FieldOrigin origin = isOneNow ? FieldOrigin{ComPtr<ITable>(before), name} : origins.at(index++);
    // Added before any continue, so that each old field has its entry and the index stays that of
    // fieldsBefore_. An entry without an owner is a field that the copy has not.
    Field& field = fields_.emplace_back();
    if (origin.place >= tablesNow.size()) continue;
    const std::wstring* const renamed =
        told[origin.place] ? told[origin.place]->find(origin.field.view()) : nullptr;
    const String own = renamed ? String(*renamed) : origin.field;
    const String* const found = own.IsEmpty() ? nullptr : shown.find(origin.place, own);
    if (!found) continue;
    // What stands before the field's own name, without the dot, is the table: "lots.OWNER_NAME"
    // has 15 letters and "OWNER_NAME" 10, so 4 are left, "lots". Without a join the sum is -1, and
    // the table stays empty.
    const int rest = found->GetLength() - own.GetLength() - 1;
    field = {{found->Left(std::max(rest, 0)), own},
             tablesNow[origin.place],
             tablesBefore[origin.place],
             origin.field};
  }
}

std::optional<FieldName> CopiedFields::find(const String& name) const {
  const std::int32_t place = fieldsBefore_ ? meantField(*fieldsBefore_, name) : -1;
  if (place < 0 || !fields_[static_cast<std::size_t>(place)].owner) return {};
  const Field& field = fields_[static_cast<std::size_t>(place)];
  // Looking up is also what marks a field as used, though the method is const. Offline packages
  // count on that, so call it only for fields that matter.
  if (run_.options.offlineMode)
    run_.usedFields[catalogPathOf(fullNameOf(field.owner).get())].insert(field.now.field);
  return field.now;
}

String CopiedFields::lossOf(const String& name) const {
  const std::int32_t place = fieldsBefore_ ? meantField(*fieldsBefore_, name) : -1;
  if (place < 0) return {};
  const Field& field = fields_[static_cast<std::size_t>(place)];
  // Something can get lost only on the way from a server to a place that is none. The owner is
  // tested first, as source is set together with it.
  if (!field.owner || !isOnServer(field.source) || isOnServer(field.owner)) return {};
  return Inventory(*field.source).lossOf(field.sourceName.view());
}

RenamedTable CopiedFields::table(const String& name) const {
  if (!firstNow_) return {};
  if (name.IsEmpty()) return {nameInConditions(firstNow_)};
  const auto source = tableBeside(firstBefore_, name);
  if (!source) return {};
  const Packed packed = copyData(run_, query<IDataset>(source));
  const auto copy = query<ITable>(packed.dataset);
  if (!copy) return {};
  // Made after copyData, because the constructor reads the new names that copying has noted. It is
  // shared, since the function below lives on after this method returns.
  const auto fields = std::make_shared<CopiedFields>(run_, source.get(), copy.get());
  return {nameInConditions(copy),
          [fields](const std::wstring& field) {
            const auto found = fields->find(field.c_str());
            // An empty text says that the copy has no such field.
            return found ? found->field.str() : std::wstring();
          },
          [copy](const std::wstring& field) {
            std::int32_t place = -1;
            return SUCCEEDED(copy->FindField(field.c_str(), &place)) && place >= 0;
          }};
}

String CopiedFields::inText(const String& name) const {
  const auto found = find(name);
  return found ? found->whole() : name;
}

}  // namespace qiro::consolidation
