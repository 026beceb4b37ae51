#include "src/consolidation/maps/copiedfields.h"

#include <algorithm>
#include <map>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/sqlsyntax.h"
#include "platform/text/bstring.h"

namespace qiro::consolidation {
namespace {

using Names = std::map<String, String, LessNoCase>;

std::vector<ComPtr<IField>> fieldsIn(IFields* fields) {
  std::int32_t count = 0;
  if (fields) check(fields->get_FieldCount(&count));
  std::vector<ComPtr<IField>> result(static_cast<std::size_t>(count));
  for (std::int32_t i = 0; i < count; ++i)
    check(fields->get_Field(i, result[static_cast<std::size_t>(i)].out()));
  return result;
}
std::vector<ComPtr<IField>> fieldsOf(ITable& table) {
  ComPtr<IFields> fields;
  check(table.get_Fields(fields.out()));
  return fieldsIn(fields.get());
}
String nameOf(IField& field) {
  BString name;
  check(field.get_Name(name.out()));
  return name.c_str();
}

// The field that every table has once: ids and shapes are called as their geodatabase calls them.
String systemField(ITable& table, IField& like) {
  BString name;
  auto type = qiroFieldTypeString;
  check(like.get_Type(&type));
  if (type == qiroFieldTypeOID) check(table.get_OIDFieldName(name.out()));
  const auto features = query<IFeatureClass>(&table);
  if (type == qiroFieldTypeGeometry && features) check(features->get_ShapeFieldName(name.out()));
  return name.c_str();
}

// Copying corrects names by the rules of the new workspace, so these say what became of each.
Names namesInCopy(ITable& source, ITable& copy) {
  Names names;
  ComPtr<IFields> fields, corrected;
  ComPtr<IWorkspace> workspace;
  check(source.get_Fields(fields.out()));
  const auto checker = create<IFieldChecker>(CLSID_FieldChecker);
  if (!checker) throw E_FAIL;
  check(query<IDataset>(&copy)->get_Workspace(workspace.out()));
  check(checker->putref_ValidateWorkspace(workspace.get()));
  check(checker->Validate(fields.get(), nullptr, corrected.out()));
  const auto before = fieldsIn(fields.get()), after = fieldsIn(corrected ? corrected.get() : fields.get());
  for (std::size_t i = 0; i < before.size(); ++i) {
    const String own = nameOf(*before[i]);
    for (const String& candidate : {nameOf(*after[i]), own, systemField(copy, *before[i])}) {
      std::int32_t place = -1;
      if (candidate.IsEmpty() || FAILED(copy.FindField(candidate, &place)) || place < 0) continue;
      names[own] = candidate;
      break;
    }
  }
  return names;
}

std::size_t placeOf(const std::vector<ComPtr<ITable>>& tables, ITable* table) {
  return static_cast<std::size_t>(
      std::ranges::find_if(tables, [&](const auto& each) { return isSameObject(each.get(), table); }) -
      tables.begin());
}

}  // namespace

std::vector<ComPtr<ITable>> tablesIn(const ComPtr<ITable>& shown) {
  const auto join = query<IRelQueryTable>(shown);
  if (!join) return shown ? std::vector{shown} : std::vector<ComPtr<ITable>>();
  ComPtr<ITable> source, partner;
  check(join->get_SourceTable(source.out()));
  check(join->get_DestinationTable(partner.out()));
  std::vector<ComPtr<ITable>> tables = tablesIn(source);
  for (const auto& table : tablesIn(partner)) tables.push_back(table);
  return tables;
}

CopiedFields::CopiedFields(Session& session, ITable* before, ITable* now) : session_(session) {
  if (now) check(now->get_Fields(fieldsNow_.out()));
  if (!before || !now) return;
  const auto tablesBefore = tablesIn(before), tablesNow = tablesIn(now);
  // By table and field: as what the copy shows it.
  std::map<std::pair<std::size_t, std::wstring>, String> shown;
  std::int32_t index = 0;
  for (const auto& field : fieldsIn(fieldsNow_.get())) {
    FieldOrigin origin = originOfField(now, index++);
    origin.field.MakeLower();
    shown[{placeOf(tablesNow, origin.table.get()), origin.field.str()}] = nameOf(*field);
  }
  std::vector<Names> names;
  for (std::size_t i = 0; i < std::min(tablesBefore.size(), tablesNow.size()); ++i)
    names.push_back(namesInCopy(*tablesBefore[i], *tablesNow[i]));

  index = 0;
  for (const auto& field : fieldsOf(*before)) {
    const FieldOrigin origin = originOfField(before, index++);
    const std::size_t table = placeOf(tablesBefore, origin.table.get());
    if (table >= names.size() || !names[table].contains(origin.field)) continue;
    const String own = names[table].at(origin.field);
    String key = own;
    key.MakeLower();
    const auto found = shown.find({table, key.str()});
    if (found == shown.end()) continue;
    const int rest = found->second.GetLength() - own.GetLength() - 1;
    fields_.push_back({nameOf(*field), {found->second.Left(std::max(rest, 0)), own}, tablesNow[table]});
  }
}

// The whole name counts first. Else the last part decides, of the first table that has it.
const CopiedFields::Field* CopiedFields::fieldCalled(const String& name) const {
  const auto lastPart = [](const String& text) { return text.Mid(text.ReverseFind(L'.') + 1); };
  for (const Field& field : fields_)
    if (field.before.CompareNoCase(name) == 0) return &field;
  for (const Field& field : fields_)
    if (lastPart(field.before).CompareNoCase(lastPart(name)) == 0) return &field;
  return nullptr;
}

std::optional<FieldName> CopiedFields::find(const String& name) const {
  const Field* const field = fieldCalled(name);
  if (!field) return {};
  if (session_.options.offlineMode) {
    ComPtr<IName> owner;
    check(query<IDataset>(field->owner)->get_FullName(owner.out()));
    String text = field->now.field;
    text.MakeLower();
    session_.fieldUses.push_back({catalogPathOf(owner.get()), text});
  }
  return field->now;
}

String CopiedFields::inText(const String& name) const {
  const auto found = find(name);
  return found ? found->whole() : name;
}

}  // namespace qiro::consolidation
