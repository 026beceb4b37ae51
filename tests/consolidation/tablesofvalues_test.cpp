// What cells of a table of values say of fields follows the data that their record names.
#include "platform/gp/result.h"
#include "platform/gp/tables.h"
#include "platform/gp/tooledit.h"
#include "src/consolidation/toolboxes/fieldtexts.h"
#include "src/consolidation/toolboxes/packdata.h"
#include "tests/consolidation/packing.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

using namespace consolidation;

// Checks that a table of values goes on naming the right fields when packing gives fields new
// names. One process holds a table of two records, each with a feature class and texts about
// fields. The order of calls carries the test: the table is given with the source's paths,
// FieldTexts is made on that process, the data is packed, the table is given again with the packed
// paths, and takeOver then brings the field names in line.
class TablesOfValues : public Packing {};

TEST_F(TablesOfValues, FollowTheNewNamesOfFields) {
  createPoints(L"points", 3), createPoints(L"wells", 3);
  closeWorkspace();
  // The names with a space and a hyphen are added by SQL while the workspace is closed; it is
  // opened again to show them.
  askSqlite(
      file(),
      "ALTER TABLE points ADD COLUMN \"old name\" INTEGER; ALTER TABLE wells ADD COLUMN \"old-name\" TEXT");
  openWorkspace();
  const auto columns = create<IGPValueTableType>(CLSID_GPValueTableType);
  // Columns 1 and 2 hold a field and an expression, which follow a new name. Column 3 holds plain
  // text and stays.
  for (const wchar_t* const type : {L"DEFeatureClass", L"Field", L"GPSQLExpression", L"GPString"})
    columns->AddDataType(dataTypeByName(type).get(), type, 0, nullptr);
  const auto parameter = parameterOf(L"data", L"GPString", nullptr);
  ASSERT_OK(query<IGPParameterEdit>(parameter)->putref_DataType(query<IGPDataType>(columns).get()));
  ComPtr<IWorkspace> toolboxes;
  ComPtr<IGPToolbox> toolbox;
  ComPtr<IGPTool> tool;
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                ->OpenFromFile(folder.path().wstring().c_str(), 0, toolboxes.out()));
  ASSERT_OK(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(L"Town", L"town", toolbox.out()));
  ASSERT_OK(toolbox->CreateTool(qiroGPToolKindScript, L"Read", L"", L"", L"", nullptr, tool.out()));
  ASSERT_OK(query<IGPToolParameters>(tool)->putref_Parameters(arrayOf<IGPParameter>({parameter}).get()));
  const auto process = create<IMdProcess>(CLSID_MdProcess);
  ASSERT_OK(process->putref_Tool(tool.get()));
  const auto give = [&](const std::wstring& points, const std::wstring& wells) {
    ComPtr<IGPValue> table;
    ASSERT_OK(query<IGPDataType>(columns)->CreateValue(
        (points + L" 'old name' '\"old name\" > 1' 'old name';" + wells + L" old-name '' #").c_str(),
        table.out()));
    ASSERT_OK(process->PutValue(L"data", table.get()));
  };
  give(path(L"points"), path(L"wells"));
  packageRun.folders.make(package.wstring().c_str(), true, {});
  FieldTexts texts(packageRun, *process);
  const String points = packData(packageRun, path(L"points").c_str()),
               wells = packData(packageRun, path(L"wells").c_str());
  give(points.str(), wells.str());
  texts.takeOver();

  ComPtr<IGPValue> value;
  ASSERT_OK(process->GetValue(L"data", value.out()));
  const auto cell = [&](std::int32_t record, std::int32_t column) {
    ComPtr<IGPValue> each;
    EXPECT_OK(query<IGPValueTable>(value)->GetValue(record, column, each.out()));
    return narrow(textOf(each).view());
  };
  EXPECT_EQ(cell(0, 1), "old_name");
  EXPECT_EQ(cell(0, 2), "\"old_name\" > 1");
  EXPECT_EQ(cell(0, 3), "old name") << "a text is no field";
  // old-name becomes old_name by way of wells, so each record follows its own data and not that of
  // the first.
  EXPECT_EQ(cell(1, 1), "old_name");
}

}  // namespace
}  // namespace qiro::test
