// What SQLite's log gets many pages at once changes nothing for those who read and write beside it.
#include "platform/geodatabase/sqlite/database.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

TEST(LogFiles, HoldWhatCountsAndNothingThatWasUndone) {
  const TemporaryFolder folder;
  const std::string file = (folder.path() / "many.db").string();
  store::Database ours(std::wstring(file.begin(), file.end()), store::Database::Mode::create);
  ours.run("PRAGMA journal_mode = WAL; PRAGMA cache_size = 10; CREATE TABLE rows (round, bytes)");
  const auto insert = [](const std::string& round, int rows) {
    return "INSERT INTO rows WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < " +
           std::to_string(rows) + ") SELECT " + round + ", zeroblob(3000) FROM n; ";
  };
  for (int round = 1; round <= 3; ++round) {
    const std::string number = std::to_string(round);
    // More than the log keeps back, and than SQLite keeps in memory; half of it is undone.
    ours.run("BEGIN; " + insert(number, 50) + "SAVEPOINT half; " + insert("'half'", 60) +
             "ROLLBACK TO half; UPDATE rows SET round = round; COMMIT");
    ours.run("BEGIN; " + insert("'undone'", 70) + "ROLLBACK");
    askSqlite(file, insert("'others'", 80));
    ours.run(insert(number, 1));
    EXPECT_EQ(askSqlite(file, "PRAGMA integrity_check"), "ok");
    EXPECT_EQ(
        askSqlite(file,
                  "SELECT total(typeof(round) = 'integer'), total(round = 'others'), count(*) FROM rows"),
        std::to_string(51 * round) + ".0|" + std::to_string(80 * round) + ".0|" +
            std::to_string(131 * round));
  }
}

// The more a statement has changed when it fails, the more it has to remember: in memory, then in a file.
TEST(LogFiles, StatementsThatFailLeaveEachRowAsItWas) {
  const TemporaryFolder folder;
  const std::string file = (folder.path() / "many.db").string();
  store::Database ours(std::wstring(file.begin(), file.end()), store::Database::Mode::create);
  ours.run(
      "PRAGMA journal_mode = WAL; PRAGMA cache_size = 10; CREATE TABLE log (id);"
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
