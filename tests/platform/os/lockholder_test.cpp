/*
 * Forks a process that locks some bytes of a file, and checks that lockHolder ends its answer with
 * that process's number for a byte held alone, and is empty for shared, free or released bytes.
 */
#include "platform/os/lockholder.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "platform/os/utf8.h"
#include "tests/support/environment.h"

namespace qiro::test {
namespace {

TEST(LockHolder, IsTheOtherProcessThatHasTheByteAlone) {
  const TemporaryFolder folder;
  const std::string name = (folder.path() / "data").string();
  for (const int command : {F_SETLK, F_OFD_SETLK}) {
    int ready[2];
    ASSERT_EQ(pipe(ready), 0);
    const pid_t other = fork();
    if (other == 0) {
      const int file = open(name.c_str(), O_RDWR | O_CREAT, 0600);
      // Start 10 and length 5 cover the bytes 10 to 14, so 14 is the last one held and 15 is free.
      // The final 0 is the process number, which F_OFD_SETLK demands to be zero.
      struct flock alone {
        F_WRLCK, SEEK_SET, 10, 5, 0
      }, shared{F_RDLCK, SEEK_SET, 20, 1, 0};
      const bool locked = fcntl(file, command, &alone) == 0 && fcntl(file, command, &shared) == 0;
      if (!locked || write(ready[1], "!", 1) != 1) _exit(1);
      for (;;) pause();
    }
    char done = 0;
    ASSERT_EQ(read(ready[0], &done, 1), 1);
    const std::wstring number = L"(" + std::to_wstring(other) + L")";
    EXPECT_TRUE(lockHolder(fromUtf8(name), 14).ends_with(number)) << command;
    {
      const UnnamedPrograms forClients;
      EXPECT_EQ(lockHolder(fromUtf8(name), 14), L"");
    }
    EXPECT_EQ(lockHolder(fromUtf8(name), 15), L"");
    EXPECT_EQ(lockHolder(fromUtf8(name), 20), L"");
    // Waiting makes sure that the process has ended, and its locks with it, before the next
    // question.
    kill(other, SIGKILL), waitpid(other, nullptr, 0);
    EXPECT_EQ(lockHolder(fromUtf8(name), 14), L"");
    close(ready[0]), close(ready[1]);
  }
}

}  // namespace
}  // namespace qiro::test
