/*
 * Asks for free table names and checks how taken ones are numbered, also across two processes. The
 * child reports its choice over chosen, then waits on end with its workspace still open. Only
 * after asking for the same name does the parent release it.
 */
#include "platform/geodatabase/targetnames.h"

#include <sys/wait.h>
#include <unistd.h>

#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

using NamesOfATarget = Geodatabase;

TEST_F(NamesOfATarget, FitWithTheirNumbersBehindThem) {
  createPoints(L"roads", 1);
  TargetNames names(*workspace);
  const std::wstring longest(128, L'a');
  EXPECT_EQ(names.takeFree(L"Roads"), L"Roads_1");
  EXPECT_EQ(names.takeFree(longest), longest);
  // Two letters go from the front: 126 and the two of _1 make 128 again.
  EXPECT_EQ(names.takeFree(longest), longest.substr(2) + L"_1");
}

// Others choose names at the same time, before anything is written.
TEST_F(NamesOfATarget, AreNotThoseThatAnotherProcessHasChosen) {
  const std::wstring place = path();
  int chosen[2], end[2];
  ASSERT_EQ(pipe(chosen) | pipe(end), 0);
  // Closed before fork(), so that the child inherits no open workspace.
  closeWorkspace();
  const pid_t other = fork();
  if (other == 0) {
    const auto own = Place::at(place.c_str(), L"").workspace();
    char done = TargetNames(*own).takeFree(L"lots") == L"lots" ? '1' : '0';
    _exit(write(chosen[1], &done, 1) == 1 && read(end[0], &done, 1) == 1 ? 0 : 1);
  }
  char answer = 0;
  ASSERT_EQ(read(chosen[0], &answer, 1), 1);
  EXPECT_EQ(answer, '1');
  EXPECT_EQ(TargetNames(*Place::at(place.c_str(), L"").workspace()).takeFree(L"lots"), L"lots_1");
  EXPECT_EQ(write(end[1], &answer, 1), 1);
  waitpid(other, nullptr, 0);
}

}  // namespace
}  // namespace qiro::test
