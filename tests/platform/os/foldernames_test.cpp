/*
 * Lists a temporary folder and looks names up in it while files are being added. A list that was
 * read once may serve again, but it must not hide a later change, be it one whose time is set back
 * or one that follows at once. Looking up ignores case, also beyond ASCII, and gives the name as
 * the folder spells it.
 */
#include "platform/os/foldernames.h"

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <thread>

#include "tests/support/environment.h"

namespace qiro {
namespace {

using namespace std::chrono_literals;

class FolderNames : public ::testing::Test {
 protected:
  void add(const char* name) const { std::ofstream(folder.path() / name) << "x"; }
  void changedAt(std::filesystem::file_time_type time) const {
    std::filesystem::last_write_time(folder.path(), time);
  }
  std::vector<std::wstring> files() const {
    std::error_code error;
    return *fileNamesIn(folder.path(), error);
  }
  std::size_t count() const { return files().size(); }

  test::TemporaryFolder folder;
};

TEST_F(FolderNames, AreReadOnceWhileTheFolderStaysAsItIs) {
  const auto before = std::filesystem::file_time_type::clock::now() - 1h;
  add("a");
  changedAt(before);
  std::this_thread::sleep_for(50ms);  // what has changed just now is read each time
  std::error_code error;
  const auto known = fileNamesIn(folder.path(), error);
  EXPECT_EQ(fileNamesIn(folder.path(), error), known);
  add("b");
  // The folder now bears the same time as when it was listed, so this time alone cannot tell that
  // "b" has come.
  changedAt(before);  // as programs do that unpack files
  EXPECT_EQ(files(), (std::vector<std::wstring>{L"a", L"b"}));
}

// Whether the folder is known or was changed just now.
TEST_F(FolderNames, AreFoundInOtherLetters) {
  // The literal is split after \x9F because the "e" that follows is a hexadecimal digit and would
  // be read as part of the escape.
  for (const char* name : {"Roads.shp",
                           "Stra\xC3\x9F"
                           "e.shp",
                           "\xC3\x84pfel"})
    add(name);
  for (const bool settled : {false, true}) {
    if (settled) std::this_thread::sleep_for(50ms);
    EXPECT_EQ(entryNoCase(folder.path(), "roads.SHP"), "Roads.shp");
    EXPECT_EQ(entryNoCase(folder.path(), "\xC3\xA4PFEL"), "\xC3\x84pfel");
    // The beginning of a name is no match, and a missing folder gives the same empty answer.
    EXPECT_EQ(entryNoCase(folder.path(), "road"), "");
    EXPECT_EQ(entryNoCase(folder.path() / "missing", "road"), "");
  }
}

TEST_F(FolderNames, ShowChangesThatFollowAtOnce) {
  for (std::size_t i = 1; i <= 300; ++i) {
    add(std::to_string(i).c_str());
    ASSERT_EQ(count(), i);
  }
}

}  // namespace
}  // namespace qiro
