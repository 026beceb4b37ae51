/*
 * Reads a socket to its end while a second thread first sends a burst, then pauses, sends once
 * more and closes. The text shows that nothing is lost, and the reading thread's processor time
 * shows that it slept through the pause.
 */
#include "platform/os/pipereader.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <time.h>
#include <unistd.h>

#include <chrono>
#include <string>
#include <thread>

#include "platform/os/descriptor.h"

namespace qiro::test {
namespace {

// Counts the calling thread alone, so the writer's work does not show in the difference.
double processorSeconds() {
  timespec used{};
  ::clock_gettime(CLOCK_THREAD_CPUTIME_ID, &used);
  return static_cast<double>(used.tv_sec) + static_cast<double>(used.tv_nsec) / 1e9;
}

TEST(PipeReader, WaitsForWhatComesLateWithoutWorkAndTellsTheEnd) {
  int ends[2];
  ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
  std::thread other([&] {
    for (int i = 0; i < 1000; ++i) EXPECT_EQ(::write(ends[1], "soon", 4), 4);
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    EXPECT_EQ(::write(ends[1], "late", 4), 4);
    ::close(ends[1]);
  });
  PipeReader reader(handleOf(ends[0]));
  const double before = processorSeconds();
  std::string text;
  // Seven bytes do not divide into words of four, so reads end in the middle of words.
  char buffer[7];
  DWORD done = 0;
  while (reader.read(buffer, sizeof buffer, &done)) text.append(buffer, done);
  const double used = processorSeconds() - before;
  other.join();
  // 1000 times 4 bytes and the last 4 make 4004.
  EXPECT_EQ(text.size(), 4004U);
  EXPECT_TRUE(text.ends_with("soonlate"));
  EXPECT_EQ(done, 0U);
  // A reader that kept asking during the 300 ms pause would use about 0.3 seconds.
  EXPECT_LT(used, 0.1);
  ::close(ends[0]);
}

}  // namespace
}  // namespace qiro::test
