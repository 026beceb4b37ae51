#include "src/consolidation/toolboxes/fieldtexts.h"

#include <algorithm>
#include <map>

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/fields.h"
#include "platform/geodatabase/meantfield.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/tables.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "qiro/scripting/commandline.h"
#include "qiro/scripting/typetests.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/consolidation/connectionfiles.h"
#include "src/consolidation/maps/fieldfixes.h"
#include "src/consolidation/maps/needs.h"
#include "src/consolidation/packagetokens.h"
#include "src/consolidation/toolboxes/ownrows.h"
#include "src/consolidation/toolboxes/packdata.h"
#include "src/consolidation/toolboxes/toolsettings.h"
#include "src/utilities/valuepaths.h"

namespace qiro::consolidation {
namespace {

bool namesFields(IGPDataType* type) {
  return GeoprocessingUtil::IsExpressionDataType(type) || GeoprocessingUtil::IsFieldDataType(type);
}

bool isDerived(IGPParameter& parameter) {
  auto need = qiroGPParameterTypeRequired;
  check(parameter.get_ParameterType(&need));
  return need == qiroGPParameterTypeDerived;
}

ComPtr<ITable> tableOf(const PackageRun& run, IGPValue* value) {
  const KeptError quiet;
  ComPtr<ITable> table;
  const std::wstring path = value ? textOf(value).str() : std::wstring();
  if (!value || run.tools.silent.contains(path)) return nullptr;
  run.utilities->DecodeTableView(value, table.out(), nullptr);
  if (!table && hasConnectionFile(path)) run.tools.silent.insert(path);
  return table;
}

std::vector<ComPtr<ITable>> tablesFor(const PackageRun& run, IArray& parameters, IGPParameter& parameter) {
  ComPtr<IArray> values;
  std::vector<ComPtr<ITable>> tables;
  GeoprocessingUtil::GetDependentValues(&parameters, &parameter, values.out());
  for (const auto& value : elementsOf<IGPValue>(values)) {
    ComPtr<IGPValue> own;
    if (value) check(GPFunctionBase::UnpackGPValue(value.get(), own.out()));
    tables.push_back(tableOf(run, own.get()));
  }
  return tables;
}

// What a parameter says of fields: its value, or each cell of a table of values whose column names some.
struct Saying {
  ComPtr<IGPValue> value;
  ComPtr<IGPDataType> type;
  std::vector<ComPtr<ITable>> tables = {};  // whose fields it names; null for what is no table
  std::int32_t record = -1, column = -1;    // of a cell
};

// Cells are about the data that their record names before them, as tests of values have it.
void addCells(const PackageRun& run, IGPValueTable& table, std::vector<Saying>& sayings) {
  std::int32_t records = 0, columns = 0;
  check(table.get_RecordCount(&records));
  check(table.get_DataTypeCount(&columns));
  for (std::int32_t record = 0; record < records; ++record) {
    ComPtr<IGPValue> data;
    for (std::int32_t column = 0; column < columns; ++column) {
      Saying cell;
      cell.record = record, cell.column = column;
      check(table.get_DataType(column, cell.type.out()));
      check(table.GetValue(record, column, cell.value.out()));
      if (cell.value && namesData(cell.type.get())) data = cell.value;
      if (!cell.value || !namesFields(cell.type.get())) continue;
      if (auto named = tableOf(run, data.get())) cell.tables.push_back(std::move(named));
      sayings.push_back(std::move(cell));
    }
  }
}

std::vector<Saying> sayingsOf(const PackageRun& run, IArray& parameters, IGPParameter& parameter,
                              const ComPtr<IGPValue>& value) {
  std::vector<Saying> sayings;
  ComPtr<IGPDataType> type;
  check(parameter.get_DataType(type.out()));
  if (namesFields(type.get()))
    sayings.push_back({value, type});
  else if (const auto table = query<IGPValueTable>(value))
    addCells(run, *table, sayings);
  if (std::ranges::all_of(sayings, [](const Saying& each) { return !each.tables.empty(); })) return sayings;
  const auto tables = tablesFor(run, parameters, parameter);
  for (Saying& each : sayings)
    if (each.tables.empty()) each.tables = tables;
  return sayings;
}

ComPtr<IGPValue> valueIn(IGPParameter& parameter) {
  ComPtr<IGPValue> value, own;
  check(parameter.get_Value(value.out()));
  if (value) check(GPFunctionBase::UnpackGPValue(value.get(), own.out()));
  return own;
}

// One that was said without its table stays so, as who calls a task goes on saying it; not where that means another one's now.
String nameNow(const CopiedFields& fields, const String& name) {
  const auto now = fields.find(name);
  if (!now) return name;
  const auto placeOf = [&](const String& each) { return meantField(*fields.fieldsNow(), each); };
  const bool isSame = now->field.CompareNoCase(name) == 0 && placeOf(name) == placeOf(now->whole());
  return isSame ? name : now->whole();
}

ComPtr<IFields> renamed(IFields& definitions, const CopiedFields& fields) {
  const auto all = create<IFieldsEdit>(CLSID_Fields);
  for (const ComPtr<IField>& field : elementsOf(&definitions)) {
    BString name;
    check(field->get_Name(name.out()));
    const auto own = cloneOf(field);
    check(query<IFieldEdit>(own)->put_Name(nameNow(fields, name.c_str())));
    check(all->AddField(own.get()));
  }
  return query<IFields>(all);
}

void rename(IGPValue& value, const CopiedFields& fields, bool isExpression, bool isCalculation) {
  std::int32_t count = 0;
  const bool hasMembers = changeMembers(&value, [&](const ValuePart& part) {
    return rename(*part.value, fields, isExpression, isCalculation), part.value;
  });
  if (hasMembers) return;
  if (const auto names = query<IGPFieldNameList>(&value)) {
    check(names->get_Count(&count));
    for (std::int32_t i = 0; i < count; ++i) {
      BString name;
      check(names->get_Name(i, name.out()));
      check(names->put_Name(i, nameNow(fields, name.c_str())));
    }
    return;
  }
  if (const auto definitions = query<IGPFieldsValue>(&value)) {
    ComPtr<IFields> own;
    check(definitions->get_Fields(own.out()));
    if (own) check(definitions->putref_Fields(renamed(*own, fields).get()));
    return;
  }
  BString text;
  check(value.GetAsText(text.out()));
  const String before(text.c_str());
  const String now = !isExpression   ? nameNow(fields, before)
                     : isCalculation ? expressionWithNewNames(before, fields.finder())
                                     : textWithNewNames(before, fields.finder());
  if (now != before) check(value.SetAsText(now, nullptr));
}

}  // namespace

void forEachInput(IGPFieldMapping& mapping, const InputWork& work) {
  std::int32_t inputs = 0;
  for (const ComPtr<IGPFieldMap>& map : elementsOf(&mapping)) {
    check(map->get_InputFieldCount(&inputs));
    for (std::int32_t input = 0; input < inputs; ++input) work(*map, input);
  }
}

void packMapping(PackageRun& run, IGPFieldMapping& mapping) {
  std::map<std::wstring, String> copies;
  forEachInput(mapping, [&](IGPFieldMap& map, std::int32_t input) {
    ComPtr<IGPValue> table;
    BString path, name;
    check(map.get_InputTable(input, table.out()));
    check(map.get_InputFieldName(input, name.out()));
    if (table) check(table->GetAsText(path.out()));
    if (path.IsEmpty() || staysOutside(path.c_str()) || run.folders.hold(path.c_str())) return;
    const auto before = tableOf(run, table.get());
    const String copy = before ? packData(run, path.c_str()) : String();
    if (copy.IsEmpty()) return;
    copies.emplace(path.view(), copy);
    check(table->SetAsText(copy, nullptr));
    const CopiedFields fields(run, before.get(), tableOf(run, table.get()).get());
    check(map.put_InputFieldName(input, fields.inText(name.c_str())));
  });
  changePaths(query<IGPValue>(&mapping).get(), [&](const String& path) {  // its list of all tables
    const auto copy = copies.find(path.str());
    return NewPath{copy == copies.end() ? String() : copy->second};
  });
}

FieldTexts::FieldTexts(PackageRun& run, IMdProcess& process) : run_(run), process_(&process) {
  add(*parameters());
}
FieldTexts::FieldTexts(PackageRun& run, IArray& parameters) : run_(run), ofTool_(&parameters) {
  add(parameters);
}

ComPtr<IArray> FieldTexts::parameters() const {
  ComPtr<IArray> ofProcess;
  if (process_) check(process_->get_Parameters(ofProcess.out()));
  return process_ ? ofProcess : ofTool_;
}

void FieldTexts::add(IArray& parameters) {
  for (const auto& parameter : elementsOf<IGPParameter>(&parameters)) {
    if (isDerived(*parameter)) continue;
    Text text{nameOf(parameter.get()), {}};
    const auto value = valueIn(*parameter);
    for (const ValuePart& part : membersOf(value.get())) {
      recordNeedsOfRows(run_, part.value.get());
      recordNeedsOfFile(run_, pathMeant(run_, textOf(part.value.get())));
    }
    for (Saying& saying : sayingsOf(run_, parameters, *parameter, value)) {
      for (const auto& table : saying.tables)
        if (table) recordNeedsOfCondition(run_, *table, textOf(saying.value.get()));
      text.tables.push_back(std::move(saying.tables));
    }
    const auto isThere = [](const ComPtr<ITable>& table) { return table != nullptr; };
    if (std::ranges::any_of(text.tables,
                            [&](const Tables& each) { return std::ranges::any_of(each, isThere); }))
      texts_.push_back(std::move(text));
  }
}

void FieldTexts::takeOver() {
  if (texts_.empty()) return;
  const auto all = parameters();
  for (const auto& parameter : elementsOf<IGPParameter>(all)) {
    const auto text = std::ranges::find(texts_, nameOf(parameter.get()), &Text::parameter);
    if (text != texts_.end()) takeOver(*text, *all, *parameter);
  }
}

ComPtr<IGPValue> FieldTexts::follow(IGPParameter& parameter, const ComPtr<IGPValue>& value) const {
  ComPtr<IGPDataType> type;
  check(parameter.get_DataType(type.out()));
  const auto text = std::ranges::find(texts_, nameOf(&parameter), &Text::parameter);
  const auto changed = namesFields(type.get()) && text != texts_.end() ? cloneOf(value) : nullptr;
  if (!changed) return value;
  rename(*changed, type.get(), text->tables[0], tablesFor(run_, *parameters(), parameter));
  return changed;
}

void FieldTexts::rename(IGPValue& value, IGPDataType* type, const Tables& before, const Tables& now) const {
  for (std::size_t i = 0; i < std::min(before.size(), now.size()); ++i)
    if (before[i] && now[i])
      consolidation::rename(value, CopiedFields(run_, before[i].get(), now[i].get()),
                            GeoprocessingUtil::IsExpressionDataType(type), isCalculation());
}

void FieldTexts::takeOver(const Text& text, IArray& parameters, IGPParameter& parameter) {
  ComPtr<IGPValue> value;
  VARIANT_BOOL altered = VARIANT_FALSE;
  const auto own = valueIn(parameter);
  const auto changed = query<IGPFieldMapping>(own) ? nullptr : cloneOf(own);  // it came with its tables
  if (!changed) return;
  const std::vector<Saying> sayings = sayingsOf(run_, parameters, parameter, changed);
  for (std::size_t i = 0; i < std::min(sayings.size(), text.tables.size()); ++i) {
    const Saying& saying = sayings[i];
    rename(*saying.value, saying.type.get(), text.tables[i], saying.tables);
    if (const auto table = query<IGPValueTable>(changed); table && saying.record >= 0)
      check(table->SetValue(saying.record, saying.column, saying.value.get()));
  }
  check(parameter.get_Value(value.out()));
  if (const auto variable = query<IGPVariable>(value)) return check(variable->putref_Value(changed.get()));
  if (!process_) return check(query<IGPParameterEdit>(&parameter)->putref_Value(changed.get()));
  check(parameter.get_Altered(&altered));
  check(process_->PutValue(text.parameter, changed.get()));
  check(query<IGPParameterEdit>(&parameter)->put_Altered(altered));
}

bool FieldTexts::isCalculation() const {
  ComPtr<IGPTool> tool;
  BString name;
  if (process_) check(process_->get_Tool(tool.out()));
  if (tool) check(tool->get_Name(name.out()));
  return name.CompareNoCase(L"CalculateField") == 0;
}

}  // namespace qiro::consolidation
