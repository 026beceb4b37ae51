// Somebody else is always there: other processes, other threads, cursors that are still open.
#include <atomic>
#include <chrono>
#include <thread>

#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// Reaches the geodatabase in two ways: through the workspace of this process, and with SQL on its
// file, which goes past the workspace. So a test sees what is in the file and not just what the
// workspace says of it.
class Others : public Geodatabase {
 protected:
  // Another process writes while this one has the geodatabase open.
  void elsewhere(const std::string& sql) { EXPECT_EQ(askSqlite(file(), sql), "") << sql; }
  std::string known(const std::string& sql) { return askSqlite(file(), sql); }
  ComPtr<IWorkspaceTransaction> transaction() { return query<IWorkspaceTransaction>(workspace); }
  // Field 1 is the shape and field 2 is NUM. Appends the numbers from from to to - 1, each at the
  // point (i, i), so the largest number is the largest x too. One buffer serves for the whole run.
  void append(ITable& table, int from, int to) {
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> buffer;
    ASSERT_OK(table.CreateRowBuffer(buffer.out()));
    ASSERT_OK(table.Insert(VARIANT_TRUE, cursor.out()));
    for (int i = from; i < to; ++i) {
      ASSERT_OK(buffer->put_Value(1, pointAt(i, i)));
      ASSERT_OK(buffer->put_Value(2, Variant(i)));
      ASSERT_OK(cursor->InsertRow(buffer.get(), nullptr));
    }
    ASSERT_OK(cursor->Flush());
  }
};

// What cursors read is no longer the newest state when they begin to write.
TEST_F(Others, MayWriteBetweenReadingAndWriting) {
  // With a write-ahead log, SQLite lets no reader become a writer once somebody else has committed
  // after its reading began. The marks written before each of this process's changes bring that
  // about while search and update are open.
  const auto table = createPoints(L"points", 5);
  const auto notes = createTable(L"notes", makeFields({makeField(L"N", qiroFieldTypeInteger)}));
  elsewhere("CREATE TABLE marks (n)");
  ComPtr<ICursor> search, update, inserts;
  ComPtr<IRow> read, changed;
  ASSERT_OK(table->Search(nullptr, VARIANT_TRUE, search.out()));
  ASSERT_OK(search->NextRow(read.out()));
  ASSERT_OK(table->Update(nullptr, VARIANT_FALSE, update.out()));
  ASSERT_OK(notes->Insert(VARIANT_TRUE, inserts.out()));
  int rows = 0;
  for (; update->NextRow(changed.out()) == S_OK; ++rows) {
    elsewhere("INSERT INTO marks VALUES (1)");
    ASSERT_OK(setValue(changed.get(), L"NAME", Variant(L"changed")));
    ASSERT_OK(update->UpdateRow(changed.get()));
    ASSERT_OK(update->Flush());
    EXPECT_EQ(valueOf(read.get(), L"NUM").integer(), rows);  // the other cursor stands where it stood
    elsewhere("INSERT INTO marks VALUES (1)");
    ASSERT_OK(inserts->InsertRow(read.get(), nullptr));
    ASSERT_OK(inserts->Flush());
    // The first row was read before the loop, so the fifth round, with rows at 4, meets the end.
    EXPECT_EQ(search->NextRow(read.out()), rows < 4 ? S_OK : S_FALSE);
  }
  EXPECT_EQ(rows, 5);
  EXPECT_EQ(known("SELECT count(*), sum(NAME = 'changed') FROM points"), "5|5");
  // Five rounds leave 5 notes and 10 marks, and the join pairs each with each: 50.
  EXPECT_EQ(known("SELECT count(*) FROM notes, marks"), "50");
}

// The log lies beside the new file then, which would be read with what the old one had in it.
TEST_F(Others, PutANewFileInThePlaceOfOneThatIsWritten) {
  auto table = createPoints(L"points", 5);
  const std::string published = file() + ".new";
  elsewhere("VACUUM INTO '" + published + "'");
  // Leaves the rows 0 and 1 and adds a table, so the new file's pages differ from the old one's,
  // and a log that belongs to the old file would damage it.
  EXPECT_EQ(askSqlite(published,
                      "DELETE FROM points WHERE NUM > 1; CREATE TABLE more AS SELECT * FROM points; VACUUM"),
            "");
  append(*table, 5, 800);
  {
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> buffer;
    ASSERT_OK(table->CreateRowBuffer(buffer.out()));
    ASSERT_OK(table->Insert(VARIANT_TRUE, cursor.out()));
    // The row is still waiting to be flushed when the files are exchanged, so Flush() is the call
    // that has to notice and refuse.
    ASSERT_OK(cursor->InsertRow(buffer.get(), nullptr));
    std::filesystem::rename(published, file());
    EXPECT_TRUE(FAILED(cursor->Flush()));
    EXPECT_NE(pendingError().find("moved or replaced"), std::string::npos);
  }
  // Closing must not carry the old log into the new file either: that one has to be whole, with
  // its two rows.
  table.reset(), closeWorkspace();
  EXPECT_EQ(known("PRAGMA integrity_check; SELECT count(*) FROM points"), "ok\n2");
}

// What was read about a table holds when it is opened again, and no longer than it is right.
TEST_F(Others, ChangeTablesThatWereRead) {
  // Opens the table anew at each call and gives the number of its fields, or -1 when it cannot be
  // opened.
  const auto fieldsOf = [&](const wchar_t* name) {
    ComPtr<ITable> table;
    ComPtr<IFields> fields;
    std::int32_t number = 0;
    if (FAILED(features->OpenTable(name, table.out()))) return -1;
    EXPECT_OK(table->get_Fields(fields.out()));
    EXPECT_OK(fields->get_FieldCount(&number));
    return static_cast<int>(number);
  };
  createTable(L"notes", makeFields({makeField(L"N", qiroFieldTypeInteger)}));
  EXPECT_EQ(fieldsOf(L"notes"), 2);
  elsewhere("ALTER TABLE notes ADD COLUMN later TEXT");
  // This process changes the schema itself right after the other one did. Its own change must not
  // make what it had read about notes look up to date.
  createTable(L"marks", makeFields({makeField(L"N", qiroFieldTypeInteger)}));  // before anybody looks
  EXPECT_EQ(fieldsOf(L"notes"), 3);

  ASSERT_OK(transaction()->StartTransaction());
  createTable(L"undone", makeFields({makeField(L"N", qiroFieldTypeInteger)}));
  ASSERT_OK(workspace->ExecuteSQL(L"ALTER TABLE notes ADD COLUMN undone TEXT"));
  // Within the transaction the fourth field and the new table are there; after the undoing, what
  // was read here must be forgotten again.
  EXPECT_EQ(fieldsOf(L"notes"), 4);
  EXPECT_EQ(fieldsOf(L"undone"), 2);
  ASSERT_OK(transaction()->AbortTransaction());
  EXPECT_EQ(fieldsOf(L"notes"), 3);
  EXPECT_EQ(fieldsOf(L"undone"), -1);
  elsewhere("DROP TABLE notes");
  EXPECT_EQ(fieldsOf(L"notes"), -1);
}

TEST_F(Others, CursorsReadOnWhileTablesGo) {
  const auto points = createPoints(L"points", 5);
  createPoints(L"others", 5);
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ASSERT_OK(points->Search(where(L"NUM > 0").get(), VARIANT_TRUE, cursor.out()));
  ASSERT_OK(cursor->NextRow(row.out()));
  ComPtr<ITable> others;
  ASSERT_OK(features->OpenTable(L"others", others.out()));
  // SQLite drops no table while a statement on the same connection is reading, and undoing a
  // change of the schema breaks off open readers. The cursor has to get past both without losing
  // its row or its place.
  ASSERT_OK(query<IDataset>(others)->Delete());
  EXPECT_EQ(valueOf(row.get(), L"NAME").text(), L"p1");
  ASSERT_OK(transaction()->StartTransaction());
  createPoints(L"undone", 2);
  ASSERT_OK(cursor->NextRow(row.out()));
  ASSERT_OK(transaction()->AbortTransaction());
  EXPECT_EQ(valueOf(row.get(), L"NAME").text(), L"p2");
  int left = 0;
  while (cursor->NextRow(row.out()) == S_OK) ++left;
  // The filter leaves the numbers 1 to 4. The first two were read above, so 3 and 4 remain.
  EXPECT_EQ(left, 2);
}

// A cursor at its end reads no more, whoever has it.
TEST_F(Others, ATableGoesBesideCursorsOfOtherThreads) {
  const auto points = createPoints(L"points", 2);
  const auto others = createPoints(L"others", 2);
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ASSERT_OK(points->Update(nullptr, VARIANT_TRUE, cursor.out()));
  while (cursor->NextRow(row.out()) == S_OK) {
  }
  // This thread does nothing but wait here, so a deletion that waited for the cursor to be closed
  // could not get on.
  std::thread([&] { EXPECT_OK(query<IDataset>(others)->Delete()); }).join();
}

TEST_F(Others, TheIndexOutlivesTheTableObject) {
  createPoints(L"points", 10);
  ASSERT_OK(transaction()->StartTransaction());
  {
    // The table object is gone before the commit, so what is left to do for the index then cannot
    // depend on it.
    ComPtr<ITable> table;
    ASSERT_OK(features->OpenTable(L"points", table.out()));
    append(*table, 10, 3000);
  }
  ASSERT_OK(transaction()->CommitTransaction());
  EXPECT_EQ(known("SELECT count(*) FROM rtree_points_Shape"), "3000");
  EXPECT_EQ(known("SELECT count(*) FROM sqlite_schema WHERE type = 'trigger' AND tbl_name = 'points'"), "6");
  EXPECT_EQ(known("SELECT max_x FROM gpkg_contents WHERE table_name = 'points'"), "2999.0");
}

TEST_F(Others, WhatIsUndoneLeavesNoTrace) {
  const auto table = createPoints(L"points", 10);
  ASSERT_OK(transaction()->StartTransaction());
  // This one is nested. The first undoing takes back the rows 10 to 1999 alone; 10 and 11 then go
  // into the outer transaction, which is kept. Index and extent must show 12 rows up to 11, with
  // nothing left of 1999.
  ASSERT_OK(transaction()->StartTransaction());
  append(*table, 10, 2000);
  ASSERT_OK(transaction()->AbortTransaction());
  append(*table, 10, 12);
  ASSERT_OK(transaction()->CommitTransaction());
  EXPECT_EQ(known("SELECT max_x FROM gpkg_contents WHERE table_name = 'points'"), "11.0");
  EXPECT_EQ(known("SELECT count(*) FROM rtree_points_Shape"), "12");
  EXPECT_EQ(known("SELECT rtreecheck('rtree_points_Shape')"), "ok");
}

TEST_F(Others, ChangesOfManyRowsAreMadeAsAWhole) {
  const auto table = createPoints(L"points", 5);
  elsewhere("CREATE UNIQUE INDEX single ON points (NUM)");
  ComPtr<IRowBuffer> buffer;
  ASSERT_OK(table->CreateRowBuffer(buffer.out()));
  // The same number for five rows: the first could be changed, the second breaks the unique index,
  // and then the first has to be put back too.
  ASSERT_OK(buffer->put_Value(2, Variant(77)));
  EXPECT_LT(table->UpdateSearchedRows(nullptr, buffer.get()), 0);
  EXPECT_EQ(valuesOf(table.get(), L"NUM"), "0 1 2 3 4");
}

TEST_F(Others, MayChangeTheFieldsOfAnOpenTable) {
  const auto table = createPoints(L"points", 3);
  // The table was opened before this. Its object has to drop NAME and take up later without being
  // opened again.
  elsewhere("ALTER TABLE points DROP COLUMN NAME; ALTER TABLE points ADD COLUMN later TEXT DEFAULT 'new'");
  EXPECT_EQ(valuesOf(table.get(), L"NUM"), "0 1 2");
  EXPECT_EQ(valuesOf(table.get(), L"later"), "new new new");
  ComPtr<IRow> row;
  ASSERT_OK(table->CreateRow(row.out()));
  ASSERT_OK(setValue(row.get(), L"later", Variant(L"own")));
  ASSERT_OK(row->Store());
  EXPECT_EQ(known("SELECT group_concat(later) FROM points"), "new,new,new,own");
}

// A thread that begins to write waits for one that reads an older state, and that one needs the file to get
// on.
TEST_F(Others, ThreadsDoNotWaitForEachOther) {
  const auto points = createPoints(L"points", 5);
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ASSERT_OK(points->Search(nullptr, VARIANT_TRUE, cursor.out()));
  ASSERT_OK(cursor->NextRow(row.out()));
  // Makes the state that the cursor reads an older one before the writer begins.
  elsewhere("CREATE TABLE marks (n)");
  const auto start = std::chrono::steady_clock::now();
  std::atomic<bool> written = false;
  std::thread writer([&] {
    EXPECT_OK(transaction()->StartTransaction());
    append(*points, 5, 10);
    EXPECT_OK(transaction()->CommitTransaction());
    written = true;
  });
  int rows = 1;
  // Each round needs the file while the writer may be waiting for it. If the two waited for each
  // other, written would stay false. The cursor keeps to its old state, so it gives 5 rows in the
  // end and not 10.
  while (!written) {
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_GE(count(points.get()), 5);
    if (cursor->NextRow(row.out()) == S_OK) ++rows;
  }
  writer.join();
  while (cursor->NextRow(row.out()) == S_OK) ++rows;
  EXPECT_EQ(rows, 5);
  EXPECT_EQ(known("SELECT count(*) FROM points"), "10");
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(25));
}

// A transaction belongs to the thread that began it: undoing one takes nothing from the others.
TEST_F(Others, ThreadsHaveTransactionsOfTheirOwn) {
  constexpr int threads = 4, rounds = 12, rows = 60;
  for (int thread = 0; thread < threads; ++thread) createPoints((L"t" + std::to_wstring(thread)).c_str(), 0);
  const auto work = [&](int thread) {
    ComPtr<ITable> table;
    ASSERT_OK(features->OpenTable((L"t" + std::to_wstring(thread)).c_str(), table.out()));
    for (int round = 0; round < rounds; ++round) {
      // Begun before the transaction, so it has to give the rows of earlier rounds and no others,
      // whether the transaction is kept or undone.
      ComPtr<ICursor> reading;
      ComPtr<IRow> row;
      ASSERT_OK(table->Search(nullptr, VARIANT_TRUE, reading.out()));
      int seen = reading->NextRow(row.out()) == S_OK;
      ASSERT_OK(transaction()->StartTransaction());
      append(*table, 0, rows);
      const bool keep = round % 2 == 0;
      ASSERT_OK(keep ? transaction()->CommitTransaction() : transaction()->AbortTransaction());
      // Tells the end of the rows, S_FALSE, from a failure, which would end the loop just as well.
      HRESULT more = S_OK;
      while ((more = reading->NextRow(row.out())) == S_OK) ++seen;
      EXPECT_EQ(more, S_FALSE) << pendingError();
      // Even rounds are kept. Before round 3 these are 0 and 2, and (3 + 1) / 2 * 60 gives 120. In
      // round 2 the division drops the half: 3 / 2 * 60 is 60.
      EXPECT_EQ(seen, (round + 1) / 2 * rows);
    }
  };
  std::vector<std::thread> all;
  for (int thread = 0; thread < threads; ++thread) all.emplace_back(work, thread);
  for (std::thread& thread : all) thread.join();
  for (int thread = 0; thread < threads; ++thread) {
    const std::string name = "t" + std::to_string(thread);
    // Six of the twelve rounds are kept, which makes 360 rows in each table and as many entries in
    // its index.
    EXPECT_EQ(known("SELECT count(*) FROM " + name), std::to_string(rounds / 2 * rows));
    EXPECT_EQ(known("SELECT count(*) FROM rtree_" + name + "_Shape"), std::to_string(rounds / 2 * rows));
  }
}

}  // namespace
}  // namespace qiro::test
