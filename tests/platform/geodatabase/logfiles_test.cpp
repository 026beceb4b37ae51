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

}  // namespace
}  // namespace qiro::test
