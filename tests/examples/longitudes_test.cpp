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

// The name serves for the text file, the GeoPackage and the table in it. Each shape becomes a row
// of its own.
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
    {"earth", {"POLYGON ((-180 -90,-180 90,180 90,180 -90,-180 -90))"}},
    {"greenwich",
     {"POLYGON ((358 50,358 52,2 52,2 50,358 50))", "POLYGON ((0 -10,0 -9,360 -9,360 -10,0 -10))"}},
    {"buoys", {"POINT (0 20)", "POINT (1 51)", "POINT (359 51)", "POINT (360 20)"}},
    {"field", {"POLYGON ((179.4 -18,179.4 -17,179.6 -17,179.6 -18,179.4 -18))"}},
    {"ship", {"POINT (179.9 60)"}},
    {"ports", {"POINT (179 60)", "POINT (-179.9 60)"}},
    {"archipelago",
     {"MULTIPOLYGON (((179 70,179 72,-179 72,-179 70,179 70)),((52 71,52 71.5,53 71.5,53 71,52 71)))"}},
    {"damaged",
     {"POLYGON ((10 40,10 41,11 41,11 40,10 40))", "POLYGON ((20 40,20 41,1e38 41,21 40,20 40))",
      "POLYGON ((25 40,25 41,26 1e38,26 40,25 40))", "POLYGON ((30 40,30 41,31 41,31 40,30 40))",
      "POLYGON ((40 40,40 41,-1.7e308 41,41 40,40 40))"}},
};

// The tool is named without its ending, which call() adds. Places are sorted and followed by a
// space each, as placesIn() writes them. An empty system or extent means that none is set.
struct Case {
  const wchar_t* tool;
  std::vector<const wchar_t*> inputs;
  const char* places;  // middles of the output's shapes, in degrees along the equator
  const wchar_t *system = L"", *extent = L"";
};
// Stations at 215, 260, 290 and 330 degrees are the same places as -145, -100, -70 and -30.
// America reaches from -125 to -65, which is 235 to 295, so 260 and 290 lie in it. Outputs in
// degrees keep the numbers of their input, while a projected system gives each place one number. A
// middle of 0 comes from shapes that touch both ends of the range, -180 and 180. Of the damaged
// areas, those with numbers beyond any place are left out, and the others still count.
const Case kCases[] = {
    {L"Identity", {L"stations", L"lands"}, "10 100 215 260 290 330 "},
    {L"Identity", {L"stations", L"lands"}, "-145 -100 -70 -30 10 100 ", L"3857"},
    {L"Erase", {L"stations", L"lands"}, "215 330 "},
    {L"Erase", {L"stations", L"lands"}, "-145 -30 ", L"3857"},
    {L"Intersect", {L"stations", L"lands"}, "10 100 260 290 "},
    {L"Clip", {L"stations", L"lands"}, "10 100 260 290 "},
    {L"SelectByLocation", {L"stations", L"lands"}, "10 100 260 290 "},
    {L"Clip", {L"stations", L"world"}, "10 100 215 260 290 330 "},
    {L"Clip", {L"stations", L"earth"}, "10 100 215 260 290 330 "},
    {L"Clip", {L"lands", L"window"}, "-95 "},
    {L"SelectByLocation", {L"lands", L"window"}, "-95 "},
    {L"Clip", {L"harbours", L"lands"}, "179.5 180.1 "},
    {L"SelectByLocation", {L"harbours", L"island"}, "179.5 180.1 "},
    {L"Clip", {L"harbours", L"island"}, "-179.9 179.5 ", L"3857"},
    {L"Clip", {L"harbours", L"island"}, "179.5 180.1 ", L"4269"},
    {L"SelectByLocation", {L"harbours", L"island"}, "-179.9 179.5 ", L"3857"},
    {L"SelectByLocation", {L"buoys", L"greenwich"}, "1 359 "},
    {L"Clip", {L"field", L"island"}, "179.5 "},
    {L"Clip", {L"field", L"lands"}, "179.5 "},
    {L"Clip", {L"island", L"field"}, "179.5 "},
    {L"SelectByLocation", {L"field", L"island"}, "179.5 "},
    {L"CopyFeatures", {L"stations"}, "260 290 ", L"", L"-125 25 -65 50"},
    {L"Clip", {L"stations", L"lands"}, "260 290 ", L"", L"-125 25 -65 50"},
    {L"Identity", {L"stations", L"lands"}, "260 290 ", L"", L"-125 25 -65 50"},
    {L"CopyFeatures", {L"lands"}, "-95 ", L"", L"235 30 295 40"},
    {L"CopyFeatures", {L"lands"}, "-95 0 0 57.5 ", L"", L"0 -90 360 90"},
    {L"CopyFeatures", {L"field"}, "179.5 ", L"", L"-181 -20 -180 -10"},
    {L"CopyFeatures", {L"damaged"}, "10.5 30.5 ", L"3857"},
    {L"Clip", {L"damaged", L"lands"}, "10.5 30.5 "},
    {L"SelectByLocation", {L"damaged", L"lands"}, "10.5 30.5 "},
    {L"Clip", {L"stations", L"damaged"}, ""},
};

class Longitudes : public Geodatabase {
 protected:
  // Writes each layer as text and has ogr2ogr turn it into a GeoPackage in degrees. The shapes
  // contain commas and therefore stand in quotes.
  void SetUp() override {
    Geodatabase::SetUp();
    for (const Layer& layer : kLayers) {
      const std::string name = layer.name;
      std::ofstream rows(folder.path() / (name + ".csv"));
      rows << "id,shape\n";
      for (const char* shape : layer.shapes) rows << "1,\"" << shape << "\"\n";
      // Closed before the other program reads the file, as the last rows may still be in the
      // buffer.
      rows.close();
      run("cd '" + folder.path().string() + "' && ogr2ogr -q " + name + ".gpkg " + name + ".csv -nln " +
          name + " -a_srs EPSG:4326 -oo GEOM_POSSIBLE_NAMES=shape -oo KEEP_GEOM_COLUMNS=NO 2>&1");
    }
    gp.put(L"workspace", path().c_str());
    gp.put(L"overwriteOutput", true);
  }
  std::wstring source(const std::wstring& name) const {
    return folder.file((name + L".gpkg/" + name).c_str());
  }
  // Runs a tool, expects it to succeed and returns its messages. The result code is kept first,
  // because asking for the messages is a call of its own.
  std::string call(const wchar_t* tool, std::vector<Variant> arguments) {
    Variant result;
    const HRESULT ended = gp.call((std::wstring(tool) + L"_sample").c_str(), std::move(arguments), result);
    gp.call(L"GetMessages", {}, result);
    const std::string told = narrow(result.text().view());
    EXPECT_EQ(ended, S_OK) << told;
    return told;
  }
  // Describes an output by the middle of each shape's box from west to east, in tenths of a
  // degree, so cases in different systems can be compared. A missing table gives a text that
  // equals no expected list, unlike an empty one.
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
      // Numbers beyond 1000 can't be degrees and are taken as metres, with 111319.49 to a degree
      // at the equator: -16141326 becomes -145.
      places.push_back(std::round((std::fabs(middle) > 1000 ? middle / 111319.49 : middle) * 10) / 10);
    }
    // The order of the rows is not tested, so it must not show in the text.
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
    // Both settings are written for every case, also when they are empty, or those of the case
    // before would still hold.
    gp.put(L"outputCoordinateSystem", each.system);
    gp.put(L"extent", each.extent);
    std::string told;
    // Selecting makes no table. It takes the relation between its two layers and leaves a
    // selection on the first, which is then copied under the layer's name to have something to
    // look at.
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

// A script that hands shapes on from row to row, or takes them apart, changes nothing.
TEST_F(Longitudes, LeaveAreasAsTheyAreInTheHandsOfScripts) {
  const auto wkt = [&](const std::string& data) { return run("ogrinfo -q " + data + " | grep POLYGON"); };
  Variant rows, row, shape, parts, inserts, made, area, result;
  // The table gets a declared type of multipart areas, so that its copy has the same.
  run("cd '" + folder.path().string() +
      "' && ogr2ogr typed.gpkg archipelago.gpkg -nln typed -nlt MULTIPOLYGON");
  // Copying and then deleting the rows leaves an empty table with the right fields to insert into.
  call(L"CopyFeatures", {source(L"typed").c_str(), L"copy"});
  call(L"DeleteFeatures", {L"copy"});
  EXPECT_OK(gp.call(L"SearchCursor", {source(L"typed").c_str()}, rows));
  EXPECT_OK(LateBound(rows).call(L"Next", {}, row));
  EXPECT_OK(LateBound(row).get(L"Shape", shape));
  EXPECT_OK(LateBound(shape).get(L"Area", area));
  // The island reaches from 179 over 180 to 181: 2 by 2 degrees make 4, and the small part of 1 by
  // 0.5 adds a half. Taken the long way round, from -179 to 179, the island alone would have 716.
  EXPECT_DOUBLE_EQ(area.number(), 4.5);
  EXPECT_OK(LateBound(shape).call(L"GetPart", {}, parts));
  EXPECT_OK(gp.call(L"InsertCursor", {L"copy"}, inserts));
  // Once the shape is handed on whole, once as the list of its parts.
  for (const Variant& each : {shape, parts}) {
    EXPECT_OK(LateBound(inserts).call(L"NewRow", {}, made));
    EXPECT_OK(LateBound(made).call(L"SetValue", {L"Shape", each}, result));
    EXPECT_OK(LateBound(inserts).call(L"InsertRow", {made}, result));
  }
  // Lets go of the cursor and the row before another program reads the file.
  inserts = made = Variant();
  const std::string one = wkt((folder.path() / "typed.gpkg").string() + " typed");
  // If nothing had been read, the comparison below would find two empty texts equal, so the text
  // is checked first.
  EXPECT_NE(one.find("179 70"), std::string::npos) << one;
  EXPECT_EQ(wkt(file() + " copy"), one + one);
}

TEST_F(Longitudes, TellNearPlacesInTheNumbersOfTheInput) {
  call(L"Near", {source(L"stations").c_str(), source(L"lands").c_str(), L"near"});
  // The station at 215 lies outside, and the nearest edge of America is given as 235, near the
  // station's own number, not as -125. Stations that lie within a land get their own longitude.
  EXPECT_EQ(ask("SELECT group_concat(round(NEAR_X), ' ') FROM near"), "10.0 100.0 235.0 260.0 290.0 5.0");
}

}  // namespace
}  // namespace qiro::test
