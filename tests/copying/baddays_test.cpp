// Copies under bad conditions: what cannot be finished leaves nothing that looks whole, and the failure is
// told.
#include <sys/resource.h>

#include <csignal>
#include <filesystem>
#include <thread>

#include "platform/os/files.h"
#include "platform/os/process.h"
#include "tests/copying/copytest.h"

namespace qiro::test {
namespace {

class BadDays : public Copies {
 protected:
  void SetUp() override {
    Copies::SetUp();
    createPoints(L"places", kRows);
    ASSERT_OK(factory->Create(folder.path().wstring().c_str(), L"output", nullptr, 0, nullptr));
  }
  std::string outputFile() const { return (folder.path() / "output.gdb" / "geodatabase.gpkg").string(); }
  std::string tablesOfOutput() const {
    return askSqlite(outputFile(), "SELECT count(*) FROM gpkg_contents WHERE table_name='copied'");
  }
  HRESULT copyOut() { return copy(L"places", folder.file(L"output.gdb/copied")); }

  static constexpr int kRows = 20000;
};

// The user cancels when so many rows have been asked about.
class CancelLater final : public Object<ITrackCancel> {
 public:
  explicit CancelLater(int rows) : left_(rows) {}
  HRESULT Cancel() override { return left_ = 0, S_OK; }
  HRESULT Reset() override { return S_OK; }
  HRESULT Continue(VARIANT_BOOL* goOn) override {
    const bool goes = left_ > 0 && left_-- > 0;
    if (goOn) *goOn = goes ? VARIANT_TRUE : VARIANT_FALSE;
    return goes ? S_OK : S_FALSE;
  }
  HRESULT get_Progressor(IProgressor** progressor) override { return *progressor = nullptr, S_OK; }
  HRESULT putref_Progressor(IProgressor*) override { return S_OK; }

 private:
  int left_;
};

TEST_F(BadDays, ACancelHalfWayRemovesTheOutput) {
  cancel = make<CancelLater>(5000);
  EXPECT_EQ(copyOut(), E_ABORT);
  EXPECT_EQ(tablesOfOutput(), "0");
}

// Nothing undoes what a shapefile has taken: the rows that were added go again.
TEST_F(BadDays, ACancelledAppendLeavesAShapefileAsItWas) {
  const std::wstring path = folder.file(L"old.shp");
  createPoints(L"few", 3);
  ASSERT_OK(copy(L"few", path)) << codes();
  cancel = make<CancelLater>(5000);
  EXPECT_EQ(copy(L"places", path), E_ABORT);
  ComPtr<IUnknown> old;
  ASSERT_OK(utilities->OpenDatasetFromPath(path.c_str(), old.out()));
  EXPECT_EQ(valuesOf(query<ITable>(old).get(), L"NAME"), "p0 p1 p2");
}

TEST_F(BadDays, AFullDiskLeavesNoHalfOutput) {
  const auto size = std::filesystem::file_size(outputFile());
  rlimit before{};
  getrlimit(RLIMIT_FSIZE, &before);
  const auto ignored =
      std::signal(SIGXFSZ, SIG_IGN);  // a write beyond the limit then fails as on a full disk
  const rlimit small{size + 300000, before.rlim_max};
  setrlimit(RLIMIT_FSIZE, &small);
  const HRESULT hr = copyOut();
  setrlimit(RLIMIT_FSIZE, &before);
  std::signal(SIGXFSZ, ignored);
  EXPECT_TRUE(FAILED(hr));
  EXPECT_NE(pendingError(), "");
  EXPECT_EQ(tablesOfOutput(), "0");
  EXPECT_EQ(askSqlite(outputFile(), "PRAGMA integrity_check"), "ok");
}

TEST_F(BadDays, AnInputThatCannotBeReadToItsEndIsAFailure) {
  damagePage("places", 100);
  EXPECT_TRUE(FAILED(copyOut()));
  EXPECT_NE(pendingError(), "");
  EXPECT_EQ(tablesOfOutput(), "0");
}

TEST_F(BadDays, ANullThatTheOutputRefusesBecomesAnEmptyText) {
  ASSERT_OK(workspace->ExecuteSQL(L"UPDATE places SET NAME = NULL WHERE NUM = 7"));
  const auto fields = makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPoint),
                                  makeField(L"NAME", qiroFieldTypeString, 40, false)});
  ComPtr<IFeatureClass> strict;
  ASSERT_OK(features->CreateFeatureClass(L"strict", fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape",
                                         L"", strict.out()));
  EXPECT_OK(copy(L"places", inCity(L"strict"))) << codes();
  const auto copied = query<ITable>(strict);
  EXPECT_EQ(count(copied.get()), kRows);
  EXPECT_EQ(valuesOf(copied.get(), L"NAME", where(L"OBJECTID IN (7, 8, 9)").get()), "p6  p8");
}

// The other process of the next test.
TEST_F(Copies, DISABLED_CopiesUntilItIsKilled) {
  const std::wstring there = fromUtf8(std::getenv("BAD_DAY"));
  GPCopyDeleteFeatures(utilities.get(), pathValue(there + L"/city.gdb/places").get(),
                       pathValue(there + L"/output.gdb/copied").get(), false, false, qiroCopyToFeatureClass,
                       L"", -1, -1, -1, messages.get(), environments.get(), cancel.get());
}

TEST_F(BadDays, AKilledProcessLeavesAllRowsOrNone) {
  setenv("BAD_DAY", folder.path().c_str(), 1);
  const auto before = std::filesystem::file_size(outputFile());
  const DWORD victim = startProcess(
      std::filesystem::read_symlink("/proc/self/exe").wstring(),
      {L"--gtest_also_run_disabled_tests", L"--gtest_filter=Copies.DISABLED_CopiesUntilItIsKilled"});
  ASSERT_NE(victim, 0u);
  const auto written = [&] {
    std::error_code none;
    const auto log = std::filesystem::file_size(outputFile() + "-wal", none);
    return std::filesystem::file_size(outputFile()) - before + (none ? 0 : log);
  };
  while (exitCodeOf(victim) == STILL_ACTIVE && written() < 400000) std::this_thread::yield();
  terminateProcess(victim);
  while (exitCodeOf(victim) == STILL_ACTIVE) std::this_thread::yield();
  EXPECT_EQ(askSqlite(outputFile(), "PRAGMA integrity_check"), "ok");
  if (tablesOfOutput() == "0") return;
  const int rows = std::stoi(askSqlite(outputFile(), "SELECT count(*) FROM copied"));
  EXPECT_TRUE(rows == 0 || rows == kRows) << rows;
}

}  // namespace
}  // namespace qiro::test
