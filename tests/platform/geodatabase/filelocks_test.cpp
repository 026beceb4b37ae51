// What a process has locked in a database stays locked, whatever else the process does with the files.
#include <fstream>

#include "platform/geodatabase/sqlite/database.h"
#include "platform/os/utf8.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

using store::Database;

void readAll(const std::string& file) {
  for (const char* const ending : {"", "-wal", "-shm", "-journal"}) std::ifstream(file + ending).get();
}

bool isLocked(const std::string& file) {
  return askSqlite(file, "INSERT INTO rows VALUES (2)").find("locked") != std::string::npos;
}

class FileLocks : public ::testing::TestWithParam<const char*> {
 protected:
  FileLocks() {
    Database(fromUtf8(file), Database::Mode::create)
        .run(std::string("PRAGMA journal_mode = ") + GetParam() + "; CREATE TABLE rows (n)");
  }
  const TemporaryFolder folder;
  const std::string file = (folder.path() / "city.gpkg").string();
};
INSTANTIATE_TEST_SUITE_P(Journals, FileLocks, ::testing::Values("WAL", "DELETE"),
                         [](const auto& journal) { return std::string(journal.param); });

TEST_P(FileLocks, StayWhenTheFilesAreReadAndClosed) {
  Database ours(fromUtf8(file), Database::Mode::open);
  ours.run("BEGIN IMMEDIATE; INSERT INTO rows VALUES (1)");
  readAll(file);
  EXPECT_TRUE(isLocked(file));
  ours.run("COMMIT");
  EXPECT_FALSE(isLocked(file));
}

// Connections of one process share its locks, and go in any order.
TEST_P(FileLocks, GoWithTheLastConnectionThatNeedsThem) {
  auto reader = std::make_unique<Database>(fromUtf8(file), Database::Mode::open);
  reader->run("BEGIN; SELECT * FROM rows");
  Database ours(fromUtf8(file), Database::Mode::open);
  ours.run("BEGIN IMMEDIATE; INSERT INTO rows VALUES (1)");
  reader->run("COMMIT");
  reader.reset();
  readAll(file);
  EXPECT_TRUE(isLocked(file));
  ours.run("COMMIT; BEGIN; SELECT * FROM rows");
  readAll(file);
  // A reader keeps others from writing only where they have no log to write to.
  EXPECT_EQ(isLocked(file), std::string_view(GetParam()) == "DELETE");
  ours.run("COMMIT");
  EXPECT_FALSE(isLocked(file));
  EXPECT_EQ(askSqlite(file, "PRAGMA integrity_check"), "ok");
}

}  // namespace
}  // namespace qiro::test
