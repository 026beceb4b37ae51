// What the spatial indexes keep their entries in.
#include <gtest/gtest.h>

#include "src/spatialindex/geometrycache.h"

namespace qiro::Geometry_index {
namespace {

TEST(Storage, TheCacheForgetsWhatWasUsedLongestAgo) {
  Geometry_cache<int> cache(100);
  int made = 0;
  const auto fetch = [&](std::uint64_t key, std::size_t size) {
    return cache.fetch(key, [&](std::size_t& bytes) { return bytes = size, ++made; });
  };
  fetch(1, 40), fetch(2, 40), fetch(1, 40);
  EXPECT_EQ(made, 2);
  fetch(3, 40);  // takes the place of 2
  EXPECT_EQ(fetch(1, 40), 1);
  EXPECT_EQ(fetch(2, 40), 4);
  fetch(4, 500);
  EXPECT_EQ(cache.size(), 1U);
  EXPECT_EQ(fetch(4, 500), 5);
}

}  // namespace
}  // namespace qiro::Geometry_index
