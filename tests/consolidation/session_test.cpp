// What all runs share: folders that are made and go again, targets with names of their own, the size that is
// shown.
#include <gtest/gtest.h>

#include "src/consolidation/copydata.h"
#include "src/consolidation/packagetracker.h"
#include "src/consolidation/run.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

using namespace consolidation;

// Checks how the size of a package is told and how one run fills a package folder or leaves it
// alone. The fixture makes a source geodatabase and an empty package folder beside it; pack opens
// a dataset by its path and copies it inside run. What the body of a run throws comes back as its
// result code, and the folder is then empty again.
TEST(PackageSize, HasAUnitOfThousands) {
  EXPECT_EQ(textOfPackageSize(999), L"Folder Size 0KB");
  // Sizes are cut and not rounded: 999'999 bytes hold 999 whole thousands, so they stay 999KB
  // until one more byte makes 1MB.
  EXPECT_EQ(textOfPackageSize(999'999), L"Folder Size 999KB");
  EXPECT_EQ(textOfPackageSize(1'000'000), L"Folder Size 1MB");
  EXPECT_EQ(textOfPackageSize(1'500'000'000'000'000), L"Folder Size 1500TB");
}

class Packing : public Geodatabase {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    std::filesystem::create_directory(package);
  }
  ComPtr<IDataset> dataset(const std::wstring& at) {
    ComPtr<IUnknown> opened;
    EXPECT_OK(session.utilities->OpenDatasetFromPath(at.c_str(), opened.out()));
    return query<IDataset>(opened);
  }
  HRESULT pack(const std::wstring& at, const Options& options = {}) {
    return run(session, {package.wstring()}, options, [&] { copyData(session, dataset(at)); });
  }

  const std::filesystem::path package = folder.path() / "package";
  Session session;
};

TEST_F(Packing, OfAFeatureClassMakesOneThatOthersRead) {
  createPoints(L"points", 5);
  EXPECT_OK(pack(path(L"points")));
  EXPECT_STREQ(session.routes.at(0).route, L"rows");
  closeWorkspace();
  const auto copy = package / "v105" / "city.gdb" / "geodatabase.gpkg";
  EXPECT_EQ(askSqlite(copy.string(), "SELECT count(*) FROM points"), "5");
  EXPECT_FALSE(std::filesystem::exists(package / "commondata"));  // nothing went there
}

TEST_F(Packing, LeavesNothingWhereItFails) {
  EXPECT_EQ(run(session, {package.wstring()}, {}, [] { throw E_ABORT; }), E_ABORT);
  EXPECT_TRUE(std::filesystem::is_empty(package));
}

TEST_F(Packing, RefusesFoldersThatCannotHoldAPackage) {
  const auto refuses = [&](const std::filesystem::path& place) {
    // The body is empty, so E_FAIL can only come from the check of the place.
    return run(session, {place.wstring()}, {}, [] {}) == E_FAIL;
  };
  EXPECT_TRUE(refuses(folder.path() / "missing"));
  EXPECT_TRUE(refuses(folder.path() / "city.gdb"));
  // A release folder that is there already makes the place unfit, and it has to survive the
  // refusal.
  std::filesystem::create_directory(package / "v105");
  EXPECT_TRUE(refuses(package));
  EXPECT_TRUE(std::filesystem::exists(package / "v105"));
}

}  // namespace
}  // namespace qiro::test
