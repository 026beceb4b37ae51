/*
 * Checks a sorted set of ids against std::set over many random steps, and that sets of ids come
 * back whole from their stored form and from XML.
 */
#include "platform/geodatabase/idset.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

#include "tests/support/storedform.h"

namespace qiro {
namespace {

TEST(SortedIds, KnowWhatTheyHoldInWhateverOrderItCame) {
  std::mt19937 random(7);
  std::set<std::int64_t> expected;
  SortedIds ids;
  for (int i = 0; i < 20'000; ++i) {
    // There are 5000 different ids for 20,000 steps, so they come again and again, also to be
    // added when present or removed when absent.
    const auto id = static_cast<std::int32_t>(random() % 5000);
    ASSERT_EQ(ids.contains(id), expected.contains(id)) << i;
    if (i % 3 == 0) ids.remove(id), expected.erase(id);
    if (i % 3 != 0) ids.add(id), expected.insert(id);
    if (i % 1000 == 0) ids.add(5000 + i), expected.insert(5000 + i);
    if (i % 777 == 0) {
      ASSERT_EQ(ids.list(), std::vector(expected.begin(), expected.end()));
    }
  }
  // 9 is given twice and must be kept once, in a union with itself as well.
  const SortedIds some({9, 3, 9, 1});
  EXPECT_EQ(SortedIds::combine(some, some, qiroSetUnion).list(), (std::vector<std::int64_t>{1, 3, 9}));
  EXPECT_TRUE(SortedIds::combine(some, some, qiroSetIntersection).contains(9));
}

// The ids of a set that is gone after the call are the caller's.
static_assert(!std::is_reference_v<decltype(std::declval<SortedIds>().list())>);

TEST(FIDSets, AreStoredWithIdsOfAnySize) {
  // 5'000'000'000 does not fit into 32 bits; the 3 beside it does, and both must come back from
  // one set.
  for (const std::vector<std::int64_t>& ids : {std::vector<std::int64_t>{3, 7}, {3, 5'000'000'000}}) {
    const auto set = query<IUnknown>(make<FIDSet>(SortedIds(ids)));
    for (const auto& read : {test::fromStoredForm(test::storedForm(set.get())), test::throughXml(set.get())})
      EXPECT_EQ(idsOf(query<IFIDSet>(read).get()).list(), ids);
  }
}

}  // namespace
}  // namespace qiro
