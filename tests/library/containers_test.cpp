/*
 * Tests the array and hash templates on growth, copying, ownership and order. The arrays are
 * watched through their capacity and through objects that note their own end; the hash is compared
 * with a std::map filled alongside it.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <string>

#include "platform/com/object.h"
#include "platform/text/bstring.h"
#include "qiro/support/basearray.h"
#include "qiro/support/hash.h"
#include "qiro/support/simplearray.h"

namespace qiro {
namespace {

// Lists the capacity at the start and after each growth, then checks that the elements have
// survived the moves.
template <class T>
std::vector<std::int32_t> capacitiesWhileAdding(int count) {
  BaseArray<T> array;
  std::vector<std::int32_t> capacities{array.GetCapacity()};
  for (int i = 0; i < count; ++i) {
    EXPECT_TRUE(array.Add(static_cast<T>(i)));
    if (array.GetCapacity() != capacities.back()) capacities.push_back(array.GetCapacity());
  }
  for (int i = 0; i < count; ++i) EXPECT_EQ(array[i], static_cast<T>(i));
  return capacities;
}

TEST(BaseArray, GrowsByHalfAndKeepsItsElements) {
  // The new capacity is one and a half times the count needed, rounded down: 17 gives 25, 26 gives
  // 39, 40 gives 60 and 61 gives 91. Both element types start with 64 bytes, which is 16 integers
  // or 64 single bytes.
  EXPECT_EQ(capacitiesWhileAdding<std::int32_t>(70), (std::vector{16, 25, 39, 60, 91}));
  EXPECT_EQ(capacitiesWhileAdding<std::uint8_t>(100), (std::vector{64, 97, 147}));
}

TEST(BaseArray, AddsAnElementOfItsOwnBlock) {
  BaseArray<std::int32_t> array;
  for (int i = 0; i < 16; ++i) array.Add(i + 5);
  // The 17th element makes the array grow while the argument still refers to the old block, so the
  // value must be read before that block goes.
  array.Add(array[0]);
  EXPECT_EQ(array[16], 5);
}

TEST(BaseArray, CopiesAndEmpties) {
  BaseArray<std::int32_t> array;
  for (int i = 0; i < 20; ++i) array.Add(i);
  BaseArray<std::int32_t>& itself = array;
  array = itself;
  ASSERT_EQ(array.GetCount(), 20);
  EXPECT_EQ(array[19], 19);

  BaseArray<std::int32_t> copy(array);
  array.RemoveAll();
  EXPECT_EQ(copy.GetCount(), 20);
  copy = array;
  // Assigning an empty array leaves no capacity at all, and the next Add starts again with 16.
  EXPECT_EQ(copy.GetCapacity(), 0);
  EXPECT_TRUE(copy.Add(1));
  EXPECT_EQ(copy.GetCapacity(), 16);
}

TEST(BaseArray, NeitherGrowsNorFreesAForeignBuffer) {
  const auto textOfFailure = [](BaseArray<int>& array) -> std::string {
    try {
      array.Add(1);
      return "";
    } catch (const char* text) {
      return text;
    }
  };
  int buffer[2] = {};
  BaseArray<int> array(buffer, 2);
  // Two elements fit into the caller's buffer. The third would need a larger block, which the
  // array may not put in place of memory it does not own, so Add throws a plain text.
  EXPECT_EQ(textOfFailure(array), "");
  EXPECT_EQ(textOfFailure(array), "");
  EXPECT_EQ(textOfFailure(array), "You do not own the buffer!");
  EXPECT_EQ(buffer[1], 1);
  BaseArray<int> none(buffer, 0);
  EXPECT_EQ(textOfFailure(none), "Reserved is less than elements");
}

// Writes its number down when it goes.
class Numbered final : public Object<IUnknown> {
 public:
  Numbered(int number, std::vector<int>& gone) : number_(number), gone_(gone) {}

 private:
  // Private, so the object ends through its reference count and cannot be deleted from outside.
  ~Numbered() override { gone_.push_back(number_); }
  int number_;
  std::vector<int>& gone_;
};

TEST(SimpleArray, HoldsReferencesAndDropsTheLastOneFirst) {
  constexpr int kCount = 32 * 70;
  std::vector<int> gone;
  {
    SimpleArray<IUnknown*> array;
    // The pointer from make goes at the end of the statement, which leaves the array's reference
    // as the one that keeps the object alive.
    for (int i = 0; i < kCount; ++i) array.Add(make<Numbered>(i, gone).get());
    array.Add(nullptr);
    {
      SimpleArray<IUnknown*> copy(array);
      copy = array;
      ASSERT_EQ(copy.GetCount(), kCount + 1);
      EXPECT_EQ(copy[33], array[33]);
    }
    // The copy has ended by now and must have released just its own references.
    EXPECT_TRUE(gone.empty());
  }
  ASSERT_EQ(gone.size(), static_cast<std::size_t>(kCount));
  EXPECT_EQ(gone.front(), kCount - 1);
  // Read backwards, the numbers rise, so the elements were released from the last to the first.
  EXPECT_TRUE(std::is_sorted(gone.rbegin(), gone.rend()));
}

using Indexes = Hash<String, const wchar_t*, std::int32_t, std::int32_t>;

TEST(Hash, FindsReplacesAndRemovesEntries) {
  Indexes table;
  std::map<std::wstring, std::int32_t> expected;
  for (int i = 0; i < 200; ++i) {
    const std::wstring key = (i % 2 ? L"field" : L"FIELD") + std::to_wstring(i);
    // SetAt returns 0 for a new key and 1 when it replaces a value.
    EXPECT_EQ(table.SetAt(key.c_str(), i), 0);
    EXPECT_EQ(table.SetAt(key.c_str(), i * 2), 1);
    expected[key] = i * 2;
  }
  EXPECT_EQ(table.RemoveKey(L"FIELD10"), 1);
  // Case counts: even numbers were stored under FIELD, so the small spelling finds nothing.
  EXPECT_EQ(table.RemoveKey(L"field10"), 0);
  expected.erase(L"FIELD10");
  EXPECT_EQ(table.GetCount(), 199);

  std::int32_t value = -7;
  EXPECT_EQ(table.Lookup(L"FIELD10", value), 0);
  // A failed lookup leaves the caller's variable as it was.
  EXPECT_EQ(value, -7);
  EXPECT_EQ(table.Lookup(L"field11", value), 1);
  EXPECT_EQ(value, 22);

  std::map<std::wstring, std::int32_t> walked;
  String key;
  for (auto at = table.GetStartPosition(); at;) {
    table.GetNextAssoc(at, key, value);
    walked[key.str()] = value;
  }
  EXPECT_EQ(walked, expected);

  table.RemoveAll();
  auto end = table.GetStartPosition();
  EXPECT_EQ(end, Indexes::Position{});
  // Asking at the end position must change nothing, so the 5 put in here remains.
  table.GetNextAssoc(end, key, value = 5);
  EXPECT_EQ(value, 5);
}

TEST(Hash, WalksBucketsInOrderAndEachByRisingHash) {
  Hash<std::int32_t, std::int32_t, std::int32_t, std::int32_t> table(17);
  // Modulo 17, the keys 35, 1 and 18 share bucket 1, and 0 and 17 share bucket 0. They go in
  // unsorted, so the order found below cannot be that of insertion.
  for (const std::int32_t key : {35, 1, 18, 0, 17, -1}) table.SetAt(key, key);
  std::vector<std::int32_t> keys;
  std::int32_t key = 0, value = 0;
  for (auto at = table.GetStartPosition(); at;) {
    table.GetNextAssoc(at, key, value);
    keys.push_back(key);
  }
  // -1 counts as 4294967295, which falls into bucket 0.
  EXPECT_EQ(keys, (std::vector{0, 17, -1, 1, 18, 35}));
}

}  // namespace
}  // namespace qiro
