/*
 * Builds arrays inside a Variant, which owns and frees them, and checks that indexes outside the
 * bounds, sizes that cannot be held and changes to a locked array are turned down.
 */
#include <gtest/gtest.h>

#include <array>
#include <limits>

#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

TEST(SafeArray, FindsElementsWithinItsBoundsOnly) {
  // Each bound is a count and a lowest index: the first index runs from 1 to 2, the second from -1
  // to 1.
  const SAFEARRAYBOUND bounds[] = {{2, 1}, {3, -1}};
  Variant array;
  array.parray = SafeArrayCreate(VT_BSTR, 2, bounds);
  array.vt = VT_ARRAY | VT_BSTR;
  const std::int32_t corner[] = {2, 1};
  EXPECT_EQ(SafeArrayPutElement(array.parray, corner, BString(L"corner").get()), S_OK);
  EXPECT_EQ(SafeArrayPutElement(array.parray, corner, BString(L"last").get()), S_OK);

  // The copy must have strings of its own, since the original is freed before anything is read
  // from it.
  const Variant copy(array);
  array = Variant();
  BString text;
  EXPECT_EQ(SafeArrayGetElement(copy.parray, corner, text.out()), S_OK);
  EXPECT_EQ(text, L"last");
  for (const auto& outside : {std::array{0, 0}, std::array{3, 0}, std::array{1, -2}, std::array{1, 2}}) {
    EXPECT_EQ(SafeArrayGetElement(copy.parray, outside.data(), text.out()), DISP_E_BADINDEX);
  }
  std::int32_t last = 0;
  EXPECT_EQ(SafeArrayGetUBound(copy.parray, 2, &last), S_OK);
  EXPECT_EQ(last, 1);
  EXPECT_EQ(SafeArrayGetUBound(copy.parray, 3, &last), DISP_E_BADINDEX);
}

TEST(SafeArray, RefusesSizesAndBoundsThatCannotBe) {
  constexpr auto kMost = std::numeric_limits<std::int32_t>::max();
  // Two elements from 2147483647 on would need the index 2147483648, which does not fit.
  EXPECT_EQ(SafeArrayCreateVector(VT_I4, kMost, 2), nullptr);
  EXPECT_EQ(SafeArrayCreateVector(VT_EMPTY, 0, 2), nullptr);
  // 2^20 times 2^20 elements of 4 bytes make 2^42 bytes, more than 32 bits can count.
  const SAFEARRAYBOUND huge[] = {{1U << 20, 0}, {1U << 20, 0}};
  EXPECT_EQ(SafeArrayCreate(VT_I4, 2, huge), nullptr);
}

TEST(SafeArray, StaysWholeWhileItIsLocked) {
  const std::int32_t numbers[] = {3, 4};
  Variant array = Variant::array(numbers, 2);
  ASSERT_EQ(SafeArrayLock(array.parray), S_OK);
  const Variant number(7);
  // Both calls would have to free the locked array, so they must refuse before they change
  // anything.
  EXPECT_EQ(VariantCopy(&array, &number), DISP_E_ARRAYISLOCKED);
  EXPECT_EQ(VariantChangeType(&array, &number, 0, VT_BSTR), DISP_E_ARRAYISLOCKED);
  EXPECT_EQ(array, Variant::array(numbers, 2));
  EXPECT_EQ(SafeArrayUnlock(array.parray), S_OK);
  EXPECT_EQ(VariantCopy(&array, &number), S_OK);
}

}  // namespace
}  // namespace qiro
