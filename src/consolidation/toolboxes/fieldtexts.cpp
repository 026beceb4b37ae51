#include "src/consolidation/toolboxes/fieldtexts.h"

#include <algorithm>
#include <map>

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/fields.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/tables.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "qiro/scripting/commandline.h"
#include "qiro/scripting/typetests.h"
#include "qiro/support/toolboxconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/consolidation/maps/fieldfixes.h"
#include "src/consolidation/maps/needs.h"
#include "src/consolidation/packagetokens.h"
#include "src/consolidation/toolboxes/packdata.h"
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
  if (value) run.utilities->DecodeTableView(value, table.out(), nullptr);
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

// A cell of a table of values whose column names fields.
struct Cell {
  std::int32_t record, column;
  ComPtr<IGPValue> value;
  ComPtr<IGPDataType> type;
  ComPtr<ITable> table;  // that its own record names before it, as the tests of values have it; else null
};

std::vector<Cell> cellsWithFields(const PackageRun& run, IGPValue* value) {
  const auto table = query<IGPValueTable>(value);
  std::int32_t records = 0, columns = 0;
  std::vector<Cell> cells;
  if (table) check(table->get_RecordCount(&records)), check(table->get_DataTypeCount(&columns));
  for (std::int32_t record = 0; record < records; ++record) {
    ComPtr<IGPValue> data;
    for (std::int32_t column = 0; column < columns; ++column) {
      Cell cell{record, column, {}, {}, {}};
      check(table->get_DataType(column, cell.type.out()));
      check(table->GetValue(record, column, cell.value.out()));
      if (!cell.value) continue;
      if (namesData(cell.type.get())) data = cell.value;
      if (!namesFields(cell.type.get())) continue;
      cell.table = tableOf(run, data.get());
      cells.push_back(std::move(cell));
    }
  }
  return cells;
}

ComPtr<IFields> renamed(IFields& definitions, const CopiedFields& fields) {
  const auto all = create<IFieldsEdit>(CLSID_Fields);
  for (const ComPtr<IField>& field : elementsOf(&definitions)) {
    BString name;
    check(field->get_Name(name.out()));
    const auto own = cloneOf(field);
    check(query<IFieldEdit>(own)->put_Name(fields.inText(name.c_str())));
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
      check(names->put_Name(i, fields.inText(name.c_str())));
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
  const String now = !isExpression   ? fields.inText(before)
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
  ComPtr<IArray> parameters;
  check(process.get_Parameters(parameters.out()));
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPValue> value, own;
    ComPtr<IGPDataType> type;
    if (isDerived(*parameter)) continue;
    check(parameter->get_DataType(type.out()));
    check(parameter->get_Value(value.out()));
    if (value) check(GPFunctionBase::UnpackGPValue(value.get(), own.out()));
    const auto cells = cellsWithFields(run, own.get());
    if (cells.empty() && !namesFields(type.get())) continue;
    Text& text = texts_.emplace_back(nameOf(parameter.get()), tablesFor(run, *parameters, *parameter));
    const auto note = [&](const ComPtr<ITable>& table, IGPValue* said) {
      if (table && said) recordNeedsOfCondition(run, *table, textOf(said));
    };
    for (const Cell& cell : cells) {
      text.tablesOfCells.push_back(cell.table);
      if (cell.table)
        note(cell.table, cell.value.get());
      else
        for (const auto& table : text.tables) note(table, cell.value.get());
    }
    if (cells.empty())
      for (const auto& table : text.tables) note(table, own.get());
  }
}

void FieldTexts::takeOver() {
  ComPtr<IArray> parameters;
  if (texts_.empty()) return;
  check(process_->get_Parameters(parameters.out()));
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    const auto text = std::ranges::find(texts_, nameOf(parameter.get()), &Text::parameter);
    if (text != texts_.end()) takeOver(*text, *parameters, *parameter);
  }
}

void FieldTexts::takeOver(const Text& text, IArray& parameters, IGPParameter& parameter) {
  ComPtr<IGPValue> value, own;
  ComPtr<IGPDataType> type;
  VARIANT_BOOL altered = VARIANT_FALSE;
  check(parameter.get_Value(value.out()));
  if (!value) return;
  check(GPFunctionBase::UnpackGPValue(value.get(), own.out()));
  const auto changed = query<IGPFieldMapping>(own) ? nullptr : cloneOf(own);  // it came with its tables
  if (!changed) return;
  check(parameter.get_DataType(type.out()));
  const auto now = tablesFor(run_, parameters, parameter);
  const auto follow = [&](IGPValue& said, IGPDataType* kind, const ComPtr<ITable>& before,
                          const ComPtr<ITable>& after) {
    if (before && after)
      rename(said, CopiedFields(run_, before.get(), after.get()),
             GeoprocessingUtil::IsExpressionDataType(kind), isCalculation());
  };
  const auto followAll = [&](IGPValue& said, IGPDataType* kind) {
    for (std::size_t i = 0; i < std::min(now.size(), text.tables.size()); ++i)
      follow(said, kind, text.tables[i], now[i]);
  };
  const auto cells = cellsWithFields(run_, changed.get());
  for (std::size_t i = 0; i < std::min(cells.size(), text.tablesOfCells.size()); ++i) {
    const Cell& cell = cells[i];
    if (text.tablesOfCells[i])
      follow(*cell.value, cell.type.get(), text.tablesOfCells[i], cell.table);
    else
      followAll(*cell.value, cell.type.get());
    check(query<IGPValueTable>(changed)->SetValue(cell.record, cell.column, cell.value.get()));
  }
  if (cells.empty()) followAll(*changed, type.get());
  if (const auto variable = query<IGPVariable>(value)) return check(variable->putref_Value(changed.get()));
  check(parameter.get_Altered(&altered));
  check(process_->PutValue(text.parameter, changed.get()));
  check(query<IGPParameterEdit>(&parameter)->put_Altered(altered));
}

bool FieldTexts::isCalculation() const {
  ComPtr<IGPTool> tool;
  BString name;
  check(process_->get_Tool(tool.out()));
  if (tool) check(tool->get_Name(name.out()));
  return name.CompareNoCase(L"CalculateField") == 0;
}

}  // namespace qiro::consolidation
