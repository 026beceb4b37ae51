/*
 * Starts real programs and checks what can be learned of them afterwards: exit codes, the end by
 * force and which descriptors they inherit. A conversation with a child that does not answer must
 * end when the tracker says stop. Two further tests compare the reported memory with its own
 * limits and list a folder by patterns.
 */
#include "platform/os/process.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <unistd.h>

#include <set>

#include "platform/com/answer.h"
#include "platform/com/object.h"
#include "platform/com/runningtracker.h"
#include "platform/os/childtalk.h"
#include "platform/os/directorycursor.h"
#include "platform/os/files.h"
#include "tests/support/askedtracker.h"
#include "tests/support/environment.h"

namespace qiro {
namespace {

DWORD endOf(DWORD process) {
  while (exitCodeOf(process) == STILL_ACTIVE) Sleep(5);
  return exitCodeOf(process);
}

TEST(Process, RunsEndsAndIsEnded) {
  // After the script, sh takes the first argument as $0 and the next as $1, so this ends with 6 +
  // 1 = 7.
  const DWORD quick = startProcess(L"/bin/sh", {L"-c", L"exit $(($1 + 1))", L"sh", L"6"});
  ASSERT_NE(quick, 0U);
  EXPECT_EQ(endOf(quick), 7U);
  EXPECT_FALSE(terminateProcess(quick));
  const DWORD slow = startProcess(L"/bin/sleep", {L"600"});
  EXPECT_EQ(exitCodeOf(slow), STILL_ACTIVE);
  EXPECT_TRUE(terminateProcess(slow));
  // Signal 9 is SIGKILL, and 128 is added as shells do.
  EXPECT_EQ(endOf(slow), 128U + 9U);
  EXPECT_EQ(startProcess(L"/no/such/program"), 0U);
  EXPECT_FALSE(terminateProcess(GetCurrentProcessId())) << "only what was started here";
}

TEST(Process, HoldsNoConnectionOfItsCaller) {
  int ends[2];
  ASSERT_EQ(::pipe(ends), 0);
  const DWORD other = startProcess(L"/bin/sleep", {L"600"});
  ::close(ends[1]);
  pollfd connection{ends[0], POLLIN, 0};
  // The reading end reports a hangup only once no process holds the writing end. Had the child
  // inherited it, poll would wait its ten seconds and return 0.
  EXPECT_EQ(::poll(&connection, 1, 10'000), 1) << "its end is not seen";
  ::close(ends[0]);
  EXPECT_TRUE(terminateProcess(other));
}

TEST(ChildTalk, EndsWithTheToolThatWaitsForAnAnswer) {
  ChildTalk silent(L"/bin/sleep", {L"600"});
  // The tracker's answer of false asks to stop. Without it, the question would wait for sleep to
  // end, as sleep writes nothing.
  const auto tracker = make<test::AskedTracker>([](int) { return false; });
  const RunningTracker running(tracker.get());
  std::string answer;
  EXPECT_EQ(qiro::answer([&] { silent.ask("who?", answer); }), E_ABORT);
  // Asked outside of answer, so a talk that has ended must give false here and not throw.
  EXPECT_FALSE(silent.ask("who?", answer));
}

TEST(Process, KnowsTheMachinesMemory) {
  MEMORYSTATUSEX status;
  ASSERT_TRUE(GlobalMemoryStatusEx(&status));
  EXPECT_GT(status.ullAvailPhys, 0U);
  EXPECT_LE(status.ullAvailPhys, status.ullTotalPhys);
  EXPECT_LE(status.dwMemoryLoad, 100U);
}

TEST(DirectoryCursor, ListsAFolderByPatternWithoutCase) {
  const test::TemporaryFolder folder;
  for (const wchar_t* name : {L"a.lyr", L"B.LYR", L"lyr", L"c[1].txt", L".hidden"})
    ASSERT_TRUE(writeFileWhole(folder.file(name), "12"));
  ASSERT_TRUE(CreateDirectoryW(folder.file(L"sub.lyr")));
  using Names = std::multiset<std::wstring>;
  const auto names = [&](const wchar_t* pattern) {
    Names found;
    for (DirectoryCursor entry(folder.path().wstring(), pattern); entry.Next();) {
      EXPECT_EQ(entry.GetPath(), folder.file(entry.GetName()));
      EXPECT_EQ(entry.IsDirectory(), entry.GetName() == L"sub.lyr" || entry.IsDots());
      EXPECT_EQ(entry.IsHidden(), entry.GetName() == L".hidden");
      EXPECT_TRUE(entry.IsDirectory() || entry.GetSize() == 2);
      found.insert(entry.GetName());
    }
    return found;
  };
  EXPECT_EQ(names(L"*.lyr"), (Names{L"a.lyr", L"B.LYR", L"sub.lyr"}));
  EXPECT_EQ(names(L"A.*"), Names{L"a.lyr"});
  // Brackets stand for themselves, while ? takes the t and * what follows the x.
  EXPECT_EQ(names(L"c[1].?x*"), Names{L"c[1].txt"});
  // Here *.* means everything, also the name lyr, which has no dot.
  EXPECT_EQ(names(L"*.*").size(), names(L"").size());
  // Five files, one folder and the two entries . and .. make 8.
  EXPECT_EQ(names(L"").size(), 8U);
  EXPECT_FALSE(DirectoryCursor(folder.file(L"missing")).Next());
}

}  // namespace
}  // namespace qiro
