// Scripts as people write them, in packages: they do what they did, or packing has named the line that does not.
#include "tests/consolidation/scriptpacking.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;

constexpr const char* kBefore =
    "import os, sys, tovask\ntovask.env.overwriteOutput = True\nhere = os.path.dirname(os.path.abspath(__file__))\n"
    "def rows(data, where=''): return len(list(tovask.SearchCursor(data, where)))\n";
constexpr const char* kBehind = "\ntovask.SetParameterAsText(2, str(told))\n";

struct Case {
  const char* name;
  const char* script;  // HOME is the toolbox's folder, OTHER one elsewhere
};
constexpr Case kCases[] = {
    {"Words",
     "data = {'points': 'HOME/data/city.gdb/points'}\n"
     "told = [name for name in data if os.path.basename(data[name]) == name], 'north'.upper()"},
    {"FieldsLikeOutputs",
     "tovask.CopyFeatures_sample('HOME/data/city.gdb/points', 'HOME/data/city.gdb/NUM')\n"
     "told = [row.NUM for row in tovask.SearchCursor('HOME/data/city.gdb/NUM', 'NUM > 2')]"},
    {"OneNameInTwoFolders",
     "for name, where in ('a', 'NUM < 2'), ('b', 'NUM > 1'):\n"
     "    tovask.CopyFeatures_sample('HOME/data/city.gdb/points', 'HOME/made/%s/part.shp' % name, where)\n"
     "told = rows('HOME/made/a/part.shp'), rows('HOME/made/b/part.shp')"},
    {"NewGeodatabases",
     "for name in 'ab': tovask.CreateFileGDB_management('HOME/made', name)\n"
     "tovask.CopyFeatures_sample('HOME/data/city.gdb/points', 'HOME/made/a.gdb/x')\n"
     "told = sorted(name for name in os.listdir('HOME/made') if name.endswith('.gdb'))"},
    {"Writer",
     "tovask.CopyFeatures_sample('HOME/data/city.gdb/points', 'HOME/data/last.shp', 'NUM < 2')\n"
     "told = rows(os.path.join(here, '..', 'data', 'last.shp'))"},
    {"Reader", "told = rows(tovask.GetParameterAsText(1))"},  // what that has written
    {"Template",
     "out = os.path.join(tovask.GetParameterAsText(0), 'report.txt')\n"
     "with open(out, 'w') as file: file.write(open(os.path.join(here, 'report.txt')).read() + '!')\n"
     "told = open(out).read() + open(os.path.join(here, 'report.txt')).read()"},
    {"Log",
     "with open('HOME/data/log.txt', 'a') as file: file.write('more ')\ntold = open('HOME/data/log.txt').read()"},
    {"Workspace",
     "import glob\ntovask.env.workspace = 'HOME/data/shp'\nplace = tovask.env.workspace\n"
     "told = [os.path.basename(each) for each in sorted(glob.glob(os.path.join(place, '*.shp')))]\n"
     "told += sorted(tovask.ListFeatureClasses()) + [rows('north.shp'), place == os.path.join(os.path.dirname(here), 'data/shp')]"},
    {"Composed",
     "class Places: shapes = 'HOME/data/shp'\n"
     "def path(name, folder=Places.shapes): return f'{folder}/{name}.shp'\n"
     "told = [rows(path(name)) for name in 'north south'.split()]\n"
     "told += [rows('%s/data/shp/%s.shp' % ('HOME', name)) for name in ('north', 'south')]\n"
     "told += [rows(each) for each in 'HOME/data/shp/north.shp;HOME/data/city.gdb/points'.split(';')]"},
    {"NamedByUsers",
     "tovask.env.workspace = 'HOME/data/city.gdb'\ntold = rows(tovask.GetParameterAsText(3))"},
    {"OwnPlace",
     "import inspect, pathlib\nup = lambda file: os.path.dirname(os.path.dirname(os.path.abspath(file)))\n"
     "told = [open(os.path.join(up(each), 'names.txt')).read() for each in (__file__, sys.argv[0],\n"
     "        inspect.getfile(inspect.currentframe()))]\n"
     "told += [(pathlib.Path(__file__).resolve().parents[1] / 'names.txt').read_text()]"},
    {"Modules",
     "import importlib, subprocess, words.german\nsys.path.append(os.path.join(here, 'more'))\nimport deep\n"
     "plug = importlib.import_module('plug_' + 'in'[:2])\n"
     "child = subprocess.run([sys.executable, os.path.join(here, 'child.py')], capture_output=True, text=True)\n"
     "told = words.german.text, deep.text, plug.text, child.stdout"},
    {"OtherNames",
     "import tovask as gp\nfrom os import path as os_path\n"
     "def place(short=False): return'HOME/names.txt'if short else'HOME/data/log.txt'\n"
     "told = open(place(True)).read()"},
    {"PlacesOfAll",
     "told = '/dev/null', '/proc/self', '/etc/hosts', '/usr/bin', '/tmp', os.path.exists('/dev/null')"},
    {"Elsewhere",
     "told = rows('OTHER/gis/lots.shp'), sorted(os.listdir('OTHER/notes')), "
     "open(os.path.join('OTHER', 'notes', 'b.txt')).read()"},
};

class PackedScripts : public ScriptPacking {
 protected:
  void SetUp() override {
    ScriptPacking::SetUp();
    createPoints(L"points", 5), createPoints(L"wells", 3);
    workspace.reset(), features.reset();
    for (const char* const name : {"scripts/words", "scripts/more", "data/shp", "made/a", "made/b"})
      fs::create_directories(home / name);
    for (const char* const name : {"gis", "notes"}) fs::create_directories(other / name);
    fs::rename(folder.path() / "city.gdb", home / "data/city.gdb");
    const std::string points =
        "' '" + (home / "data/city.gdb/geodatabase.gpkg").string() + "' points -where 'NUM < ";
    for (const auto& [file, most] : {std::pair{home / "data/shp/north.shp", "4'"},
                                     {home / "data/shp/south.shp", "2'"},
                                     {home / "data/last.shp", "9'"},
                                     {other / "gis/lots.shp", "3'"}})
      test::run("ogr2ogr '" + file.string() + points + most);
    write(home / "names.txt", "names"), write(home / "data/log.txt", "log "),
        write(home / "scripts/report.txt", "R");
    write(home / "scripts/words/__init__.py", ""), write(home / "scripts/words/german.py", "text = 'und'\n");
    write(home / "scripts/more/deep.py", "text = 'deep'\n"),
        write(home / "scripts/plug_in.py", "text = 'in'\n");
    write(home / "scripts/child.py", "print('child')\n");
    write(other / "notes/a.txt", "a"), write(other / "notes/b.txt", "b");
    fs::create_directories(folder.path() / "user's");
    toolbox = newToolbox(home, "Town");
  }
  void write(const fs::path& file, std::string text) {
    for (const auto& [name, place] : {std::pair{"HOME/", home}, {"'HOME", home}, {"OTHER", other}})
      for (std::size_t at; (at = text.find(name)) != text.npos;)
        text.replace(at, std::strlen(name),
                     name[0] == '\''  ? "'" + place.string()
                     : name[0] == 'H' ? place.string() + "/"
                                      : place.string());
    std::ofstream(file, std::ios::binary) << text;
  }
  void addTool(const char* name, const std::string& script, bool hasData = true) {
    const fs::path file = home / "scripts" / (std::string(name) + ".py"), data = home / "data/last.shp";
    write(file, script + kBehind);
    ScriptPacking::addTool(*toolbox, name, file,
                           hasData ? valueOf(L"DEFeatureClass", data.wstring().c_str()) : nullptr);
  }
  std::vector<std::string> runAll(const fs::path& file) const {
    std::vector<std::string> told;
    for (const Case& each : kCases) told.push_back(runTool(file, each.name));
    return told;
  }
  const fs::path home = folder.path() / "town", other = folder.path() / "else where";
  ComPtr<IGPToolbox> toolbox;
};

// Nobody may write into the package, and nothing of the old place is left.
TEST_F(PackedScripts, DoWhatTheyDid) {
  const fs::path elsewhere = folder.path() / "only to read",
                 again = folder.path() / "Ann's {new} 100%s package";
  for (const Case& each : kCases) addTool(each.name, std::string(kBefore) + each.script);
  test::run("cp -a '" + home.string() + "' '" + home.string() + ".old'");
  const std::vector<std::string> before = runAll(home / "Town.tbx");
  fs::remove_all(home), fs::rename(home.string() + ".old", home);
  EXPECT_EQ(pack(toolbox, package).find("still names"), std::string::npos);
  EXPECT_FALSE(holds(folder.path().string()));
  toolbox.reset();
  fs::rename(package, elsewhere), fs::remove_all(home), fs::remove_all(other);
  // Who made the package may have put a link into it. What that leads to keeps its rights.
  const fs::path key = folder.path() / "key";
  std::ofstream(key) << "key", fs::permissions(key, fs::perms::owner_read);
  fs::create_symlink(key, elsewhere / "v105/data/city.gdb/key.tif");
  test::run("chmod -R a-w '" + elsewhere.string() + "'");
  const auto bytes = [&] {
    return test::run("cd '" + elsewhere.string() + "' && find . -type f | sort | xargs -d '\n' cksum");
  };
  const std::string untouched = bytes();
  const auto isSame = [&](const fs::path& release) {
    const std::vector<std::string> after = runAll(release / "Town.tbx");
    for (std::size_t i = 0; i < before.size(); ++i) EXPECT_EQ(after[i], before[i]) << kCases[i].name;
  };
  isSame(elsewhere / "v105");
  EXPECT_EQ(bytes(), untouched);
  EXPECT_EQ(fs::status(key).permissions(), fs::perms::owner_read);

  pack(toolboxAt(elsewhere / "v105/Town.tbx"), again);
  test::run("chmod -R u+w '" + elsewhere.string() + "'");
  fs::remove_all(elsewhere);
  isSame(again / "v105");
}

// Each in a package of its own, where no other one brings what it needs.
TEST_F(PackedScripts, DoTheSameAlone) {
  const Case cases[] = {
      {"Shapes", "told = rows('HOME/data/shp/north.shp')"},
      {"Parts",
       "north = 'HOME/data/shp/north'\ntold = rows(north + '.shp'), len(open(north + '.prj').read())"},
      {"Named", "tovask.env.workspace = 'HOME/data/city.gdb'\ntold = rows(tovask.GetParameterAsText(3))"},
      {"Joined",  // the name of what rows() takes means something else here
       "data = os.path.join(here, '..', 'data')\n"
       "told = rows(os.path.join(data, 'city.gdb', tovask.GetParameterAsText(3)))"},
      {"Database",
       "if not os.path.exists('HOME/data/new.gdb'): tovask.CreateFileGDB_management('HOME/data', 'new')\n"
       "tovask.CopyFeatures_sample('HOME/data/shp/north.shp', 'HOME/data/new.gdb/x')\n"
       "told = rows('HOME/data/new.gdb/x')\nimport shutil; shutil.rmtree('HOME/data/new.gdb')"},
      {"ByPath", "import runpy\ntold = runpy.run_path('HOME/scripts/child.py', {}, 'x')['__name__']"},
      {"ByOthers",
       "import sqlite3\nfile = sqlite3.connect('file:HOME/data/all.gpkg?mode=ro', uri=True)\n"
       "told = file.execute('select count(*) from sqlite_master').fetchall(), file.execute('select * from notes').fetchall()"},
      {"ByAddress",
       "import sqlite3\nfolder = 'HOME/data'\n"
       "file = sqlite3.connect('file:' + folder + '/all.gpkg?mode=ro', uri=True)\n"
       "told = file.execute('select * from notes').fetchall()"},
      {"PlainDatabase",
       "import sqlite3\ntold = sqlite3.connect('HOME/data/notes.sqlite').execute('select * from notes').fetchall()"},
      {"OtherEnding", "told = rows('HOME/data/land.sqlite/north')"},
      {"Steps",  // what a function names is used more than once
       "def half(n, m):\n    a = n // m\n    return a | (a * a * m != n)\n"
       "n = 4\ntold = half(n + 1, 2), open('HOME/names.txt').read()"},
      {"BySettings",
       "import configparser\nsettings = configparser.ConfigParser()\nsettings.read(os.path.join(here, 'own.ini'))\n"
       "told = rows(os.path.join(here, '..', settings['all']['data']))"},
      {"Archive",
       "import shutil, zipfile\nfile = shutil.make_archive(os.path.join(tovask.GetParameterAsText(0), 'x'), 'zip', "
       "'HOME/data/shp')\ntold = sorted(zipfile.ZipFile(file).namelist())"},
  };
  write(home / "scripts/own.ini", "[all]\ndata = data/shp/south.shp\n");
  test::run("ogr2ogr '" + (home / "data/all.gpkg").string() + "' '" + (home / "data/shp/north.shp").string() +
            "' && sqlite3 '" + (home / "data/all.gpkg").string() +
            "' \"create table notes(a); insert into notes values ('mine')\"");
  fs::copy_file(home / "data/all.gpkg", home / "data/land.sqlite");
  test::run("sqlite3 '" + (home / "data/notes.sqlite").string() +
            "' \"create table notes(a); insert into notes values ('plain')\"");
  std::vector<std::string> before;
  for (const Case& each : cases) {
    const fs::path to = folder.path() / each.name, file = std::string(each.name) + ".tbx";
    toolbox = newToolbox(home, each.name);
    addTool(each.name, std::string(kBefore) + each.script, false);
    before.push_back(runTool(home / file, each.name));
    pack(toolbox, to);
    test::run("chmod -R a-w '" + to.string() + "'");
  }
  toolbox.reset();
  fs::remove_all(home);
  for (std::size_t i = 0; i < std::size(cases); ++i) {
    const std::string name = cases[i].name;
    EXPECT_EQ(before[i].find("Error"), std::string::npos) << before[i];
    EXPECT_EQ(runTool(folder.path() / name / "v105" / (name + ".tbx"), cases[i].name), before[i]) << name;
    test::run("chmod -R u+w '" + (folder.path() / name).string() + "'");
  }
}

TEST_F(PackedScripts, TellWhatTheyWillMiss) {
  const std::string namesFromHome = fs::relative(home / "names.txt", std::getenv("HOME")).string();
  const struct {
    const char* name;
    std::string script, told;
  } cases[] = {
      {"Pattern", "x = 1\nmatch x:\n    case 'HOME/names.txt': pass\ntold = 1",
       "Pattern.py' still names '" + home.string() + "/names.txt' in line 3"},
      {"Inner",
       "import tovask\nfor each in ['Other']: tovask.AddToolbox('HOME/scripts/more/%s.pyt' % each)\ntold = 1",
       "Inner.py' opens the toolbox"},
      {"List", "told = open('HOME/data/paths.txt').read()", "'paths.txt' names"},
      {"Settings", "told = open('HOME/data/paths.json').read()", "'paths.json' names"},
      {"Old", "print 'HOME'\ntold = 1", "Python cannot read its line 1"},
      {"Beside",
       "import os, tovask\nhere = os.path.dirname(__file__)\n"
       "told = open(os.path.join(here, tovask.GetParameterAsText(0))).read()",
       "Beside.py' names in line 3"},
      {"Executed",
       "import os, tovask\nhere, names = os.path.dirname(__file__), {}\nexec(open(here + '/own.txt').read(), names)\n"
       "told = open(os.path.join(here, names['FILE'])).read()",
       "Executed.py' names in line 4"},
      {"HandedOver",
       "import os, subprocess\nhere = os.path.dirname(__file__)\n"
       "command = ['ls', os.path.join(here, '..', 'data', 'shp')]\ntold = subprocess.check_output(command)",
       "HandedOver.py' names in line 4 what only its run can tell, among all that lies in '" +
           (home / "data/shp").string() + "'"},
      {"AtHome", "import os\ntold = os.path.exists(os.path.expanduser('~/" + namesFromHome + "'))",
       "AtHome.py' looks in line 2 for '"}};
  write(home / "scripts/more/Other.pyt", "toolbox = {'label': 'Other', 'alias': 'other'}\ntools = []\n");
  for (const char* const name : {"data/paths.json", "data/paths.txt"})
    write(home / name, "{'points': 'HOME/data/city.gdb/points'}");
  for (const auto& each : cases) addTool(each.name, each.script);
  const std::string told = pack(toolbox, package);
  for (const auto& each : cases)
    EXPECT_NE(told.find(each.told), std::string::npos) << each.told << " in " << told;
}

TEST_F(PackedScripts, ImportOthersThatAreCalledLikeThemInOtherLetters) {
  write(home / "scripts/report.py", "text = 'module'\n");
  for (const std::string each : {"Tools", "tools"}) {
    fs::create_directories(home / "scripts" / each / "inner");
    write(home / "scripts" / each / "inner/names.py", "text = ' " + each + "'\n");
  }
  addTool(
      "Report",
      "import report, tovask\nfrom Tools.inner import names as large\nfrom tools.inner import names as small\n"
      "told = report.text + large.text + small.text",
      false);
  pack(toolbox, package);
  toolbox.reset(), fs::remove_all(home);
  EXPECT_EQ(runTool(package / "v105/Town.tbx", "Report"), "module Tools tools");
}

// Packing again, in the same program, looks anew.
TEST_F(PackedScripts, TakeModulesThatAreNew) {
  addTool("Late", "try: import newer\nexcept ImportError: pass\ntold = 1");
  pack(toolbox, package);
  write(home / "scripts/newer.py", "import newest\n"), write(home / "scripts/newest.py", "\n");
  pack(toolbox, folder.path() / "second");
  for (const char* const file : {"newer.py", "newest.py"}) {
    EXPECT_FALSE(fs::exists(package / "v105/scripts" / file));
    EXPECT_TRUE(fs::exists(folder.path() / "second/v105/scripts" / file));
  }
}

}  // namespace
}  // namespace qiro::test
