// Paths that are pointed at what a server has registered.
#include "src/consolidation/swizzle.h"

#include "platform/geodatabase/connection.h"
#include "tests/consolidation/packing.h"
#include "tests/consolidation/registered.h"

namespace qiro::test {
namespace {

using namespace consolidation;

// Checks how a path of this machine is turned into the path under which a server finds the same
// data. Each test registers folders or databases in packageRun.stores and asks swizzledPath, which
// gives the new path or nothing. Folders are matched by path and host name. A connection file is
// matched by what it connects to, and the answer is then a file in the toolbox folder, which SetUp
// makes for that.
class Swizzling : public ::testing::Test {
 protected:
  void SetUp() override {
    packageRun.stores.folders = create<IArray>(CLSID_Array);
    packageRun.stores.databases = create<IArray>(CLSID_Array);
    std::filesystem::create_directory(folder.path() / "toolbox");
    packageRun.stores.toolboxFolder = folder.file(L"toolbox");
  }
  std::string swizzled(const std::wstring& path) {
    const auto found = swizzledPath(packageRun, path);
    // A path without a counterpart is told as "-", so that hits and misses are compared in the
    // same way.
    return found ? narrow(found->view()) : "-";
  }
  std::wstring connectionFile(const std::wstring& name, const wchar_t* database,
                              const wchar_t* password = L"one") {
    const auto connection = create<IPropertySet>(CLSID_PropertySet);
    connection->SetProperty(L"SERVER", Variant(L"db.example.org"));
    connection->SetProperty(L"DATABASE", Variant(database));
    connection->SetProperty(L"USER", Variant(L"anna"));
    connection->SetProperty(L"PASSWORD", Variant(password));
    EXPECT_OK(create<IConnectionFileWriter>(CLSID_PldWorkspaceFactory)
                  ->Write(connection.get(), folder.file(name).c_str(), VARIANT_TRUE, 0));
    return folder.file(name);
  }
  static std::string bytesOf(const std::wstring& path) {
    std::string bytes;
    EXPECT_TRUE(readFile(path, bytes));
    return bytes;
  }

  TemporaryFolder folder;
  PackageRun packageRun;
};

TEST_F(Swizzling, FindsWhatLiesInRegisteredFoldersAlone) {
  packageRun.stores.hostName = L"desk";
  // The host names differ only in case, desk and DESK, and still mean the same machine.
  packageRun.stores.folders->Add(
      make<Registered>(L"/data",
                       std::initializer_list<std::pair<const wchar_t*, std::wstring>>{{L"path", L"/srv/town"},
                                                                                      {L"hostName", L"DESK"}})
          .get());
  EXPECT_EQ(swizzled(L"/data/roads.gdb/roads"), "/srv/town/roads.gdb/roads");
  EXPECT_EQ(swizzled(L"/data"), "/srv/town");
  // /data2 begins with the same letters as /data but is another folder; only whole names count.
  EXPECT_EQ(swizzled(L"/data2/roads.gdb"), "-");
  // This path begins in /data and leads out of it again by its two dots, so it finds nothing.
  EXPECT_EQ(swizzled(L"/data/../etc/passwd"), "-");
  packageRun.stores.hostName = L"other";
  EXPECT_EQ(swizzled(L"/data/roads.gdb/roads"), "-");
  packageRun.stores.folders->Add(
      make<Registered>(L"//files/town",
                       std::initializer_list<std::pair<const wchar_t*, std::wstring>>{
                           {L"path", L"/srv/share"}, {L"hostName", L"desk"}})
          .get());
  EXPECT_EQ(swizzled(L"//files/town/roads.gdb"), "/srv/share/roads.gdb") << "every machine calls it so";
  packageRun.stores.hostName = L"desk";
  packageRun.stores.folders->Add(
      make<Registered>(folder.path().wstring(),
                       std::initializer_list<std::pair<const wchar_t*, std::wstring>>{{L"path", L"/srv/own"},
                                                                                      {L"hostName", L"desk"}})
          .get());
  EXPECT_EQ(swizzled(folder.file(L"toolbox")), "/srv/own/toolbox");
  EXPECT_EQ(swizzled(L""), "-") << "a value that nobody has given names no folder";
}

TEST_F(Swizzling, ChangesNoConnectionFileOfOthers) {
  // Server and user are written in another case than in the files below, DB and Anna against db
  // and anna, and still match.
  packageRun.stores.databases->Add(
      make<Registered>(
          L"",
          std::initializer_list<std::pair<const wchar_t*, std::wstring>>{
              {L"clientConnectionString", L"SERVER=DB.example.org;DATABASE=town;USER=Anna;PASSWORD=one"}})
          .get());
  // Only town.pld agrees with the registered connection in every part: else.pld names another
  // database and stranger.pld gives another password.
  const std::wstring file = connectionFile(L"town.pld", L"town"),
                     other = connectionFile(L"else.pld", L"else"),
                     stranger = connectionFile(L"stranger.pld", L"town", L"guessed");
  const std::string before = bytesOf(file);
  const std::string toolbox = (folder.path() / "toolbox").string();
  EXPECT_EQ(swizzled(file + L"/anna.transport/anna.roads"), toolbox + "/town.pld/anna.transport/anna.roads");
  EXPECT_EQ(swizzled(file + L"/north.roads"), toolbox + "/town.pld/north.roads");  // through the same copy
  // A path that is in the toolbox folder already comes back unchanged.
  EXPECT_EQ(swizzled(packageRun.stores.toolboxFolder.str() + L"/town.pld"), toolbox + "/town.pld");
  EXPECT_EQ(bytesOf(file), before);
  EXPECT_EQ(swizzled(other + L"/anna.roads"), "-");
  EXPECT_EQ(swizzled(stranger + L"/anna.roads"), "-");
}

}  // namespace
}  // namespace qiro::test
