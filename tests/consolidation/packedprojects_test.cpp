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
    {"Project",
     "told = sorted(os.listdir(os.path.join(os.path.dirname(os.path.dirname(os.path.realpath(here))), 'data', '2024')))"},
    {"Years", "told = [os.path.exists(f'{DATA}/{year}/trees.txt') for year in range(2023, 2026)]"},
    {"Tiles",
     "told = [os.path.exists(DATA + '/%d%d.asc' % (row, column)) for row in (4, 5) for column in (1, 2)]"},
    {"Dates",
     "import datetime\nday = datetime.date(2024, 5, 1)\n"
     "told = open(DATA + day.strftime('/%Y/trees.txt')).read(), open(os.path.join(DATA, str(day.year), 'trees.txt')).read()"},
    {"Replaced",
     "told = [os.path.exists((DATA + '/YEAR/trees.txt').replace('YEAR', str(year))) for year in (2023, 2024)]"},
    {"Months", "import calendar\ntold = open(os.path.join(DATA, calendar.month_name[5] + '.txt')).read()"},
    {"Pieces", "told = [rows(DATA + '/city.gdb/' + first + 'lls') for first in ('we',)]"},
    {"Settings",
     "import configparser\nsettings = configparser.ConfigParser()\nsettings.read(here + '/own.ini')\n"
     "name = settings['all']['town']\ntold = rows(f'{DATA}/{name}.gdb/wells')"},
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
     "Chosen.py' names in line 7 what only its run can tell, among all that lies in 'PROJECT/data/private'"},
    {"Password", "told = 'x'\npassword = 'geheim'", "Password.py' has a password in line 8"},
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
    for (const char* const name :
         {"tools/scripts/plugins", "lib", "data/2024", "data/2025", "data/north", "data/private"})
      fs::create_directories(project / name);
    fs::rename(folder.path() / "city.gdb", project / "data/city.gdb");
    for (const char* const name :
         {"notes", "May", "2024/trees", "2025/trees", "north/other", "private/salaries"})
      write("data/" + std::string(name) + ".txt", name);
    write("data/42.asc", "42"), write("data/other.gdb.txt", "");
    write(
        "lib/places.py",
        "import os\nHERE = os.path.dirname(__file__)\ndef data(name): return os.path.join(HERE, '..', 'data', name)\n");
    write("tools/scripts/plugins/area.py", "text = 'area'\nif __name__ == '__main__': print(text)\n");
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

}  // namespace
}  // namespace qiro::test
