// Tools that measure on a map say where it shows the ground larger or smaller than it is, or in degrees.
#include <fstream>

#include "platform/gp/scriptobject.h"
#include "qiro/support/latebound.h"
#include "tests/support/rasters.h"

namespace qiro::test {
namespace {

struct Case {
  const wchar_t* tool;
  std::vector<Variant> arguments;
  const wchar_t* system;
  const char* told;  // null for no such word
  const wchar_t* extent = L"";
};
// "austria" and "fiji" are a few lots in the corners of these countries, "world" some all around the earth.
const Case kCases[] = {
    {L"SelectByLocation_sample",
     {L"austria.gpkg/austria", L"WITHIN_A_DISTANCE", L"world.gpkg/world", 5000.0},
     L"3857",
     "Distances are measured on the map of 'WGS 84 / Pseudo-Mercator', where they are up to 1.52 times"},
    {L"SelectByLocation_sample",
     {L"austria.gpkg/austria", L"WITHIN_A_DISTANCE", L"world.gpkg/world", 5000.0},
     L"31287",
     nullptr},
    {L"SelectByLocation_sample",
     {L"austria.gpkg/austria", L"WITHIN_A_DISTANCE", L"world.gpkg/world", 0.1},
     L"",
     "The distance 0.1 is in degrees"},
    {L"SelectByLocation_sample",
     {L"austria.gpkg/austria", L"INTERSECT", L"world.gpkg/world"},
     L"3857",
     nullptr},
    // These measure over the earth.
    {L"SelectByLocation_sample",
     {L"austria.gpkg/austria", L"WITHIN_A_DISTANCE_GEODESIC", L"world.gpkg/world", 5000.0},
     L"3857",
     nullptr},
    {L"SelectByLocation_sample",
     {L"austria.gpkg/austria", L"WITHIN_A_DISTANCE_GEODESIC", L"world.gpkg/world", 5000.0},
     L"",
     nullptr},
    {L"Near_sample",
     {L"austria.gpkg/austria", L"world.gpkg/world", L"city.gdb/near"},
     L"3857",
     "up to 1.52 times"},
    {L"Near_sample", {L"austria.gpkg/austria", L"world.gpkg/world", L"city.gdb/near"}, L"", nullptr},
    // The map's end lies in the middle of Fiji.
    {L"Near_sample", {L"fiji.gpkg/fiji", L"world.gpkg/world", L"city.gdb/near"}, L"3857", "up to 1.07 times"},
    // A map of Austria is used for the whole world, or only for what is near to Austria.
    {L"Near_sample",
     {L"world.gpkg/world", L"austria.gpkg/austria", L"city.gdb/near"},
     L"32633",
     "up to 1.6 times"},
    {L"Near_sample",
     {L"world.gpkg/world", L"austria.gpkg/austria", L"city.gdb/near", 5000.0},
     L"31287",
     nullptr},
    {L"SelectByLocation_sample",
     {L"world.gpkg/world", L"WITHIN_A_DISTANCE", L"austria.gpkg/austria", 5000.0},
     L"31287",
     nullptr},
    {L"SelectByLocation_sample",
     {L"world.gpkg/world", L"WITHIN_A_DISTANCE", L"austria.gpkg/austria", 5000.0},
     L"3857",
     "up to 1.52 times"},
    // Its islands lie on both sides of 180 degrees, and its map is made for them.
    {L"Near_sample", {L"zealand.gpkg/zealand", L"world.gpkg/world", L"city.gdb/near"}, L"2193", nullptr},
    {L"SelectByLocation_sample",
     {L"zealand.gpkg/zealand", L"WITHIN_A_DISTANCE", L"zealand.gpkg/zealand", 5000.0},
     L"2193",
     nullptr},
    // One vertex that makes no sense says nothing of the others.
    {L"Near_sample",
     {L"damaged.gpkg/damaged", L"world.gpkg/world", L"city.gdb/near"},
     L"3857",
     "Distances are measured"},
    // It shows areas as large as they are, and so distances too long one way and too short the other one.
    {L"Near_sample",
     {L"austria.gpkg/austria", L"world.gpkg/world", L"city.gdb/near"},
     L"6933",
     "up to 1.31 times"},
    {L"Tabulate_sample", {L"austria.gpkg/austria", L"world.gpkg/world", L"city.gdb/sizes"}, L"6933", nullptr},
    {L"Tabulate_sample",
     {L"austria.gpkg/austria", L"world.gpkg/world", L"city.gdb/sizes"},
     L"3857",
     "up to 2.3 times"},
    {L"Tabulate_sample",
     {L"austria.gpkg/austria", L"world.gpkg/world", L"city.gdb/sizes"},
     L"",
     "AREA and PERCENTAGE are measured in degrees"},
    {L"Zones_sample", {L"austria.gpkg/austria", L"city.gdb/zones", 5000.0}, L"3857", "up to 1.52 times"},
    {L"Slope_raster",
     {L"heights.tif", L"slope.tif"},
     L"3857",
     "The sides of cells, from which slopes follow, are measured"},
    {L"Slope_raster", {L"heights.tif", L"slope.tif"}, L"", nullptr},
    {L"Slope_raster", {L"heights.tif", L"slope.tif"}, L"3857", "up to 1.52 times", L"9.5 46.4 17.2 49"},
    {L"Slope_raster", {L"heights.tif", L"slope.tif"}, L"3857", nullptr, L"-10 -10 10 10"},
    {L"ZoneTable_raster",
     {L"austria.gpkg/austria", L"fid", L"heights.tif", L"city.gdb/cells"},
     L"",
     "The areas are measured in degrees"},
};

class MapMeasures : public Geodatabase {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    create("austria", {{9.5, 46.4}, {17.1, 46.4}, {9.5, 48.9}, {17.1, 48.9}});
    create("fiji", {{177, -20}, {182.9, -16.1}});
    create("zealand", {{167, -46}, {178, -38}, {-177, -44}});
    create("damaged", {{9.5, 46.4}, {1e38, -1e300}});
    create("world", {{-179, -60}, {9.5, 46.4}, {178.9, 75}});
    run("gdal_create -q -of GTiff -outsize 360 180 -burn 7 -a_srs EPSG:4326 -a_ullr -180 90 180 -90 " +
        (folder.path() / "heights.tif").string());
    gp.put(L"workspace", folder.path().wstring().c_str());
    gp.put(L"overwriteOutput", true);
  }
  // Lots of a tenth of a degree.
  void create(const std::string& name, const std::vector<WKSPoint>& corners) {
    std::ofstream rows(folder.path() / (name + ".csv"));
    rows << "id,shape\n";
    for (const WKSPoint at : corners) {
      const double x = at.X + 0.1, y = at.Y + 0.1;
      rows << "1,\"POLYGON ((" << at.X << ' ' << at.Y << ',' << at.X << ' ' << y << ',' << x << ' ' << y
           << ',' << x << ' ' << at.Y << ',' << at.X << ' ' << at.Y << "))\"\n";
    }
    rows.close();
    run("cd '" + folder.path().string() + "' && ogr2ogr -q " + name + ".gpkg " + name + ".csv -nln " + name +
        " -a_srs EPSG:4326 -oo GEOM_POSSIBLE_NAMES=shape -oo KEEP_GEOM_COLUMNS=NO 2>&1");
  }

  LateBound gp{qiro::create<IDispatch>(CLSID_GeoprocessorObject)};
};

TEST_F(MapMeasures, AreToldWithWhatTheMapDoesToThem) {
  for (const Case& each : kCases) {
    SCOPED_TRACE(narrow(std::wstring(each.tool) + L" " + std::wstring(each.arguments[0].text().view()) +
                        L" " + each.system + L" " + each.extent));
    gp.put(L"outputCoordinateSystem", each.system);
    gp.put(L"extent", each.extent);
    Variant result;
    std::vector<Variant> arguments = each.arguments;
    for (Variant& argument : arguments)
      if (argument.isText() && argument.text().view().find(L'.') != std::wstring_view::npos)
        argument = folder.file(argument.text().c_str()).c_str();
    const HRESULT ended = gp.call(each.tool, arguments, result);
    gp.call(L"GetMessages", {}, result);
    const std::string told = narrow(result.text().view());
    EXPECT_EQ(ended, S_OK) << told;
    if (each.told) {
      EXPECT_NE(told.find(each.told), std::string::npos) << told;
    } else {
      EXPECT_EQ(told.find("measured"), std::string::npos) << told;
      EXPECT_EQ(told.find("in degrees"), std::string::npos) << told;
    }
  }
}

}  // namespace
}  // namespace qiro::test
