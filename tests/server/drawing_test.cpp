// How results are drawn: found in the service's map, carried over or not, and written for clients of the web.
#include "qiro/server/drawing.h"

#include "platform/carto/layerkinds.h"
#include "platform/com/classid.h"
#include "platform/raster/raster.h"
#include "tests/support/geodatabase.h"

namespace qiro {
namespace {

using namespace test;

template <class Symbol>
ComPtr<ISymbol> colored(REFCLSID kind, std::uint32_t rgb) {
  const auto symbol = create<Symbol>(kind);
  const auto color = create<IColor>(CLSID_RgbColor);
  // The lowest byte is red: 0x0000FF comes out as [255,0,0,255], the last number being the
  // opacity.
  color->put_RGB(rgb);
  symbol->put_Color(color.get());
  return query<ISymbol>(symbol);
}

ComPtr<ILayer> layerWith(const wchar_t* name, IUnknown* renderer) {
  const auto layer = create<ILayer>(CLSID_FeatureLayer);
  layer->put_Name(name);
  // The renderer may be null, as it is in HalfGroup; the layer can then still be found by its
  // name.
  query<IGeoFeatureLayer>(layer)->putref_Renderer(query<IFeatureRenderer>(renderer).get());
  return layer;
}

std::string infoOf(IUnknown* source) {
  ComPtr<IJSONObject> info;
  const HRESULT hr = GPServerUtil::GetLayerDrawingInfo(source, info.out());
  return hr == S_OK ? jsonText(*info) : hr == S_FALSE ? "none" : "failed";
}

TEST(DrawingInfo, WritesSymbolsAsClientsKnowThem) {
  const auto renderer = create<ISimpleRenderer>(CLSID_SimpleRenderer);
  const auto marker = colored<ISimpleMarkerSymbol>(CLSID_SimpleMarkerSymbol, 0x0000FF);
  query<ISimpleMarkerSymbol>(marker)->put_Style(qiroSMSDiamond);
  query<ISimpleMarkerSymbol>(marker)->put_Outline(VARIANT_FALSE);
  // The outline is switched off and an angle is set, yet the expected text mentions neither of
  // them. Size 8 was not set here and is the symbol's own default.
  query<ISimpleMarkerSymbol>(marker)->put_Angle(-5);
  renderer->put_Symbol(marker.get());
  EXPECT_EQ(infoOf(layerWith(L"a", renderer.get()).get()),
            R"({"renderer":{"type":"simple","symbol":{"type":"qiroSMS","style":"qiroSMSDiamond",)"
            R"("color":[255,0,0,255],"size":8}},"transparency":0})");
  const auto line = colored<ISimpleLineSymbol>(CLSID_SimpleLineSymbol, 0);
  // A dash-dot line is expected as a solid one: clients get "qiroSLSSolid" for it and not a
  // failure.
  query<ISimpleLineSymbol>(line)->put_Style(qiroSLSDashDot);
  renderer->put_Symbol(line.get());
  EXPECT_NE(infoOf(layerWith(L"a", renderer.get()).get()).find("qiroSLSSolid"), std::string::npos);
  EXPECT_EQ(infoOf(create<IUnknown>(CLSID_FeatureLayer).get()), "none");
}

TEST(DrawingInfo, WritesClassesWithTheirEnds) {
  const auto renderer = create<IClassBreaksRenderer>(CLSID_ClassBreaksRenderer);
  query<IClassBreaksFields>(renderer)->put_Field(L"H");
  // The count makes room for the classes and so comes before the breaks and labels, which are set
  // by index.
  renderer->put_BreakCount(2);
  renderer->putref_Method(makeUid(CLSID_Quantile).get());
  for (std::int32_t i = 0; i < 2; ++i) {
    // A break is the upper end of its class, here 10 and 20. The lower end is the break before it,
    // and the first class starts at the minimum, 0.0, which is not set here.
    renderer->put_Break(i, 10 * (i + 1));
    renderer->put_Label(i, i ? L"high" : L"low");
  }
  EXPECT_EQ(infoOf(layerWith(L"a", renderer.get()).get()),
            R"({"renderer":{"type":"classBreaks","field":"H","classificationMethod":"qiroClassifyQuantile",)"
            R"("minValue":0.0,"classBreakInfos":[{"classMinValue":0.0,"classMaxValue":10.0,"label":"low"},)"
            R"({"classMinValue":10.0,"classMaxValue":20.0,"label":"high"}]},"transparency":0})");
}

// Each class of cells has its own symbol, not its neighbour's.
TEST(DrawingInfo, WritesClassesOfCells) {
  const auto layer = create<IRasterLayer>(CLSID_RasterLayer);
  const auto renderer = create<IRasterClassifiedRenderer>(CLSID_RasterClassifiedRenderer);
  ASSERT_OK(layer->CreateFromFilePath(sampleData("elevation.tif").wstring().c_str()));
  ComPtr<IRaster> raster;
  layer->get_Raster(raster.out());
  // The count and the raster are given before Update, which forms the classes from them; the
  // symbols follow for the indexes 0 to 2.
  renderer->put_ClassCount(3);
  query<IRasterRenderer>(renderer)->putref_Raster(raster.get());
  ASSERT_OK(query<IRasterRenderer>(renderer)->Update());
  for (std::int32_t i = 0; i < 3; ++i)
    renderer->put_Symbol(
        i, colored<IFillSymbol>(CLSID_SimpleFillSymbol, static_cast<std::uint32_t>(i + 1)).get());
  layer->putref_Renderer(query<IRasterRenderer>(renderer).get());
  const std::string info = infoOf(layer.get());
  // The search starts at the list of classes and goes on from the last hit, so the three colours
  // have to stand there in order. If the list is missing, the position is npos and the first
  // search fails.
  std::size_t at = info.find("classBreakInfos");
  for (const char* const color : {"[1,0,0,255]", "[2,0,0,255]", "[3,0,0,255]"})
    ASSERT_NE(at = info.find(color, at), std::string::npos) << info;
}

// Its first layer cannot be read.
struct HalfGroup final : Object<ICompositeLayer> {
  HRESULT get_Count(std::int32_t* count) override { return answerValue(2, count); }
  // Index 0 fails and index 1 gives "streets", so a search that stopped at the first error would
  // miss a layer that is there.
  HRESULT get_Layer(std::int32_t index, ILayer** layer) override {
    return index == 0 ? E_FAIL : layerWith(L"streets", nullptr).copyTo(layer);
  }
};

TEST(Drawings, AreFoundByNameAndCarriedOverWhereTheySuit) {
  const auto group = create<IGroupLayer>(CLSID_GroupLayer);
  const auto simple = create<IUnknown>(CLSID_SimpleRenderer),
             values = create<IUnknown>(CLSID_UniqueValueRenderer);
  const auto breaks = create<IUnknown>(CLSID_ClassBreaksRenderer);
  group->Add(layerWith(L"Output Features", values.get()).get());
  ComPtr<ILayer> found;
  ASSERT_OK(
      GPServerUtil::FindChildLayer(query<ICompositeLayer>(group).get(), L"output features", found.out()));
  EXPECT_TRUE(found);
  // A name that no layer has is no failure: the call succeeds and leaves found empty, although it
  // held a layer from the search before.
  ASSERT_OK(GPServerUtil::FindChildLayer(query<ICompositeLayer>(group).get(), L"other", found.out()));
  EXPECT_FALSE(found);
  ASSERT_OK(GPServerUtil::FindChildLayer(make<HalfGroup>().get(), L"streets", found.out()));
  EXPECT_TRUE(found);

  EXPECT_EQ(GPServerUtil::UpdateRenderer(nullptr, layerWith(L"a", simple.get()).get()), S_FALSE);
  EXPECT_EQ(GPServerUtil::UpdateRenderer(nullptr, layerWith(L"a", values.get()).get()), S_OK);
  EXPECT_EQ(GPServerUtil::UpdateRenderer(nullptr, layerWith(L"a", breaks.get()).get()), S_FALSE);
  // The same class breaks renderer gets S_FALSE without a classification method and S_OK once it
  // has one. A simple renderer gets S_FALSE, and unique values are taken as they are.
  query<IClassBreaksRenderer>(breaks)->putref_Method(makeUid(CLSID_Quantile).get());
  EXPECT_EQ(GPServerUtil::UpdateRenderer(nullptr, layerWith(L"a", breaks.get()).get()), S_OK);

  // A description that the value has stays.
  const auto value = create<IGPValue>(CLSID_GPFeatureRecordSetLayer),
             described = create<IGPValue>(CLSID_GPFeatureRecordSetLayer);
  const auto info = create<IGPParameterInfo>(CLSID_GPParameterInfo);
  GPServerUtil::SetLayerDrawingDescription(query<IGPLayerDescription>(described).get(),
                                           layerWith(L"a", simple.get()).get());
  // The parameter refers to described itself, so a drawing that described gets later is what the
  // second call finds there.
  info->putref_Value(described.get());
  ComPtr<ILayerDrawingDescription> first, second;
  GPServerUtil::SetLayerDrawingDescription(value.get(), info.get());
  query<IGPLayerDescription>(value)->get_DrawingDescription(first.out());
  ASSERT_TRUE(first);
  GPServerUtil::SetLayerDrawingDescription(query<IGPLayerDescription>(described).get(),
                                           layerWith(L"a", values.get()).get());
  // By now the parameter offers another drawing, one of unique values. The value already has a
  // drawing and must keep that very object.
  GPServerUtil::SetLayerDrawingDescription(value.get(), info.get());
  query<IGPLayerDescription>(value)->get_DrawingDescription(second.out());
  EXPECT_TRUE(isSameObject(first.get(), second.get()));
}

}  // namespace
}  // namespace qiro
