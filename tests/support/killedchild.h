// A process that works and is killed: what it has begun stays as a run leaves it that dies.
//
//   KilledChild([&] { return workUntil(half); });             // dies with all that the steps have answered
//   KilledChild writer([&] { return workUntil(half); });      // lives with it until kill() or the object's end
//
// Who forks has closed his geodatabases before.
#pragma once

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <utility>

namespace qiro::test {

class KilledChild {
 public:
  // Returns when the steps are done.
  template <class Steps>
  explicit KilledChild(Steps steps) {
    int ready[2];
    EXPECT_EQ(::pipe(ready), 0);
    child_ = ::fork();
    if (child_ == 0) {
      ::prctl(PR_SET_PDEATHSIG, SIGKILL);  // a test that fails leaves nobody waiting
      const auto held = steps();
      static_cast<void>(::write(ready[1], "!", 1));
      for (;;) ::pause();
    }
    ::close(ready[1]);  // the end of a child that has ended itself is heard, too
    char sign = 0;
    EXPECT_EQ(::read(ready[0], &sign, 1), 1) << "the child has ended too early";
    ::close(ready[0]);
  }
  ~KilledChild() { kill(); }
  KilledChild(const KilledChild&) = delete;
  KilledChild& operator=(const KilledChild&) = delete;

  void kill() {
    if (const pid_t child = std::exchange(child_, 0); child > 0)
      ::kill(child, SIGKILL), ::waitpid(child, nullptr, 0);
  }

 private:
  pid_t child_ = 0;
};

}  // namespace qiro::test
