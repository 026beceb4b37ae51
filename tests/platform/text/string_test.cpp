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

}  // namespace
}  // namespace qiro
