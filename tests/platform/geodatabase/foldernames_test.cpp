/*
 * Tests that fileNamesIn() remembers the names in a folder and reads them again only when needed.
 * The time of the folder's last change decides, so the tests set it by hand to hide a change or to
 * show one.
 */
#include "platform/geodatabase/files/foldernames.h"

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <fstream>

#include "tests/support/environment.h"

namespace qiro::store {
namespace {

using namespace std::chrono_literals;

class FolderNames : public ::testing::Test {
 protected:
  void add(const char* name) const { std::ofstream(folder.path() / name) << "x"; }
  void changedAt(std::filesystem::file_time_type time) const {
    std::filesystem::last_write_time(folder.path(), time);
  }
  std::size_t count() const { return fileNamesIn(folder.path().wstring())->size(); }

  test::TemporaryFolder folder;
};

TEST_F(FolderNames, AreReadOnceWhileTheFolderStaysAsItIs) {
  const auto before = std::filesystem::file_time_type::clock::now() - 1h;
  add("a");
  changedAt(before);
  EXPECT_EQ(count(), 1U);
  add("b");
  changedAt(before);  // as if nothing had happened: only reading would show it
  EXPECT_EQ(count(), 1U);
  changedAt(before + 1us);
  EXPECT_EQ(count(), 2U);
  EXPECT_EQ(*fileNamesIn(folder.path().wstring()), (std::vector<std::wstring>{L"a", L"b"}));
}

TEST_F(FolderNames, ShowChangesThatFollowAtOnce) {
  // Files added this quickly can leave the folder with the same time twice, so an equal time that
  // is still fresh must not be taken as proof that nothing has changed.
  for (std::size_t i = 1; i <= 300; ++i) {
    add(std::to_string(i).c_str());
    ASSERT_EQ(count(), i);
  }
}

}  // namespace
}  // namespace qiro::store
