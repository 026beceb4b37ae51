/*
 * Tests the copies that tools work in when they may not write in their own package. A copy in the
 * scratch workspace is used again while the package stays the same, and a change in the package
 * leads to a new one. The first test follows one package through readers, changes and clean-up,
 * first as a program and then within a server request. The others check the message when no copy
 * can be made, and whose folder the package workspace names.
 */
#include "framework/tools/workingpackage.h"

#include <fstream>
#include <functional>
#include <optional>

#include "platform/com/variantarray.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/utilities.h"
#include "platform/os/files.h"
#include "platform/server/environment.h"
#include "tests/support/geodatabase.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;

// Who uses the package may not write there. Others have changed it since he has got his copy.
TEST(WorkingPackages, HaveWhatThePackageHasNow) {
  const TemporaryFolder folder;
  const fs::path package = folder.path() / "package", roads = package / "data/roads.csv";
  fs::create_directories(package / "data"), fs::create_directory(folder.path() / "scratch");
  std::ofstream(package / "writes.txt") << "Change\n";
  std::ofstream(roads) << "NAME\nLane\n";
  const fs::path town = package / "data/town.gpkg", log = town.string() + "-wal";
  fs::copy(sampleData("africa.gpkg"), town);
  const auto settings = environments({{L"scratchWorkspace", folder.file(L"scratch").c_str()}});
  WorkingPackage last;
  // Stays empty for the first half, which thus runs as a plain program. Filling it later turns the
  // rest of the test into the work of a service.
  std::optional<ServerRequestScope> service;
  // Takes the write permission away, so that the package cannot be used in place, asks for a
  // working copy, and gives the permission back so that the test can go on changing the package.
  const auto copyNow = [&] {
    fs::permissions(package, fs::perms::all & ~(fs::perms::owner_write | fs::perms::group_write |
                                                fs::perms::others_write));
    // Lets go of the former copy before asking for the next, since a copy still held counts as in
    // use.
    last = {};
    last = workingPackage(package.wstring().c_str(), settings.get());
    fs::permissions(package, fs::perms::owner_write, fs::perm_options::add);
    return fs::path(narrow(last.place.view()));
  };
  fs::path before = copyNow();
  const fs::path first = before;
  ASSERT_NE(before, package);
  // Written into the copy, not the package. The same folder must come back, so changes in the copy
  // do not count as changes of the package.
  std::ofstream(before / "data/roads.csv") << "NAME\nof a tool\n";
  EXPECT_EQ(copyNow(), before) << "tools go on with what they have written there";
  {
    ComPtr<IUnknown> cities;
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    ASSERT_OK(create<IGPUtilities>(CLSID_GPUtilities)
                  ->OpenDatasetFromPath((town / "cities").wstring().c_str(), cities.out()));
    ASSERT_OK(query<ITable>(cities)->Search(nullptr, VARIANT_FALSE, cursor.out()));
    ASSERT_OK(cursor->NextRow(row.out()));
    // The folder holds two files of its own, roads.csv and town.gpkg. Another count proves that
    // reading has put SQLite's side files there; without them the next check would show nothing.
    EXPECT_NE(std::distance(fs::directory_iterator(package / "data"), fs::directory_iterator()), 2);
    EXPECT_EQ(copyNow(), before) << "a colleague reads it";
  }
  EXPECT_EQ(copyNow(), before) << "he has ended";
  // The order matters, as each change is compared with the copy made after the one before, and the
  // last removes the file that the fourth brought. The third leaves the size alone and sets the
  // time back an hour, so an older time counts as a change too.
  const std::pair<const char*, std::function<void()>> changes[] = {
      {"rows wait in a log", [&] { std::ofstream(log) << "rows"; }},
      {"other size", [&] { std::ofstream(roads) << "NAME\nMain Street\n"; }},
      {"other time", [&] { fs::last_write_time(roads, fs::last_write_time(roads) - std::chrono::hours(1)); }},
      {"has come", [&] { std::ofstream(package / "data/lots.csv") << "NAME\n"; }},
      {"has gone", [&] { fs::remove(package / "data/lots.csv"), fs::remove(package / "data/roads.csv"); }}};
  for (const auto& [name, change] : changes) {
    change();
    const fs::path now = copyNow();
    EXPECT_NE(now, before) << name;
    EXPECT_EQ(fs::exists(now / "data/roads.csv"), fs::exists(roads)) << name;
    EXPECT_EQ(fs::exists(now / "data/lots.csv"), fs::exists(package / "data/lots.csv")) << name;
    before = now;
  }
  // Older copies stay that programs have used which go on, as these may have layers with the data. Those of services go when
  // their tools have ended, but for what somebody has written or put there.
  service.emplace(ServerRequest());
  fs::create_directory(folder.path() / "letters");
  std::ofstream(folder.path() / "letters/old.txt") << "older than the copy";
  fs::path with;
  WorkingPackage used;
  // The file grows from one to four bytes, so every round finds a changed package and makes a new
  // copy.
  for (int rows = 1; rows < 5; ++rows) {
    std::ofstream(package / "data/lots.csv") << std::string(rows, '\n');
    const fs::path now = copyNow();
    // Moving a folder keeps the times of the files in it, so old.txt stays older than the copy it
    // now lies in. Looking for files newer than the copy would miss it.
    if (rows == 1) fs::rename(folder.path() / "letters", (with = now) / "letters");
    // A second holder: copyNow empties last, but this one still keeps the copy in use.
    if (rows == 2) used = last;
  }
  EXPECT_TRUE(fs::exists(first / "data/roads.csv"));
  EXPECT_TRUE(fs::exists(before / "writes.txt"));
  EXPECT_TRUE(fs::exists(with / "letters/old.txt"));
  EXPECT_TRUE(FileExists((used.place + L"/writes.txt").view()));
  // The program made six: the first copy and one for each of the five changes. The service made
  // four, of which three stay: the first has the letters, the second is held by used and the
  // fourth by last. The third goes.
  constexpr int kOfProgram = 6, kOfService = 3;
  EXPECT_EQ(std::distance(fs::directory_iterator(folder.path() / "scratch"), fs::directory_iterator()),
            kOfProgram + kOfService);
}

// What fails before the tool begins its own work is told like all else.
TEST(WorkingPackages, SayWhyThereIsNone) {
  const TemporaryFolder folder;
  std::ofstream(folder.path() / "writes.txt") << "Plant\n";
  std::ofstream(folder.path() / "garden.pyt") << "tools = [{'name': 'Plant', 'parameters': []}]\n"
                                                 "def Plant():\n    pass\n";
  const auto geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
  ComPtr<IGeoProcessorResult> result;
  ComPtr<IGPMessages> messages;
  ASSERT_OK(query<IGeoProcessorImpl>(geoprocessor)->AddToolboxFile(folder.file(L"garden.pyt").c_str()));
  // Nobody can create a folder under /proc, so there is no place for a copy, and the folder made
  // read-only below cannot serve either.
  ASSERT_OK(geoprocessor->SetEnvironment(L"scratchWorkspace", Variant(L"/proc/none")));
  fs::permissions(folder.path(), fs::perms::owner_read | fs::perms::owner_exec);
  EXPECT_TRUE(FAILED(geoprocessor->Execute(L"Plant", nullptr, nullptr, result.out())));
  // Given back before the next assertion, which would leave the test at once if it failed.
  fs::permissions(folder.path(), fs::perms::owner_all);
  // The result must be there although Execute failed, since it carries the messages that tell why.
  ASSERT_OK(result->get_Messages(messages.out()));
  EXPECT_NE(narrow(summaryOf(messages.get(), 0).view()).find("no scratch folder"), std::string::npos);
}

// Both have such a file.
TEST(WorkingPackages, AreThoseOfWhoSaysSo) {
  const TemporaryFolder folder;
  fs::create_directory(folder.path() / "tools");
  std::ofstream(folder.path() / "notes.txt") << "own";
  std::ofstream(folder.path() / "tools/notes.txt") << "the tool's";
  std::ofstream(folder.path() / "tools/read.pyt")
      << "import tovask\ntools = [{'name': 'Read', 'parameters': [{'name': 'file', 'type': 'DEFile'},\n"
         "  {'name': 'text', 'direction': 'Output', 'need': 'Derived'}]}]\n"
         "def Read(): tovask.SetParameterAsText(1, open(tovask.GetParameterAsText(0)).read())\n";
  const auto geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
  const auto values = create<IVariantArray>(CLSID_VariantArray);
  ComPtr<IGeoProcessorResult> result;
  Variant text;
  ASSERT_OK(query<IGeoProcessorImpl>(geoprocessor)->AddToolboxFile(folder.file(L"tools/read.pyt").c_str()));
  // The caller names its own folder, while the toolbox lies in tools. If the folder of the toolbox
  // won, the text read would be "the tool's".
  ASSERT_OK(geoprocessor->SetEnvironment(L"packageWorkspace", Variant(folder.path().wstring().c_str())));
  // One value is enough, as the second parameter is a derived output that the tool fills itself.
  values->Add(Variant(L"%packageWorkspace%/notes.txt"));
  ASSERT_OK(geoprocessor->Execute(L"Read", values.get(), nullptr, result.out()));
  ASSERT_OK(result->get_ReturnValue(text.out()));
  EXPECT_EQ(text.text(), L"own");
}

}  // namespace
}  // namespace qiro::test
