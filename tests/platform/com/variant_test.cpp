/*
 * Runs a table of conversions between Variant types and then checks reading through a reference
 * and the reckoning of dates before day 0. Each row gives a value, the type wanted, the expected
 * result code and the expected value.
 */
#include <gtest/gtest.h>

#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

struct Conversion {
  Variant from;
  VARTYPE type;
  HRESULT result;
  Variant to;
};

// Sets the 64 bits directly, for types and values that no constructor of Variant is used for here.
// A narrower type sees only the low bytes: -1 as VT_UI8 is 18446744073709551615.
VARIANT plain(VARTYPE type, std::int64_t bits) {
  VARIANT value;
  value.vt = type;
  value.llVal = bits;
  return value;
}

TEST(VariantChangeType, FollowsTheStandardConversions) {
  // Halves go to the even neighbour, so 2.5 gives 2 and 3.5 gives 4. True is -1, all bits set,
  // hence 255 in one byte. VT_CY counts ten-thousandths: 12.34567 is rounded to 123457. In a date
  // the fraction is the time of day: 13:30 is 13.5 / 24 = 0.5625.
  const Conversion cases[] = {
      {L"1", VT_I4, S_OK, 1},
      {L" 12.5 ", VT_R8, S_OK, 12.5},
      {L"1e3", VT_R8, S_OK, 1000.0},
      {L"abc", VT_I4, DISP_E_TYPEMISMATCH, {}},
      {L"", VT_R8, DISP_E_TYPEMISMATCH, {}},
      {L"0x10", VT_R8, DISP_E_TYPEMISMATCH, {}},
      {L"3000000000", VT_I4, DISP_E_OVERFLOW, {}},
      {2.5, VT_I4, S_OK, 2},
      {3.5, VT_I4, S_OK, 4},
      {1e300, VT_R4, DISP_E_OVERFLOW, {}},
      {12.5, VT_BSTR, S_OK, L"12.5"},
      {0.1, VT_BSTR, S_OK, L"0.1"},
      {1e20, VT_BSTR, S_OK, L"1e+20"},
      {true, VT_I4, S_OK, -1},
      {L"True", VT_BOOL, S_OK, true},
      {L"2013/3/5 12:00:00", VT_DATE, S_OK, Variant::date(41338.5)},
      {L"2013/3/5 12:00:00.75", VT_DATE, S_OK, Variant::date(41338.5)},
      {L"2013/3/5 12:00:61", VT_DATE, DISP_E_TYPEMISMATCH, Variant()},
      {Variant::date(41338.5), VT_BSTR, S_OK, L"2013-03-05 12:00:00"},
      {L"2013-02-30", VT_DATE, DISP_E_TYPEMISMATCH, {}},
      {Variant(), VT_BSTR, S_OK, L""},
      {Variant(), VT_I4, S_OK, 0},
      {Variant::null(), VT_I4, DISP_E_TYPEMISMATCH, {}},
      {L"+-5", VT_I4, DISP_E_TYPEMISMATCH, {}},
      {L"1e999", VT_R8, DISP_E_OVERFLOW, {}},
      {L"True", VT_I4, DISP_E_TYPEMISMATCH, {}},
      {L"2.5", VT_I4, S_OK, 2},
      {L"9007199254740993", VT_I8, S_OK, Variant(plain(VT_I8, 9007199254740993))},
      {L"18446744073709551615", VT_UI8, S_OK, Variant(plain(VT_UI8, -1))},
      {L"18446744073709551615", VT_I8, DISP_E_OVERFLOW, {}},
      {-1, VT_UI4, DISP_E_OVERFLOW, {}},
      {true, VT_UI1, S_OK, Variant(plain(VT_UI1, 255))},
      {9.3e18, VT_I8, DISP_E_OVERFLOW, {}},
      {Variant(plain(VT_CY, -125000)), VT_BSTR, S_OK, L"-12.5"},
      {Variant(plain(VT_CY, 9223372036854775807)), VT_BSTR, S_OK, L"922337203685477.5807"},
      {L"12.34567", VT_CY, S_OK, Variant(plain(VT_CY, 123457))},
      {L"3/5/2013 1:30 PM", VT_DATE, S_OK, Variant::date(41338.5625)},
      {L"5.3.2013", VT_DATE, S_OK, Variant::date(41338)},
      {L"2013-257-05", VT_DATE, DISP_E_TYPEMISMATCH, {}},
      {Variant::date(0.25), VT_BSTR, S_OK, L"06:00:00"},
      {1e9, VT_DATE, DISP_E_OVERFLOW, {}},
  };
  // Counts from 1, so the number in a message is that of the row in the table.
  int number = 0;
  for (const Conversion& c : cases) {
    ++number;
    Variant value(c.from);
    EXPECT_EQ(value.ChangeType(c.type), c.result) << "case " << number;
    // A conversion that fails must leave the value as it was, even though it converts in place.
    EXPECT_EQ(value, SUCCEEDED(c.result) ? c.to : c.from) << "case " << number;
  }
}

TEST(VariantChangeType, ReadsThroughReferences) {
  std::int32_t number = 7;
  VARIANT reference;
  // The variant holds only the address, so number has to live until the conversion is done.
  reference.vt = VT_BYREF | VT_I4;
  reference.plVal = &number;
  Variant text;
  EXPECT_EQ(VariantChangeType(text.out(), &reference, 0, VT_BSTR), S_OK);
  EXPECT_EQ(text.text(), L"7");
}

TEST(VariantTime, CountsDaysBeforeTheFirstOneBackwards) {
  SYSTEMTIME time;
  // The whole part counts days back from 30 December 1899, but the fraction still runs forwards:
  // -1.25 is the 29th at 0.25 * 24 = 6 o'clock, not 18 o'clock on the 28th.
  ASSERT_TRUE(VariantTimeToSystemTime(-1.25, &time));
  EXPECT_EQ(time.wDay, 29);
  EXPECT_EQ(time.wHour, 6);
  DATE back = 0;
  ASSERT_TRUE(SystemTimeToVariantTime(&time, &back));
  EXPECT_DOUBLE_EQ(back, -1.25);
  EXPECT_FALSE(VariantTimeToSystemTime(1e9, &time));
}

}  // namespace
}  // namespace qiro
