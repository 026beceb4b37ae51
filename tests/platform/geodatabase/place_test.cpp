// One dataset and all ways to name it: what counts as the same, and what does not.
#include "platform/geodatabase/place.h"

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <fstream>

#include "platform/com/answer.h"
#include "platform/os/files.h"
#include "tests/support/environment.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;

// Checks how a Place, made from a path, compares with other places, says what lies there and tells
// whether its name is free. SetUp fills a temporary folder with small real datasets, links and
// folders by shell commands, and at() reads short paths relative to that folder. Most checks walk
// through tables of cases, so a new spelling is one more row. Two further tests run on a database
// server and give Place::at complete paths, with no folder to start from.
class Places : public ::testing::Test {
 protected:
  void SetUp() override {
    // ASSERT_EQ leaves only this lambda and not SetUp, so the commands after a failed one still
    // run and may fail in turn.
    const auto run = [&](const std::string& command) {
      ASSERT_EQ(std::system(("cd " + folder.path().string() + " && " + command + " >/dev/null").c_str()), 0)
          << command;
    };
    // The file none has no extension and is no dataset: a plain file where a case below wants a
    // folder.
    const std::string lots = R"(echo 'a,x\n1,2' | tr '\\n' ' ' > none; printf 'a,x\n1,2\n' > rows.csv)";
    // Column a gives X and column x gives Y, so the single row 1,2 becomes a point at (1, 2).
    run(lots + "; ogr2ogr lots.shp rows.csv -oo X_POSSIBLE_NAMES=a -oo Y_POSSIBLE_NAMES=x 2>&1");
    run("ogr2ogr -f GPKG city.gpkg lots.shp && ogr2ogr -update city.gpkg lots.shp -nln Roads");
    // Needs a file system that tells letter case apart, or mkdir fails on SUB after sub. The links
    // differ: same leads back to the folder itself, up leads down to far/off, and hard.gpkg is a
    // second name for the very file city.gpkg.
    run("gdal_create -q -of GTiff -outsize 3 3 dem.tif && ln -s lots.shp linked.shp && mkdir sub SUB && "
        "ln -s . same && mkdir -p far/off && ln -s far/off up && ln city.gpkg hard.gpkg");
  }
  Place at(const wchar_t* text) const { return Place::at(text, folder.path().wstring().c_str()); }

  const TemporaryFolder folder;
};

TEST_F(Places, AreTheSameHoweverTheyAreWritten) {
  // Letter case does not count in file names, but it does in folders: sub and SUB are two. A ".."
  // after a link starts from the link's target: up is far/off, so up/../new.shp is far/new.shp,
  // and up/../lots.shp is not the lots.shp of the folder. Inside a geopackage, water/.. just
  // cancels out, though there is no water.
  constexpr struct {
    const wchar_t *one, *other;
    bool same;
  } kCases[] = {
      {L"lots.shp", L"lots.dbf", true},
      {L"lots.shp", L"lots", true},
      {L"lots.shp", L"LOTS.SHP", true},
      {L"lots.shp", L"sub/../lots.shp", true},
      {L"lots.shp", L"same/lots.shp", true},
      {L"lots.shp", L"linked.shp", true},
      {L"lots.shp", L"rows.csv", false},
      {L"lots.shp", L"dem.tif", false},
      {L"city.gpkg/lots", L"lots.shp", false},
      {L"city.gpkg/lots", L"city.gpkg/main.lots", true},
      {L"city.gpkg/lots", L"same/city.gpkg/LOTS", true},
      {L"city.gpkg/lots", L"city.gpkg/./lots", true},
      {L"city.gpkg/lots", L"city.gpkg//water/../lots", true},
      {L"city.gpkg/lots", L"city.gpkg/Roads", false},
      {L"city.gpkg/lots", L"hard.gpkg/lots", true},
      {L"city.gpkg/../lots.shp", L"lots.shp", true},
      {L"city.gpkg/water/../../new.shp", L"new.shp", true},
      {L"up/../lots.shp", L"lots.shp", false},
      {L"up/../new.shp", L"far/new.shp", true},
      {L"city.gpkg/new", L"city.gpkg/NEW", true},
      {L"city.gpkg/new", L"city.gpkg/newer", false},
      {L"new.shp", L"new.dbf", true},
      {L"new.tif", L"new.shp", false},
      {L"sub/new.shp", L"sub/NEW.SHP", true},
      {L"sub/new.shp", L"SUB/new.shp", false},
      {L"city.gpkg", L"city.gpkg/lots", false},
      {L"in_memory/a", L"in_memory/A", true},
  };
  for (const auto& [one, other, same] : kCases) {
    // Both orders are asked, since a comparison that treats its two sides differently could change
    // its answer when turned round.
    EXPECT_EQ(at(one) == at(other), same) << toUtf8(one) << " " << toUtf8(other);
    EXPECT_EQ(at(other) == at(one), same) << toUtf8(other) << " " << toUtf8(one);
  }
}

TEST_F(Places, OfAnOpenDatasetIsThatOfItsPath) {
  for (const wchar_t* const path : {L"lots.shp", L"city.gpkg/Roads", L"dem.tif", L"rows.csv", L"city.gpkg"})
    EXPECT_TRUE(Place::of(at(path).open().get()) == at(path)) << toUtf8(path);
}

// As a list of files is, given for one.
TEST_F(Places, OfLongTextsAreComparedSoon) {
  std::wstring list;
  // Gives 240,000 characters with 40,000 slashes. Work that reads the whole text again for each
  // slash would take 9.6 billion steps, a growth that the time limit below can expose.
  for (int i = 0; i < 20000; ++i) list += L"/data/a.shp;";
  const auto begun = std::chrono::steady_clock::now();
  EXPECT_FALSE(at(list.c_str()) == at(L"lots.shp"));
  EXPECT_LT(std::chrono::steady_clock::now() - begun, std::chrono::seconds(20));
}

TEST_F(Places, KnowWhatLiesThereAndWhere) {
  constexpr struct {
    const wchar_t* path;
    DataKind kind;
  } kKinds[] = {{L"lots", DataKind::features},       {L"rows.csv", DataKind::table},
                {L"dem.tif", DataKind::raster},      {L"city.gpkg", DataKind::workspace},
                {L"city.gpkg/x", DataKind::nothing}, {L"city.gpkg/water/lots", DataKind::nothing},
                {L"sub", DataKind::folder},          {L"none", DataKind::file}};
  for (const auto& [path, kind] : kKinds) EXPECT_EQ(at(path).kind(), kind) << toUtf8(path);
  // A place lies in its workspace and also in the folder above that, here reached through a link.
  // It does not lie in itself, and "sub/.." is resolved first, so passing through sub does not
  // count.
  EXPECT_TRUE(at(L"city.gpkg/lots").isIn(at(L"city.gpkg")));
  EXPECT_TRUE(at(L"city.gpkg/lots").isIn(at(L"same")));
  EXPECT_FALSE(at(L"lots.shp").isIn(at(L"sub")));
  EXPECT_FALSE(at(L"lots.shp").isIn(at(L"lots.shp")));
  EXPECT_FALSE(at(L"sub/../lots.shp").isIn(at(L"sub")));
}

TEST_F(Places, AreFreeWhereNothingHasTheName) {
  const std::string file = (folder.path() / "city.gpkg").string();
  // Tables, views and indexes share one set of names in SQLite, so the index quick blocks a new
  // table of that name as much as the view shown does.
  ASSERT_EQ(askSqlite(file, "CREATE INDEX quick ON lots (fid); CREATE VIEW shown AS SELECT * FROM lots"), "");
  // gpkg_contents0 has to be refused too, although nothing here creates it. The last two names
  // leave the geopackage again and meet the shapefile beside it.
  for (const wchar_t* const name :
       {L"lots", L"ROADS", L"shown", L"quick", L"gpkg_contents", L"gpkg_contents0", L"rtree_lots_geom",
        L"sqlite_sequence", L"../lots.shp", L"../lots"})
    EXPECT_FALSE(at((L"city.gpkg/" + std::wstring(name)).c_str()).isFree()) << toUtf8(name);
  for (const wchar_t* const name : {L"lots2", L"quick0", L"../new.shp"})
    EXPECT_TRUE(at((L"city.gpkg/" + std::wstring(name)).c_str()).isFree()) << toUtf8(name);
}

// Nobody has said that the name is left where nobody can look: data would be replaced that is there.
TEST_F(Places, OfWhichNobodyCanSayAnythingAreNotFree) {
  fs::copy_file(folder.path() / "city.gpkg", folder.path() / "spoilt.gpkg");
  // An fstream opened like this does not empty the file: the first 11 bytes, part of SQLite's
  // header, are overwritten and the rest stays.
  std::fstream(folder.path() / "spoilt.gpkg") << "no database";
  std::ofstream(folder.path() / "away.pld") << "SERVER=127.0.0.1\nPORT=1\nDATABASE=city\nUSER=me\n";
  // The link points to itself, so following it ends in an error other than "not found", which
  // would mean free.
  fs::create_symlink("round",
                     folder.path() / "round");  // as on a drive that is gone, its files cannot be asked
  constexpr struct {
    const wchar_t *place, *words;  // none: it is free
  } kCases[] = {{L"away.pld/report", L"cannot be reached"},
                {L"spoilt.gpkg/lots", L"is no geodatabase"},
                {L"round/lots.shp", L"cannot be looked up"},
                {L"none.gpkg/lots", nullptr},
                {L"nowhere/lots.shp", nullptr},
                {L"none/lots.shp", L"is no folder"}};
  for (const auto& [place, words] : kCases) {
    bool isFree = false;
    // When isFree() throws, answer() makes a failed HRESULT of it, and the variable keeps the
    // false it began with.
    const HRESULT hr = answer([&] { isFree = at(place).isFree(); });
    EXPECT_EQ(isFree, !words) << toUtf8(place);
    EXPECT_EQ(FAILED(hr), words != nullptr) << toUtf8(place);
    // For the free places this looks for an empty text, which is found in any message; the two
    // checks above are what tests them.
    EXPECT_NE(fromUtf8(pendingError()).find(words ? words : L""), std::wstring::npos) << toUtf8(place);
    EXPECT_FALSE(at(place).existing()) << toUtf8(place);
  }
}

// A server that starts again, while its tables are known here.
TEST_F(GeodatabaseOnServer, PlacesAreNotFreeWhileNobodyAnswers) {
  createPoints(L"report", 1);
  const Place place = Place::at(path(L"report"), L"");
  ASSERT_FALSE(place.isFree());
  const std::string name = onServer->name();
  // PostgreSQL does not let a session close its own database to connections, so the command comes
  // from a second database.
  const ServerDatabase beside;
  ASSERT_EQ(beside.ask("ALTER DATABASE " + name + " ALLOW_CONNECTIONS false"), "");
  // New sessions are forbidden before the old ones end. The other way round, the program could
  // connect again in between and get its answer.
  beside.ask("SELECT pg_terminate_backend(pid) FROM pg_stat_activity WHERE datname = '" + name + "'");
  bool isFree = false;
  EXPECT_NE(answer([&] { isFree = place.isFree(); }), S_OK);
  EXPECT_NE(pendingError().find(name), std::string::npos);
  EXPECT_FALSE(isFree);
}

// Who has two files for one server, or writes a table's whole name, means the same table.
TEST_F(GeodatabaseOnServer, PlacesAreTheSameHoweverTheyAreWritten) {
  ASSERT_EQ(
      ask(R"(CREATE TABLE "it's ""odd""" (id int); CREATE TABLE "Roads" (id int); CREATE TABLE roads (id int))"),
      "");
  const fs::path file = toUtf8(path());
  const std::wstring other = folder.file(L"other.pld"), name = fromUtf8(onServer->name());
  fs::copy_file(file, toUtf8(other));
  const auto in = [](const std::wstring& place, const wchar_t* table) {
    return Place::at((place + L"/" + table).c_str(), L"");
  };
  // An exact name wins, so Roads is not roads. ROADS fits neither exactly and has to mean roads.
  // Names that no table has are compared without letter case.
  constexpr struct {
    const wchar_t *one, *other;
    bool same;
  } kCases[] = {{L"Roads", L"Roads", true},
                {L"Roads", L"public.Roads", true},
                {L"Roads", L"roads", false},
                {L"ROADS", L"roads", true},
                {L"it's \"odd\"", L"public.IT'S \"odd\"", true},
                {L"new", L"public.NEW", true},
                {L"new", L"newer", false}};
  for (const auto& each : kCases) {
    EXPECT_EQ(in(path(), each.one) == in(other, each.other), each.same)
        << toUtf8(each.one) << toUtf8(each.other);
    EXPECT_EQ(in(path(), each.one) == in(path(), each.other), each.same) << toUtf8(each.other);
  }
  EXPECT_TRUE(in(path(), L"Roads") == in(path(), (name + L".public.Roads").c_str()));
  EXPECT_TRUE(Place::of(workspace.get()) == Place::at(other.c_str(), L""));
}

}  // namespace
}  // namespace qiro::test
