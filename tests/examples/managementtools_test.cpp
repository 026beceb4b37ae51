// The tools of the toolbox that comes with the framework, as packages and scripts run them.
#include <sys/resource.h>

#include <csignal>
#include <filesystem>
#include <fstream>

#include "platform/gp/scriptobject.h"
#include "platform/raster/analysisutil.h"
#include "qiro/support/latebound.h"
#include "tests/support/geodatabase.h"
#include "tests/support/otherdisk.h"
#include "tests/support/otherpeople.h"
#include "tests/support/rasters.h"

namespace qiro::test {
namespace {

class ManagementTools : public Geodatabase {
 protected:
  // Gives an empty text when the tool succeeds, and otherwise "failed: " with what was thrown.
  // Tests can so compare with "" and still see the reason when that fails.
  std::string run(const wchar_t* tool, std::vector<Variant> values) {
    Variant result;
    return SUCCEEDED(gp.call(tool, std::move(values), result)) ? "" : "failed: " + narrow(gp.thrown().view());
  }
  LateBound gp{create<IDispatch>(CLSID_GeoprocessorObject)};
};

TEST_F(ManagementTools, CreateFileGDBMakesAGeodatabaseAndReplacesOneOnlyWhenTold) {
  const std::wstring place = folder.path().wstring();
  ASSERT_EQ(run(L"CreateFileGDB_management", {place.c_str(), L"town"}), "");
  const std::string made = (folder.path() / "town.gdb" / "geodatabase.gpkg").string();
  // The table "mark" is a sign put into this very file. As long as it can be counted, giving "0",
  // the old geodatabase is still there; once it is gone from sqlite_schema, a new one has taken
  // its place.
  EXPECT_EQ(
      askSqlite(made, "CREATE TABLE mark (i); SELECT count(*) FROM gpkg_contents WHERE data_type <> 'qiro'"),
      "0");
  gp.put(L"overwriteoutput", false);
  EXPECT_NE(run(L"CreateFileGDB_management", {place.c_str(), L"town.gdb"}), "");
  EXPECT_EQ(askSqlite(made, "SELECT count(*) FROM mark"), "0");
  gp.put(L"overwriteoutput", true);
  EXPECT_EQ(run(L"CreateFileGDB_management", {place.c_str(), L"town.gdb"}), "");
  Variant told;
  gp.call(L"GetMessages", {1}, told);
  EXPECT_NE(narrow(told.text().view()).find("(datasets: 1)"), std::string::npos) << "of what went";
  EXPECT_EQ(askSqlite(made, "SELECT count(*) FROM sqlite_schema WHERE name = 'mark'"), "0");
}

TEST_F(ManagementTools, CreateFileGDBSaysWhatStandsInItsWay) {
  std::filesystem::create_directory(folder.path() / "town.gdb");
  std::ofstream(folder.path() / "town.gdb" / "notes.txt") << "ours";
  // Here a plain file has the name, and above it a folder without a geodatabase. Both must be
  // refused, though the names are given without their ending.
  std::ofstream(folder.path() / "file.gdb") << "ours";
  const std::wstring place = folder.path().wstring();
  for (const wchar_t* const name : {L"town", L"file"}) {
    EXPECT_NE(run(L"CreateFileGDB_management", {place.c_str(), name}).find("is no geodatabase, and stays"),
              std::string::npos);
  }
  EXPECT_TRUE(std::filesystem::exists(folder.path() / "town.gdb" / "notes.txt"));
}

TEST_F(ManagementTools, CreateFileGDBSaysThatTheOldOneIsProtected) {
  if (::geteuid() != 0) GTEST_SKIP() << "passed over: only root can be several people";
  const TemporaryFolder office;
  // Everybody may write to the folder itself, so what stops Ben can only be the protection of the
  // geodatabase that Anna has made in it.
  std::filesystem::permissions(office.path(), std::filesystem::perms::all);
  const std::wstring place = office.path().wstring();
  gp.put(L"overwriteoutput", true);
  as(kAnna, [&] { EXPECT_EQ(run(L"CreateFileGDB_management", {place.c_str(), L"town"}), ""); });
  as(kBen, [&] {
    const std::string said = run(L"CreateFileGDB_management", {place.c_str(), L"town"});
    EXPECT_NE(said.find("cannot be written"), std::string::npos) << said;
    // A refusal for lack of rights must not be told as if another program had the data open.
    EXPECT_EQ(said.find("in use"), std::string::npos) << said;
  });
}

TEST_F(ManagementTools, CreateFileGDBTakesThePlaceOfALinkAndSaysSo) {
  const std::wstring place = folder.path().wstring();
  createPoints(L"towns", 3);
  // The link leads to the geodatabase of the fixture, with three rows in it. Replacing "town.gdb"
  // must remove the link alone: the rows are counted again below, and a real folder stands where
  // the link was.
  std::filesystem::create_directory_symlink(folder.path() / "city.gdb", folder.path() / "town.gdb");
  gp.put(L"overwriteoutput", true);
  ASSERT_EQ(run(L"CreateFileGDB_management", {place.c_str(), L"town"}), "");
  Variant told;
  gp.call(L"GetMessages", {1}, told);
  EXPECT_NE(narrow(told.text().view()).find("stays: '" + narrow(path()) + "'"), std::string::npos)
      << narrow(told.text().view());
  EXPECT_EQ(ask("SELECT count(*) FROM towns"), "3");
  EXPECT_TRUE(std::filesystem::exists(folder.path() / "town.gdb/geodatabase.gpkg"));
  EXPECT_FALSE(std::filesystem::is_symlink(folder.path() / "town.gdb"));
}

TEST_F(ManagementTools, CreateFileGDBReplacesOneWhereOpenFilesKeepTheirFolder) {
  ComPtr<IRasterDataset> heights;
  ASSERT_OK(copyRaster({relief({.columns = 10}).get(), L"heights", workspace.get(), L"", nullptr, 1, nullptr},
                       heights.out()));
  const DiskWithoutOwners disk;
  if (disk.path().empty()) GTEST_SKIP() << "passed over: no such disk can be mounted here";
  const std::wstring place = disk.path().wstring();
  gp.put(L"overwriteoutput", true);
  // The first round makes the geodatabase and puts a raster into it. The second one has to replace
  // it after this process has worked with files in it, which is the case that this disk makes
  // hard.
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(run(L"CreateFileGDB_management", {place.c_str(), L"town"}), "");
    ASSERT_EQ(run(L"CopyRaster_management", {path(L"heights").c_str(), (place + L"/town.gdb/grid").c_str()}),
              "");
  }
  const std::filesystem::directory_iterator entries(disk.path());
  EXPECT_EQ(std::distance(begin(entries), end(entries)), 1) << "nothing hidden stays";
}

TEST_F(ManagementTools, CreateFileGDBKeepsTheOldOneWhenTheNewOneCannotBeMade) {
  const std::wstring place = folder.path().wstring();
  ASSERT_EQ(run(L"CreateFileGDB_management", {place.c_str(), L"town"}), "");
  const std::string made = (folder.path() / "town.gdb" / "geodatabase.gpkg").string();
  askSqlite(made, "CREATE TABLE mark (i)");
  gp.put(L"overwriteoutput", true);
  rlimit before = {};
  getrlimit(RLIMIT_FSIZE, &before);
  // Only the soft limit is lowered. The hard one keeps its value, since a process without
  // privileges could not raise it again afterwards.
  const rlimit small = {.rlim_cur = 65536, .rlim_max = before.rlim_max};  // as on a full disk
  // A write beyond the limit raises SIGXFSZ, which ends the process by default. Ignored, it lets
  // the write fail with an error that the tool can report.
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &small);
  const std::string told = run(L"CreateFileGDB_management", {place.c_str(), L"town"});
  // The limit is lifted before anything is checked, because it holds for the whole process and
  // what follows may write files too.
  setrlimit(RLIMIT_FSIZE, &before);
  std::signal(SIGXFSZ, handler);
  EXPECT_NE(told, "");
  EXPECT_EQ(askSqlite(made, "SELECT count(*) FROM mark"), "0");
}

TEST_F(ManagementTools, CopyRasterSparesTheRastersOfTheSettings) {
  ComPtr<IRasterDataset> made;
  for (const wchar_t* const name : {L"heights", L"grid"})
    ASSERT_OK(copyRaster({relief({.columns = 10}).get(), name, workspace.get(), L"", nullptr, 1, nullptr},
                         made.out()));
  gp.put(L"overwriteoutput", true);
  gp.put(L"snapRaster", path(L"grid").c_str());
  // "GRID" differs from the raster of the setting by case alone and means the same one, so it may
  // not be written over. "copy" in the next line is free, and the same settings do not hinder it.
  EXPECT_NE(run(L"CopyRaster_management", {path(L"heights").c_str(), path(L"GRID").c_str()}), "");
  EXPECT_EQ(run(L"CopyRaster_management", {path(L"heights").c_str(), path(L"copy").c_str()}), "");
  gp.put(L"snapRaster", path(L"gone").c_str());
  EXPECT_NE(run(L"CopyRaster_management", {path(L"heights").c_str(), path(L"other").c_str()}).find("gone"),
            std::string::npos);
}

TEST_F(ManagementTools, CopyRasterCatalogItemsTakesTheRastersAlong) {
  const auto sheets = makeCatalog(workspace.get(), L"sheets");
  for (const wchar_t* const name : {L"north", L"south"}) {
    ComPtr<IRasterDataset> item;
    const auto raster = relief({.columns = 10});
    ASSERT_OK(putCatalogItem({sheets.get(), -1, name, raster.get()}, item.out()));
  }
  gp.put(L"overwriteoutput", true);
  for (int i = 0; i < 3; ++i)  // the old copy gives way
    ASSERT_EQ(run(L"CopyRasterCatalogItems_management", {path(L"sheets").c_str(), path(L"copy").c_str()}),
              "");
  EXPECT_EQ(ask("SELECT count(*) FROM copy"), "2");
  // Two files belong to "sheets" and two to the last copy. If the copies that gave way had left
  // theirs, there would be 8 after three rounds.
  EXPECT_EQ(rasterFilesIn(folder.path() / "city.gdb"), 4u);
}

}  // namespace
}  // namespace qiro::test
