// Many new rows go into a file together. Whoever looks in between finds each of them, and hears of each that
// is refused when it comes.
#include <cmath>

#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

class ManyRows : public Geodatabase {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    table = createPoints(L"places", 0);
    ASSERT_OK(table->CreateRowBuffer(row.out()));
  }
  // Answers the row's id.
  std::int32_t insert(ICursor& cursor, int number) {
    Variant id;
    EXPECT_OK(row->put_Value(1, number % 7 ? pointAt(number, 5) : Variant()));
    EXPECT_OK(row->put_Value(2, Variant(number)));
    EXPECT_OK(cursor.InsertRow(row.get(), &id));
    return id.vt == VT_I4 ? id.lVal : -1;
  }
  ComPtr<ICursor> cursor() {
    ComPtr<ICursor> result;
    EXPECT_OK(table->Insert(VARIANT_TRUE, result.out()));
    return result;
  }
  std::int32_t count() {
    std::int32_t rows = -1;
    EXPECT_OK(table->RowCount(nullptr, &rows));
    return rows;
  }

  ComPtr<ITable> table;
  ComPtr<IRowBuffer> row;
};

TEST_F(ManyRows, AreThereForWhoeverLooksInBetween) {
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  ASSERT_OK(transaction->StartTransaction());
  const auto first = cursor(), second = cursor();
  std::int32_t last = 0;
  for (int i = 1; i <= 5000; ++i) {
    ASSERT_EQ(insert(i % 1700 == 0 ? *second : *first, i), ++last);
    if (i % 1237 == 0) {
      ASSERT_EQ(count(), i);
      ComPtr<IRow> found;
      ASSERT_OK(table->GetRow(last, found.out()));
    }
  }
  // What a level writes goes with it, and what came before stays. Its ids are not given again.
  ASSERT_OK(transaction->StartTransaction());
  for (int i = 1; i <= 2003; ++i) insert(*first, i);
  ASSERT_OK(transaction->AbortTransaction());
  EXPECT_EQ(count(), 5000);
  EXPECT_EQ(insert(*first, 5001), 7004);
  ASSERT_OK(first->Flush());
  ASSERT_OK(transaction->CommitTransaction());
  EXPECT_EQ(ask("SELECT count(*), max(OBJECTID), sum(OBJECTID = NUM) FROM places"), "5001|7004|5000");
  EXPECT_EQ(ask("SELECT rtreecheck('rtree_places_Shape'), count(*) FROM rtree_places_Shape"), "ok|4287");
}

// Rules that others have given the table hold for each row by itself.
TEST_F(ManyRows, KeepToTheRulesOfTheirTable) {
  for (const auto& [sql, drop] :
       {std::pair(L"CREATE UNIQUE INDEX one ON places (NUM)", L"DROP INDEX one"),
        std::pair(
            L"CREATE TRIGGER one BEFORE INSERT ON places WHEN NEW.NUM = 1 AND NEW.OBJECTID <> 1 AND EXISTS "
            L"(SELECT 1 FROM places) BEGIN SELECT RAISE(IGNORE); END",
            L"DROP TRIGGER one")}) {
    ASSERT_OK(workspace->ExecuteSQL(L"DELETE FROM places"));
    ASSERT_OK(workspace->ExecuteSQL(sql));
    const auto transaction = query<IWorkspaceTransaction>(workspace);
    ASSERT_OK(transaction->StartTransaction());
    const auto rows = cursor();
    for (int i = 1; i <= 3000; ++i) insert(*rows, i);
    Variant id;
    ASSERT_OK(row->put_Value(2, Variant(1)));
    EXPECT_TRUE(FAILED(rows->InsertRow(row.get(), &id)));
    EXPECT_EQ(id.vt, VT_EMPTY);
    insert(*rows, 3001);
    ASSERT_OK(rows->Flush());
    ASSERT_OK(transaction->CommitTransaction());
    EXPECT_EQ(ask("SELECT count(*), count(DISTINCT NUM) FROM places"), "3001|3001");
    ASSERT_OK(workspace->ExecuteSQL(drop));
  }
}

// SQLite has no room for what is no number: that row alone is refused, and those before it are there.
TEST_F(ManyRows, LoseNoneBesideTheOneThatIsRefused) {
  ASSERT_OK(
      workspace->ExecuteSQL(L"CREATE TABLE heights (fid INTEGER PRIMARY KEY, height DOUBLE NOT NULL); "
                            L"INSERT INTO gpkg_contents (table_name, data_type, identifier) VALUES "
                            L"('heights', 'attributes', 'h')"));
  ComPtr<ITable> heights;
  ASSERT_OK(query<IFeatureWorkspace>(workspace)->OpenTable(L"heights", heights.out()));
  ASSERT_OK(heights->CreateRowBuffer(row.out()));
  ComPtr<ICursor> rows;
  ASSERT_OK(heights->Insert(VARIANT_TRUE, rows.out()));
  for (int i = 1; i <= 1000; ++i) {
    const bool isNone = i == 505;
    ASSERT_OK(row->put_Value(1, Variant(isNone ? std::nan("") : i * 0.5)));
    ASSERT_EQ(rows->InsertRow(row.get(), nullptr), isNone ? GDB_E_FIELD_NOT_NULLABLE : S_OK);
  }
  ASSERT_OK(rows->Flush());
  EXPECT_EQ(ask("SELECT count(*), max(height) FROM heights"), "999|500.0");
}

}  // namespace
}  // namespace qiro::test
