// The end of a package that works offline: where its data came from, and changes to test with.
#include "src/consolidation/offlinepackage.h"

#include "framework/messages/runningmessages.h"
#include "platform/carto/layer.h"
#include "platform/carto/layerkinds.h"
#include "platform/carto/map.h"
#include "qiro/consolidation/consolidateprojectclass.h"
#include "tests/consolidation/packing.h"
#include "tests/consolidation/registered.h"
#include "tests/support/messages.h"

namespace qiro::test {
namespace {

using namespace consolidation;

// Packs data in two ways and then looks with SQL at what came of it. The first test makes an
// offline package from two tables and reads its two SQLite files: both must tell the source of
// each table, and the delta file must hold the test changes under the right row numbers. The
// second packs a map whose data lies in a registered folder and asks the source itself whether
// rows and fields are still there.
TEST_F(Packing, OfflinePackagesTellWhereTheirDataCameFrom) {
  createPoints(L"wells", 10);
  {
    const auto springs = createPoints(L"springs", 1);
    ComPtr<IRow> row;
    // The next row gets 3000000001, above the 2147483647 that a signed 32-bit number can hold.
    // With row 1 deleted below, that is the one row left, so a number cut to 32 bits anywhere
    // would show.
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
  // Not even a warning may come up; the text of the first message is shown if one does.
  EXPECT_EQ(told, 0) << textOf(messages.get(), 0);
  const std::string file = (package / "v105/city.geodatabase").string(),
                    changes = (package / "v105/GDB_Delta.geodatabase").string();
  const std::string mapping = "SELECT FromWkspPath, FromName, ToName FROM consolidationMapping_GDB";
  const std::string place = narrow(path());
  // No ORDER BY is given, so the lines are expected in the order in which the tables were copied.
  EXPECT_EQ(askSqlite(file, mapping), place + "|wells|wells\n" + place + "|springs|springs");
  EXPECT_EQ(askSqlite(changes, mapping), place + "|wells|wells\n" + place + "|springs|springs");
  // Gives the lowest and highest row number, as "8-10". On an empty table min and max are NULL,
  // which makes the joined text NULL, and coalesce turns it into an empty text.
  const auto ids = [&](const std::string& table) {
    return askSqlite(changes, "SELECT coalesce(min(OBJECTID) || '-' || max(OBJECTID), '') FROM " + table);
  };
  EXPECT_EQ(ids("T_1_Deletes") + " " + ids("T_1_Updates") + " " + ids("T_1_Inserts"), "1-4 8-10 10-10");
  // The two blanks in a row stand for an empty table of updates.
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

// What a server has stays there, with the fields that this map does not use, also where the package lies beside it.
TEST_F(Packing, OfflinePackagesLeaveRegisteredDataAsItIs) {
  const auto registration = registerClass<KnownStores>(CLSID_DataStoreRegistry, L"test.KnownStores");
  const std::wstring file = folder.file(L"town.mxd");
  {
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    const auto document = create<IMapDocument>(CLSID_MapDocument);
    ComPtr<IMap> map;
    ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(createPoints(L"wells", 3)).get()));
    ASSERT_OK(query<ILayerDefinition>(layer)->put_DefinitionExpression(L"NUM > 1"));
    ASSERT_OK(document->New(file.c_str()));
    ASSERT_OK(document->get_Map(0, map.out()));
    ASSERT_OK(map->AddLayer(query<ILayer>(layer).get()));
    ASSERT_OK(document->Save(VARIANT_TRUE, VARIANT_FALSE));
  }
  ConsolidateProjectClass packing;
  // A static that outlives the test, so it is cleared before packed is checked: a failing
  // ASSERT_OK returns at once and would leave it set for later tests.
  KnownStores::folder = path();
  const HRESULT packed = packing.ConsolidateMap(file.c_str(), true, true, folder.path().wstring().c_str(),
                                                nullptr, false, false, false, false, false, false, false,
                                                L"olm:vectoronly:deletefields", nullptr, nullptr, nullptr);
  KnownStores::folder.clear();
  ASSERT_OK(packed);
  // Asks the source, not the package. The layer's condition uses NUM alone, so NAME would be
  // missing if unused fields were deleted here, and names would be missing if NUM > 1 had trimmed
  // the rows.
  EXPECT_EQ(ask("SELECT group_concat(NAME) FROM wells"), "p0,p1,p2");
}

}  // namespace
}  // namespace qiro::test
