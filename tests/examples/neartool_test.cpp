// The tool Near on the sample data, against what brute force finds.
#include <cmath>
#include <map>
#include <numbers>
#include <sstream>

#include "platform/carto/joins.h"
#include "platform/carto/layer.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/relationship.h"
#include "platform/geometry/operations.h"
#include "platform/gp/scriptobject.h"
#include "qiro/support/latebound.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// Runs the Near tool through the late-bound geoprocessor and holds its table against distances
// measured shape by shape. SetUp copies the sample cities and countries into the workspace
// geodatabase; the tests then read the inputs with shapesOf() and the tool's table with SQLite.
// Settings put on gp stay for the later calls of the same test, so a system or an extent has to be
// set before the tool that should heed it. The fixture is built anew for each test, so no setting
// reaches the next one.
class NearTool : public Geodatabase {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    gp.put(L"workspace", folder.file(L"city.gdb").c_str());
    gp.put(L"outputCoordinateSystem", L"6933");
    gp.put(L"overwriteOutput", true);
    for (const wchar_t* name : {L"cities", L"countries"}) {
      const std::wstring source =
          (std::filesystem::path(SAMPLE_DATA) / "africa.gpkg").wstring() + L"/" + name;
      run(L"CopyFeatures_sample", {source.c_str(), name});
    }
  }
  void run(const wchar_t* tool, std::initializer_list<Variant> values) {
    Variant result;
    EXPECT_EQ(gp.call(tool, values, result), S_OK);
  }
  // Holds the whole class by object id. The cursor is asked to recycle its row, so each shape is
  // copied into the map before the next feature is fetched.
  std::map<std::int32_t, Shape> shapesOf(const wchar_t* name) {
    std::map<std::int32_t, Shape> shapes;
    ComPtr<IFeatureClass> table;
    ComPtr<IFeatureCursor> cursor;
    ComPtr<IFeature> feature;
    EXPECT_OK(features->OpenFeatureClass(name, table.out()));
    EXPECT_OK(table->Search(nullptr, VARIANT_TRUE, cursor.out()));
    while (cursor->NextFeature(feature.out()) == S_OK) {
      std::int32_t id = 0;
      ComPtr<IGeometry> shape;
      feature->get_OID(&id);
      feature->get_Shape(shape.out());
      shapes[id] = *shapeOf(shape.get());
    }
    return shapes;
  }

  LateBound gp{create<IDispatch>(CLSID_GeoprocessorObject)};
};

TEST_F(NearTool, FindsWhatBruteForceFinds) {
  const auto cities = shapesOf(L"cities"), countries = shapesOf(L"countries");
  // Guards against an empty or cut sample, with which the loops below would compare little or
  // nothing.
  ASSERT_GT(cities.size(), 300U);
  for (const auto& [inputs, nearOnes] : {std::pair{L"cities", L"countries"},
                                         {L"countries", L"cities"},
                                         {L"countries", L"countries"},
                                         {L"cities", L"cities"}}) {
    run(L"Near_sample", {inputs, nearOnes, L"nearest"});
    // The second letter tells the names apart: cities has an i there, countries an o.
    const auto& from = inputs[1] == L'i' ? cities : countries;
    const auto& to = nearOnes[1] == L'i' ? cities : countries;
    const bool isSame = std::wstring_view(inputs) == nearOnes;
    std::istringstream rows(
        askSqlite(file(), "SELECT IN_FID, NEAR_FID, NEAR_DIST, NEAR_X, NEAR_Y, NEAR_ANGLE FROM nearest"));
    std::size_t count = 0;
    std::string row;
    for (; std::getline(rows, row); ++count) {
      std::int32_t id = 0, nearId = 0;
      double distance = 0, x = 0, y = 0, angle = 0;
      ASSERT_EQ(std::sscanf(row.c_str(), "%d|%d|%lf|%lf|%lf|%lf", &id, &nearId, &distance, &x, &y, &angle),
                6);
      // Within one class a feature would find itself at distance 0, so its own id is left out.
      double least = INFINITY;
      for (const auto& [other, shape] : to) {
        if (!isSame || other != id) least = std::min(least, distanceBetween(from.at(id), shape));
      }
      ASSERT_NEAR(distance, least, 1e-6) << row;
      // Several shapes can be equally near, so the id is not compared with one found here; its
      // shape only has to lie at the least distance.
      ASSERT_NEAR(distanceBetween(from.at(id), to.at(nearId)), least, 1e-6) << row;
      ASSERT_NEAR(distanceBetween(Shape::point(x, y), to.at(nearId)), 0, 1e-6) << row;
      const double radians = angle * std::numbers::pi / 180;
      // Walks back from the near point against the angle, which counts in degrees counterclockwise
      // from the x axis: with distance 10, angle 90 and near point (5, 20) the start is (5, 10).
      const Shape back = Shape::point(x - distance * std::cos(radians), y - distance * std::sin(radians));
      ASSERT_NEAR(distanceBetween(back, from.at(id)), 0, 1e-5) << row;
    }
    EXPECT_EQ(count, from.size());
  }

  std::size_t within = 0;
  for (const auto& [id, city] : cities) {
    // any_of gives true or false, added as 1 or 0, so a city near two countries counts once.
    within += std::any_of(countries.begin(), countries.end(),
                          [&](const auto& country) { return distanceBetween(city, country.second) <= 500; });
  }
  ASSERT_LT(within, cities.size());  // some lie off the coasts
  run(L"Near_sample", {L"cities", L"countries", L"nearest", 500.0});
  EXPECT_EQ(askSqlite(file(), "SELECT count(*) FROM nearest"), std::to_string(within));
}

// Layers that show a class in their own ways, with joins, show the same features: none is near to itself.
TEST_F(NearTool, FindsOthersInLayersWithJoins) {
  // Joins cities to itself by its object id. The key is unique, so each row finds one partner and
  // the joined layer has the rows of the class.
  const auto joined = [&](const wchar_t* name) {
    BString id;
    ComPtr<IFeatureClass> cities;
    ComPtr<IRelationshipClass> toItself;
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    EXPECT_OK(features->OpenFeatureClass(L"cities", cities.out()));
    EXPECT_OK(cities->get_OIDFieldName(id.out()));
    EXPECT_OK(layer->putref_FeatureClass(cities.get()));
    EXPECT_OK(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
                  ->OpenRelationshipClass(L"r", query<IObjectClass>(cities).get(), id,
                                          query<IObjectClass>(cities).get(), id, L"", L"",
                                          qiroRelCardinalityOneToMany, toItself.out()));
    EXPECT_OK(query<IJoinHost>(layer)->AddJoin(toItself.get(), qiroLeftOuterJoin));
    EXPECT_OK(saveLayerFile(query<ILayer>(layer).get(), folder.file(name).c_str()));
    return folder.file(name);
  };
  const std::wstring one = joined(L"one.lyr"), other = joined(L"other.lyr"), plain = L"cities";
  const auto nearest = [&](const std::wstring& inputs, const std::wstring& nearOnes) {
    run(L"Near_sample", {inputs.c_str(), nearOnes.c_str(), L"nearest"});
    return askSqlite(file(), "SELECT IN_FID, NEAR_FID FROM nearest ORDER BY IN_FID");
  };
  // The bare class gives the answer that the four pairs below must repeat. Sorting by IN_FID makes
  // the texts comparable whatever order the rows were written in.
  const std::string expected = nearest(plain, plain);
  for (const auto& [inputs, nearOnes] : {std::pair(one, plain), {plain, one}, {one, one}, {one, other}})
    EXPECT_EQ(nearest(inputs, nearOnes), expected) << narrow(inputs + L" to " + nearOnes);
}

// An extent picks the features that are searched for, by the numbers of their own system.
TEST_F(NearTool, SearchesForWhatLiesInTheExtent) {
  const std::wstring source = (std::filesystem::path(SAMPLE_DATA) / "africa.gpkg").wstring();
  gp.put(L"extent", L"20 -35 40 0");
  run(L"CopyFeatures_sample", {(source + L"/cities").c_str(), L"some"});
  run(L"Near_sample", {(source + L"/cities").c_str(), (source + L"/countries").c_str(), L"nearest"});
  EXPECT_EQ(askSqlite(file(), "SELECT count(*) FROM nearest"),
            askSqlite(file(), "SELECT count(*) FROM some"));
  // Shows that the extent left some cities out and some in; the whole sample has more than 300.
  EXPECT_EQ(askSqlite(file(), "SELECT count(*) > 20 AND count(*) < 300 FROM nearest"), "1");
}

// Projected there and back, places lie beside themselves by a rounding.
TEST_F(NearTool, ARadiusOfNothingFindsTheSamePlaces) {
  // first is made from the projected cities and second from first, so second has gone through 4326
  // when Near brings both to 3857. Its coordinates may then differ in their last digits, and a
  // radius of 0.0 has to find each place all the same.
  for (const auto& [system, source, copy] :
       {std::tuple{L"3857", L"cities", L"first"}, {L"4326", L"first", L"second"}}) {
    gp.put(L"outputCoordinateSystem", system);
    run(L"CopyFeatures_sample", {source, copy});
  }
  gp.put(L"outputCoordinateSystem", L"3857");
  run(L"Near_sample", {L"first", L"second", L"same", 0.0});
  EXPECT_EQ(askSqlite(file(), "SELECT count(*) FROM same"), askSqlite(file(), "SELECT count(*) FROM first"));
}

}  // namespace
}  // namespace qiro::test
