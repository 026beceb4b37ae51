#include <gtest/gtest.h>

#include "platform/text/string.h"

namespace qiro {
namespace {

TEST(Format, WritesEachArgumentAsItsDirectiveAsks) {
  EXPECT_EQ(formatText(L"%s_%d", L"roads", 3), L"roads_3");
  EXPECT_EQ(formatText(L"%.4d%s|%08X|%ls", 7, L"x", 0xBEEF, L"y"), L"0007x|0000BEEF|y");
  EXPECT_EQ(formatText(L"%-5s|%5d|%.2f|%.15g", L"ab", 42, 3.14159, 0.1), L"ab   |   42|3.14|0.1");
  EXPECT_EQ(formatText(L"%X %u", -1, -1), L"FFFFFFFF 4294967295");
  EXPECT_EQ(formatText(L"100%% of %I64d", std::int64_t{1} << 40), L"100% of 1099511627776");
}

TEST(Format, NeverReadsWhatIsNotThere) {
  EXPECT_EQ(formatText(L"%s %s|", L"one"), L"one |");
  EXPECT_EQ(formatText(L"%s", 12), L"12");
  EXPECT_EQ(formatText(L"%d", L"text"), L"text");
  EXPECT_EQ(formatText(L"%s", static_cast<const wchar_t*>(nullptr)), L"");
  EXPECT_EQ(formatText(L"50% done"), L"50% done");
  EXPECT_EQ(formatMessage(L"%2 and %3", L"a", L"b"), L"b and ");
}

TEST(Format, FillsNumberedInsertsInAnyOrder) {
  EXPECT_EQ(formatMessage(L"%2!d! rows in %1!s!, %%", L"roads", 12), L"12 rows in roads, %");
  EXPECT_EQ(formatMessage(L"%1 %1", 1.5), L"1.5 1.5");
  EXPECT_EQ(formatMessage(L"Stop %1! Now!", L"it"), L"Stop it! Now!");
}

TEST(Format, TellsTheTwoFormsApartByTheirDirectives) {
  const FormatArg args[] = {L"a", L"b"};
  EXPECT_EQ(formatAny(L"%1 is missing", args), L"a is missing");
  EXPECT_EQ(formatAny(L"%s is missing", args), L"a is missing");
  EXPECT_EQ(formatAny(L"100%%: %2", args), L"100%: b");
  EXPECT_EQ(formatAny(L"plain", args), L"plain");
  EXPECT_EQ(formatAny(L"%1.shp, %2", args), L"a.shp, b");
  const FormatArg number[] = {2.125};
  EXPECT_EQ(formatAny(L"%6.2f", number), L"  2.12");
}

}  // namespace
}  // namespace qiro
