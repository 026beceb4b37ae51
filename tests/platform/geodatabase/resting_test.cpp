// A program that is no script may have a geodatabase open for as long as it runs. Behind each tool the file rests all the same.
#include <unistd.h>

#include <fstream>
#include <numeric>

#include "platform/geodatabase/keptworkspaces.h"
#include "platform/geodatabase/sqlite/database.h"
#include "platform/os/utf8.h"
#include "tests/support/fulldisk.h"
#include "tests/support/geodatabase.h"
#include "tests/support/killedchild.h"
#include "tests/support/otherprogram.h"

namespace qiro::test {
namespace {

class Resting : public Geodatabase {
 protected:
  std::string state() const {
    return askSqlite(file(), "PRAGMA journal_mode") +
           (std::filesystem::exists(file() + "-wal") ? " beside it" : "");
  }
  void store() {
    ComPtr<ITable> points;
    ComPtr<IRow> row;
    ASSERT_OK(features->OpenTable(L"points", points.out()));
    ASSERT_OK(points->CreateRow(row.out()));
    ASSERT_OK(row->Store());
  }
};

TEST_F(Resting, ComesBehindEachToolOfAProgramThatKeepsItOpen) {
  const auto points = createPoints(L"points", 1);
  for (int rows = 2; rows < 5; ++rows) {
    {
      const KeptWorkspaces tool;
      ComPtr<IWorkspace> opened;
      ComPtr<IRow> row;
      ASSERT_OK(factory->OpenFromFile(path().c_str(), 0, opened.out()));
      ASSERT_OK(points->CreateRow(row.out()));
      ASSERT_OK(row->Store());
      EXPECT_EQ(state(), "delete");
    }
    EXPECT_EQ(state(), "delete");
    EXPECT_EQ(count(points.get()), rows);
  }
}

// It may work on each row for long, as one that makes zones around them, and others share the geodatabase.
TEST_F(Resting, GoesOnWhileAToolWorksOnWhatItHasFoundInABox) {
  const auto points = createPoints(L"points", 30);
  const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
  const auto box = create<IEnvelope>(CLSID_Envelope);
  box->PutCoords(0, 0, 20, 20);
  ASSERT_OK(filter->putref_Geometry(query<IGeometry>(box).get()));
  ASSERT_OK(filter->put_SpatialRel(qiroSpatialRelIntersects));
  const KeptWorkspaces tool;
  ComPtr<ICursor> found;
  ComPtr<IRow> row;
  ASSERT_OK(points->Search(filter.get(), VARIANT_TRUE, found.out()));
  for (int met = 0; met < 21; ++met) {
    ASSERT_EQ(found->NextRow(row.out()), S_OK);
    EXPECT_EQ(askSqlite(file(), "DELETE FROM points WHERE OBJECTID = 1 + " + std::to_string(met)), "");
  }
  EXPECT_EQ(found->NextRow(row.out()), S_FALSE);
  EXPECT_EQ(count(points.get()), 9);
}

// What lies in memory has none: however often its reader's own program writes, nothing is gained when he lets go.
TEST_F(Resting, KeepsNoRowsOfAReaderInMemory) {
  constexpr int rows = 50;
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_InMemoryWorkspaceFactory)
                ->OpenFromFile(L"in_memory", 0, workspace.out()));
  features = query<IFeatureWorkspace>(workspace);
  const auto points = createPoints(L"written", rows);  // until the program ends
  ComPtr<ICursor> search;
  ComPtr<IRow> row, last;
  ASSERT_OK(points->Search(nullptr, VARIANT_FALSE, search.out()));
  ASSERT_OK(search->NextRow(row.out()));
  ASSERT_OK(points->GetRow(rows, last.out()));
  for (int i = 1; i <= rows; ++i) {
    ASSERT_OK(setValue(last.get(), L"NUM", -i));
    ASSERT_OK(last->Store());
  }
  while (search->NextRow(row.out()) == S_OK) last = row;
  EXPECT_EQ(valueOf(last.get(), L"NUM").integer(), -rows);
}

// Others have the log: so the connection ends behind the tool, while a search has taken its rows along.
TEST_F(Resting, LeavesAReaderHisRows) {
  createPoints(L"points", 5);
  closeWorkspace();
  OtherProgram<int> other([&](int, auto&) {
    if (!workspace) openWorkspace();
    store();
  });
  ASSERT_TRUE(other.does(0));
  openWorkspace();
  ComPtr<ITable> points;
  ComPtr<ICursor> search;
  ASSERT_OK(features->OpenTable(L"points", points.out()));
  ASSERT_OK(points->Search(nullptr, VARIANT_FALSE, search.out()));
  int rows = 0;
  for (ComPtr<IRow> row; search->NextRow(row.out()) == S_OK; ++rows) {
    if (rows != 2) continue;
    ASSERT_TRUE(other.does(0));
    const KeptWorkspaces tool;
    ComPtr<IWorkspace> opened;
    ASSERT_OK(factory->OpenFromFile(path().c_str(), 0, opened.out()));
    store();
  }
  EXPECT_EQ(rows, 6);
  EXPECT_EQ(count(points.get()), 8);
}

// And another program has written to it as often as one had before: SQLite takes that for the state that it knows.
TEST_F(Resting, ShowsABackupThatWasCopiedOverItAndWrittenAgain) {
  createPoints(L"points", 3);
  closeWorkspace();
  openWorkspace();
  const auto backup = folder.path() / "backup.gpkg";
  std::filesystem::copy_file(file(), backup);
  for (const wchar_t* const field : {L"FIRST", L"OTHER"}) {
    std::filesystem::copy_file(backup, file(), std::filesystem::copy_options::overwrite_existing);
    askSqlite(file(), "ALTER TABLE points ADD " + toUtf8(field) + " TEXT DEFAULT '" + toUtf8(field) + "'");
    ComPtr<ITable> points;
    ComPtr<ICursor> search;
    ComPtr<IRow> row;
    ASSERT_OK(features->OpenTable(L"points", points.out()));
    ASSERT_OK(points->Search(nullptr, VARIANT_FALSE, search.out()));
    ASSERT_OK(search->NextRow(row.out()));
    EXPECT_EQ(valueOf(row.get(), field).text(), field);
  }
}

// What a program leaves that is killed while it commits to two files, when the other one has been tidied up. SQLite takes the
// file for itself alone, and has nothing to bring back.
std::string journalOfNothing(const std::string& other) {
  constexpr char kMagic[] = "\xd9\xd5\x05\xf9\x20\xa1\x63\xd7";
  const auto number = [](std::size_t value) {
    std::string bytes;
    for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(value >> shift & 255);
    return bytes;
  };
  const auto sum = std::accumulate(other.begin(), other.end(), std::size_t{0});
  return kMagic + std::string(504, '\0') + number((1 << 30) / 4096 + 1) + other + number(other.size()) +
         number(sum) + kMagic;
}

// There another program has written as often as this one has here, which has not looked since. Who is refused because of that
// does his work again.
TEST_F(Resting, TakesChangesWhereAnotherFileWasCopiedOverIt) {
  const auto points = createPoints(L"points", 12);
  const auto other = folder.path() / "other.gpkg";
  const auto remove = [&](int number) {
    ASSERT_OK(points->DeleteSearchedRows(where((L"NUM = " + std::to_wstring(number)).c_str()).get()));
  };
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  enum Meanwhile { nothing, writes, journal };
  std::string left = "0,3";
  for (const Meanwhile meanwhile : {nothing, writes, journal}) {
    SCOPED_TRACE(meanwhile);
    constexpr auto anew = std::filesystem::copy_options::overwrite_existing;
    const int first = 4 * meanwhile;
    std::filesystem::copy_file(file(), other, anew);
    remove(first);
    EXPECT_EQ(askSqlite(other, "DELETE FROM points WHERE NUM = " + std::to_string(first + 1)), "");
    if (meanwhile == writes) {
      ASSERT_OK(transaction->StartTransaction());
      remove(first + 2);
    }
    ::usleep(20'000);  // the time of files goes in steps
    std::filesystem::copy_file(other, file(), anew);
    if (meanwhile == writes) {
      EXPECT_EQ(transaction->CommitTransaction(), E_REPLACED_BY_OTHERS);
    }
    if (meanwhile == journal) std::ofstream(file() + "-journal") << journalOfNothing(file() + "-mj1");
    remove(first + 2);
    if (meanwhile != nothing) left += "," + std::to_string(first) + "," + std::to_string(first + 3);
    EXPECT_EQ(askSqlite(file(), "SELECT group_concat(NUM) FROM points WHERE NUM < " +
                                    std::to_string(first + 4) + "; PRAGMA integrity_check"),
              left + "\nok");
  }
}

// There is no room for the memory that all who use a log share.
TEST_F(Resting, CanBeReadOnAFullDiskBehindAWriteThatFailed) {
  createPoints(L"points", 3);
  closeWorkspace();
  openWorkspace();
  ComPtr<ITable> points;
  ComPtr<IRow> row;
  ASSERT_OK(features->OpenTable(L"points", points.out()));
  const FullDisk full(16'384);
  EXPECT_TRUE(FAILED(points->CreateRow(row.out())) || FAILED(row->Store()));
  EXPECT_EQ(count(points.get()), 3);
  points.reset(), row.reset();
  closeWorkspace();
  EXPECT_EQ(state(), "delete");
}

// Its file may be written there, and a log cannot lie beside it.
TEST_F(Resting, CanBeReadInAFolderWithoutNewFilesBehindAWriteThatFailed) {
  createPoints(L"points", 3);
  closeWorkspace();
  const std::filesystem::path inside = std::filesystem::path(file()).parent_path();
  std::filesystem::permissions(file(), std::filesystem::perms(0666));
  std::filesystem::permissions(folder.path(), std::filesystem::perms(0755));
  std::filesystem::permissions(inside, std::filesystem::perms(0555));
  constexpr uid_t anybody = 61201;
  const uid_t user = ::geteuid();
  ASSERT_EQ(::seteuid(user == 0 ? anybody : user), 0);  // root may write everywhere
  openWorkspace();
  ComPtr<ITable> points;
  ComPtr<IRow> row;
  EXPECT_OK(features->OpenTable(L"points", points.out()));
  EXPECT_TRUE(FAILED(points->CreateRow(row.out())) || FAILED(row->Store()));
  EXPECT_EQ(count(points.get()), 3);
  EXPECT_EQ(state(), "delete");
  points.reset(), row.reset();
  closeWorkspace();
  EXPECT_EQ(::seteuid(user), 0);
  std::filesystem::permissions(inside, std::filesystem::perms(0755));
}

// Beside readers it writes without a log. What it leaves then has nothing to bring back, and SQLite lets it lie.
TEST_F(Resting, TakesAwayTheJournalOfAWriterThatWasKilled) {
  createPoints(L"points", 1);
  closeWorkspace();
  KilledChild([&] {
    auto writer = std::make_unique<store::Database>(fromUtf8(file()), store::Database::Mode::open);
    writer->run("BEGIN IMMEDIATE; UPDATE points SET name = 'half'");
    return writer;
  });
  ASSERT_TRUE(std::filesystem::exists(file() + "-journal"));
  openWorkspace();
  createPoints(L"others", 1);
  closeWorkspace();
  EXPECT_FALSE(std::filesystem::exists(file() + "-journal"));
  EXPECT_EQ(ask("SELECT count(*) FROM points WHERE name = 'half'"), "0");
}

}  // namespace
}  // namespace qiro::test
