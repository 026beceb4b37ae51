// Packages answer as the project did at home, and packing says what is really so: each case is packed alone, moves
// away, and runs when all that it was made of is gone.
#include "tests/consolidation/registered.h"
#include "tests/consolidation/scriptpacking.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;

// Goes before each script. DATA starts from the script's own place, so it follows the script into
// a package, while paths written with HOME are fixed text that packing has to deal with.
constexpr const char* kBefore =
    "import glob, os, tovask\nhere = os.path.dirname(os.path.abspath(__file__))\nDATA = os.path.join(here, 'data')\n"
    "def rows(data): return len(list(tovask.SearchCursor(data)))\n";
// Goes behind each script, which therefore has to leave its result in "told". The answer is the
// text Python makes of it, such as "[3, 3]" for a list.
constexpr const char* kBehind = "\ntovask.SetParameterAsText(2, str(told))\n";

// One script with its expected answer. It holds bare pointers, so texts that are built at run time
// must outlive the call that takes the case.
struct Case {
  const char* name;
  const char* script;
  const char* answer;
  const char* warning = "";  // what packing says; else it says nothing
};
// The numbers come from the files of the first test: trees.txt says 4 in 2024 and 5 in 2025, so
// the glob with the link "latest" gives 4, 5, 5. Both lots.shp and the points of city.gdb have 3
// rows, and b.csv has 2, its header not counted.
constexpr Case kFolders[] = {
    {"Linked",  // "latest" leads to "2025"
     "told = [open(each).read() for each in sorted(glob.glob(DATA + '/years/*/trees.txt'))]",
     "['4', '5', '5']", "the data is there twice"},
    {"LinkedByName",
     "told = [open(DATA + '/years/%s/trees.txt' % each).read() for each in ('2024', 'latest')]", "['4', '5']",
     "the data is there twice"},
    {"LinkedDatabase",  // "last" leads to "city"
     "told = [rows(each + '/points') for each in sorted(glob.glob(DATA + '/bases/*.gdb'))]", "[3, 3]",
     "the data is there twice"},
    {"Turning", "told = rows(DATA + '/round/self/lots.shp')", "3",
     "the data is there twice"},  // "self" is "round"
    {"TurningWhole", "told = rows('HOME/data/round/self/lots.shp')", "3"},
    {"SpelledInTwoWays",
     "tovask.Exists('HOME/data/bases/city.gdb/Points;HOME/data/bases/city.gdb/points')\n"
     "told = [rows(each) for each in ('HOME/data//round/lots.shp', 'HOME/data/round/lots.shp', "
     "'HOME/data/bases/city.gdb/Points')]",
     "[3, 3, 3]"},
    {"OtherLetters",
     "tovask.env.workspace = '%packageWorkspace%/DATA/Round'\n"
     "told = rows('LOTS.shp'), rows(DATA + '/Bases/CITY.gdb/points')",
     "(3, 3)"},
    {"Texts",
     "told = [open(each).read() for each in sorted(glob.glob(DATA + '/notes/*'))], rows(DATA + '/notes/b.csv')",
     "(['', 'n,m\\n1,x\\n2,y\\n', 'Integer,String\\n', '{}', 'd'], 2)"},
    {"TextsByPath", "told = open('HOME/data/notes/d e.md').read(), rows('HOME/data/notes/b.csv')",
     "('d', 2)"},
    {"TriedToolbox", "try: tovask.AddToolbox('HOME/older.pyt')\nexcept Exception: pass\ntold = 'on'", "on",
     "older.pyt"},
    {"Tried", "try: import older\nexcept SyntaxError: older = 'none'\ntold = older", "none",
     "older.py' goes along as it is"},
};

// The folder "town" plays the project's home. A test fills it, calls take() for each case, and may
// then remove it and run the packed tools from where moved() finds them. What still answers then
// cannot have read from home.
class AtHome : public ScriptPacking {
 protected:
  void SetUp() override {
    ScriptPacking::SetUp();
    for (const char* const each :
         {"town/data/years/2024", "town/data/years/2025", "town/data/round", "town/data/notes", "user's"})
      fs::create_directories(folder.path() / each);
  }
  // The stream is a temporary that closes at the end of the statement, so the text is on disk when
  // the next step reads it. Folders in the path must exist already.
  void write(const std::string& file, const std::string& text) const { std::ofstream(home / file) << text; }
  // Runs it at home, and packs it.
  void take(const Case& each) {
    const std::string name = each.name;
    std::string text = std::string(kBefore) + each.script + kBehind;
    // Puts the real path in for each HOME. The search starts over every time, so it needs a home
    // path that does not contain "HOME" itself.
    for (std::size_t at; (at = text.find("HOME")) != text.npos;) text.replace(at, 4, home.string());
    write(name + ".py", text);
    const auto toolbox = newToolbox(home, each.name);
    addTool(*toolbox, each.name, home / (name + ".py"));
    // Run before packing, so that a wrong script shows up as "at home" and is not mistaken for a
    // fault of the package.
    EXPECT_EQ(runTool(home / (name + ".tbx"), each.name), each.answer) << name << " at home";
    const std::string told = pack(toolbox, folder.path() / name);
    // An expected warning has to occur somewhere in what was said; without one, packing must say
    // nothing at all.
    if (*each.warning)
      EXPECT_NE(told.find(each.warning), std::string::npos) << name << ": " << told;
    else
      EXPECT_EQ(told, "") << name;
    moveAway(name);
  }
  void moveAway(const std::string& name) const {
    // After the renaming, a path that leads into the package under its first name finds nothing,
    // so only paths relative to the package still work.
    fs::rename(folder.path() / name, folder.path() / (name + " moved"));
  }
  fs::path moved(const std::string& name) const {
    // For "Linked" this is "Linked moved/v105/Linked.tbx" in the test's folder.
    return folder.path() / (name + " moved/v105") / (name + ".tbx");
  }

  // Can start from folder because that belongs to the base class, which is constructed first.
  const fs::path home = folder.path() / "town";
};

TEST_F(AtHome, ScriptsFindWhatTheirFoldersHold) {
  createPoints(L"points", 3);
  // Lets go of the open database before its folder is renamed further down.
  workspace.reset(), features.reset();
  run("ogr2ogr '" + (home / "data/round/lots.shp").string() + "' '" + file() + "' points");
  // The two older files use the print statement, which is a syntax error in Python 3. That is what
  // sends "Tried" into its except branch and makes it answer "none".
  for (const auto& [name, text] : {std::pair{"data/years/2024/trees.txt", "4"},
                                   {"data/years/2025/trees.txt", "5"},
                                   {"data/notes/a.txt", ""},
                                   {"data/notes/b.csv", "n,m\n1,x\n2,y\n"},
                                   {"data/notes/b.csvt", "Integer,String\n"},
                                   {"data/notes/c.json", "{}"},
                                   {"data/notes/d e.md", "d"},
                                   {"older.pyt", "print 'of another Python'\n"},
                                   {"older.py", "print 'of another Python'\n"}})
    write(name, text);
  fs::create_directory(home / "data/bases"),
      fs::rename(folder.path() / "city.gdb", home / "data/bases/city.gdb");
  // Link targets are relative to the folder of the link. "self" leads back to the folder that it
  // is in, so whoever follows links without remembering where they have been would never finish.
  fs::create_directory_symlink("city.gdb", home / "data/bases/last.gdb");
  fs::create_directory_symlink("2025", home / "data/years/latest");
  fs::create_directory_symlink(".", home / "data/round/self");
  // All cases are packed while home still exists, and only then is it removed for all of them at
  // once.
  for (const Case& each : kFolders) take(each);
  fs::remove_all(home);
  for (const Case& each : kFolders) EXPECT_EQ(runTool(moved(each.name), each.name), each.answer) << each.name;
}

// So its script is there already when it is packed.
TEST_F(AtHome, ToolsMayHaveTheirOwnFolderAsAValue) {
  write("notes.txt", "two words"),
      write("Read.py", std::string(kBefore) +
                           "told = open(os.path.join(tovask.GetParameterAsText(1), 'notes.txt')).read()" +
                           kBehind);
  ComPtr<IGPTool> tool;
  const auto toolbox = newToolbox(home, "Read");
  addTool(*toolbox, "Read", home / "Read.py");
  ASSERT_OK(toolbox->OpenTool(L"Read", tool.out()));
  ComPtr<IArray> parameters;
  ASSERT_OK(tool->get_ParameterInfo(parameters.out()));
  // The value is home itself, the folder that holds Read.py as well as notes.txt.
  const auto place = parameterOf(L"place", L"DEFolder", valueOf(L"DEFolder", home.wstring().c_str()),
                                 qiroGPParameterTypeOptional);
  // Taking one out and putting the other in at the same index keeps the order: the script reads
  // parameter 1, and kBehind still writes to parameter 2.
  ASSERT_OK(parameters->Remove(1));
  ASSERT_OK(parameters->Insert(1, place.get()));
  ASSERT_OK(query<IGPToolParameters>(tool)->putref_Parameters(parameters.get()));
  // The tool runs from the toolbox file, so the new parameter has to be stored before runTool.
  ASSERT_OK(tool->Store());
  EXPECT_EQ(runTool(home / "Read.tbx", "Read"), "two words");
  pack(toolbox, folder.path() / "Read"), moveAway("Read"), fs::remove_all(home);
  EXPECT_EQ(runTool(moved("Read"), "Read"), "two words");
}

// Tables of other programs may have names that packages correct, and then these may be those of others.
TEST_F(AtHome, ScriptsFindTablesWhoseNamesAreCorrected) {
  // Each table has its own number of rows, 2, 3 and 4, so an answer shows which table was really
  // read. Mixing up "lots-2 x" and "lots_2_x" would give 3 for 2 or the reverse.
  constexpr Case cases[] = {
      {"Whole", "told = rows('HOME/data/land.gpkg/lots-2 x'), rows('HOME/data/land.gpkg/lots_2_x')",
       "(2, 3)"},
      {"Joined",
       "told = [rows(os.path.join(DATA, 'land.gpkg', each)) for each in ('lots-2 x', 'lots_2_x', 'new (a)')]",
       "[2, 3, 4]"},
      {"Among",
       "told = [rows(each) for each in 'HOME/data/land.gpkg/new (a);HOME/data/land.gpkg/lots_2_x'.split(';')]",
       "[4, 3]"},
  };
  const std::string land = (home / "data/land.gpkg").string();
  // Nine points are enough for the largest limit below, 4.
  createPoints(L"points", 9);
  // The update adds a table to a database that exists. For the first table there is none yet, so
  // that command fails and the one after || creates the file.
  for (const auto& [name, count] : {std::pair{"lots-2 x", 2}, {"lots_2_x", 3}, {"new (a)", 4}})
    run("ogr2ogr -update '" + land + "' '" + file() + "' points -limit " + std::to_string(count) + " -nln '" +
        name + "' 2>/dev/null || ogr2ogr '" + land + "' '" + file() + "' points -limit " +
        std::to_string(count) + " -nln '" + name + "'");
  for (const Case& each : cases) take(each);
  fs::remove_all(home);
  for (const Case& each : cases) EXPECT_EQ(runTool(moved(each.name), each.name), each.answer) << each.name;
}

// A package has one of them by its name, and a script that puts the other's path together would get that.
TEST_F(AtHome, NamesThatPackagesCannotKeepAreTold) {
  createPoints(L"points", 9);
  // The two databases differ only in the case of one letter, so this needs a file system that
  // tells them apart.
  for (const char* const each : {"towns", "Towns"})
    run("ogr2ogr '" + (home / "data" / each).string() + ".gpkg' '" + file() + "' points");
  // ORDER is a reserved word of SQL, used here as the name of a table.
  run("ogr2ogr -update '" + (home / "data/towns.gpkg").string() + "' '" + file() + "' points -nln order");
  // The same tables named by whole paths bring no warning; the two cases below put the paths
  // together and do.
  take({"Said", "told = rows('HOME/data/towns.gpkg/order'), rows('HOME/data/Towns.gpkg/points')", "(9, 9)"});
  take({"Reserved", "told = rows(os.path.join(DATA, 'towns.gpkg', 'order'))", "9",
        "towns.gpkg/order' together. That has another place in the package"});
  // The expected text leaves out the first letter, so a warning about either "towns" or "Towns"
  // will do.
  take({"Namesakes",
        "told = [rows(os.path.join(DATA, each + '.gpkg', 'points')) for each in ('towns', 'Towns')]",
        "[9, 9]", "owns.gpkg' together. That has another place in the package"});
}

// A path may have blanks in it, and then its first word names nothing.
TEST_F(AtHome, ScriptsNameRegisteredFoldersWithBlanks) {
  const ClassRegistration registration =
      registerClass<KnownStores>(CLSID_DataStoreRegistry, L"test.KnownStores");
  // Lies beside home, not in it, and has a letter outside ASCII as well as a blank.
  const fs::path office = folder.path() / "Büro Ost";
  const std::string place = office.string();
  fs::create_directory(office), std::ofstream(office / "a b.txt") << "ab";
  // Has to be set before the first script is packed; it is static and is cleared at the end so
  // that later tests do not find it.
  KnownStores::folder = fromUtf8(place);
  // The path stands in a string, in parts to be joined, in a comment, in a docstring and in a path
  // that does not exist. The last is never opened: "ab" counts as true in Python, so "or" stops
  // there and the answer stays "ab".
  const std::string scripts[] = {
      "told = open('" + place + "/a b.txt').read()",
      "told = open(os.path.join('" + place + "', 'a b.txt')).read()",
      "told = open('" + place + "/a b.txt').read()  # of " + place + "/a b.txt, as always",
      "'''Reads " + place + " and more.'''\ntold = open('" + place + "/' + 'a b.txt').read()",
      "told = open('" + place + "/a b.txt').read() or '" + place + "/not yet/c.txt'"};
  int number = 0;
  for (const std::string& script : scripts) {
    const std::string name = "Office" + std::to_string(number++);
    // The case points into name and script, which both live until take() returns.
    take({name.c_str(), script.c_str(), "ab"});
  }
  KnownStores::folder.clear();
}

// Whoever asks for one of the two gets that one, and there is one copy, cut or not.
TEST_F(AtHome, ShapefilesAreOneWithTheirTables) {
  createPoints(L"points", 9);
  run("ogr2ogr '" + folder.path().string() + "/lots.shp' '" + file() + "' points");
  consolidation::Options files, cut, rows;
  cut.extent = create<IEnvelope>(CLSID_Envelope);
  // Of the nine points, four are expected inside this extent.
  ASSERT_OK(cut.extent->PutCoords(-1, -1, 3.5, 3.5));
  rows.copyDataA = rows.skipServerSupportTests = true;
  for (const auto& [options, count] : {std::pair{&files, 9}, {&cut, 4}, {&rows, 9}})
    for (const bool isTableFirst : {true, false}) {
      const std::wstring shapefile = folder.file(L"lots.shp"), dbf = folder.file(L"lots.dbf");
      // Each round starts with an empty package, so no copy from the round before can be taken for
      // a new one.
      fs::remove_all(package), fs::create_directory(package);
      ASSERT_OK(
          Packing::pack(isTableFirst ? std::vector{dbf, shapefile} : std::vector{shapefile, dbf}, *options));
      // copies follows the order of the inputs: with the table first, the shapefile is copies[1]
      // and the table copies[0].
      const auto shapes = dataset((package / copies[isTableFirst ? 1 : 0]).wstring()),
                 table = dataset((package / copies[isTableFirst ? 0 : 1]).wstring());
      ASSERT_TRUE(query<IFeatureClass>(shapes)) << copies[0] << " " << copies[1];
      EXPECT_EQ(query<IFeatureClass>(table) != nullptr, options == &rows);  // there is no other table of it
      // Qualified because the count of the loop hides the function of that name.
      EXPECT_EQ(test::count(query<ITable>(shapes).get()), count);
      EXPECT_EQ(test::count(query<ITable>(table).get()), count);
    }
}

class AtHomeWithServer : public AtHome {
 protected:
  // Has the base fixture work with the server, which gives the test below its onServer connection.
  Kind kind() const override { return Kind::server; }
};

// Two schemas have the table, and the connection finds one of them: also in a package, and in a package of that.
TEST_F(AtHomeWithServer, OnServerScriptsFindTheSameTables) {
  // Row counts tell the tables apart: permits has 6 and archive.permits 2, "new permits" has 4 and
  // new_permits 3. An answer of 2 for plain "permits" would mean the wrong schema.
  constexpr Case cases[] = {
      {"Listed",
       "tovask.env.workspace = 'HOME/city.pld'\nfound = tovask.ListFeatureClasses()\ntold = rows('permits')",
       "6", "leads to. It comes along: "},
      {"Named", "told = rows('HOME/city.pld/permits'), rows('HOME/city.pld/archive.permits')", "(6, 2)"},
      {"Corrected", "tovask.env.workspace = 'HOME/city.pld'\ntold = rows('new permits'), rows('new_permits')",
       "(4, 3)"},
  };
  createPoints(L"permits", 6), createPoints(L"payroll", 1);
  // LIKE copies the columns but no rows, so permits_1 and the "new permits" of archive stay empty,
  // and reading one of them by mistake would show as 0.
  ASSERT_EQ(onServer->ask("CREATE SCHEMA archive; CREATE TABLE archive.permits (LIKE permits INCLUDING ALL); "
                          "INSERT INTO archive.permits SELECT * FROM permits LIMIT 2; "
                          "CREATE TABLE permits_1 (LIKE permits INCLUDING ALL); "
                          "CREATE TABLE \"new permits\" (LIKE permits INCLUDING ALL); "
                          "INSERT INTO \"new permits\" SELECT * FROM permits LIMIT 4; "
                          "CREATE TABLE archive.\"new permits\" (LIKE permits INCLUDING ALL); "
                          "CREATE TABLE new_permits (LIKE permits INCLUDING ALL); "
                          "INSERT INTO new_permits SELECT * FROM permits LIMIT 3"),
            "");
  workspace.reset(), features.reset();
  fs::rename(folder.path() / "city.pld", home / "city.pld");
  for (const Case& each : cases) take(each);
  fs::remove_all(home);
  for (const Case& each : cases) {
    EXPECT_EQ(runTool(moved(each.name), each.name), each.answer) << each.name;
    // Packs the toolbox out of the moved package. The target name is free again because moveAway
    // renamed the first package.
    pack(toolboxAt(moved(each.name)), folder.path() / each.name);
    // The first moved package has to go before the second takes its name, as a folder cannot be
    // renamed onto one that is not empty. It also leaves the second package without its source.
    fs::remove_all(folder.path() / (std::string(each.name) + " moved")), moveAway(each.name);
    EXPECT_EQ(runTool(moved(each.name), each.name), each.answer) << each.name << " packed twice";
  }
}

}  // namespace
}  // namespace qiro::test
