// Rows that cursors delete one by one, whatever tells them apart.
#include "platform/os/utf8.h"
#include "tests/support/await.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

using DeletedRowsOnServer = GeodatabaseOnServer;

// None of them is looked for in the whole table: each row would take longer the more there are.
TEST_F(DeletedRowsOnServer, AreFoundByTheirKeyOrPlace) {
  // Each run of the loop below deletes the numbers that end in one digit, a tenth of the rows: 400
  // of 4000. The last bound of the test rests on this number, too.
  constexpr int rows = 4000;
  // The bracket stays open here, so that each table can add a key of its own before it is closed.
  const std::string columns = " (town text, number int, name text",
                    fill = " SELECT 'town ' || n % 7, n, repeat('x', 200) FROM generate_series(1, " +
                           std::to_string(rows) + ") n; ";
  // The four tables differ in what tells their rows apart: a key of two columns, nothing at all,
  // or rows that lie in other tables than the one opened. The rows of parted are spread over part1
  // and part2, those of parent all lie in child, so a place within one table isn't enough to find
  // them.
  ASSERT_EQ(
      ask("CREATE TABLE keyed" + columns + ", PRIMARY KEY (town, number)); INSERT INTO keyed" + fill +
          "CREATE TABLE plain" + columns + "); INSERT INTO plain" + fill + "CREATE TABLE parted" + columns +
          ") PARTITION BY LIST (town); CREATE TABLE part1 PARTITION OF "
          "parted FOR VALUES IN ('town 1'); CREATE TABLE part2 PARTITION OF parted DEFAULT; INSERT INTO "
          "parted" +
          fill + "CREATE TABLE parent" + columns +
          "); CREATE TABLE child () INHERITS (parent); INSERT INTO child" + fill + "ANALYZE"),
      "");
  for (const wchar_t* const name : {L"keyed", L"plain", L"parted", L"parent"}) {
    for (const bool inTransaction : {false, true}) {
      SCOPED_TRACE(narrow(name) + (inTransaction ? " in a transaction" : ""));
      // The second run on the same table needs rows that the first has left, so it looks for
      // another last digit.
      const std::string table = narrow(name), number = inTransaction ? "3" : "2";
      ComPtr<ITable> opened;
      ComPtr<ICursor> cursor;
      ComPtr<IRow> row;
      ASSERT_OK(features->OpenTable(name, opened.out()));
      const auto transaction = query<IWorkspaceTransaction>(workspace);
      if (inTransaction) {
        ASSERT_OK(transaction->StartTransaction());
      }
      ASSERT_OK(opened->Update(where(fromUtf8("number % 10 = " + number).c_str()).get(), VARIANT_TRUE,
                               cursor.out()));
      int count = 0;
      for (; cursor->NextRow(row.out()) == S_OK; ++count) {
        // This holds for the counts 7, 107, 207 and 307. An update in PostgreSQL writes a new
        // version of the row, so the deletion that follows must find the row at its new place.
        if (count % 100 == 7) {  // a row that was changed before lies elsewhere
          ASSERT_OK(setValue(row.get(), L"name", Variant(L"changed")));
          ASSERT_OK(cursor->UpdateRow(row.get()));
        }
        ASSERT_OK(cursor->DeleteRow());
      }
      EXPECT_OK(cursor->Flush());
      cursor.reset();
      if (inTransaction) {
        ASSERT_OK(transaction->CommitTransaction());
      }
      EXPECT_EQ(count, rows / 10);
      // Outside a transaction 4000 - 400 = 3600 rows are left, and after the second run 4000 - 800
      // = 3200. The 0 shows that no row with the digit was missed.
      EXPECT_EQ(ask("SELECT count(*), count(*) FILTER (WHERE number % 10 = " + number + ") FROM " + table),
                std::to_string(rows - rows / 10 * (inTransaction ? 2 : 1)) + "|0");
    }
  }
  // Sessions hand in their last statistics when they end at the latest. So the workspace is
  // closed, and the test waits until the session that asks is the one left.
  closeWorkspace();
  EXPECT_TRUE(comesTrue([&] {
    return ask("SELECT count(*) FROM pg_stat_activity WHERE datname = current_database()") == "1";
  }));
  // If each of the 400 deletions of a run read all rows, that would be 4000 * 400 = 1600000. A
  // quarter of it, 400000, leaves room for the reading by the cursors and by the counts above, for
  // both runs together.
  EXPECT_LT(std::stoi(ask("SELECT max(seq_tup_read) FROM pg_stat_user_tables")), rows * rows / 10 / 4);
}

// One of several rows that hold the same goes alone: the cursor stands at it.
TEST_F(DeletedRowsOnServer, GoAloneWhereOthersHoldTheSame) {
  // The table has no key, and 'a' is in it three times.
  ASSERT_EQ(ask("CREATE TABLE twins (name text); INSERT INTO twins VALUES ('a'), ('b'), ('a'), ('c'), ('a')"),
            "");
  ComPtr<ITable> twins;
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ASSERT_OK(features->OpenTable(L"twins", twins.out()));
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  ASSERT_OK(transaction->StartTransaction());
  ASSERT_OK(twins->Update(nullptr, VARIANT_TRUE, cursor.out()));
  // In the order of insertion these are an 'a' and the 'b'. Deleting by value would take all three
  // 'a' and leave one row instead of 3.
  for (int i = 0; cursor->NextRow(row.out()) == S_OK; ++i)
    if (i < 2) {
      EXPECT_OK(cursor->DeleteRow());
    }
  cursor.reset();
  ASSERT_OK(transaction->CommitTransaction());
  EXPECT_EQ(ask("SELECT count(*) FROM twins"), "3");
}

// Who keeps the first row of each name deletes the others on the way.
TEST_F(DeletedRowsOnServer, DoNotComeWhereNoKeyTellsThemApart) {
  // The names repeat after five rows: 'name 1' belongs to 1, 6, 11 and 16.
  ASSERT_EQ(
      ask("CREATE TABLE firms AS SELECT n AS number, 'name ' || n % 5 AS name FROM generate_series(1, 20) n"),
      "");
  ComPtr<ITable> firms;
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ASSERT_OK(features->OpenTable(L"firms", firms.out()));
  // Without this order a later row of a name could come first, and the condition on greater
  // numbers would leave more than one of that name.
  const auto inOrder = where(L"");
  ASSERT_OK(inOrder->put_PostfixClause(L"ORDER BY number"));
  ASSERT_OK(firms->Search(inOrder.get(), VARIANT_FALSE, cursor.out()));
  HRESULT next = S_OK;
  while ((next = cursor->NextRow(row.out())) == S_OK) {
    // For row 1 this is name = 'name 1' AND number > 1, which takes 6, 11 and 16 while the cursor
    // is still open. After row 5 nothing is left behind it.
    const std::wstring others = L"name = '" + valueOf(row.get(), L"name").text().str() + L"' AND number > " +
                                valueOf(row.get(), L"number").text().str();
    ASSERT_OK(firms->DeleteSearchedRows(where(others.c_str()).get()));
  }
  // The loop also ends on an error, so the end of the rows is told apart from a failure here.
  EXPECT_EQ(next, S_FALSE) << pendingError();
  EXPECT_EQ(ask("SELECT string_agg(number::text, ' ' ORDER BY number) FROM firms"), "1 2 3 4 5");
}

}  // namespace
}  // namespace qiro::test
