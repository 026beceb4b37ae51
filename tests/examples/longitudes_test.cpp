// One place, whatever its longitude says: layers from -180 to 180 degrees and from 0 to 360, islands across 180 degrees
// and numbers that are no places, through all tools that compare.
#include <cmath>
#include <fstream>

#include "platform/geometry/geometry.h"
#include "platform/gp/scriptobject.h"
#include "platform/os/utf8.h"
#include "qiro/support/latebound.h"
#include "tests/support/rasters.h"

namespace qiro::test {
namespace {

struct Layer {
  const char* name;
  std::vector<const char*> shapes;
};
// Lands: an America, an Eurasia, a Siberia that is cut at 180 degrees, and an island that is not.
const Layer kLayers[] = {
    {"lands",
     {"POLYGON ((-125 25,-125 50,-65 50,-65 25,-125 25))", "POLYGON ((5 35,5 60,110 60,110 35,5 35))",
      "MULTIPOLYGON (((165 62,165 70,180 70,180 62,165 62)),((-180 62,-180 70,-170 70,-170 62,-180 62)))",
      "POLYGON ((179 -20,179 -16,-179 -16,-179 -20,179 -20))"}},
    {"island", {"POLYGON ((179 -20,179 -16,-179 -16,-179 -20,179 -20))"}},
    {"stations",
     {"POINT (10 45)", "POINT (100 45)", "POINT (215 45)", "POINT (260 45)", "POINT (290 45)",
      "POINT (330 45)"}},
    {"harbours", {"POINT (177 -18)", "POINT (179.5 -18)", "POINT (180.1 -18)", "POINT (185 -18)"}},
    {"window", {"POLYGON ((235 30,235 40,295 40,295 30,235 30))"}},
    {"world", {"POLYGON ((-179.6 -55,-179.6 75,179.4 75,179.4 -55,-179.6 -55))"}},
    {"field", {"POLYGON ((179.4 -18,179.4 -17,179.6 -17,179.6 -18,179.4 -18))"}},
    {"ship", {"POINT (179.9 60)"}},
    {"ports", {"POINT (179 60)", "POINT (-179.9 60)"}},
    {"damaged",
     {"POLYGON ((10 40,10 41,11 41,11 40,10 40))", "POLYGON ((20 40,20 41,1e38 41,21 40,20 40))",
      "POLYGON ((30 40,30 41,31 41,31 40,30 40))", "POLYGON ((40 40,40 41,-1.7e308 41,41 40,40 40))"}},
};

struct Case {
  const wchar_t* tool;
  std::vector<const wchar_t*> inputs;
  const char* places;  // middles of the output's shapes, in degrees along the equator
  const wchar_t *system = L"", *extent = L"";
};
const Case kCases[] = {
    {L"Identity", {L"stations", L"lands"}, "10 100 215 260 290 330 "},
    {L"Identity", {L"stations", L"lands"}, "-145 -100 -70 -30 10 100 ", L"3857"},
    {L"Erase", {L"stations", L"lands"}, "215 330 "},
    {L"Erase", {L"stations", L"lands"}, "-145 -30 ", L"3857"},
    {L"Intersect", {L"stations", L"lands"}, "10 100 260 290 "},
    {L"Clip", {L"stations", L"lands"}, "10 100 260 290 "},
    {L"SelectByLocation", {L"stations", L"lands"}, "10 100 260 290 "},
    {L"Clip", {L"stations", L"world"}, "10 100 215 260 290 330 "},
    {L"Clip", {L"lands", L"window"}, "-95 "},
    {L"SelectByLocation", {L"lands", L"window"}, "-95 "},
    {L"Clip", {L"harbours", L"lands"}, "179.5 180.1 "},
    {L"SelectByLocation", {L"harbours", L"island"}, "179.5 180.1 "},
    {L"Clip", {L"field", L"island"}, "179.5 "},
    {L"Clip", {L"field", L"lands"}, "179.5 "},
    {L"Clip", {L"island", L"field"}, "179.5 "},
    {L"SelectByLocation", {L"field", L"island"}, "179.5 "},
    {L"CopyFeatures", {L"stations"}, "260 290 ", L"", L"-125 25 -65 50"},
    {L"Clip", {L"stations", L"lands"}, "260 290 ", L"", L"-125 25 -65 50"},
    {L"Identity", {L"stations", L"lands"}, "260 290 ", L"", L"-125 25 -65 50"},
    {L"CopyFeatures", {L"lands"}, "-95 ", L"", L"235 30 295 40"},
    {L"CopyFeatures", {L"field"}, "179.5 ", L"", L"-181 -20 -180 -10"},
    {L"CopyFeatures", {L"damaged"}, "10.5 30.5 ", L"3857"},
    {L"Clip", {L"damaged", L"lands"}, "10.5 30.5 "},
    {L"SelectByLocation", {L"damaged", L"lands"}, "10.5 30.5 "},
    {L"Clip", {L"stations", L"damaged"}, ""},
};

class Longitudes : public Geodatabase {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    for (const Layer& layer : kLayers) {
      const std::string name = layer.name;
      std::ofstream rows(folder.path() / (name + ".csv"));
      rows << "id,shape\n";
      for (const char* shape : layer.shapes) rows << "1,\"" << shape << "\"\n";
      rows.close();
      run("cd '" + folder.path().string() + "' && ogr2ogr -q " + name + ".gpkg " + name + ".csv -nln " +
          name + " -a_srs EPSG:4326 -oo GEOM_POSSIBLE_NAMES=shape 2>&1");
    }
    gp.put(L"workspace", path().c_str());
    gp.put(L"overwriteOutput", true);
  }
  std::wstring source(const std::wstring& name) const {
    return folder.file((name + L".gpkg/" + name).c_str());
  }
  std::string call(const wchar_t* tool, std::vector<Variant> arguments) {
    Variant result;
    const HRESULT ended = gp.call((std::wstring(tool) + L"_sample").c_str(), std::move(arguments), result);
    gp.call(L"GetMessages", {}, result);
    const std::string told = narrow(result.text().view());
    EXPECT_EQ(ended, S_OK) << told;
    return told;
  }
  std::string placesIn(const wchar_t* name) {
    ComPtr<IFeatureClass> table;
    ComPtr<IFeatureCursor> cursor;
    ComPtr<IFeature> feature;
    std::vector<double> places;
    if (FAILED(features->OpenFeatureClass(name, table.out()))) return "no output";
    EXPECT_OK(table->Search(nullptr, VARIANT_TRUE, cursor.out()));
    while (cursor->NextFeature(feature.out()) == S_OK) {
      ComPtr<IEnvelope> extent;
      EXPECT_OK(feature->get_Extent(extent.out()));
      const WKSEnvelope box = envelopeOf(extent.get());
      const double middle = (box.XMin + box.XMax) / 2;
      places.push_back(std::round((std::fabs(middle) > 1000 ? middle / 111319.49 : middle) * 10) / 10);
    }
    std::ranges::sort(places);
    std::ostringstream text;
    for (const double place : places) text << place << " ";
    return text.str();
  }

  LateBound gp{create<IDispatch>(CLSID_GeoprocessorObject)};
};

TEST_F(Longitudes, SayOnePlaceForAllTools) {
  int number = 0;
  for (const Case& each : kCases) {
    const std::wstring output = L"out" + std::to_wstring(++number);
    std::wstring what = each.tool;
    std::vector<Variant> arguments;
    for (const wchar_t* const input : each.inputs)
      arguments.emplace_back(source(input).c_str()), what += std::wstring(L" ") + input;
    SCOPED_TRACE(narrow(what + L" " + each.system + L" " + each.extent));
    gp.put(L"outputCoordinateSystem", each.system);
    gp.put(L"extent", each.extent);
    std::string told;
    if (what.starts_with(L"Select")) {
      arguments.insert(arguments.begin() + 1, Variant(L"INTERSECT"));
      told = call(each.tool, arguments);
      call(L"CopyFeatures", {each.inputs[0], output.c_str()});
    } else {
      arguments.emplace_back(output.c_str());
      told = call(each.tool, arguments);
    }
    EXPECT_EQ(placesIn(output.c_str()), each.places) << told;
  }
}

}  // namespace
}  // namespace qiro::test
