/*
 * Pastes files, tables, shapefiles, rasters and whole geodatabases with FolderPaste and looks at
 * what then lies on the disk. The fixture writes and reads small files in the temporary folder and
 * wraps the call, which takes a name object together with the source and target paths. Results are
 * mostly read back with SQLite or the GDAL programs instead of the library under test. Many cases
 * are about refusals: the target must then be as it was, with nothing half written beside it.
 */
#include "qiro/utilities/folderpaste.h"

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>

#include "platform/com/losses.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/sqlite/database.h"
#include "platform/gp/utilities.h"
#include "tests/support/askedtracker.h"
#include "tests/support/geodatabase.h"
#include "tests/support/rasters.h"
#include "tests/support/sizeddata.h"

namespace qiro::test {
namespace {

class FolderPaste : public Geodatabase {
 protected:
  void write(const char* name, const char* text = "x") {
    std::filesystem::create_directories((folder.path() / name).parent_path());
    std::ofstream(folder.path() / name) << text;
  }
  std::string read(const char* name) {
    std::ifstream file(folder.path() / name);
    // A file that is missing or cannot be opened reads as an empty text, so comparisons below also
    // show which files were not written.
    return {std::istreambuf_iterator<char>(file), {}};
  }
  ComPtr<IName> fileName(const wchar_t* name) {
    const auto file = create<IFileName>(CLSID_FileName);
    file->put_Path(folder.file(name).c_str());
    return query<IName>(file);
  }
  // Both paths are taken relative to the temporary folder; tests of relative paths have to call
  // FolderPaste themselves.
  HRESULT paste(const ComPtr<IName>& name, const wchar_t* from, const wchar_t* to) {
    return GeoprocessingUtil::FolderPaste(name.get(), folder.file(from), nullptr, folder.file(to));
  }
};

TEST_F(FolderPaste, CopiesFilesWithTheirMetadata) {
  write("a.lyr"), write("a.lyr.xml", "about a"), write("b.lyr", "old");
  EXPECT_OK(paste(fileName(L"a.lyr"), L"a.lyr", L"b.lyr"));
  // The x is the new content in place of "old", and the rest is the metadata, which went along
  // under the new name.
  EXPECT_EQ(read("b.lyr") + read("b.lyr.xml"), "xabout a");
  // A folder under the name of the metadata file makes writing it impossible.
  std::filesystem::create_directory(folder.path() / "c.lyr.xml");
  EXPECT_EQ(paste(fileName(L"a.lyr"), L"a.lyr", L"c.lyr"), E_FAIL);  // its metadata cannot be written
  // Pasting a file onto itself must fail before the target is opened for writing, or the content
  // would be lost.
  EXPECT_EQ(paste(fileName(L"a.lyr"), L"a.lyr", L"a.lyr"), E_FAIL);
  EXPECT_EQ(read("a.lyr"), "x");
}

// What describes a table comes with it, in place of what described the one there, and changes no other data.
TEST_F(FolderPaste, TextTablesAreDescribedByTheirOwnFiles) {
  write("a.csv", "n\n1\n"), write("a.csvt", "Integer"), write("a.cpg", "CP1252"), write("a.prj", "system");
  write("b.csv", "o"), write("b.csvt", "Date"), write("b.cpg", "CP437");
  write("c.shp"), write("c.dbf"), write("d.csv", "n\n2\n"), write("map.tab", "!table\n!version 300\n\n");
  EXPECT_OK(paste(fileName(L"a.csv"), L"a.csv", L"b.csv"));
  // Read in one go: the rows of a.csv, its types, its encoding and its system. Date and CP437,
  // which described the old b.csv, are gone.
  EXPECT_EQ(read("b.csv") + read("b.csvt") + read("b.cpg") + read("b.prj"), "n\n1\nIntegerCP1252system");
  EXPECT_OK(paste(fileName(L"a.csv"), L"a.csv", L"c.csv"));
  // The others would tell of the shapes.
  EXPECT_EQ(read("c.csvt") + read("c.cpg") + read("c.prj"), "Integer");
  EXPECT_OK(paste(fileName(L"d.csv"), L"d.csv", L"b.csv"));
  // d.csv has no files that describe it, so those left by the paste before must go as well, or its
  // rows would be read as Integer in CP1252.
  EXPECT_EQ(read("b.csv") + read("b.csvt") + read("b.cpg"), "n\n2\n");

  ComPtr<IName> map;  // a map of another program: its rows lie elsewhere
  ASSERT_OK(
      create<IGPUtilities>(CLSID_GPUtilities)->GetNameForPath(folder.file(L"map.tab").c_str(), map.out()));
  EXPECT_TRUE(FAILED(paste(map, L"map.tab", L"copy.tab")));
  EXPECT_TRUE(FAILED(paste(fileName(L"a.csv"), L"a.csv", L"a.xlsx")));  // no workbook either
  EXPECT_FALSE(std::filesystem::exists(folder.path() / "a.xlsx"));
  EXPECT_FALSE(std::filesystem::exists(folder.path() / "copy.tab"));
}

TEST_F(FolderPaste, SaysWhichShapefileIsInTheWay) {
  // Both shapefiles have to exist beforehand: one is the source, the other is in the way.
  for (const wchar_t* const name : {L"a.shp", L"b.shp"})
    writeSized(Place::at(folder.file(name).c_str(), L"", DataKind::features), DataKind::features, 3);
  ComPtr<IName> shapes;
  ASSERT_OK(
      create<IGPUtilities>(CLSID_GPUtilities)->GetNameForPath(folder.file(L"a.shp").c_str(), shapes.out()));
  EXPECT_TRUE(FAILED(paste(shapes, L"a.shp", L"b.shp")));
  // The closing quote is part of the search, so the path in the message has to end with the name
  // of the target.
  EXPECT_NE(pendingError().find("b.shp' exists already"), std::string::npos);
}

// What is written but lies in the log yet comes along, and the original keeps its locks.
TEST_F(FolderPaste, CopiesOpenGeodatabasesInAFolder) {
  const auto points = createPoints(L"points", 3);
  write("project/notes.txt");
  // An ordinary folder inside the geodatabase has to be copied along with the data.
  std::filesystem::rename(folder.path() / "project", folder.path() / "city.gdb" / "project");
  EXPECT_OK(paste(fileName(L"city.gdb"), L"city.gdb", L"copy.gdb"));
  EXPECT_EQ(askSqlite((folder.path() / "copy.gdb/geodatabase.gpkg").string(), "SELECT count(*) FROM points"),
            "3");
  EXPECT_EQ(read("copy.gdb/project/notes.txt"), "x");

  // The target lies inside the source, so a copy would meet itself on the way and never come to an
  // end.
  EXPECT_EQ(paste(fileName(L"city.gdb"), L"city.gdb", L"city.gdb/project/city"), E_FAIL);
  // The one entry is notes.txt; a copy that was begun and given up would show as a second.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path() / "city.gdb/project"), {}), 1);
  const auto folders = create<IWorkspaceFactory>(CLSID_ShapefileWorkspaceFactory);
  ComPtr<IWorkspace> opened;
  ComPtr<IName> name;
  ASSERT_OK(folders->OpenFromFile(folder.file(L"city.gdb").c_str(), 0, opened.out()));
  ASSERT_OK(query<IDataset>(opened)->get_FullName(name.out()));
  // The factory has a Copy of its own, which has to refuse the same target.
  EXPECT_TRUE(FAILED(folders->Copy(query<IWorkspaceName>(name).get(),
                                   folder.file(L"city.gdb/project").c_str(), nullptr, nullptr)));
}

// The log of a program that died beside the old one would be played into the new one.
TEST_F(FolderPaste, ReplacesGeodatabasesThatDiedWithTheirLog) {
  createPoints(L"points", 500);
  // This connection stays open while the files are copied. Closing the last one would move the log
  // into the database and remove it, and the copy would not look like that of a program that died.
  store::Database old(fromUtf8(file()), store::Database::Mode::open);
  old.run("PRAGMA journal_mode = WAL; DELETE FROM points");
  // The empty ending stands for the database, "-wal" for its log, which still holds the deletion.
  for (const std::string ending : {"", "-wal"}) {
    std::filesystem::copy_file(file() + ending, (folder.path() / "b.gpkg").string() + ending);
  }
  ASSERT_EQ(
      askSqlite((folder.path() / "a.gpkg").string(), "CREATE TABLE new (a); INSERT INTO new VALUES (7)"), "");
  // Without a log that has content the test would pass and show nothing.
  ASSERT_GT(std::filesystem::file_size(folder.path() / "b.gpkg-wal"), 0);
  EXPECT_OK(paste(fileName(L"a.gpkg"), L"a.gpkg", L"b.gpkg"));
  // SQLite ties a log to its database by name alone. If b.gpkg-wal stayed, its pages could end up
  // in the new file, which the integrity check or the missing 7 would show.
  EXPECT_EQ(askSqlite((folder.path() / "b.gpkg").string(), "PRAGMA integrity_check; SELECT a FROM new"),
            "ok\n7");
}

TEST_F(FolderPaste, ReplacesNoGeodatabaseInUse) {
  const std::string used = (folder.path() / "b.gpkg").string();
  askSqlite((folder.path() / "a.gpkg").string(), "CREATE TABLE new (a)");
  askSqlite(used, "PRAGMA journal_mode = WAL; CREATE TABLE old (a)");
  {
    // An open connection is enough to count as use, even though it reads nothing here. It ends
    // with the block, after which the same paste has to succeed.
    store::Database reader(folder.file(L"b.gpkg"), store::Database::Mode::open);
    EXPECT_EQ(paste(fileName(L"a.gpkg"), L"a.gpkg", L"b.gpkg"), E_FAIL);
    EXPECT_EQ(askSqlite(used, "SELECT name FROM sqlite_schema"), "old");
  }
  EXPECT_OK(paste(fileName(L"a.gpkg"), L"a.gpkg", L"b.gpkg"));
  EXPECT_EQ(askSqlite(used, "SELECT name FROM sqlite_schema"), "new");
}

TEST_F(FolderPaste, CopiesDatasetsAndWorkspacesUnderTheWantedName) {
  ComPtr<IName> points, all;
  ASSERT_OK(query<IDataset>(createPoints(L"points", 3))->get_FullName(points.out()));
  ASSERT_OK(query<IDataset>(workspace)->get_FullName(all.out()));
  // new.gdb does not exist yet and is made on the way. The ending of places.any is dropped, so the
  // table is called places.
  EXPECT_OK(paste(points, L"city.gdb/points", L"new.gdb/places.any"));
  const auto count = [&](const char* file, const char* table) {
    return askSqlite((folder.path() / file / "geodatabase.gpkg").string(),
                     std::string("SELECT count(*) FROM ") + table);
  };
  EXPECT_EQ(count("new.gdb", "places"), "3");
  // Code 80 is ERROR_FILE_EXISTS. A whole geodatabase is not merged into one that is there, whose
  // places keep their 3 rows.
  EXPECT_EQ(paste(all, L"city.gdb", L"new.gdb"), HRESULT_FROM_WIN32(80));
  EXPECT_EQ(count("new.gdb", "places"), "3");
  EXPECT_OK(paste(all, L"city.gdb", L"town.gdb"));
  EXPECT_EQ(count("town.gdb", "points"), "3");
  // The source is a folder and the target would be a single file, so a new name alone does not
  // make the copy.
  EXPECT_EQ(paste(all, L"city.gdb", L"town.gpkg"), E_FAIL);
}

// Who is killed on the way leaves nothing under the name: others would find a table without rows.
TEST_F(FolderPaste, PutsShapefilesInTheirPlaceWhenTheyAreWhole) {
  createPoints(L"points", 3000);
  // SQLite connections must not be carried over a fork, so none may be open when the child starts.
  closeWorkspace();
  std::filesystem::create_directory(folder.path() / "files");
  // The name is looked up inside, so that the child and later the parent each open the geodatabase
  // for themselves.
  const auto pasteAll = [&] {
    ComPtr<IName> points;
    EXPECT_OK(create<IGPUtilities>(CLSID_GPUtilities)
                  ->GetNameForPath(folder.file(L"city.gdb/points").c_str(), points.out()));
    return paste(points, L"city.gdb/points", L"files/points.shp");
  };
  const pid_t child = fork();
  if (child == 0) {
    // The paste asks this tracker whether to go on. It gets true while the number is below 3; then
    // the process kills itself in the middle of the work, without any chance to tidy up.
    const auto killer = make<AskedTracker>([](int time) { return time < 3 || ::raise(SIGKILL) != 0; });
    const RunningTracker running(killer.get());
    pasteAll();
    // Reached only if the paste ends without being killed. It keeps the child from running the
    // rest of the tests, and the parent then fails because no signal ended it.
    _exit(0);
  }
  int ended = 0;
  waitpid(child, &ended, 0);
  ASSERT_TRUE(WIFSIGNALED(ended));
  // ls leaves out names that begin with a dot, so what counts here is that nothing shows under an
  // ordinary name.
  EXPECT_EQ(run("ls '" + (folder.path() / "files").string() + "'"), "");
  // What the killed child left must not stand in the way of a second attempt.
  EXPECT_OK(pasteAll());
  EXPECT_NE(
      run("ogrinfo -so -al '" + (folder.path() / "files/points.shp").string() + "'").find("Count: 3000"),
      std::string::npos);
}

// Whatever a dataset comes from, a geodatabase takes it in, and one that has a name already keeps its place.
TEST_F(FolderPaste, BringsFilesIntoGeodatabasesAndReplacesNone) {
  const auto nameAt = [&](const wchar_t* path) {
    ComPtr<IName> name;
    EXPECT_OK(create<IGPUtilities>(CLSID_GPUtilities)->GetNameForPath(folder.file(path).c_str(), name.out()));
    return name;
  };
  createPoints(L"points", 3);
  std::filesystem::create_directory(folder.path() / "files");
  run("ogr2ogr '" + (folder.path() / "files/roads.shp").string() + "' '" +
      sampleData("africa.gpkg").string() + "' countries");
  write("files/towns.csv", "name,size\nRiga,600\n"), write("files/plan.pdf");
  run("gdal_create -outsize 2 2 -burn 5 -a_srs EPSG:4326 -a_ullr 0 2 2 0 " +
      (folder.path() / "files/relief.tif").string());
  run("gdal_create -outsize 2 2 -burn 7 -a_srs EPSG:4326 -a_ullr 0 2 2 0 " +
      (folder.path() / "files/other.tif").string());
  // The cases run in this order and build on each other: relief comes into city.gdb in the second
  // and is therefore refused in the tenth. The made path can differ from the target, as towns.csv
  // becomes the table towns.
  const struct {
    const wchar_t *from, *to, *made;  // null: refused
  } cases[] = {
      {L"files/roads.shp", L"city.gdb/roads", L"city.gdb/roads"},
      {L"files/relief.tif", L"city.gdb/relief", L"city.gdb/relief"},
      {L"files/towns.csv", L"city.gdb/towns.csv", L"city.gdb/towns"},
      {L"files/plan.pdf", L"city.gdb/plan.pdf", nullptr},
      {L"files/roads.shp", L"new.gdb/roads", L"new.gdb/roads"},
      {L"files/relief.tif", L"other.gdb/relief", L"other.gdb/relief"},
      {L"files/roads.shp", L"city.gdb/inner/roads", nullptr},
      {L"files/roads.shp", L"city.gdb/points", nullptr},
      {L"files/relief.tif", L"files/other.tif", nullptr},
      {L"files/relief.tif", L"city.gdb/relief", nullptr},
      {L"files/relief.tif", L"files/copy.tif", L"files/copy.tif"},
  };
  for (const auto& [from, to, made] : cases) {
    SCOPED_TRACE(narrow(from) + std::string(" to ") + narrow(to));
    // Drops what an earlier call left behind, so that a message found after a refusal belongs to
    // this case.
    pendingError();
    const HRESULT pasted = paste(nameAt(from), from, to);
    EXPECT_EQ(SUCCEEDED(pasted), made != nullptr) << pendingError();
    if (made)
      EXPECT_NE(Place::at(folder.file(made), L"").kind(), DataKind::nothing);
    else
      EXPECT_NE(pendingError(), "");
  }
  const auto here = std::filesystem::current_path();
  // Targets without a folder are taken from the current one, which belongs to the whole process
  // and has to be put back. EXPECT instead of ASSERT in between makes sure that line is reached.
  std::filesystem::current_path(folder.path());
  EXPECT_OK(GeoprocessingUtil::FolderPaste(nameAt(L"files/roads.shp").get(), L"files/roads.shp", nullptr,
                                           L"mine.shp"));
  EXPECT_OK(GeoprocessingUtil::FolderPaste(nameAt(L"files/roads.shp").get(), L"files/roads.shp", nullptr,
                                           L"mine.gdb/roads"));
  std::filesystem::current_path(here);
  EXPECT_TRUE(std::filesystem::exists(folder.path() / "mine.shp"));
  // Files with these endings or this name inside a geodatabase folder would mean that the source
  // was put there as a file instead of being taken in as data.
  const auto isLoose = [](const auto& entry) {
    const std::string ending = entry.path().extension();
    return ending == ".shp" || ending == ".csv" || ending == ".pdf" ||
           entry.path().filename().string().starts_with("relief.");
  };
  for (const char* const geodatabase : {"city.gdb", "new.gdb", "other.gdb"}) {
    for (const auto& entry : std::filesystem::directory_iterator(folder.path() / geodatabase))
      EXPECT_FALSE(isLoose(entry)) << entry.path();
  }
  // The pixels of other.tif were made with 7 and those of relief.tif with 5, so a 7 shows that the
  // refused paste wrote nothing.
  EXPECT_NE(
      run("gdallocationinfo -valonly " + (folder.path() / "files/other.tif").string() + " 0 0").find('7'),
      std::string::npos);
}

// Who asks for a folder gets a geodatabase, which has an ending of its own, and names lose theirs.
TEST_F(FolderPaste, TellsWhereTheCopyLies) {
  ComPtr<IName> points;
  ASSERT_OK(query<IDataset>(createPoints(L"points", 3))->get_FullName(points.out()));
  // The third text is what the message must contain. With "town/" the folder turns into town.gdb,
  // and wells.2023 turns into wells; the closing quote rules out a longer name.
  for (const auto& [place, name, copy] : {std::tuple{L"town/", L"places", "town.gdb/places'"},
                                          std::tuple{L"town.gdb/", L"wells.2023", "town.gdb/wells'"}}) {
    std::string told;
    {
      // Sentences are collected while this object lives, so it has to stand around the paste and
      // end before they are read.
      const Losses losses(name, [&](const std::wstring& sentence) { told += narrow(sentence); });
      EXPECT_OK(paste(points, L"city.gdb/points", (std::wstring(place) + name).c_str()));
    }
    EXPECT_NE(told.find(copy), std::string::npos) << told;
  }
}

TEST(CopyMarks, AreFoundAtTheEnd) {
  const struct {
    const wchar_t* name;
    int found;
  } cases[] = {{L"roads - copy", 1}, {L"roads - Copy12", 1}, {L"roads - Copy0", 0}, {L"roads - Copy of", 0}};
  for (const auto& [name, found] : cases) {
    String prefix;
    EXPECT_EQ(GeoprocessingUtil::NameContainsCopyString(name, L" - Copy", prefix), found) << narrow(name);
    // The prefix is given even where no mark is found: "roads - Copy of" counts as 0 and still
    // yields roads. So the result, not the prefix, tells whether there is a mark.
    EXPECT_EQ(prefix, L"roads");
  }
  String text = L" [a] ";
  // The blanks outside the brackets go as well as the brackets.
  GeoprocessingUtil::StripDelimiters(text, L'[', L']');
  EXPECT_EQ(text, L"a");
}

}  // namespace
}  // namespace qiro::test
