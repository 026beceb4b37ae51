// What all runs share: folders that are made and go again, targets with names of their own, the size that is
// shown.
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <fstream>
#include <optional>

#include "platform/geodatabase/workspace.h"
#include "platform/gp/toolbox.h"
#include "platform/gp/utilities.h"
#include "src/consolidation/packagetracker.h"
#include "tests/consolidation/packing.h"
#include "tests/support/fulldisk.h"

namespace qiro::test {
namespace {

using namespace consolidation;

// The size is cut and not rounded: 999'999 bytes are 999KB, and one more byte makes 1MB. TB is the
// last unit, so larger sizes just get more digits there.
TEST(PackageSize, HasAUnitOfThousands) {
  EXPECT_EQ(textOfPackageSize(999), L"Folder Size 0KB");
  EXPECT_EQ(textOfPackageSize(999'999), L"Folder Size 999KB");
  EXPECT_EQ(textOfPackageSize(1'000'000), L"Folder Size 1MB");
  EXPECT_EQ(textOfPackageSize(1'500'000'000'000'000), L"Folder Size 1500TB");
}

// Databases ask only this while they look for rows.
TEST(PackageTracker, KnowsACancelBeforeAnybodyAskedToGoOn) {
  VARIANT_BOOL cancelled = VARIANT_FALSE;
  const auto tracker = trackPackage(cancelSoon(1).get(), L"/tmp");
  // The status is asked for with no other call before it, so the tracker has to ask the one it was
  // given and cannot rely on an answer kept from earlier.
  ASSERT_OK(query<ICancelStatus>(tracker)->get_Cancelled(&cancelled));
  EXPECT_TRUE(cancelled);
}

// The HRESULT that the work throws becomes the result of makePackage, and what the run had made in
// the folder until then goes again.
TEST_F(Packing, LeavesNothingWhereItFails) {
  EXPECT_EQ(consolidation::makePackage(packageRun, {package.wstring()}, {}, [] { throw E_ABORT; }), E_ABORT);
  EXPECT_TRUE(std::filesystem::is_empty(package));
}

// What was copied into a geodatabase is in its log until the end, and then needs room once more.
TEST_F(Packing, LeavesNothingWhereTheDiskIsFullAtTheEnd) {
  createPoints(L"points", 5);
  const auto points = dataset(path(L"points"));
  const auto database = package / "v105" / "city.gdb";
  bool isWhole = false;
  // Each round gives the disk a little more room until the package gets through, so the end fails
  // at different points on the way.
  for (rlim_t room = 4096; !isWhole; room += 16384) {
    std::optional<FullDisk> full;
    const HRESULT hr = consolidation::makePackage(packageRun, {package.wstring()}, {}, [&] {
      consolidation::copyData(packageRun, points);
      // The room is limited only after the copy is done. What fails is then the end of the run and
      // not the copying.
      full.emplace(room);
    });
    // The limit is lifted before the folder is listed, so that it touches nothing but makePackage.
    full.reset();
    isWhole = SUCCEEDED(hr);
    // After a failure the package is empty. After success the geodatabase has its one file, with
    // no log left beside it.
    EXPECT_EQ(run("ls -A '" + (isWhole ? database : package).string() + "'"),
              isWhole ? "geodatabase.gpkg\n" : "")
        << room;
    // This ends the test if no amount of room is enough, after some sixty rounds.
    ASSERT_LT(room, 1'000'000U);
  }
}

TEST_F(Packing, TakesMoreOnceItIsWhole) {
  // Nothing has been packed in this run yet, so there is no package to add to.
  EXPECT_EQ(consolidation::addToPackage(packageRun, [] {}), E_FAIL);
  createPoints(L"roads", 2), createPoints(L"wells", 3);
  ASSERT_OK(pack({path(L"roads")}));
  const auto takeWells = [&] { consolidation::copyData(packageRun, dataset(path(L"wells"))); };
  const std::string before = run("cd '" + package.string() + "' && find . | sort");
  // The wells are copied before the work fails, so there is something to take back. The list of
  // files has to be the same as before, with the roads still in it.
  EXPECT_EQ(consolidation::addToPackage(packageRun, [&] { takeWells(), throw E_ABORT; }), E_ABORT);
  EXPECT_EQ(run("cd '" + package.string() + "' && find . | sort"), before);
  ASSERT_OK(consolidation::addToPackage(packageRun, takeWells)) << pendingError();
  // The name city.gdb is taken by the first packing, so what is added later gets a geodatabase of
  // its own beside it.
  EXPECT_NE(read("v105/city1.gdb/geodatabase.gpkg", "wells"), "");
  EXPECT_NE(read("v105/city.gdb/geodatabase.gpkg", "roads"), "");
}

// What it left, a copy of that, or what a living run is at, is somebody's. Nobody takes any for a whole package.
TEST_F(Packing, IsRefusedWhereAKilledRunEnded) {
  const auto makeToolbox = [&] {
    ComPtr<IWorkspace> toolboxes;
    ComPtr<IGPToolbox> made;
    create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
        ->OpenFromFile((package / "v105").wstring().c_str(), 0, toolboxes.out());
    return query<IToolboxWorkspace>(toolboxes)->CreateToolbox(L"Town", L"town", made.out());
  };
  // A toolbox counts as open only once its tools can be listed too, so a refusal at either step is
  // reported.
  const auto open = [&](const std::filesystem::path& place) {
    ComPtr<IUnknown> opened;
    ComPtr<IEnumGPTool> tools;
    const HRESULT hr = query<IGPUtilitiesData>(create<IGPUtilities>(CLSID_GPUtilities))
                           ->OpenToolbox((place / "v105/Town.tbx").wstring().c_str(), opened.out());
    return FAILED(hr) ? hr : query<IGPToolbox>(opened)->get_Tools(tools.out());
  };
  const pid_t killed = fork();
  // The child kills itself in the middle of the work, so no destructor and no cleaning up runs,
  // and the folder stays as it was at that moment.
  if (killed == 0) {
    consolidation::makePackage(packageRun, {package.wstring()}, {}, [&] {
      makeToolbox();
      std::ofstream(package / "v105" / "half.txt") << "half";
      raise(SIGKILL);
    });
    // Should the child get this far, it must end at once and not go on with the tests of its
    // parent.
    _exit(0);
  }
  waitpid(killed, nullptr, 0);
  ASSERT_TRUE(std::filesystem::exists(package / "v105" / "half.txt"));
  const std::filesystem::path copied = folder.path() / "copied";
  // The copy has another path and no run of its own, so what marks a package as unfinished has to
  // lie among the files.
  std::filesystem::copy(package, copied, std::filesystem::copy_options::recursive);
  for (const auto& half : {package, copied}) {
    EXPECT_TRUE(FAILED(open(half)));
    EXPECT_NE(pendingError().find("not made to the end"), std::string::npos);
  }
  // A refused run must not clear the folder either: half.txt is still there afterwards.
  for (const auto& half : {package, copied}) {
    EXPECT_EQ(consolidation::makePackage(packageRun, {half.wstring()}, {}, [] {}), E_FAIL);
    EXPECT_TRUE(std::filesystem::exists(half / "v105" / "half.txt"));
  }

  std::filesystem::remove_all(package), std::filesystem::create_directory(package);
  ASSERT_OK(consolidation::makePackage(packageRun, {package.wstring()}, {}, [&] {
    // While the first run is at work, another with a state of its own is refused the same folder.
    // The running one can still open the toolbox that it is making.
    consolidation::PackageRun other;
    EXPECT_EQ(consolidation::makePackage(other, {package.wstring()}, {}, [] {}), E_FAIL);
    ASSERT_OK(makeToolbox());
    EXPECT_OK(open(package));
  }));
  EXPECT_OK(open(package));
  // Only the toolbox is left, so the mark of an unfinished package went when the run ended well.
  EXPECT_EQ(run("ls -A '" + package.string() + "/v105'"), "Town.tbx\n");
  EXPECT_EQ(consolidation::makePackage(packageRun, {package.wstring()}, {}, [] {}), E_FAIL);
}

TEST_F(Packing, RefusesFoldersThatCannotHoldAPackage) {
  const auto refuses = [&](const std::filesystem::path& place) {
    return consolidation::makePackage(packageRun, {place.wstring()}, {}, [] {}) == E_FAIL;
  };
  EXPECT_TRUE(refuses(folder.path() / "missing"));
  EXPECT_NE(pendingError().find("There is no folder"), std::string::npos);
  EXPECT_TRUE(refuses(folder.path() / "city.gdb"));
  std::filesystem::create_directory(package / "v105");
  EXPECT_TRUE(refuses(package));
  // The folder was there before the run, so a refusal must leave it alone.
  EXPECT_TRUE(std::filesystem::exists(package / "v105"));
}

}  // namespace
}  // namespace qiro::test
