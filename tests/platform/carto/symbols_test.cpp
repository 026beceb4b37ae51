/*
 * Checks color arithmetic, the persistence of symbols and the ownership of the objects inside
 * them. Colors are set by hue, saturation and value and read as RGB, then the other way round. The
 * symbols from changedSymbols go through streams, XML and cloning, and must come back with the
 * same bytes and as equal objects. The last test shows that a fill symbol keeps copies: what a
 * caller does to a color it has handed in, or to an outline it has received, does not reach the
 * symbol.
 */
#include "platform/carto/symbols.h"

#include <gtest/gtest.h>

#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "tests/support/geodatabase.h"
#include "tests/support/storedform.h"

namespace qiro::test {
namespace {

// A null color gives a number with the top byte set, which no expected color here has, so it
// cannot pass for black, which is 0.
std::uint32_t rgbOf(const ComPtr<IColor>& color) {
  std::uint32_t rgb = 0xFFFFFFFF;
  if (color) color->get_RGB(&rgb);
  return rgb;
}
ComPtr<IColor> rgb(std::uint32_t value) {
  auto color = create<IColor>(CLSID_RgbColor);
  // The ASSERT macros return without a value and so cannot stand in a function that returns one; a
  // failure is noted and the color is returned anyway.
  EXPECT_OK(color->put_RGB(value));
  return color;
}

TEST(Colors, HueSaturationAndValueMakeTheSameColorAsRedGreenAndBlue) {
  // The last case by hand: value 80 makes the largest part 80% of 255 = 204 = 0xCC, saturation 50
  // makes the smallest half of that, 0x66, and hue 30 lies halfway from red to yellow, so green is
  // halfway between them at 153 = 0x99. With red lowest this is 0x6699CC.
  const struct {
    int hue, saturation, value;
    std::uint32_t rgb;  // red in the lowest byte
  } cases[] = {
      {0, 100, 100, 0x0000FF},   {60, 100, 100, 0x00FFFF},  {120, 100, 100, 0x00FF00},
      {180, 100, 100, 0xFFFF00}, {240, 100, 100, 0xFF0000}, {300, 100, 100, 0xFF00FF},
      {0, 0, 0, 0x000000},       {0, 0, 100, 0xFFFFFF},     {30, 50, 80, 0x6699CC},
  };
  const auto color = create<IHsvColor>(CLSID_HsvColor);
  for (const auto& test : cases) {
    SCOPED_TRACE(test.hue);
    ASSERT_OK(color->put_Hue(test.hue));
    ASSERT_OK(color->put_Saturation(test.saturation));
    ASSERT_OK(color->put_Value(test.value));
    EXPECT_EQ(rgbOf(color), test.rgb);
    // No case contains -1, so a getter that writes nothing fails the comparison.
    std::int32_t hue = -1, saturation = -1, value = -1;
    ASSERT_OK(color->put_RGB(test.rgb));
    color->get_Hue(&hue), color->get_Saturation(&saturation), color->get_Value(&value);
    EXPECT_EQ(hue, test.hue);
    EXPECT_EQ(saturation, test.saturation);
    EXPECT_EQ(value, test.value);
  }
  // The ranges include their ends: hue 360 is accepted and gives the same red as 0, while 101 for
  // the saturation and -1 for the hue are refused.
  ASSERT_OK(color->put_Hue(360));
  ASSERT_OK(color->put_Saturation(100));
  ASSERT_OK(color->put_Value(100));
  EXPECT_EQ(rgbOf(color), 0x0000FFu);
  EXPECT_EQ(color->put_Saturation(101), E_INVALIDARG);
  EXPECT_EQ(color->put_Hue(-1), E_INVALIDARG);
}

// Every kind, with settings that differ from those of a new one.
std::vector<ComPtr<IUnknown>> changedSymbols() {
  const auto marker = create<ISimpleMarkerSymbol>(CLSID_SimpleMarkerSymbol);
  marker->put_Style(qiroSMSDiamond), marker->put_Color(rgb(0x123456).get()), marker->put_Angle(45);
  // A null color is a setting of its own that has to survive, here for an outline that is switched
  // on.
  marker->put_Outline(VARIANT_TRUE), marker->put_OutlineColor(nullptr), marker->put_XOffset(-1.5);
  const auto line = create<ISimpleLineSymbol>(CLSID_SimpleLineSymbol);
  // 0.1 has no exact binary form, so the XML text needs enough digits to give back the same
  // double.
  line->put_Style(qiroSLSDot), line->put_Color(nullptr), line->put_Width(0.1);
  const auto fill = create<ISimpleFillSymbol>(CLSID_SimpleFillSymbol);
  fill->put_Style(qiroSFSCross), fill->put_Outline(line.get());
  const auto plain = create<IFillSymbol>(CLSID_FillSymbol);
  plain->put_Color(rgb(0xABCDEF).get()), plain->put_Outline(nullptr);
  const auto hsv = create<IHsvColor>(CLSID_HsvColor);
  hsv->put_Hue(77);
  const auto ramp = create<IGradientColorRamp>(CLSID_GradientColorRamp);
  // The ramp holds colors of two classes, and the gallery item below holds the ramp, so objects
  // nested two deep are stored too.
  ramp->AddColor(rgb(0x00FF00).get()), ramp->AddColor(hsv.get()), ramp->put_Size(3);
  const auto item = create<IStyleGalleryItem>(CLSID_StyleGalleryItem);
  item->put_Name(L"Greens"), item->put_Item(ramp.get());
  return {marker, line, fill, plain, hsv, rgb(0xFEDCBA), ramp, item};
}

TEST(Symbols, SurviveStreamsXmlAndCopies) {
  for (const ComPtr<IUnknown>& symbol : changedSymbols()) {
    CLSID kind;
    ASSERT_OK(query<IPersistStream>(symbol)->GetClassID(&kind));
    const Bytes bytes = storedForm(symbol.get());
    SCOPED_TRACE(bytes.size());
    ASSERT_FALSE(bytes.empty());
    // Without this check a class that stored nothing would pass: its copies would be new objects
    // with equally empty settings.
    EXPECT_NE(bytes, storedForm(create<IUnknown>(kind).get())) << "the settings are stored";
    EXPECT_FALSE(isEqualObject(symbol.get(), create<IUnknown>(kind).get()));
    for (const auto& copy : {fromStoredForm(bytes), throughXml(symbol.get()), cloneOf(symbol)}) {
      // The bytes are compared besides the objects, so a setting that isEqualObject overlooks
      // still shows if it is stored.
      EXPECT_EQ(storedForm(copy.get()), bytes);
      EXPECT_TRUE(isEqualObject(copy.get(), symbol.get()));
    }
    expectDamageIsHarmless(bytes);
    expectFailedWritesAreTold(symbol.get());
  }
}

TEST(Symbols, OwnTheObjectsInside) {
  const auto fill = create<ISimpleFillSymbol>(CLSID_SimpleFillSymbol);
  const auto color = rgb(0x0000FF);
  ASSERT_OK(fill->put_Color(color.get()));
  ASSERT_OK(color->put_RGB(0xFF0000));
  ComPtr<IColor> kept;
  ASSERT_OK(fill->get_Color(kept.out()));
  EXPECT_EQ(rgbOf(kept), 0x0000FFu);
  ComPtr<ILineSymbol> outline, again;
  ASSERT_OK(fill->get_Outline(outline.out()));
  // The outline received is a copy. The width of 7 stays in it, and the fill goes on giving 1
  // until the changed outline is put back with put_Outline.
  ASSERT_OK(outline->put_Width(7));
  double width = 0;
  ASSERT_OK(fill->get_Outline(again.out()));
  ASSERT_OK(again->get_Width(&width));
  EXPECT_EQ(width, 1) << "a changed outline counts when it is given back";
}

}  // namespace
}  // namespace qiro::test
