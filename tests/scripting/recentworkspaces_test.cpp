// A script's geodatabases stay open between its calls, and nobody notices.
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <thread>

#include "platform/gp/scriptobject.h"
#include "qiro/support/latebound.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;

class RecentWorkspaces : public Geodatabase {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    createPoints(L"points", 3);
    closeWorkspace();
  }
  bool exists() {
    Variant there;
    EXPECT_OK(gp.call(L"Exists", {path(L"points").c_str()}, there));
    return there.boolVal != VARIANT_FALSE;
  }

  fs::path city = folder.path() / "city.gdb";
  LateBound gp{create<IDispatch>(CLSID_GeoprocessorObject)};
};

TEST_F(RecentWorkspaces, LeaveNothingToOthers) {
  Variant result;
  ASSERT_OK(gp.call(L"CopyFeatures_sample", {path(L"points").c_str(), path(L"copy").c_str()}, result));
  EXPECT_FALSE(fs::exists(file() + "-lock"));
  fs::copy_file(file(), folder.path() / "alone.gpkg");  // the file has it all
  EXPECT_EQ(askSqlite(folder.path() / "alone.gpkg", "SELECT count(*) FROM copy"), "3");
}

TEST_F(RecentWorkspaces, AreLookedAtBeforeEachCall) {
  EXPECT_TRUE(exists());
  fs::rename(city, folder.path() / "moved.gdb");
  EXPECT_FALSE(exists());
  fs::rename(folder.path() / "moved.gdb", city);
  EXPECT_TRUE(exists());
  EXPECT_EQ(askSqlite(file(), "DROP TABLE points"), "");
  EXPECT_FALSE(exists());
}

TEST_F(RecentWorkspaces, GoWhenSomebodyMovesOrForks) {
  EXPECT_TRUE(exists());
  if (fork() == 0) {
    const bool isOpen = fs::exists(file() + "-shm");
    _exit(isOpen ? 1 : 0);
  }
  int status = -1;
  wait(&status);
  EXPECT_EQ(status, 0);
  EXPECT_TRUE(exists());
  std::thread([&] {
    ComPtr<IWorkspaceName> name;
    VARIANT_BOOL moved = VARIANT_FALSE;
    const auto made = create<IWorkspaceName>(CLSID_WorkspaceName);
    fs::create_directory(folder.path() / "there");
    ASSERT_OK(made->put_PathName(path().c_str()));
    EXPECT_OK(factory->Move(made.get(), folder.file(L"there").c_str(), &moved));
  }).join();
  EXPECT_FALSE(exists());
}

}  // namespace
}  // namespace qiro::test
