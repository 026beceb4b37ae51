// What the spatial indexes keep their entries in.
#include <gtest/gtest.h>

#include <map>
#include <random>

#include "src/spatialindex/bplustree.h"
#include "src/spatialindex/geometrycache.h"
#include "src/spatialindex/integercodec.h"
#include "src/spatialindex/pagingfile.h"

namespace qiro::Geometry_index {
namespace {

// More entries than fit the budget, so that some lie in runs on disk.
TEST(Storage, TreesFindReplaceAndMerge) {
  constexpr std::uint64_t kCount = 1500000;
  const auto keyOf = [](std::uint64_t i) { return i * 7919 % kCount * 2; };
  B_plus_tree<std::uint64_t> all, even, odd;
  for (std::uint64_t i = 0; i < kCount; ++i) (i % 3 ? even : odd).insert(keyOf(i), i);
  EXPECT_EQ(odd.find(keyOf(1)), nullptr);
  all.insert(1, 77);
  all.merge(std::move(even), std::move(odd));
  ASSERT_EQ(all.size(), kCount + 1);
  for (std::uint64_t i = 0; i < kCount; i += 1000) ASSERT_TRUE(all.replace_value(keyOf(i), kCount));
  EXPECT_FALSE(all.replace_value(3, 1));
  for (std::uint64_t i = 0; i < kCount; i += 100) {
    const std::uint64_t* const found = all.find(keyOf(i));
    ASSERT_TRUE(found);
    ASSERT_EQ(*found, i % 1000 ? i : kCount);
  }
  EXPECT_EQ(all.find(2 * kCount), nullptr);
  std::uint64_t visited = 0, last = 0;
  all.walk([&](std::uint64_t key, std::uint64_t) {
    EXPECT_LE(last, key);
    last = key;
    ++visited;
  });
  EXPECT_EQ(visited, kCount + 1);
}

TEST(Storage, NumbersComeBackAndSmallOnesAreShort) {
  const auto tryAll = []<class T>(T) {
    std::string bytes;
    std::vector<T> values = {std::numeric_limits<T>::min(),
                             std::numeric_limits<T>::max(),
                             0,
                             1,
                             63,
                             64,
                             static_cast<T>(-1),
                             static_cast<T>(std::numeric_limits<T>::min() + 1)};
    std::mt19937_64 random(1);
    for (int i = 0; i < 1000; ++i) values.push_back(static_cast<T>(random() >> i % 64));
    for (const T value : values) vlq_encode(value, bytes);
    std::string_view left = bytes;
    for (const T value : values) ASSERT_EQ(vlq_decode<T>(left), value);
    EXPECT_TRUE(left.empty());
    EXPECT_THROW(vlq_decode<T>(left), Failure);
  };
  tryAll(std::int16_t{}), tryAll(std::int32_t{}), tryAll(std::int64_t{}), tryAll(std::uint32_t{});
  const auto bytesOf = [](auto value) {
    std::string bytes;
    vlq_encode(value, bytes);
    return bytes;
  };
  EXPECT_EQ(bytesOf(std::int32_t{-63}), "\x7F");
  EXPECT_EQ(bytesOf(std::int32_t{-213552}), "\xE1\x88\x1A");
  EXPECT_EQ(bytesOf(std::uint32_t{213552}), "\xB0\x84\x0D");
}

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

TEST(Storage, PagesAreWrittenAndReadAnywhere) {
  Paging_file file;
  std::string model(100000, 'x');
  file.write(model);
  std::mt19937 random(1);
  for (int i = 0; i < 3000; ++i) {
    const std::size_t at = random() % model.size(),
                      length = std::min<std::size_t>(random() % 5000, model.size() - at);
    file.seek(at);
    if (i % 2) {
      ASSERT_EQ(file.read(length), std::string_view(model).substr(at, length));
    } else {
      model.replace(at, length, std::string(length, static_cast<char>('a' + i % 26)));
      file.write(std::string_view(model).substr(at, length));
    }
  }
  EXPECT_EQ(file.size(), model.size());
  file.seek(file.size());
  EXPECT_THROW(file.read(1), Failure);
  EXPECT_THROW(file.seek(file.size() + 1), Failure);
  file.close();
  EXPECT_EQ(file.size(), 0U);
}

}  // namespace
}  // namespace qiro::Geometry_index
