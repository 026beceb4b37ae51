/*
 * Fills SortedRuns with values one by one and checks that they come back in order, twice over and
 * with duplicates kept, and that filling many runs opens at most one more file.
 */
#include "platform/os/sortedruns.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <random>

namespace qiro {
namespace {

TEST(SortedRuns, AreMergedInOrder) {
  std::mt19937 random(7);
  // 9, 10 and 11 lie around the third template argument, 10; 1234 draws from 500 values must hold
  // duplicates.
  for (const std::size_t count : {0, 1, 9, 10, 11, 100, 1234}) {
    SortedRuns<int, std::less<>, 10> runs;
    std::vector<int> expected, found;
    for (std::size_t i = 0; i < count; ++i) runs.add(expected.emplace_back(static_cast<int>(random() % 500)));
    std::ranges::sort(expected);
    EXPECT_EQ(runs.size(), count);
    for (int pass = 0; pass < 2; ++pass) {  // they can be read again
      found.clear();
      runs.inOrder([&](int value) { found.push_back(value); });
      EXPECT_EQ(found, expected);
    }
  }
}

// However many runs there are, a process may have few files open.
TEST(SortedRuns, ShareOneFile) {
  // The iterator's own descriptor is counted both times, and so cancels out.
  const auto filesOpen = [] {
    const auto files = std::filesystem::directory_iterator("/proc/self/fd");
    return std::distance(begin(files), end(files));
  };
  const auto before = filesOpen();
  SortedRuns<int, std::less<>, 500000> runs;
  for (int i = 0; i < 5000000; ++i) runs.add(-i);
  EXPECT_LE(filesOpen(), before + 1);
}

}  // namespace
}  // namespace qiro
