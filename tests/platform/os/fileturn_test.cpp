/*
 * Checks that a FileTurn gives up with a Failure naming the file while another open file holds a
 * shared lock, and that it succeeds once that lock is gone.
 */
#include "platform/os/fileturn.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>

#include <fstream>

#include "platform/com/answer.h"
#include "platform/os/descriptor.h"
#include "platform/os/utf8.h"
#include "tests/support/environment.h"

namespace qiro::test {
namespace {

// Who may only read a file can lock it, too.
TEST(FileTurn, WaitsNoLongerThanItsPatience) {
  const TemporaryFolder folder;
  const std::string path = (folder.path() / "Town.tbx").string();
  std::ofstream(path) << "tools";
  const std::chrono::milliseconds patience(20);
  {
    // A flock lock belongs to the open file, not to the process, so this reader counts as somebody
    // else until the block ends and closes it.
    const Opened reader(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    ASSERT_EQ(::flock(reader.get(), LOCK_SH), 0);
    try {
      const FileTurn turn(fromUtf8(path), patience);
      ADD_FAILURE() << "somebody else has it";
    } catch (const Failure& failure) {
      EXPECT_NE(failure.words.find(L"Town.tbx"), std::wstring::npos);
    }
  }
  EXPECT_NO_THROW(FileTurn(fromUtf8(path), patience));
}

}  // namespace
}  // namespace qiro::test
