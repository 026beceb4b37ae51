// What SQLite keeps to undo a statement lies in memory (undofile.h).
#include "platform/geodatabase/sqlite/database.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// The more a statement has changed when it fails, the more it has to remember: in memory, then in a file.
TEST(UndoFile, StatementsThatFailLeaveEachRowAsItWas) {
  const TemporaryFolder folder;
  const std::string file = (folder.path() / "many.db").string();
  store::Database ours(std::wstring(file.begin(), file.end()), store::Database::Mode::create);
  ours.run(
      "PRAGMA cache_size = 10; CREATE TABLE log (id);"
      "CREATE TABLE rows (id INTEGER PRIMARY KEY, round, bytes, CHECK (round <> id));"
      "CREATE TRIGGER logged AFTER UPDATE ON rows WHEN new.id = 1 BEGIN INSERT INTO log VALUES (1); END;"
      "INSERT INTO rows WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 4000) "
      "SELECT i, 0, zeroblob(3000) FROM n; BEGIN");
  int round = 0;
  for (const int changed : {5, 400, 4000, 30, 3000}) {  // rows, of 4 KB each
    const std::string rows = " WHERE id <= " + std::to_string(changed), last = std::to_string(changed);
    EXPECT_THROW(ours.run("UPDATE rows SET round = " + last + rows), Failure) << changed;
    ours.run("UPDATE rows SET round = -" + std::to_string(++round) + rows);
    auto count =
        ours.prepare("SELECT total(round = " + std::to_string(-round) + "), total(round > 0) FROM rows");
    ASSERT_TRUE(count.step());
    EXPECT_EQ(count.integer(0), changed);
    EXPECT_EQ(count.integer(1), 0);
  }
  ours.run("COMMIT");
  EXPECT_EQ(askSqlite(file, "PRAGMA integrity_check; SELECT count(*) FROM log"), "ok\n5");
}

}  // namespace
}  // namespace qiro::test
