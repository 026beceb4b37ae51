// What becomes of the texts of scripts when their toolbox goes to a server.
#include "src/consolidation/toolboxes/swizzledscripts.h"

#include <fstream>

#include "framework/messages/runningmessages.h"
#include "tests/consolidation/packing.h"
#include "tests/consolidation/registered.h"
#include "tests/support/messages.h"

namespace qiro::test {
namespace {

using namespace consolidation;

// Checks how scripts that name local data are rewritten for a server. SetUp registers two folders,
// /data and own in the toolbox folder, each with its place on the server. changedText works on a
// text and gives back an empty one where nothing has to change. changeFile works on a file and on
// the toolbox's modules that it imports, and what it can't settle goes to the running messages.
class ScriptsOnServer : public ::testing::Test {
 protected:
  void SetUp() override {
    packageRun.stores.folders = create<IArray>(CLSID_Array);
    for (const auto& [client, server] :
         {std::pair{std::wstring(L"/data"), L"/srv/town"}, {folder.file(L"tools/own"), L"/srv/own"}})
      packageRun.stores.folders->Add(
          make<Registered>(
              client, std::initializer_list<std::pair<const wchar_t*, std::wstring>>{{L"path", server},
                                                                                     {L"hostName", L"desk"}})
              .get());
    packageRun.stores.hostName = L"desk";
    packageRun.stores.toolboxFolder = folder.file(L"tools");
    std::filesystem::create_directories(folder.path() / "tools" / "own");
  }
  std::string changed(const std::string& script) {
    // The toolbox's path settles where relative names start: own/it's.shp means tools/own/it's.shp
    // and becomes /srv/own/it's.shp.
    return narrow(SwizzledScripts(packageRun)
                      .changedText(folder.file(L"tools/Town.tbx"), String(fromUtf8(script)))
                      .view());
  }
  TemporaryFolder folder;
  PackageRun packageRun;
};

TEST_F(ScriptsOnServer, ChangeOnlyTheTextsThatNameItsData) {
  // This line precedes each case so that os and tovask are known names, and it has to come out
  // unchanged.
  const std::string begin = "import os, tovask\n";
  // An empty second text means that nothing changes. A path in pieces changes only in the piece
  // that holds the registered folder, as in '/data/' + name. '/data2/x' lies in another folder,
  // /data in a comment is no text of the script, and '/data/c' behind an unknown b continues a
  // path instead of starting one.
  const std::pair<const char*, const char*> cases[] = {
      {"x = '/data/roads.gdb/roads'", "x = '/srv/town/roads.gdb/roads'"},
      {"x = '/data/' + name", "x = '/srv/town/' + name"},
      {"x = r\"/data/a b.shp\"  # /data", "x = '/srv/town/a b.shp'  # /data"},
      {"tovask.env.workspace = '/data/t.gdb'", "tovask.env.workspace = '/srv/town/t.gdb'"},
      {"x = '/data/a.shp;/data/b.shp'", "x = '/srv/town/a.shp;/srv/town/b.shp'"},
      {"tovask.Merge('/data/a.shp;/data/b.shp', 'x')",
       "tovask.Merge('/srv/town/a.shp;/srv/town/b.shp', 'x')"},
      {"x = os.path.join(tovask.env.packageWorkspace,'own/it\\'s.shp')", "x = '/srv/own/it\\'s.shp'"},
      {"x = os.listdir('own') + ['/data2/x', '.', '%scratchGDB%/x', '/usr/lib']", ""},
      {"x = '/data/' 'a' + '.shp'", "x = '/srv/town/a' + '.shp'"},
      {"x = f'/data/{name}.shp', f\"\"\"/data/{a}\"\"\"",
       "x = f'/srv/town/{name}.shp', f\"\"\"/srv/town/{a}\"\"\""},
      {"x = f'/data/{a}' + b + '/data/c'", "x = f'/srv/town/{a}' + b + '/data/c'"},
      {"x = rf'/data/{a}' '/b', ('/data/'\n f'{a}.shp')",
       "x = rf'/srv/town/{a}' '/b', ('/srv/town/'\n f'{a}.shp')"},
      {"x = f'{a}/data/{b}', '/data2/' + a", ""},
      {"x = 1", ""},
  };
  for (const auto& [before, after] : cases)
    EXPECT_EQ(changed(begin + before + "\n"), *after ? begin + after + "\n" : "") << before;
}

TEST_F(ScriptsOnServer, ChangeFilesOnceAndOnlyTheToolboxs) {
  const auto write = [&](const char* name, const char* text) { std::ofstream(folder.path() / name) << text; };
  const auto read = [&](const wchar_t* name) {
    std::string text;
    EXPECT_TRUE(readFile(folder.file(name), text));
    return text;
  };
  // one.py and two.py import each other, so following imports has to stop at files that were seen.
  // The \r\n of one.py has to survive.
  write("tools/one.py", "import two\r\nx = '/data/x'\r\n");
  write("tools/two.py", "import one\nx = '/data/y'\n");
  write("strange.py", "x = '/data/z'\n");
  // The second line does not parse, so the whole file is left alone, its good first line too.
  write("tools/broken.py", "x = '/data/x'\nx = (\n");
  SwizzledScripts scripts(packageRun);
  EXPECT_OK(answer([&] { scripts.changeFile(folder.file(L"tools/one.py")); })) << pendingError();
  EXPECT_OK(answer([&] { scripts.changeFile(folder.file(L"strange.py")); }));
  EXPECT_EQ(read(L"tools/one.py"), "import two\r\nx = '/srv/town/x'\r\n");
  EXPECT_EQ(read(L"tools/two.py"), "import one\nx = '/srv/town/y'\n");
  EXPECT_EQ(read(L"strange.py"), "x = '/data/z'\n");
  EXPECT_OK(answer([&] { scripts.changeFile(folder.file(L"tools/broken.py")); }));  // a warning names it
  EXPECT_EQ(read(L"tools/broken.py"), "x = '/data/x'\nx = (\n");
}

// Nobody knows how a script reads them.
TEST_F(ScriptsOnServer, TellOfSettingsThatNameTheOldPlace) {
  // The script reads both settings files, but only old.json names the local /data; new.json names
  // the server's folder already. Hence one message.
  for (const auto& [name, text] : {std::pair{"read.py", "a, b = open('old.json'), open('new.json')\n"},
                                   {"old.json", "{\"roads\": \"/data/roads.gdb\"}"},
                                   {"new.json", "{\"roads\": \"/srv/town/roads.gdb\"}"}})
    std::ofstream(folder.path() / "tools" / name) << text;
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  const RunningMessages running(messages.get());
  SwizzledScripts(packageRun).changeFile(folder.file(L"tools/read.py"));
  std::int32_t count = 0;
  messages->get_Count(&count);
  EXPECT_EQ(count, 1);
  EXPECT_NE(textOf(messages.get(), 0).find("old.json' still names '/data'"), std::string::npos);
}

}  // namespace
}  // namespace qiro::test
