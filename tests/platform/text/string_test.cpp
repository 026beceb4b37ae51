#include "platform/text/string.h"

#include <gtest/gtest.h>

namespace qiro {
namespace {

// Test programs run in the "C" locale, as services do.
TEST(String, NamesMatchWithoutCaseInEveryLocale) {
  EXPECT_TRUE(equalNoCase(L"GRÖSSE Ш", L"größe ш") || equalNoCase(L"GRÖßE Ш", L"größe ш"));
  EXPECT_FALSE(equalNoCase(L"a", L"ä"));
  String text(L"\u00A0Straße_Ö 2 ");
  text.MakeLower();
  EXPECT_EQ(text.FindWholeWord(L"stra"), -1) << "ß is a letter";
  EXPECT_EQ(text.FindNoCase(L"Ö"), 8);
}

TEST(String, KeysAreOrderedWithoutCase) {
  const std::wstring_view ordered[] = {L"", L"field", L"Field1", L"FIELD_", L"fieldB", L"FIELDc", L"g"};
  for (std::size_t i = 0; i < std::size(ordered); ++i) {
    for (std::size_t j = 0; j < std::size(ordered); ++j)
      EXPECT_EQ(LessNoCase()(ordered[i], ordered[j]), i < j) << i << " and " << j;
  }
  const String large(L"FIELD"), small(L"field");
  EXPECT_FALSE(LessNoCase()(large, small) || LessNoCase()(small, large));
}

TEST(String, IsCutBetweenCharacters) {
  const wchar_t* const cut[] = {L"",        L"a",       L"a",       L"a\u00E4",
                                L"a\u00E4", L"a\u00E4", L"a\u00E4", L"a\u00E4\U0001F30D"};
  for (int bytes = 0; bytes < 8; ++bytes) {
    String text(L"a\u00E4\U0001F30D");
    text.TrimToByteLength(bytes);
    EXPECT_EQ(text, cut[bytes]) << bytes;
  }
}

}  // namespace
}  // namespace qiro
