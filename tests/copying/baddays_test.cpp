// Copies under bad conditions: what cannot be finished leaves nothing that looks whole, and the failure is
// told.
#include <filesystem>
#include <functional>
#include <thread>

#include "platform/geodatabase/dataelement.h"
#include "platform/os/files.h"
#include "platform/os/process.h"
#include "platform/raster/attributetable.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "qiro/toolbase/replacedoutputs.h"
#include "tests/copying/copytest.h"
#include "tests/support/askedtracker.h"
#include "tests/support/fulldisk.h"

namespace qiro::test {
namespace {

// Copies 20000 points while something goes wrong, such as a cancel, a full disk, a damaged page or
// a killed process, and then looks at what is left in the output. SetUp makes the input and an
// empty output geodatabase; copyOut writes there, and tablesOfOutput tells by SQL whether the
// result is registered. The tests that kill start this same program again with a filter for one
// DISABLED_ test, and pass it the folder in environment variables.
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

  // Has to stay well above the 5000 of cancelLater and the 1500 of the other trackers, or the
  // copies would be done before the trouble starts.
  static constexpr int kRows = 20000;
};

// The user cancels when so many rows have been asked about.
const auto cancelLater = [](int time) { return time <= 5000; };

TEST_F(BadDays, ACancelHalfWayRemovesTheOutput) {
  cancel = make<AskedTracker>(cancelLater);
  EXPECT_EQ(copyOut(), E_ABORT);
  EXPECT_EQ(tablesOfOutput(), "0");
}

// Nothing undoes what a shapefile has taken: the rows that were added go again.
TEST_F(BadDays, ACancelledAppendLeavesAShapefileAsItWas) {
  const std::wstring path = folder.file(L"old.shp");
  createPoints(L"few", 3);
  ASSERT_OK(copy(L"few", path)) << codes();
  cancel = make<AskedTracker>(cancelLater);
  EXPECT_EQ(copy(L"places", path), E_ABORT);
  ComPtr<IUnknown> old;
  ASSERT_OK(utilities->OpenDatasetFromPath(path.c_str(), old.out()));
  // Exactly the three rows of the first copy, so the append has taken back its own.
  EXPECT_EQ(valuesOf(query<ITable>(old).get(), L"NAME"), "p0 p1 p2");
}

TEST_F(BadDays, AFullDiskLeavesNoHalfOutput) {
  const auto size = std::filesystem::file_size(outputFile());
  HRESULT hr = S_OK;
  {
    // The limit leaves 300000 bytes beyond the present size, so the copy can begin but not finish.
    // The inner block lifts it again before the checks use the file.
    const FullDisk full(size + 300000);
    hr = copyOut();
  }
  EXPECT_TRUE(FAILED(hr));
  EXPECT_NE(pendingError(), "");
  EXPECT_EQ(tablesOfOutput(), "0");
  EXPECT_EQ(askSqlite(outputFile(), "PRAGMA integrity_check"), "ok");
}

// Joins the bytes of the three files into one text for comparison. The path must end in a
// four-character extension, which is cut off: "old.shp" gives "old.shx" and "old.dbf". A file that
// cannot be read adds nothing, so its loss shows as a difference too.
std::string contentOf(const std::wstring& shapefile) {
  std::string all, part;
  for (const wchar_t* ending : {L".shp", L".shx", L".dbf"})
    if (readFile(shapefile.substr(0, shapefile.size() - 4) + ending, part)) all += part;
  return all;
}

// To the byte: other programs go by the headers or by the lengths of the files.
TEST_F(BadDays, AFullDiskLeavesAShapefileAsItWas) {
  const std::wstring path = folder.file(L"old.shp");
  createPoints(L"few", 3);
  ASSERT_OK(copy(L"few", path)) << codes();
  const std::string before = contentOf(path);
  // The limits stop the append at different points. A plain 2D point takes 28 bytes in the .shp
  // after a header of 100, so 20003 of them need 560184 and even the largest limit is too small.
  // 30001 falls inside a record: 1067 whole ones end at 29976.
  for (const rlim_t size : {1000, 30001, 400000, 500000}) {
    HRESULT hr = S_OK;
    {
      const FullDisk full(size);
      hr = copy(L"places", path);
    }
    EXPECT_TRUE(FAILED(hr)) << size;
    EXPECT_EQ(contentOf(path), before) << size;
  }
}

TEST_F(BadDays, AnUndoneAppendLeavesTheRowsOfOthers) {
  const std::wstring path = folder.file(L"old.shp");
  createPoints(L"few", 3);
  ASSERT_OK(copy(L"few", path)) << codes();
  ComPtr<IUnknown> old;
  ASSERT_OK(utilities->OpenDatasetFromPath(path.c_str(), old.out()));
  const auto table = query<ITable>(old);
  // Plays the other program, through a table that was opened on the same path before the copy
  // starts.
  const auto addRow = [&] {
    ComPtr<IRowBuffer> row;
    ComPtr<ICursor> rows;
    std::int32_t name = -1;
    ASSERT_OK(table->CreateRowBuffer(row.out()));
    ASSERT_OK(table->FindField(L"NAME", &name));
    ASSERT_OK(row->put_Value(name, Variant(L"theirs")));
    ASSERT_OK(table->Insert(VARIANT_FALSE, rows.out()));
    ASSERT_OK(rows->InsertRow(row.get(), nullptr));
  };
  // Another program adds its row when a thousand have been flushed.
  cancel = make<AskedTracker>([&](int time) {
    // The foreign row comes in at 1001 and the cancel at 1500, so the copy has rows to take back
    // on both sides of it. Cutting the files to their old length would lose the foreign row as
    // well.
    if (time == 1001) addRow();
    return time < 1500;
  });
  EXPECT_EQ(copy(L"places", path), E_ABORT);
  EXPECT_EQ(valuesOf(table.get(), L"NAME"), "p0 p1 p2 theirs");
}

TEST_F(BadDays, AnInputThatCannotBeReadToItsEndIsAFailure) {
  damagePage("places", 100);
  // A read error must not pass for the end of the rows, or a short copy would count as a whole
  // one.
  EXPECT_TRUE(FAILED(copyOut()));
  EXPECT_NE(pendingError(), "");
  EXPECT_EQ(tablesOfOutput(), "0");
  openWorkspace();
  // This writer reports the same damage by throwing, not by a result code.
  EXPECT_ANY_THROW(writeAttributeTable(folder.file(L"relief.tif"), open(L"places").get(), nullptr));
  EXPECT_FALSE(std::filesystem::exists(folder.path() / "relief.tif.vat.dbf")) << "no half table";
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
  // Names count from 0 and ids from 1, so the row with NUM 7 has id 8. Its empty text between p6
  // and p8 leaves two spaces in a row.
  EXPECT_EQ(valuesOf(copied.get(), L"NAME", where(L"OBJECTID IN (7, 8, 9)").get()), "p6  p8");
}

// The other process of the next test.
TEST_F(Copies, DISABLED_CopiesUntilItIsKilled) {
  // The fixture is Copies and not BadDays, so no second set of input is made: the child works on
  // the folder of its parent, which BAD_DAY names.
  const std::wstring there = fromUtf8(std::getenv("BAD_DAY"));
  GPCopyDeleteFeatures(utilities.get(), pathValue(there + L"/city.gdb/places").get(),
                       pathValue(there + L"/output.gdb/copied").get(), false, false, qiroCopyToFeatureClass,
                       L"", -1, -1, -1, messages.get(), environments.get(), cancel.get());
}

TEST_F(BadDays, AKilledProcessLeavesAllRowsOrNone) {
  // Has to be set before the start, since the child reads it from its environment.
  setenv("BAD_DAY", folder.path().c_str(), 1);
  const auto before = std::filesystem::file_size(outputFile());
  const DWORD victim = startProcess(
      std::filesystem::read_symlink("/proc/self/exe").wstring(),
      {L"--gtest_also_run_disabled_tests", L"--gtest_filter=Copies.DISABLED_CopiesUntilItIsKilled"});
  ASSERT_NE(victim, 0u);
  // Bytes added since the start, in the database and its write-ahead log together, because SQLite
  // may put new pages in the log first. A log that does not exist yet counts as 0.
  const auto written = [&] {
    std::error_code none;
    const auto log = std::filesystem::file_size(outputFile() + "-wal", none);
    return std::filesystem::file_size(outputFile()) - before + (none ? 0 : log);
  };
  while (exitCodeOf(victim) == STILL_ACTIVE && written() < 400000) std::this_thread::yield();
  // The loop after this waits for the real end of the process, so that the checks do not run
  // beside a live writer.
  terminateProcess(victim);
  while (exitCodeOf(victim) == STILL_ACTIVE) std::this_thread::yield();
  EXPECT_EQ(askSqlite(outputFile(), "PRAGMA integrity_check"), "ok");
  // Both ends are right: no table if the kill came before the commit, all 20000 rows if it came
  // after. A number in between is the failure.
  if (tablesOfOutput() == "0") return;
  EXPECT_EQ(askSqlite(outputFile(), "SELECT count(*) FROM copied"), std::to_string(kRows));
}

// Says that it has come so far, and waits to be killed.
bool stopHalfWay(int time) {
  if (time != 1500) return true;
  // The file is the signal that the parent polls for. If no kill comes within the minute, the copy
  // goes on to its end.
  writeFileWhole(fromUtf8(std::getenv("BAD_DAY")) + L"/half", "");
  std::this_thread::sleep_for(std::chrono::minutes(1));
  return true;
}

// The other process of the next test.
TEST_F(Copies, DISABLED_ReplacesUntilItIsKilled) {
  const std::wstring there = fromUtf8(std::getenv("BAD_DAY")), path = fromUtf8(std::getenv("BAD_DAY_OUTPUT"));
  const auto output = create<IDataElement>(CLSID_DEFeatureClass);
  output->put_CatalogPath(path.c_str());
  // Declared before the delete and alive through the copy. A killed process runs no destructors,
  // so the return of the old data cannot depend on this one.
  ReplacedOutputs replaced;
  ASSERT_OK(GPFunctionBase::DeleteOutput(output.get(), VARIANT_TRUE, utilities.get(), messages.get()));
  GPCopyDeleteFeatures(utilities.get(), pathValue(there + L"/city.gdb/places").get(), pathValue(path).get(),
                       false, false, qiroCopyToFeatureClass, L"", -1, -1, -1, messages.get(),
                       environments.get(), make<AskedTracker>(stopHalfWay).get());
}

TEST_F(BadDays, WhatAKilledProcessWasReplacingIsThereAgain) {
  // Gives an empty text when nothing can be opened at the path, so a missing dataset can be
  // compared like the others.
  const auto namesIn = [&](const std::wstring& path) {
    ComPtr<IUnknown> opened;
    utilities->OpenDatasetFromPath(path.c_str(), opened.out());
    const auto table = query<ITable>(opened);
    return table ? valuesOf(table.get(), L"NAME") : "";
  };
  createPoints(L"few", 3);
  setenv("BAD_DAY", folder.path().c_str(), 1);
  // One output in a geodatabase and one shapefile, as both kinds have to come back.
  for (const wchar_t* const name : {L"output.gdb/copied", L"old.shp"}) {
    const std::wstring path = folder.file(name);
    ASSERT_OK(copy(L"few", path)) << codes();
    setenv("BAD_DAY_OUTPUT", toUtf8(path).c_str(), 1);
    const DWORD victim = startProcess(
        std::filesystem::read_symlink("/proc/self/exe").wstring(),
        {L"--gtest_also_run_disabled_tests", L"--gtest_filter=Copies.DISABLED_ReplacesUntilItIsKilled"});
    // Deleting the file both notices the signal and clears it; otherwise the second round would
    // take the signal of the first for its own.
    while (exitCodeOf(victim) == STILL_ACTIVE && !DeleteFileW(folder.file(L"half")))
      std::this_thread::yield();
    EXPECT_NE(namesIn(path), "p0 p1 p2") << "the process still works on it";
    terminateProcess(victim);
    while (exitCodeOf(victim) == STILL_ACTIVE) std::this_thread::yield();
    // Nothing but this opening happens after the death of the process, so opening the path has to
    // be enough to bring the old rows back.
    EXPECT_EQ(namesIn(path), "p0 p1 p2") << narrow(name);
    EXPECT_EQ(namesIn(path + L"_replaced"), "");
  }
  EXPECT_FALSE(FileExists(folder.file(L"old_unfinished.shp"))) << "it is known whose it was";
  for (const auto& entry : std::filesystem::directory_iterator(folder.path()))
    EXPECT_FALSE(entry.path().filename().string().starts_with(".replacing")) << entry.path();
}

// Those who helped the dead process may still write to it.
TEST_F(BadDays, OldDataWaitsUntilNobodyHasTheNewOpen) {
  // Lives outside rowsNow, so the dataset stays open after the lambda returns. Together with
  // helper it is what keeps the new data in use.
  ComPtr<IUnknown> opened;
  const std::wstring roads = folder.file(L"city.gdb/roads");
  const auto rowsNow = [&] {
    std::int32_t rows = -1;
    utilities->OpenDatasetFromPath(roads.c_str(), opened.out());
    query<ITable>(opened)->RowCount(nullptr, &rows);
    return rows;
  };
  ComPtr<IUnknown> helper = createPoints(L"roads", 2);
  createPoints(L"aside_0123456789abcdef", 3);
  // Writes by hand the records of an interrupted replacement: 'aside' ties the three old rows to
  // the type and name of roads, and 'made' holds the last change of the new roads, which has two
  // rows.
  askSqlite(folder.path() / "city.gdb/geodatabase.gpkg",
            "INSERT INTO qiro_objects VALUES ('aside', 'aside_0123456789abcdef', '', CAST('" +
                std::to_string(qiroDTFeatureClass) +
                " roads' AS BLOB)), ('made', 'roads', '', (SELECT CAST(last_change AS BLOB) FROM "
                "gpkg_contents WHERE table_name = 'roads'))");
  EXPECT_EQ(rowsNow(), 2);
  // Both references have to go before the next opening may put the old data back; the count then
  // turns from 2 to 3.
  opened.reset();
  helper.reset();
  EXPECT_EQ(rowsNow(), 3);
}

}  // namespace
}  // namespace qiro::test
