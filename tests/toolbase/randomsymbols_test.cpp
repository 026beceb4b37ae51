/*
 * Checks the color arithmetic, the default sizes that are read from the registry, and the symbols
 * made at random for a type of geometry. The test of the defaults writes MarkerSize below
 * HKEY_CURRENT_USER and deletes it at its end, since other tests would see the value too. The
 * tests of symbols get theirs through randomSymbol, which checks the result, and ask them for the
 * interfaces that suit the shape.
 */
#include "qiro/toolbase/randomsymbols.h"

#include <gtest/gtest.h>

#include <set>

#include "platform/com/createinstance.h"
#include "platform/geometry/geometry.h"
#include "platform/os/registry.h"

namespace qiro::test {
namespace {

TEST(Colors, DifferencesAndGraysLeaveTheHighByteOut) {
  // The differences of the three low bytes are added up without their signs: 255 + 255 + 0 = 510
  // here, and 32 + 0 + 32 = 64 in the last case.
  EXPECT_EQ(ColorDiff(0x0000FF, 0x00FF00), 510);
  EXPECT_EQ(ColorDiff(0x12000000, 0xFFFFFFFF), 765);
  EXPECT_EQ(ColorDiff(0x102030, 0x302010), 64);
  EXPECT_TRUE(IsGray(0x808080));
  EXPECT_TRUE(IsGray(0xFF000000));
  EXPECT_FALSE(IsGray(0x808081));
}

TEST(SymbolDefaults, ComeFromTheUsersSettings) {
  // Without values in the registry the built-in defaults hold.
  EXPECT_EQ(GetDefaultLineWidth(), 1.0);
  EXPECT_EQ(GetDefaultPointSize(), 4.0);
  HKEY key = nullptr;
  ASSERT_EQ(RegCreateKeyW(HKEY_CURRENT_USER, L"SOFTWARE\\QIRO\\Corvan\\Settings\\Symbol Defaults", &key), 0);
  const auto set = [&](const wchar_t* text) {
    // The size is in bytes and includes the closing null, as REG_SZ wants it.
    const auto bytes = static_cast<DWORD>((std::wcslen(text) + 1) * sizeof(wchar_t));
    EXPECT_EQ(RegSetValueExW(key, L"MarkerSize", 0, REG_SZ, text, bytes), 0);
  };
  set(L"6.5");
  EXPECT_EQ(GetDefaultPointSize(), 6.5);
  EXPECT_EQ(GetDefaultLineWidth(), 1.0);
  set(L"large");
  // Text that is no number counts as 0, not as a missing setting. A value of another type, as
  // below, does bring the default back.
  EXPECT_EQ(GetDefaultPointSize(), 0.0);
  const DWORD number = 9;
  EXPECT_EQ(RegSetValueExW(key, L"MarkerSize", 0, REG_DWORD, &number, sizeof number), 0);
  EXPECT_EQ(GetDefaultPointSize(), 4.0);
  RegDeleteValueW(key, L"MarkerSize");
  RegCloseKey(key);
}

ComPtr<ISymbol> randomSymbol(int type) {
  ComPtr<ISymbol> symbol;
  EXPECT_EQ(CreateRandomSymbol(static_cast<qiroGeometryType>(type), symbol.out()), S_OK) << type;
  return symbol;
}

TEST(RandomSymbols, SuitTheShapes) {
  for (const int points : {1, 2}) {
    const auto marker = query<ISimpleMarkerSymbol>(randomSymbol(points));
    ASSERT_TRUE(marker);
    double size = 0;
    VARIANT_BOOL outline = VARIANT_FALSE;
    marker->get_Size(&size), marker->get_Outline(&outline);
    EXPECT_EQ(size, 4);
    EXPECT_TRUE(outline);
  }
  EXPECT_TRUE(query<ISimpleLineSymbol>(randomSymbol(3)));
  for (const int areas : {4, 9}) {
    const auto fill = query<ISimpleFillSymbol>(randomSymbol(areas));
    ASSERT_TRUE(fill);
    ComPtr<ILineSymbol> outline;
    double width = 0;
    ASSERT_EQ(fill->get_Outline(outline.out()), S_OK);
    outline->get_Width(&width);
    EXPECT_EQ(width, 0.4);
  }
  for (const int other : {0, 5, 8, 10}) {
    ComPtr<ISymbol> none;
    EXPECT_EQ(CreateRandomSymbol(static_cast<qiroGeometryType>(other), none.out()), E_INVALIDARG);
    EXPECT_FALSE(none);
  }
}

TEST(RandomSymbols, HaveStrongColorsOfTheirOwn) {
  std::set<std::int32_t> hues;
  for (int i = 0; i < 200; ++i) {
    ComPtr<IColor> color;
    query<ILineSymbol>(randomSymbol(3))->get_Color(color.out());
    const auto hsv = query<IHsvColor>(color);
    std::int32_t hue = -1, saturation = 0, value = 0;
    hsv->get_Hue(&hue), hsv->get_Saturation(&saturation), hsv->get_Value(&value);
    EXPECT_EQ(saturation, 100);
    EXPECT_TRUE(value >= 50 && value <= 70) << value;
    hues.insert(hue);
  }
  // If 360 hues were equally likely, 200 draws would give about 150 different ones, so chance
  // alone hardly brings them down to 50.
  EXPECT_GT(hues.size(), 50u);
}

}  // namespace
}  // namespace qiro::test
