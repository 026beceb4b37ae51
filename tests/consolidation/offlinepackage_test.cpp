// The end of a package that works offline: where its data came from, and changes to test with.
#include "src/consolidation/offlinepackage.h"

#include "framework/messages/runningmessages.h"
#include "tests/consolidation/packing.h"
#include "tests/support/messages.h"

namespace qiro::test {
namespace {

using namespace consolidation;

TEST_F(Packing, OfflinePackagesTellWhereTheirDataCameFrom) {
  createPoints(L"wells", 10);
  {
    const auto springs = createPoints(L"springs", 1);
    ComPtr<IRow> row;
    ask("UPDATE sqlite_sequence SET seq = 3000000000 WHERE name = 'springs'");
    ASSERT_OK(springs->CreateRow(row.out()));
    ASSERT_OK(row->Store());
    ASSERT_OK(springs->DeleteSearchedRows(where(L"OBJECTID = 1").get()));
  }
  Options options;
  options.offlineMode = options.convertAllData = options.withTestChanges = true;
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  const RunningMessages running(messages.get());
  ASSERT_OK(consolidation::makePackage(packageRun, {package.wstring()}, options, [&] {
    for (const wchar_t* const name : {L"wells", L"springs"})
      consolidation::copyData(packageRun, dataset(path(name)));
  }));
  std::int32_t told = 0;
  messages->get_Count(&told);
  EXPECT_EQ(told, 0) << textOf(messages.get(), 0);
  const std::string file = (package / "v105/city.geodatabase").string(),
                    changes = (package / "v105/GDB_Delta.geodatabase").string();
  const std::string mapping = "SELECT FromWkspPath, FromName, ToName FROM consolidationMapping_GDB";
  const std::string place = narrow(path());
  EXPECT_EQ(askSqlite(file, mapping), place + "|wells|wells\n" + place + "|springs|springs");
  EXPECT_EQ(askSqlite(changes, mapping), place + "|wells|wells\n" + place + "|springs|springs");
  const auto ids = [&](const std::string& table) {
    return askSqlite(changes, "SELECT coalesce(min(OBJECTID) || '-' || max(OBJECTID), '') FROM " + table);
  };
  EXPECT_EQ(ids("T_1_Deletes") + " " + ids("T_1_Updates") + " " + ids("T_1_Inserts"), "1-4 8-10 10-10");
  EXPECT_EQ(ids("T_2_Deletes") + " " + ids("T_2_Updates") + " " + ids("T_2_Inserts"),
            "3000000001-3000000001  3000000001-3000000001");
  // Each table of changes is found by its number in the list of all.
  EXPECT_EQ(
      askSqlite(
          changes,
          "SELECT i.Name, d.ChangeType, s.Name FROM GDB_DataChangesDeltas d JOIN GDB_Items i ON i.ObjectID = "
          "d.RecordsetClassID JOIN GDB_DataChangesDatasets s ON s.OBJECTID = d.ChangeDatasetID"),
      "T_1_Deletes|3|wells\nT_1_Updates|2|wells\nT_1_Inserts|1|wells\n"
      "T_2_Deletes|3|springs\nT_2_Updates|2|springs\nT_2_Inserts|1|springs");
}

}  // namespace
}  // namespace qiro::test
