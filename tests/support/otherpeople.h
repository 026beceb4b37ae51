// Steps that somebody else does, in a process of his own. Only root can be several people.
//
//   if (::geteuid() != 0) GTEST_SKIP() << "passed over: only root can be several people";
//   as(kAnna, [&] { … });
#pragma once

#include <grp.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace qiro::test {

struct Person {
  uid_t id;  // and his own group's
  bool isInOffice = true;
};
inline constexpr gid_t kOffice = 4711;
inline constexpr Person kRoot{0}, kAnna{4712}, kBen{4713}, kCleo{4714}, kGuest{4715, false};

// With the umask that most people have.
template <class Steps>
void as(const Person& person, Steps steps) {
  const pid_t child = ::fork();
  if (child == 0) {
    const bool isHim = ::setgroups(person.isInOffice ? 1 : 0, &kOffice) == 0 && ::setgid(person.id) == 0 &&
                       ::setuid(person.id) == 0;
    EXPECT_TRUE(isHim);
    ::umask(022);
    if (isHim) steps();
    ::_exit(::testing::Test::HasFailure() ? 2 : 0);
  }
  int status = -1;
  ::waitpid(child, &status, 0);
  EXPECT_EQ(status, 0) << "as " << person.id;
}

}  // namespace qiro::test
