// Renderers of features, layers of rasters, and drawings without data.
#include "platform/carto/layerkinds.h"
#include "platform/carto/renderer.h"
#include "platform/com/classid.h"
#include "platform/geometry/geometry.h"
#include "platform/raster/raster.h"
#include "tests/support/environment.h"
#include "tests/support/geodatabase.h"
#include "tests/support/storedform.h"

namespace qiro {
namespace {

using namespace test;

// The color serves as the mark by which a symbol is known again: a test puts in marker(20) and
// later expects rgbOf to give 20.
ComPtr<ISymbol> marker(std::uint32_t rgb) {
  const auto symbol = create<IMarkerSymbol>(CLSID_SimpleMarkerSymbol);
  const auto color = create<IColor>(CLSID_RgbColor);
  color->put_RGB(rgb);
  symbol->put_Color(color.get());
  return query<ISymbol>(symbol);
}
// A symbol that is no marker, or that has no color, gives 0 as well, so the number 0 alone does
// not prove that a marker was found.
std::uint32_t rgbOf(ISymbol* symbol) {
  std::uint32_t rgb = 0;
  ComPtr<IColor> color;
  if (const auto own = query<IMarkerSymbol>(symbol)) own->get_Color(color.out());
  if (color) color->get_RGB(&rgb);
  return rgb;
}
// Sends the object through its binary form and through XML and compares contents, not identity.
// Call it once the settings of interest are made, since a setting still at its default would
// compare equal even if it were lost on the way.
void expectKept(IUnknown* object) {
  EXPECT_TRUE(isEqualObject(fromStoredForm(storedForm(object)).get(), object));
  EXPECT_TRUE(isEqualObject(throughXml(object).get(), object));
}

TEST(FeatureRenderers, GiveEachValueItsSymbol) {
  const auto renderer = create<IUniqueValueRenderer>(CLSID_UniqueValueRenderer);
  const std::pair<const wchar_t*, std::uint32_t> values[] = {{L"a", 1}, {L"b", 2}, {L"c", 3}};
  query<IUniqueValueFields>(renderer)->put_Field(0, L"KIND");
  for (const auto& [value, rgb] : values) ASSERT_OK(renderer->AddValue(value, value, marker(rgb).get()));
  // A value that is already there gets the new label and symbol in its old entry: "b" goes from
  // color 2 to 20 while the count stays 3.
  ASSERT_OK(renderer->AddValue(L"b", L"the second", marker(20).get()));
  ASSERT_OK(renderer->put_DefaultSymbol(marker(9).get()));
  std::int32_t count = 0;
  ComPtr<ISymbol> symbol;
  BString label;
  renderer->get_ValueCount(&count);
  EXPECT_EQ(count, 3);
  ASSERT_OK(renderer->get_Symbol(L"b", symbol.out()));
  ASSERT_OK(renderer->get_Label(L"b", label.out()));
  EXPECT_EQ(rgbOf(symbol.get()), 20U);
  EXPECT_EQ(label, L"the second");
  ASSERT_OK(renderer->get_Symbol(L"a", symbol.out()));
  EXPECT_EQ(rgbOf(symbol.get()), 1U);

  // What another renderer has given it is found in its place.
  const auto other = create<IUniqueValueRenderer>(CLSID_UniqueValueRenderer);
  // The order c, d, a differs from the a, b, c above, and the color is the code of the first
  // character, so "a" has 97 here and 1 in the first renderer.
  for (const wchar_t* const value : {L"c", L"d", L"a"})
    ASSERT_OK(other->AddValue(value, value, marker(*value).get()));
  const auto taker = cloneOf(renderer);
  // This lookup comes before Assign on purpose of the check below: "a" is the first entry now and
  // the third afterwards, so a position remembered from here would lead to the wrong symbol.
  ASSERT_OK(taker->get_Symbol(L"a", symbol.out()));
  ASSERT_OK(query<IClone>(taker)->Assign(query<IClone>(other).get()));
  // Assign replaces the whole list and does not merge: "b" was in the clone but is not in the
  // other renderer.
  EXPECT_TRUE(FAILED(taker->get_Symbol(L"b", symbol.out())));
  ASSERT_OK(taker->get_Symbol(L"a", symbol.out()));
  EXPECT_EQ(rgbOf(symbol.get()), std::uint32_t{L'a'});
  // The clone took "d" over, the renderer it was cloned from did not. An unknown value is an error
  // here even though a default symbol is set; get_Symbol does not fall back on it.
  EXPECT_EQ(renderer->get_Symbol(L"d", symbol.out()), E_INVALIDARG);
  expectKept(query<IUnknown>(renderer).get());
}

TEST(FeatureRenderers, FindEachOfManyValues) {
  const auto renderer = create<IUniqueValueRenderer>(CLSID_UniqueValueRenderer);
  // The number 0 becomes the empty text, so an empty value has to work as a key like the rest.
  const auto textOf = [](int number) { return number == 0 ? std::wstring() : std::to_wstring(number); };
  constexpr int values = 1000;
  // The first round adds the values with themselves as labels, the second gives them the next
  // number: value 5 first has the label "5", then "6". A null symbol is accepted in both rounds.
  for (int again = 0; again < 2; ++again)
    for (int i = 0; i < values; ++i)
      ASSERT_OK(renderer->AddValue(textOf(i).c_str(), textOf(i + again).c_str(), nullptr));
  std::int32_t count = 0;
  renderer->get_ValueCount(&count);
  // The second round met values that were all present, so it changed labels and added no entries.
  EXPECT_EQ(count, values);
  for (int i = 0; i < values; ++i) {
    BString label;
    ASSERT_OK(renderer->get_Label(textOf(i).c_str(), label.out()));
    ASSERT_EQ(label, textOf(i + 1).c_str());
  }
  BString label;
  // 1000 occurs as the label of 999 but never as a value, so a search that looked at labels would
  // wrongly succeed.
  EXPECT_EQ(renderer->get_Label(textOf(values).c_str(), label.out()), E_INVALIDARG);
}

TEST(FeatureRenderers, HaveABreakALabelAndASymbolForEachClass) {
  const auto renderer = create<IClassBreaksRenderer>(CLSID_ClassBreaksRenderer);
  query<IClassBreaksFields>(renderer)->put_Field(L"HEIGHT");
  // The count comes first because it makes the places 0 to 2 that put_Break and put_Symbol then
  // fill.
  ASSERT_OK(renderer->put_BreakCount(3));
  for (std::int32_t i = 0; i < 3; ++i) {
    // The upper breaks become 10, 20 and 30, and the color of a symbol equals the index of its
    // class, so a mix-up of classes shows in the number.
    ASSERT_OK(renderer->put_Break(i, 10 * (i + 1)));
    ASSERT_OK(renderer->put_Symbol(i, marker(static_cast<std::uint32_t>(i)).get()));
  }
  ASSERT_OK(renderer->putref_Method(makeUid(CLSID_Quantile).get()));
  // Checked while three classes and the method are set, before the count is lowered.
  expectKept(query<IUnknown>(renderer).get());
  // Lowering the count drops classes from the end: indexes 0 and 1 keep 10 and 20 with their
  // symbols, and index 2 is now refused.
  ASSERT_OK(renderer->put_BreakCount(2));
  double last = 0;
  ComPtr<ISymbol> symbol;
  ASSERT_OK(renderer->get_Break(1, &last));
  ASSERT_OK(renderer->get_Symbol(1, symbol.out()));
  EXPECT_EQ(last, 20);
  EXPECT_EQ(rgbOf(symbol.get()), 1U);
  EXPECT_EQ(renderer->get_Break(2, &last), E_INVALIDARG);
}

TEST(RasterLayers, ShowTheRasterOfAFileAndSurviveBeingStored) {
  const auto layer = create<IRasterLayer>(CLSID_RasterLayer);
  // The failure comes first, so the same layer must still be able to take a raster after a path
  // that could not be opened.
  EXPECT_TRUE(FAILED(layer->CreateFromFilePath(L"/no/such.tif")));
  ASSERT_OK(layer->CreateFromFilePath(sampleData("elevation.tif").wstring().c_str()));
  ASSERT_OK(query<ILayerEffects>(layer)->put_Transparency(30));
  // The layer is read back from its stored bytes alone, and the loop asks it the same questions as
  // the first one.
  const auto again = query<ILayer>(fromStoredForm(storedForm(layer.get())));
  ASSERT_TRUE(again);
  for (const auto& each : {query<ILayer>(layer), again}) {
    // The starting values differ from the expected ones, so a getter that fails and leaves its
    // output alone is noticed although its result is not checked.
    VARIANT_BOOL valid = VARIANT_FALSE;
    std::int32_t bands = 0;
    std::int16_t transparency = 0;
    ComPtr<IEnvelope> extent;
    BString name;
    each->get_Valid(&valid), each->get_Name(name.out());
    query<IRasterLayer>(each)->get_BandCount(&bands);
    query<ILayerEffects>(each)->get_Transparency(&transparency);
    EXPECT_TRUE(valid);
    EXPECT_EQ(name, L"elevation.tif");
    EXPECT_EQ(bands, 1);
    EXPECT_EQ(transparency, 30);
    EXPECT_OK(query<IGeoDataset>(each)->get_Extent(extent.out()));
  }
}

TEST(Drawings, GoWithoutTheDataAndBelongToNoLayer) {
  const auto converter = create<ILayerDrawingConverter>(CLSID_LayerDrawingDescriptionConverter);
  const auto layer = create<ILayer>(CLSID_FeatureLayer);
  ComPtr<ILayerDrawingDescription> drawing;
  // A layer without a renderer is no error: the conversion succeeds and hands back no drawing, so
  // callers must test the pointer as well as the result. The layer never gets a data source in
  // this test, and the second conversion works all the same.
  ASSERT_OK(converter->Convert(layer.get(), drawing.out()));
  EXPECT_FALSE(drawing) << "the layer has no renderer";

  const auto renderer = create<ISimpleRenderer>(CLSID_SimpleRenderer);
  renderer->put_Symbol(marker(5).get());
  query<IGeoFeatureLayer>(layer)->putref_Renderer(query<IFeatureRenderer>(renderer).get());
  query<ILayerEffects>(layer)->put_Transparency(40);
  ASSERT_OK(converter->Convert(layer.get(), drawing.out()));
  ASSERT_TRUE(drawing);
  expectKept(query<IUnknown>(drawing).get());
  // The layer's renderer is changed after the conversion. The drawing must still show 5, which
  // proves that it holds a copy and not the renderer itself.
  renderer->put_Symbol(marker(6).get());
  ComPtr<IUnknown> kept;
  ComPtr<ISymbol> symbol;
  std::int16_t transparency = 0;
  drawing->get_Renderer(kept.out());
  query<ISimpleRenderer>(kept)->get_Symbol(symbol.out());
  query<ILayerEffects>(drawing)->get_Transparency(&transparency);
  EXPECT_EQ(rgbOf(symbol.get()), 5U);
  EXPECT_EQ(transparency, 40);
}

}  // namespace
}  // namespace qiro
