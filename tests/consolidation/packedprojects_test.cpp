// Projects as offices have them, with the toolbox beside the data: what a script finds from its own place, by numbers,
// dates and settings, is found where the package has gone, and in a package of that; or packing has told the line.
#include "tests/consolidation/scriptpacking.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;

struct Case {
  const char* name;
  const char* script;        // PROJECT is its folder; "told" goes to the tool's user
  const char* warning = "";  // what packing says of it; then it need not work elsewhere
};
constexpr Case kCases[] = {
    {"Beside", "told = open(os.path.dirname(__file__) + '/../../data/notes.txt').read()"},
    {"Parents", "told = (Path(__file__).resolve().parents[2] / 'data' / 'notes.txt').read_text()"},
    {"Pardir", "told = open(os.path.join(here, os.pardir, os.pardir, 'data', 'notes.txt')).read()"},
    {"Module",
     "sys.path.append(here + '/../../lib')\nimport places\ntold = open(places.data('notes.txt')).read()"},
    {"Function",
     "def project(file):\n    file = os.path.abspath(file)\n    return os.path.dirname(os.path.dirname(os.path.dirname(file)))\n"
     "told = open(project(__file__) + '/data/notes.txt').read()"},
    {"Root", "ROOT = 'PROJECT'\ntold = open(ROOT + '/data/notes.txt').read()"},
    {"Variable",
     "name = 'points'\ntold = [rows('%packageWorkspace%/../data/city.gdb/wells'),\n"
     "        rows(f'%packageWorkspace%/../data/city.gdb/{name}')]"},
    {"Several",
     "both = '%packageWorkspace%/../data/city.gdb/wells;%packageWorkspace%/../data/city.gdb/points'\n"
     "told = [rows(each) for each in both.split(';')]"},
    {"Project",
     "told = sorted(os.listdir(os.path.join(os.path.dirname(os.path.dirname(os.path.realpath(here))), 'data', '2025')))"},
    {"Years", "told = [os.path.exists(f'{DATA}/{year}/trees.txt') for year in range(2023, 2026)]"},
    {"Tiles",
     "told = [os.path.exists(DATA + '/%d%d.asc' % (row, column)) for row in (4, 5) for column in (1, 2)]"},
    {"Dates",
     "import datetime\nday = datetime.date(2024, 5, 1)\n"
     "told = open(DATA + day.strftime('/%Y/trees.txt')).read(), open(os.path.join(DATA, str(day.year), 'trees.txt')).read()"},
    {"Replaced",
     "told = [os.path.exists((DATA + '/YEAR/trees.txt').replace('YEAR', str(year))) for year in (2023, 2024)]"},
    {"Patterns",
     "import glob\ntold = [open(each).read() for each in sorted(glob.glob(DATA + '/*/trees.txt'))]\n"
     "told += [each.read_text() for each in Path(__file__).parents[2].glob('data/20*/trees.txt')]"},
    {"Listed",  // and not what lies in other folders
     "told = [open(os.path.join(DATA, year, name)).read() for year in ('2024', 'north')\n"
     "        for name in sorted(os.listdir(os.path.join(DATA, year)))]"},
    {"Cut",
     "class Town:\n    def __init__(self): self.root = Path(__file__).resolve().parents[2]\n"
     "told = open(__file__.split('tools')[0] + 'data/notes.txt').read(), (Town().root / 'data' / 'May.txt').read_text()"},
    {"Lists",
     "UP = ('..', '..')\nfolder = os.sep.join(here.split(os.sep)[:-2] + ['data'])\n"
     "told = [open(os.path.join(here, *UP, *['data', 'notes.txt'])).read(), open(folder + '/May.txt').read(),\n"
     "        Path(*Path(__file__).resolve().parts[:-3], 'data', '2024', 'trees.txt').read_text()]"},
    {"Anew",  // names that get something else on the way
     "path = here\npath = os.path.dirname(path)\npath = os.path.dirname(path)\npath += '/data'\n"
     "def notes():\n    path = os.path.join(here, '..')\n    path = os.path.join(path, '..', 'data', 'notes.txt')\n"
     "    return open(path).read()\n"
     "def root(path):\n    path = os.path.dirname(path)\n    path = os.path.dirname(path)\n    return path\n"
     "told = open(path + '/May.txt').read(), notes(), open(root(here) + '/data/2025/trees.txt').read()"},
    {"Rounds",  // in each of them the name begins anew
     "told = []\nfor path in ('wells', 'points'):\n    path = os.path.join(here, '..', '..', 'data', 'city.gdb', path)\n"
     "    told.append(rows(path))"},
    {"Renamed",
     "from functools import partial\nup = os.path.dirname\ndata = partial(os.path.join, up(up(here)), 'data')\n"
     "told = open(data('notes.txt')).read()"},
    {"Defaults",
     "told = (open(os.environ.get('NO_TOWN', here + '/../../data') + '/notes.txt').read(),\n"
     "        open((os.environ.get('NO_TOWN') or os.path.join(here, '..', '..', 'data')) + '/May.txt').read())"},
    {"Current",
     "os.chdir(here)\ntold = open('../../data/notes.txt').read()\n"
     "os.chdir('../..')\ntold += ''.join(sorted(os.listdir('data/2024')))"},
    {"Table",  // also beside a name that is a number
     "told = [open(os.path.join(DATA, 'lists', line.strip())).read() for line in open(here + '/files.csv')]"},
    {"Months", "import calendar\ntold = open(os.path.join(DATA, calendar.month_name[5] + '.txt')).read()"},
    {"Pieces",
     "told = [rows(DATA + '/city.gdb/' + first + 'lls') for first in ('we',)]\n"
     "told += [rows('%s/city.gdb/%s%s' % (DATA, first, last)) for first, last in [('poi', 'nts')]]"},
    {"Settings",
     "import configparser\nsettings = configparser.ConfigParser()\nsettings.read(here + '/own.ini')\n"
     "name = settings['all']['town']\ntold = rows(f'{DATA}/{name}.gdb/wells')"},
    {"Json",
     "import json\nsettings = json.load(open(here + '/own.json'))\n"
     "told = open(os.path.join(here, '..', '..', *settings['notes'].split('/'))).read()"},
    {"Plugins",
     "import importlib, subprocess\nkind = 'area'\nplugin = importlib.import_module('plugins.' + kind)\n"
     "child = subprocess.run([sys.executable, '-m', 'plugins.area'], cwd=here, capture_output=True, text=True)\n"
     "told = plugin.text, child.stdout"},
    {"Database",
     "import sqlite3\nfile = sqlite3.connect('PROJECT/data/city.gdb/geodatabase.gpkg')\n"
     "told = file.execute('select count(*) from wells').fetchall()"},
    {"Children", "told = sorted(child.Name for child in tovask.Describe(DATA + '/city.gdb').Children)"},
    {"Writes",
     "with open(DATA + '/north/new.txt', 'w') as file: file.write('new')\n"
     "told = open(DATA + '/north/new.txt').read()\nos.remove(DATA + '/north/new.txt')"},
    {"Counted",
     "def up(path, count):\n    for _ in range(count): path = os.path.dirname(path)\n    return path\n"
     "told = open(os.path.join(up(__file__, 3), 'data', 'notes.txt')).read()",
     "Counted.py' names in line 8 what only its run can tell"},
    {"Chosen", "told = os.path.exists(os.path.join(DATA, tovask.GetParameterAsText(3)))",
     "Chosen.py' names in line 7 what only its run can tell, among all that lies in 'PROJECT/data'"},
    {"Grown",
     "parts = [here, '..', '..']\nparts.append('data')\ntold = open(os.path.join(*parts, 'notes.txt')).read()",
     "Grown.py' names in line 9 what only its run can tell"},
    {"Matched", "import re\ntold = open(re.sub('/tools.*', '', here) + '/data/notes.txt').read()",
     "Matched.py' names in line 8 what only its run can tell"},
    {"Password", "told = 'x'\npassword = 'geheim'", "Password.py' has a password in line 8"},
    {"Login", "told = 'x'\ndatabase = 'postgresql://anna:geheim@db.example.org/town'",
     "Login.py' has a password in line 8"},
};
constexpr const char* kBefore =
    "import os, sys, tovask\nfrom pathlib import Path\nhere = os.path.dirname(os.path.abspath(__file__))\n"
    "DATA = os.path.join(here, '..', '..', 'data')\n"
    "def rows(data): return len(list(tovask.SearchCursor(data)))\n\n";
constexpr const char* kBehind = "\ntovask.SetParameterAsText(2, str(told))\n";

class PackedProjects : public ScriptPacking {
 protected:
  void SetUp() override {
    ScriptPacking::SetUp();
    createPoints(L"points", 5), createPoints(L"wells", 3);
    workspace.reset(), features.reset();
    for (const char* const name : {"tools/scripts/plugins", "lib", "data/2024", "data/2025", "data/north",
                                   "data/private", "data/lists"})
      fs::create_directories(project / name);
    fs::rename(folder.path() / "city.gdb", project / "data/city.gdb");
    for (const char* const name : {"notes", "May", "2024/trees", "2025/trees", "north/other",
                                   "private/salaries", "lists/elms", "lists/oaks"})
      write("data/" + std::string(name) + ".txt", name);
    write("data/2025/done.txt", ""), write("data/42.asc", "42"), write("data/lists/2023", "x");
    write(
        "lib/places.py",
        "import os\nHERE = os.path.dirname(__file__)\ndef data(name): return os.path.join(HERE, '..', 'data', name)\n");
    write("tools/scripts/plugins/area.py", "text = 'area'\nif __name__ == '__main__': print(text)\n");
    write("tools/scripts/own.json", R"({"notes": "data/notes.txt"})");
    write("tools/scripts/files.csv", "elms.txt\noaks.txt\n");
    write("tools/scripts/own.ini", "[all]\ntown = city\npassword: geheim\n");
    fs::create_directories(folder.path() / "user's");
  }
  void write(const std::string& file, const std::string& text) const {
    std::ofstream(project / file, std::ios::binary) << text;
  }
  std::string inProject(std::string text) const {
    for (std::size_t at; (at = text.find("PROJECT")) != text.npos;) text.replace(at, 7, project.string());
    return text;
  }

  const fs::path project = folder.path() / "town";
};

// Each in a package of its own, where no other one brings what it needs.
TEST_F(PackedProjects, DoWhatTheyDid) {
  std::vector<std::string> before;
  for (const Case& each : kCases) {
    const std::string name = each.name, file = "tools/scripts/" + name + ".py";
    const auto toolbox = newToolbox(project / "tools", each.name);
    write(file, inProject(std::string(kBefore) + each.script + kBehind));
    addTool(*toolbox, each.name, project / file);
    before.push_back(runTool(project / "tools" / (name + ".tbx"), each.name));
    EXPECT_EQ(before.back().find("Error"), std::string::npos) << before.back();
    const std::string told = pack(toolbox, folder.path() / name);
    EXPECT_NE(told.find(inProject(each.warning)), std::string::npos) << each.name << ": " << told;
    if (!*each.warning) {
      EXPECT_EQ(told.find("only its run"), std::string::npos) << told;
      EXPECT_EQ(told.find("still names"), std::string::npos) << told;
    }
    EXPECT_FALSE(fs::exists(folder.path() / name / "v105/data/private/salaries.txt")) << name;
  }
  fs::remove_all(project);
  const auto isSame = [&](const char* place) {
    for (std::size_t i = 0; i < std::size(kCases); ++i) {
      const std::string name = kCases[i].name;
      if (*kCases[i].warning) continue;
      EXPECT_EQ(runTool(folder.path() / (name + place) / "v105" / (name + ".tbx"), kCases[i].name), before[i])
          << name << place;
    }
  };
  for (const Case& each : kCases)
    fs::rename(folder.path() / each.name, folder.path() / (std::string(each.name) + " moved"));
  isSame(" moved");
  for (const Case& each : kCases) {
    const fs::path first = folder.path() / (std::string(each.name) + " moved");
    pack(toolboxAt(first / "v105" / (std::string(each.name) + ".tbx")),
         folder.path() / (std::string(each.name) + " again"));
    fs::remove_all(first);
  }
  isSame(" again");
}

// Whatever tells a script its place, or which file it means, tells the same in the package.
TEST_F(PackedProjects, AreFoundByTheirOnlyWay) {
  const Case cases[] = {
      {"Opened", "tovask.AddToolbox('PROJECT/tools/helpers.pyt')\ntold = str(tovask.Notes_helpers())"},
      {"GivenWhole",
       "tovask.AddToolbox('PROJECT/tools/helpers.pyt')\ntold = str(tovask.List_helpers('PROJECT/data/city.gdb'))"},
      {"InOtherLetters",
       "tovask.env.workspace = 'PROJECT/data/CITY.gdb'\ntold = str(sorted(tovask.ListFeatureClasses()))"},
      {"GivenFolder",
       "tovask.AddToolbox('PROJECT/tools/helpers.pyt')\ntold = str(tovask.List_helpers('PROJECT/data/results'))"},
      {"Signs",
       "told = open(\"PROJECT/data/lists/L'Aquila.txt\").read()\n"
       "told += open(os.path.join('PROJECT/data/lists', 'old [1].txt')).read()\n"
       "for year in 2024, 2025: told += open(f\"PROJECT/data/Ann's/{year}.txt\").read()"},
      {"Inspected",
       "import inspect\nown = os.path.dirname(inspect.getsourcefile(lambda: 0))\n"
       "told = open(os.path.join(own, '..', '..', 'data', 'notes.txt')).read()"},
      {"Toolbox", "told = open(os.path.join(tovask.env.packageWorkspace, '..', 'data', 'notes.txt')).read()"},
      {"Letters",
       "told = [len(list(tovask.SearchCursor(each))) for each in ('PROJECT/out/lots.shp', 'PROJECT/OUT/lots.shp')]"},
      {"Filled",
       "from string import Template\n"
       "told = open(Template('PROJECT/data/$year/trees.txt').substitute(year=2024)).read()"},
      {"Newest",
       "import glob\nfiles = sorted(glob.glob('PROJECT/data/years/*.txt'))\n"
       "told = [os.path.basename(each) for each in sorted(files, key=os.path.getmtime)]"}};
  const auto now = fs::file_time_type::clock::now();
  fs::create_directory(project / "data/years"), fs::create_directory(project / "data/Ann's");
  fs::create_directory(project / "data/results"), write("data/results/map 2019.txt", "large");
  write("data/Ann's/2024.txt", "a"), write("data/Ann's/2025.txt", "b");
  write("data/lists/L'Aquila.txt", "L"), write("data/lists/old [1].txt", "old");
  for (const char* const each : {"ashes", "elms", "oaks"})
    write("data/years/" + std::string(each) + ".txt", each);
  write(
      "tools/helpers.pyt",
      "import os, tovask\ntoolbox = {'label': 'Helpers', 'alias': 'helpers'}\n"
      "tools = [{'name': 'Notes', 'parameters': [{'name': 'told', 'direction': 'Output', 'need': 'Derived'}]},\n"
      "         {'name': 'List', 'parameters': [{'name': 'place', 'type': 'DEWorkspace'},\n"
      "           {'name': 'told', 'direction': 'Output', 'need': 'Derived'}]}]\n"
      "def List():\n    tovask.env.workspace = tovask.GetParameterAsText(0)\n"
      "    tovask.SetParameterAsText(1, str(sorted(tovask.ListFeatureClasses())))\n"
      "def Notes():\n    tools = os.path.dirname(os.path.abspath(__file__))\n"
      "    tovask.SetParameterAsText(0, open(os.path.join(tools, '..', 'data', 'notes.txt')).read())\n");
  for (const auto& [name, hours] : {std::pair{"ashes", 2}, {"elms", 1}, {"oaks", 3}})
    fs::last_write_time(project / "data/years" / (std::string(name) + ".txt"),
                        now - std::chrono::hours(hours));
  for (const auto& [place, table] : {std::pair{"out", "points"}, {"OUT", "wells"}}) {
    fs::create_directory(project / place);
    run("ogr2ogr '" + (project / place / "lots.shp").string() + "' '" +
        (project / "data/city.gdb/geodatabase.gpkg").string() + "' " + table);
  }
  std::vector<std::string> before;
  for (const Case& each : cases) {
    const std::string name = each.name, file = "tools/scripts/" + name + ".py";
    const auto toolbox = newToolbox(project / "tools", each.name);
    write(file, inProject(std::string("import os, tovask\n") + each.script + kBehind));
    addTool(*toolbox, each.name, project / file);
    before.push_back(runTool(project / "tools" / (name + ".tbx"), each.name));
    EXPECT_EQ(before.back().find("Error"), std::string::npos) << before.back();
    pack(toolbox, folder.path() / name);
  }
  EXPECT_EQ(before.back(), "['oaks.txt', 'ashes.txt', 'elms.txt']");
  EXPECT_FALSE(fs::exists(folder.path() / "GivenFolder/v105/data/results/map 2019.txt"));
  fs::remove_all(project);
  for (std::size_t i = 0; i < std::size(cases); ++i)
    EXPECT_EQ(runTool(folder.path() / cases[i].name / "v105" / (std::string(cases[i].name) + ".tbx"),
                      cases[i].name),
              before[i])
        << cases[i].name;
}

// A toolbox that is a script lies beside the others in the package, and goes on to see itself where it was.
TEST_F(PackedProjects, HavePythonToolboxesThatFindTheirNeighbours) {
  const fs::path moved = folder.path() / "moved", again = folder.path() / "again";
  write("tools/helpers.py", "import places\ndef read(name): return open(places.data(name)).read()\n");
  write("tools/Town.pyt",
        "import os, sys, tovask\nsys.path.append(os.path.join(os.path.dirname(__file__), '..', 'lib'))\n"
        "toolbox = {'label': 'Town', 'alias': 'town'}\n"
        "tools = [{'name': 'Read', 'parameters': [{'name': 'folder'}, {'name': 'data', 'need': 'Optional'},\n"
        "  {'name': 'told', 'direction': 'Output', 'need': 'Derived'}, {'name': 'name'}]}]\n"
        "def Read():\n    import helpers\n"
        "    own = os.path.join(os.path.dirname(os.path.abspath(sys.argv[0])), '..', 'data', 'May.txt')\n"
        "    tovask.SetParameterAsText(2, helpers.read('notes.txt') + open(own).read())\n");
  EXPECT_EQ(runTool(project / "tools/Town.pyt", "Read"), "notesMay");
  EXPECT_EQ(pack(toolboxAt(project / "tools/Town.pyt"), package).find("still names"), std::string::npos);
  fs::remove_all(project), fs::rename(package, moved);
  EXPECT_EQ(runTool(moved / "v105/Town.pyt", "Read"), "notesMay");
  pack(toolboxAt(moved / "v105/Town.pyt"), again);
  fs::remove_all(moved);
  EXPECT_EQ(runTool(again / "v105/Town.pyt", "Read"), "notesMay");
}

// They open themselves and others by paths that they put together, and lie elsewhere in the package. Where that cannot
// be seen, it is told.
TEST_F(PackedProjects, HavePythonToolboxesThatOpenToolboxes) {
  const std::string parameters =
      "'parameters': [{'name': 'folder', 'need': 'Optional'}, {'name': 'data', 'need': 'Optional'},\n"
      "  {'name': 'told', 'direction': 'Output', 'need': 'Derived'}, {'name': 'name', 'need': 'Optional'}]}";
  const fs::path moved = folder.path() / "moved", again = folder.path() / "again";
  const auto toolbox = [&](const char* name, const std::string& opens) {
    return "import os, tovask\nfrom pathlib import Path\n"
           "toolbox = {'label': 'Town', 'alias': 'town'}\ntools = [{'name': 'Read', " +
           parameters + ", {'name': 'Inner', " + parameters +
           "]\ndef Inner(): tovask.SetParameterAsText(2, '" + name + "')\ndef Read():\n" + opens +
           "    own = os.path.join(os.path.dirname(__file__), '..', 'data', 'May.txt')\n"
           "    tovask.SetParameterAsText(2, told.GetOutput(0) + open(own).read())\n";
  };
  fs::create_directories(project / "alone"), fs::create_directories(project / "alone/more");
  write("alone/more/Beds.pyt",
        "import tovask\ntoolbox = {'label': 'Beds', 'alias': 'beds'}\ntools = [{'name': 'Tell', " +
            parameters + "]\ndef Tell(): tovask.SetParameterAsText(2, 'beds')\n");
  write("alone/Own.pyt", toolbox("own", "    tovask.AddToolbox(__file__)\n    told = tovask.Inner_town()\n"));
  write("alone/Others.pyt", toolbox("",
                                    "    tovask.AddToolbox(str(Path(__file__).parent / 'more' /\n"
                                    "        'Beds.pyt'))\n    told = tovask.Tell_beds()\n"));
  write("alone/Loop.pyt",
        toolbox("",
                "    for each in ['Beds']:\n"
                "        tovask.AddToolbox(f'{os.path.dirname(__file__)}/more/{each}.pyt')\n"
                "    told = tovask.Tell_beds()\n"));
  for (const auto& [name, answer] : {std::pair{"Own", "ownMay"}, {"Others", "bedsMay"}}) {
    const std::string file = std::string(name) + ".pyt";
    EXPECT_EQ(runTool(project / "alone" / file, "Read"), answer);
    EXPECT_EQ(pack(toolboxAt(project / "alone" / file), package).find("opens the toolbox"),
              std::string::npos);
    fs::rename(project, folder.path() / "away"), fs::rename(package, moved);
    EXPECT_EQ(runTool(moved / "v105" / file, "Read"), answer) << name;
    pack(toolboxAt(moved / "v105" / file), again);
    fs::remove_all(moved);
    EXPECT_EQ(runTool(again / "v105" / file, "Read"), answer) << name << " packed twice";
    fs::remove_all(again), fs::rename(folder.path() / "away", project);
  }
  EXPECT_NE(pack(toolboxAt(project / "alone/Loop.pyt"), package).find("opens the toolbox"),
            std::string::npos);
}

// A library comes whole. Of its modules only those are read that scripts reach, or that name data themselves: Python
// could not read the one that nobody needs, and nobody hears of it.
TEST_F(PackedProjects, ReadOfLibrariesWhatTheyReach) {
  fs::create_directories(project / "tools/large/parts");
  write("tools/large/__init__.py", "from .area import unit\n");
  write("tools/large/area.py", "from large.parts import letters\nunit = letters.text\n");
  write("tools/large/parts/letters.py", inProject("text = open('PROJECT/data/notes.txt').read()\n"));
  write("tools/large/parts/unused.py", "print 'of another Python'\n");
  write("tools/large/parts/other.py", inProject("text = 'PROJECT/data/May.txt'\n"));
  write("tools/Count.py", std::string(kBefore) + "import large\ntold = large.unit" + kBehind);
  const auto toolbox = newToolbox(project / "tools", "Count");
  addTool(*toolbox, "Count", project / "tools/Count.py");
  const std::string told = pack(toolbox, package);
  EXPECT_EQ(told.find("unused.py"), std::string::npos) << told;
  fs::remove_all(project);
  EXPECT_EQ(runTool(package / "v105/Count.tbx", "Count"), "notes");
  const std::string files =
      run("cd '" + package.string() + "' && find . -name unused.py -o -name May.txt | wc -l");
  EXPECT_EQ(files, "2\n");
}

// Also what the package calls otherwise, and what a package of modules names.
TEST_F(PackedProjects, FindNamesWithBlanksAndAllOfAPackage) {
  fs::create_directories(project / "data/my town"), fs::create_directories(project / "tools/plugs");
  const std::string from = " '" + (project / "data/city.gdb/geodatabase.gpkg").string() + "' points ";
  run("cd '" + (project / "data").string() + "' && ogr2ogr town.gpkg" + from +
      "-nln 'my lands' && ogr2ogr 'my town/lots 2.shp'" + from +
      "-where 'NUM < 3' && ogr2ogr 'old lots.shp'" + from);
  write("tools/plugs/__init__.py", "__all__ = ['one']\n"), write("tools/plugs/one.py", "import helper\n");
  write("tools/helper.py", "text = 'helped'\n");
  write("tools/Blanks.py",
        inProject(std::string(kBefore) +
                  "import re\nfrom plugs import *\nfiles = dict(lots='my town/lots 2.shp')\n"
                  "def rows(data): return len(list(tovask.SearchCursor(data)))\n"
                  "told = [rows('PROJECT/data/%s' % files['lots']), one.helper.text,\n"
                  "        rows('PROJECT/data/' + re.findall(\"'(.*)'\", \"'old lots.shp' 3\")[0]),\n"
                  "        rows(os.path.join('PROJECT/data/town.gpkg', 'my lands'))]") +
            kBehind);
  const auto toolbox = newToolbox(project / "tools", "Blanks");
  addTool(*toolbox, "Blanks", project / "tools/Blanks.py");
  const std::string before = runTool(project / "tools/Blanks.tbx", "Blanks");
  EXPECT_EQ(before, "[3, 'helped', 5, 5]");
  const std::string told = pack(toolbox, package);
  fs::remove_all(project);
  EXPECT_EQ(runTool(package / "v105/Blanks.tbx", "Blanks"), before) << told;
}

class ScriptsWithServers : public ScriptPacking {
 protected:
  Kind kind() const override { return Kind::server; }
};

// A service of tools gets the connection, whoever has the data.
TEST_F(ScriptsWithServers, OnServerLeadServicesThere) {
  const fs::path home = folder.path() / "town";
  createPoints(L"trees", 3);
  workspace.reset(), features.reset();
  fs::create_directories(home), fs::create_directories(folder.path() / "user's");
  fs::rename(folder.path() / "city.pld", home / "city.pld");
  const std::string trees = (home / "city.pld/trees").string();
  std::ofstream(home / "count.py")
      << "import tovask\ntold = [len(list(tovask.SearchCursor(each))) for each in ('" + trees +
             "', tovask.GetParameterAsText(1))]\ntovask.SetParameterAsText(2, str(told))\n";
  const auto toolbox = newToolbox(home, "Town");
  addTool(*toolbox, "Count", home / "count.py", valueOf(L"DEFeatureClass", fromUtf8(trees).c_str()));
  EXPECT_EQ(runTool(home / "Town.tbx", "Count"), "[3, 3]");
  ConsolidateProjectClass staging;
  ASSERT_OK(staging.StageGPService((home / "Town.tbx").wstring().c_str(), true, L"Town", true, true,
                                   package.wstring().c_str(), L"", nullptr, static_cast<qiroTellixVersion>(5),
                                   nullptr, nullptr, nullptr))
      << pendingError();
  fs::remove_all(home), fs::rename(package, folder.path() / "service");
  EXPECT_EQ(runTool(folder.path() / "service/v101/Town.tbx", "Count"), "[3, 3]");
}

// A table that one tool makes and another reads is none of the server's in a package that has its data. It takes nobody's
// place there, and is found in whatever way tools say it.
TEST_F(ScriptsWithServers, OnServerHandOnWhatIsNotThereYet) {
  createPoints(L"trees", 3);
  ASSERT_EQ(onServer->ask("CREATE SCHEMA water; CREATE TABLE water.mid (LIKE trees INCLUDING ALL)"), "");
  const std::string city = narrow(path());
  const fs::path script = folder.path() / "report.py", packed = package / "v105/Town.tbx";
  std::ofstream(script) << "import tovask\ntovask.env.workspace = '" + city +
                               "'\ntold = [len(list(tovask.SearchCursor(each))) for each in ('" + city +
                               "/water.mid', '" + city + "/mid', '" + city +
                               "/public.mid', 'public.mid')]\ntovask.SetParameterAsText(2, str(told))\n";
  const auto toolbox = newToolbox(folder.path(), "Town");
  addTool(*toolbox, "Report", script);
  ComPtr<IGPTool> copying, task;
  const auto process = create<IMdProcess>(CLSID_MdProcess);
  ASSERT_OK(create<IGeoProcessorImpl>(CLSID_GeoProcessor)->FindTool(L"CopyFeatures_sample", copying.out()));
  ASSERT_OK(process->putref_Tool(copying.get()));
  ASSERT_OK(process->PutValue(L"in_features", valueOf(L"GPFeatureLayer", path(L"trees").c_str()).get()));
  ASSERT_OK(
      process->PutValue(L"out_features", valueOf(L"DEFeatureClass", path(L"public.mid").c_str()).get()));
  ASSERT_OK(toolbox->CreateTool(qiroGPToolKindTask, L"Prepare", L"", L"", L"", nullptr, task.out()));
  ASSERT_OK(query<IGPTask>(task)->putref_Process(process.get()));
  ASSERT_OK(task->Store());
  EXPECT_EQ(pack(toolbox, package), "");
  EXPECT_FALSE(fs::exists(package / "v105/city.pld"));
  const auto geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
  ComPtr<IGeoProcessorResult> result;
  ASSERT_OK(query<IGeoProcessorImpl>(geoprocessor)->AddToolboxFile(packed.wstring().c_str()));
  EXPECT_OK(geoprocessor->Execute(L"Prepare_town", create<IVariantArray>(CLSID_VariantArray).get(), nullptr,
                                  result.out()))
      << pendingError();
  EXPECT_EQ(runTool(packed, "Report"), "[0, 3, 3, 3]");
}

// The tables that their texts name come along, or the way to the server.
TEST_F(ScriptsWithServers, OnServerReadWhatTheyName) {
  const fs::path home = folder.path() / "town";
  const struct {
    const char *name, *script;
    bool isCopied;
    const char* warning = "";
  } cases[] = {
      {"Whole", "told = rows('HOME/data/city.pld/trees')", true},
      {"Pieces", "SERVER = 'HOME/data/city.pld'\ntold = rows(SERVER + '/trees')", true},
      {"Qualified", "SERVER = 'HOME/data/city.pld'\ntold = rows(SERVER + '/public.trees')", true},
      {"OfAnother",
       "SERVER = 'HOME/data/city.pld'\ntold = rows(os.path.join(SERVER, 'Archive.trees')) + "
       "rows(f'{SERVER}/public.trees') - 1",
       true},
      {"SpelledInTwoWays",
       "tovask.Exists('HOME/data/city.pld/public.trees;HOME/data/city.pld/trees')\n"
       "told = rows('HOME/data/city.pld/trees')",
       true},
      {"Listed",
       "tovask.env.workspace = 'HOME/data/city.pld'\ntold = list(tovask.ListFeatureClasses('*.public.tr*'))",
       true, ".public.trees as 'trees'"},
      {"Chosen",
       "tovask.env.workspace = 'HOME/data/city.pld'\n"
       "told = [name for name in tovask.ListFeatureClasses() if name.split('.', 1)[1].startswith('public.tr')]",
       true, "may ask in line 4 for all"},
      {"Stays", "SERVER = 'HOME/data/city.pld'\ntold = rows(SERVER + '/trees')", false},
      {"Own", "told = rows(os.path.join(os.path.dirname(__file__), '..', 'data', 'city.pld', 'trees'))",
       false},
      {"Composed", "told = rows(os.path.join(os.path.dirname(__file__), '..', 'data', 'city.pld', 'trees'))",
       true, "city.pld' together. That has another place in the package"},
  };
  createPoints(L"trees", 3), createPoints(L"payroll", 2);
  // The connection finds the other one.
  ASSERT_EQ(onServer->ask("CREATE SCHEMA archive; CREATE TABLE archive.trees (LIKE trees INCLUDING ALL); "
                          "INSERT INTO archive.trees SELECT * FROM trees LIMIT 1"),
            "");
  workspace.reset(), features.reset();
  for (const char* const name : {"tools", "data"}) fs::create_directories(home / name);
  fs::create_directories(folder.path() / "user's");
  fs::rename(folder.path() / "city.pld", home / "data/city.pld");
  for (const auto& each : cases) {
    std::string text =
        std::string("import os, tovask\ndef rows(data): return len(list(tovask.SearchCursor(data)))\n") +
        each.script + "\ntovask.SetParameterAsText(2, str(told))\n";
    for (std::size_t at; (at = text.find("HOME")) != text.npos;) text.replace(at, 4, home.string());
    const fs::path script = home / "tools" / (std::string(each.name) + ".py");
    std::ofstream(script) << text;
    const auto toolbox = newToolbox(home / "tools", each.name);
    addTool(*toolbox, each.name, script);
    const std::string told = pack(toolbox, folder.path() / each.name, each.isCopied);
    EXPECT_NE(told.find(each.warning), std::string::npos) << told;
  }
  fs::remove_all(home);
  for (const auto& each : cases) {
    const fs::path release = folder.path() / each.name / "v105";
    if (!*each.warning) {
      EXPECT_EQ(runTool(release / (std::string(each.name) + ".tbx"), each.name), "3") << each.name;
    } else if (each.name == std::string("Composed")) {
      const std::string again = pack(toolboxAt(release / (std::string(each.name) + ".tbx")), package);
      EXPECT_NE(again.find("city.pld', which is not there"), std::string::npos) << again;
    }
    for (const auto& file : fs::recursive_directory_iterator(release)) {
      if (file.path().extension() != ".gpkg") continue;
      const std::string tables = askSqlite(file.path().string(), "SELECT table_name FROM gpkg_contents");
      EXPECT_EQ(tables.find("payroll") != std::string::npos,
                std::string(each.warning).find("city.pld'") == std::string::npos && *each.warning)
          << each.name;
    }
  }
}

}  // namespace
}  // namespace qiro::test
