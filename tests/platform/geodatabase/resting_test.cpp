// A program that is no script may have a geodatabase open for as long as it runs. Behind each tool the file rests all the same.
#include "platform/geodatabase/keptworkspaces.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

class Resting : public Geodatabase {
 protected:
  std::string state() const {
    return askSqlite(file(), "PRAGMA journal_mode") +
           (std::filesystem::exists(file() + "-wal") ? " beside it" : "");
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
      EXPECT_EQ(state(), "wal beside it");
    }
    EXPECT_EQ(state(), "delete");
    EXPECT_EQ(count(points.get()), rows);
  }
}

}  // namespace
}  // namespace qiro::test
