#include "platform/os/sortedruns.h"

#include <gtest/gtest.h>

#include <random>

namespace qiro {
namespace {

TEST(SortedRuns, AreMergedInOrder) {
  std::mt19937 random(7);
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

}  // namespace
}  // namespace qiro
