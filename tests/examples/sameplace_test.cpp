// One place on every road from one coordinate system to another, held against ogr2ogr: it makes the data, says
// where the place lies there, and takes the copies back to where they came from.
#include <cmath>
#include <fstream>
#include <iomanip>
#include <numeric>

#include "platform/geodatabase/filter.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/scriptobject.h"
#include "platform/os/utf8.h"
#include "qiro/support/latebound.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

using Place = std::array<double, 3>;

// One road: place holds x, y and height in the system from. transformation names the way for the
// geoprocessor and forOgr the same way for ogr2ogr, so both are filled together. A forOgr that is
// not empty also changes how OnEveryRoad checks the copies.
struct Case {
  const char* what;
  const char* from;
  Place place;
  const char* to;
  const wchar_t* transformation = L"";  // chosen for the way
  const char* forOgr = "";
  bool isFlat = true;  // Zones can lie around it
};
// Geographic places are written longitude first. The place that comes out of space is the one that
// goes into it a row before: 9 degrees east, 50 north, 500 m above the ellipsoid.
const Case kCases[] = {
    {"feet become metres", "EPSG:2263+6360", {984250, 200000, 500}, "EPSG:32618+5703"},
    {"heights stay, and keep their system", "EPSG:2263+6360", {984250, 200000, 500}, "EPSG:32618"},
    {"so do those above the ellipsoid", "EPSG:4979", {15.1, 50, 500}, "EPSG:32633"},
    {"heights of another sea", "EPSG:25832+7837", {500000, 5540000, 500}, "EPSG:31467+5783"},
    {"a system that older texts have no words for", "EPSG:4258+7837", {9, 50, 100}, "EPSG:25832"},
    {"another one", "EPSG:4326", {9, 50, 100}, "EPSG:8857"},
    {"into space", "EPSG:4979", {9, 50, 500}, "EPSG:4978", L"", "", false},
    {"out of space", "EPSG:4978", {4057606.9045, 642661.7986, 4863172.0599}, "EPSG:4979", L"", "", false},
    {"by a transformation that was chosen",
     "EPSG:4230",
     {3, 56, 0},
     "EPSG:4326",
     L"ED50 to WGS 84 (18)",
     "-ct urn:ogc:def:coordinateOperation:EPSG::1311"},
};

class SamePlace : public Geodatabase {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    gp.put(L"workspace", path().c_str());
    // Each case writes the same names again, such as copy and written.
    gp.put(L"overwriteOutput", true);
  }
  // Gives back what the command said; its exit status is dropped. The redirection goes behind the
  // whole text, so in "cd ... && ogr2ogr ..." it holds for ogr2ogr.
  static std::string run(const std::string& command) {
    std::string words;
    std::FILE* const pipe = popen((command + " 2>&1").c_str(), "r");
    for (int c; (c = std::fgetc(pipe)) != EOF;) words += static_cast<char>(c);
    pclose(pipe);
    return words;
  }
  // Fifteen digits are needed, as a stream writes six by default and would make 4057606.9045 into
  // 4.05761e+06. The nameless stream closes with its statement, before ogr2ogr reads the file.
  // -a_srs states the system and leaves the numbers as they are.
  void makeSource(const Case& each) {
    std::ofstream(folder.path() / "place.csv")
        << std::setprecision(15) << "x,y,z\n"
        << each.place[0] << "," << each.place[1] << "," << each.place[2] << "\n";
    std::filesystem::remove(folder.path() / "source.gpkg");
    run("cd '" + folder.path().string() + "' && ogr2ogr source.gpkg place.csv -nln place -a_srs " +
        each.from + " -oo X_POSSIBLE_NAMES=x -oo Y_POSSIBLE_NAMES=y -oo Z_POSSIBLE_NAMES=z");
  }
  // Of the first point, as ogr2ogr reads it there.
  Place placeIn(const std::string& system, const std::string& data, const std::string& options = "") const {
    const std::string rows = run("cd '" + folder.path().string() + "' && ogr2ogr -f CSV /vsistdout/ " + data +
                                 " -lco GEOMETRY=AS_XYZ -t_srs " + system + " " + options);
    // A row of two numbers keeps the height 0. The first line has the names of the columns, and
    // %lf skips the line break at which reading begins.
    Place place{};
    const std::size_t row = rows.find('\n');
    if (row == rows.npos ||
        std::sscanf(rows.c_str() + row, "%lf,%lf,%lf", &place[0], &place[1], &place[2]) < 2)
      ADD_FAILURE() << rows;
    return place;
  }
  void call(const wchar_t* name, std::vector<Variant> arguments, Variant& result) {
    EXPECT_EQ(gp.call(name, std::move(arguments), result), S_OK) << narrow(gp.thrown().view());
  }
  void copyTo(const std::wstring& output) {
    Variant result;
    call(L"CopyFeatures_sample", {folder.file(L"source.gpkg/place").c_str(), output.c_str()}, result);
  }
  // A row that gets the shape of one of the source.
  void writeByCursor() {
    // The copy is made for its table and coordinate system, then emptied. The cursor on the source
    // is given no system, so the shape arrives in that of the source, and InsertRow has to bring
    // it into that of the table.
    Variant rows, row, shape, inserts, made, result;
    copyTo(path(L"written"));
    call(L"DeleteFeatures_sample", {path(L"written").c_str()}, result);
    call(L"SearchCursor", {folder.file(L"source.gpkg/place").c_str()}, rows);
    LateBound(rows).call(L"Next", {}, row);
    LateBound(row).call(L"GetValue", {L"geom"}, shape);
    call(L"InsertCursor", {path(L"written").c_str()}, inserts);
    LateBound(inserts).call(L"NewRow", {}, made);
    LateBound(made).call(L"SetValue", {L"Shape", shape}, result);
    EXPECT_EQ(LateBound(inserts).call(L"InsertRow", {made}, result), S_OK);
  }
  // The third argument asks the cursor for shapes in the system each.to, so no copy takes part.
  Place shownByCursor(const Case& each) {
    Variant rows, row, shape, point, x, y, z;
    call(L"SearchCursor", {folder.file(L"source.gpkg/place").c_str(), L"", fromUtf8(each.to).c_str()}, rows);
    LateBound(rows).call(L"Next", {}, row);
    LateBound(row).call(L"GetValue", {L"geom"}, shape);
    LateBound(shape).call(L"GetPart", {}, point);
    LateBound(point).get(L"X", x), LateBound(point).get(L"Y", y), LateBound(point).get(L"Z", z);
    return {x.number(), y.number(), z.number()};
  }
  // A zone of 0.001 around the point has its middle where the point lies. The workspace has to be
  // open, as features opens what the tool wrote.
  WKSPoint middleOfZone() {
    Variant result;
    ComPtr<IFeatureClass> zones;
    ComPtr<IFeatureCursor> cursor;
    ComPtr<IFeature> zone;
    ComPtr<IEnvelope> extent;
    call(L"Zones_sample", {folder.file(L"source.gpkg/place").c_str(), L"zones", 0.001}, result);
    EXPECT_OK(features->OpenFeatureClass(L"zones", zones.out()));
    EXPECT_OK(zones->Search(nullptr, VARIANT_TRUE, cursor.out()));
    EXPECT_OK(cursor->NextFeature(zone.out()));
    EXPECT_OK(zone->get_Extent(extent.out()));
    const WKSEnvelope box = envelopeOf(extent.get());
    return {std::midpoint(box.XMin, box.XMax), std::midpoint(box.YMin, box.YMax)};
  }
  // x and y below 360 are taken for degrees, where 1e-8 is about a millimetre on the ground; the
  // rest may differ by 0.001 of its unit. So 15.1 as x is held to 1e-8, but a height of 100 to
  // 0.001.
  static void expectSame(const Place& found, const Place& expected, const char* road) {
    for (std::size_t i = 0; i < 3; ++i)
      EXPECT_NEAR(found[i], expected[i], std::fabs(expected[i]) < 360 && i < 2 ? 1e-8 : 0.001) << road << i;
  }

  LateBound gp{create<IDispatch>(CLSID_GeoprocessorObject)};
};

TEST_F(SamePlace, OnEveryRoad) {
  for (const Case& each : kCases) {
    SCOPED_TRACE(std::string(each.what) + ": " + each.from + " to " + each.to);
    makeSource(each);
    gp.put(L"outputCoordinateSystem", fromUtf8(each.to).c_str());
    // Set even where it is empty, or the choice of an earlier case would stay in force.
    gp.put(L"geographicTransformations", each.transformation);
    const Place there = placeIn(each.to, "source.gpkg", each.forOgr);
    // Without a chosen way the copy is taken back to from and must give the place that was put in.
    // With one, ogr2ogr would go back without being told the way, so the copy is read in its own
    // system and held against there.
    const std::string back = *each.forOgr ? each.to : each.from;

    copyTo(path(L"copy"));
    writeByCursor();
    // ogr2ogr reads the file from another process, so the workspace stays closed until both tables
    // were read.
    closeWorkspace();
    expectSame(placeIn(back, file() + " copy"), *each.forOgr ? there : each.place,
               "a geodatabase, read back ");
    expectSame(placeIn(back, file() + " written"), *each.forOgr ? there : each.place, "a row, read back ");
    openWorkspace();
    if (each.isFlat) {  // no words for others tell that places lie in space
      copyTo(folder.file(L"copy.shp"));
      expectSame(placeIn(back, "copy.shp"), *each.forOgr ? there : each.place, "a shapefile, read back ");
      const WKSPoint middle = middleOfZone();
      // The zone is asked for no height, so that of there is put in and equals itself.
      expectSame({middle.X, middle.Y, there[2]}, there, "a zone ");
    }
    expectSame(shownByCursor(each), there, "a cursor ");
  }
}

// Between these seas only a grid knows the way: without it heights stay, and the copy says so.
TEST_F(SamePlace, HeightsThatNeedAGridAreTold) {
  makeSource({"", "EPSG:4979", {9, 50, 500}, ""});
  // EPSG:5555 has heights above a sea level; EPSG:4978 measures from the centre of the earth and
  // needs no grid. The second round also shows that the words of the first copy are not told
  // again.
  for (const auto& [to, tells] : {std::pair(L"EPSG:5555", true), std::pair(L"EPSG:4978", false)}) {
    Variant told;
    gp.put(L"outputCoordinateSystem", to);
    copyTo(path(L"copy"));
    call(L"GetMessages", {}, told);
    EXPECT_EQ(told.text().Find(L"needs a grid") >= 0, tells) << narrow(told.text().view());
  }
}

// Wyoming has four corners. Its borders run along the parallels, which bend on other maps, by 5 km there.
TEST_F(SamePlace, WhatLiesInAnAreaDoesSoFromEveryMap) {
  std::ofstream(folder.path() / "wyoming.csv")
      << "id,shape\n1,\"POLYGON ((-111.05 41,-111.05 45,-104.05 45,-104.05 41,-111.05 41))\"\n";
  std::ofstream grid(folder.path() / "grid.csv");
  grid << "x,y\n";
  for (int x = -1300000; x < -600000; x += 5000) {
    for (int y = 1950000; y < 2550000; y += 10000) grid << x << "," << y << "\n";
  }
  grid.close();
  // ogr2ogr moves the points to degrees before it clips them, and there the borders are straight
  // lines. This gives the count that the tools must reach.
  run("cd '" + folder.path().string() +
      "' && ogr2ogr wyoming.gpkg wyoming.csv -nln area -a_srs EPSG:4326 -oo GEOM_POSSIBLE_NAMES=shape && "
      "ogr2ogr grid.gpkg grid.csv -nln grid -a_srs EPSG:5070 -oo X_POSSIBLE_NAMES=x -oo Y_POSSIBLE_NAMES=y && "
      "ogr2ogr inside.gpkg grid.gpkg -nln inside -t_srs EPSG:4326 -clipdst -111.05 41 -104.05 45");
  const auto countIn = [&](const std::string& data) {
    return askSqlite((folder.path() / data).string(),
                     "SELECT count(*) FROM " + data.substr(0, data.find('.')));
  };
  const std::string inside = countIn("inside.gpkg");
  // Equal counts would prove little if no point lay inside.
  ASSERT_GT(std::stoi(inside), 3000);

  const std::wstring area = folder.file(L"wyoming.gpkg/area"), points = folder.file(L"grid.gpkg/grid");
  Variant result;
  call(L"Clip_sample", {points.c_str(), area.c_str(), path(L"clipped").c_str()}, result);
  EXPECT_EQ(ask("SELECT count(*) FROM clipped"), inside);
  // The selection makes the layer grid, and copying it by that name takes the selected points
  // alone.
  call(L"SelectByLocation_sample", {points.c_str(), L"INTERSECT", area.c_str()}, result);
  call(L"CopyFeatures_sample", {L"grid", path(L"selected").c_str()}, result);
  EXPECT_EQ(ask("SELECT count(*) FROM selected"), inside);
  call(L"Near_sample", {points.c_str(), area.c_str(), path(L"near").c_str(), 0.0}, result);
  EXPECT_EQ(ask("SELECT count(*) FROM near"), inside);
}

}  // namespace
}  // namespace qiro::test
