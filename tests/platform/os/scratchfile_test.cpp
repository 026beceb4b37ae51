#include "platform/os/scratchfile.h"

#include <gtest/gtest.h>

namespace qiro {
namespace {

// Small arrays stay in memory, large ones go to a file: both can be read between additions.
TEST(ScratchArray, IsReadWhileItGrows) {
  ScratchArray<std::uint64_t> numbers;
  EXPECT_TRUE(numbers.read().empty());
  std::uint64_t next = 0;
  for (const std::uint64_t size : {1U, 1000U, 131072U, 131073U, 400000U, 400001U}) {
    while (next < size) numbers.push_back(next++);
    ScratchArray<std::uint64_t> moved = std::move(numbers);
    const auto read = moved.read();
    ASSERT_EQ(read.size(), size);
    for (std::uint64_t i = 0; i < size; ++i) ASSERT_EQ(read[i], i);
    numbers = std::move(moved);
  }
}

}  // namespace
}  // namespace qiro
