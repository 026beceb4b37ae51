// The sample tool Zones: worked out in pieces by several processes, it gives what it gives in one piece.
#include "platform/geometry/operations.h"
#include "tests/support/await.h"
#include "tests/toolbase/partition/partitions.h"

namespace qiro::test {
namespace {

// The tests fill the workspace with create, set the partitions in gp, call the tool with run and
// read its output back with zonesOf. What is put into gp stays there for later calls, so a test
// changes a setting before the run that needs another value.
class ZonesTool : public Partitions {
 protected:
  // Rows of all kinds go in through addPartition, in the order of the list. The tests rely on this
  // order: the first shape is partition 1, the second is partition 2.
  void create(const wchar_t* name, qiroGeometryType type, std::int32_t reference,
              const std::vector<Shape>& shapes) {
    ComPtr<IFeatureClass> made;
    const auto fields = makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(type, reference)});
    ASSERT_OK(features->CreateFeatureClass(name, fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape", L"",
                                           made.out()));
    for (const Shape& shape : shapes) addPartition(made.get(), shape);
  }
  void createPlaces() {
    std::vector<Shape> places;
    // Both factors are coprime to 5000, so 300 points have 300 different x and y, the same in each
    // run. For example, i = 1 gives (2919, 4729) and i = 2 gives (838, 4458). All lie from 0 to
    // 4999, within a grid of 5 by 5 cells of 1000.
    for (int i = 0; i < 300; ++i) places.push_back(Shape::point(i * 7919 % 5000, i * 104729 % 5000));
    create(L"places", qiroGeometryPoint, 6933, places);
  }
  void run(const wchar_t* output) {
    Variant result;
    EXPECT_EQ(gp.call(L"Zones_sample", {L"places", output, 120.0}, result), S_OK) << messages();
  }
  std::map<int, Shape> zonesOf(const wchar_t* name) {
    std::map<int, Shape> zones;
    ComPtr<IFeatureClass> table;
    ComPtr<IFeatureCursor> cursor;
    ComPtr<IFeature> feature;
    EXPECT_OK(features->OpenFeatureClass(name, table.out()));
    EXPECT_OK(table->Search(nullptr, VARIANT_TRUE, cursor.out()));
    // Anything but S_OK ends the loop, an error as well as the end of the rows, so the callers
    // check how many zones came back.
    while (cursor->NextFeature(feature.out()) == S_OK) {
      ComPtr<IGeometry> shape;
      feature->get_Shape(shape.out());
      // The map takes one zone for each partition. A second row with the same PARTITION makes
      // emplace return false, which fails the test instead of hiding the duplicate.
      EXPECT_TRUE(
          zones.emplace(valueOf(feature.get(), L"PARTITION").integer(), *shapeOf(shape.get())).second);
    }
    return zones;
  }
};

class ZonesToolInAPlace : public OfEveryKind<ZonesTool> {};
INSTANTIATE_FOR_KINDS(ZonesToolInAPlace);

TEST_P(ZonesToolInAPlace, PiecesFitTogether) {
  constexpr int side = 5;
  createGrid(side);
  createPlaces();

  gp.put(L"cartographicPartitions", L"");
  run(L"whole");
  const auto whole = zonesOf(L"whole");
  // The loop below takes whole.begin() without asking, so the test has to stop here if there is no
  // row.
  ASSERT_EQ(whole.size(), 1U);

  gp.put(L"cartographicPartitions", L"parts");
  gp.put(L"overwriteOutput", true);
  shareWith(4);
  for (int again = 0; again < 2; ++again) {
    // This is 0 in the first round for every kind and 1 in the second for the server alone. The
    // second round writes the same output again, which needs overwriteOutput.
    setting(L"DoNotProcessWhenShared", again && kind() == Kind::server);  // in a file the pieces come later
    run(L"pieces");
    const auto pieces = zonesOf(L"pieces");
    EXPECT_EQ(pieces.size(), std::size_t{side * side});
    for (const auto& [id, piece] : pieces) {
      // Partitions count from 1 along the rows of the grid, and the division is one of whole
      // numbers: id 7 gives 6 % 5 = 1 and 6 / 5 = 1, so its corner is (1000, 1000).
      const double x = (id - 1) % side * 1000, y = (id - 1) / side * 1000;
      const Shape partition = Shape::envelope({x, y, x + 1000, y + 1000});
      const Shape expected = intersectionOf(whole.begin()->second, partition, 2);
      // The symmetric difference counts what is missing and what is too much, so a piece of the
      // right size in the wrong place fails too. One square unit is allowed in a cell of a
      // million.
      EXPECT_NEAR(areaOf(symmetricDifferenceOf(piece, expected)), 0, 1) << id;
    }
  }
}

// The first partition is cut at 180 degrees, as other programs do it: by its numbers it covers the others.
TEST_F(ZonesTool, TakesPartitionsAcross180AsTheyAreMeant) {
  Shape across(qiroGeometryPolygon);
  across.beginPart();
  // The ring goes from 170 to 180, goes on from -180 to -170 and comes back the same way at 20, so
  // a strip 20 degrees wide is meant. Read as plain numbers it would reach from -180 to 180.
  for (const WKSPoint at : {WKSPoint{170, 0},
                            {180, 0},
                            {-180, 0},
                            {-170, 0},
                            {-170, 20},
                            {-180, 20},
                            {180, 20},
                            {170, 20},
                            {170, 0}})
    across.add(at);
  create(L"parts", qiroGeometryPolygon, 4326,
         {across, Shape::envelope({-170, 0, 0, 20}), Shape::envelope({0, 0, 170, 20})});
  // Two places lie in the first partition, one on each side of 180, and one in the third. The
  // second has none and gets no zone, so the ids expected below are 1 and 3.
  create(L"places", qiroGeometryPoint, 4326,
         {Shape::point(175, 10), Shape::point(-175, 10), Shape::point(85, 10)});
  gp.put(L"overwriteOutput", true);
  for (const wchar_t* const system : {L"", L"EPSG:6933"}) {
    gp.put(L"outputCoordinateSystem", system);
    Variant result;
    // The distance follows the units of the output: 100'000 metres in EPSG:6933 are about as far
    // as 1 degree is here.
    const double distance = *system ? 100'000 : 1;
    ASSERT_EQ(gp.call(L"Zones_sample", {L"places", L"pieces", distance}, result), S_OK) << messages();
    const auto zones = zonesOf(L"pieces");
    ASSERT_EQ(zones.size(), 2U) << messages();
    // All places have the same latitude and their zones touch neither each other nor an edge, so
    // two places have twice the area of one. If the first partition also took the place at 85, the
    // ratio would be 3.
    EXPECT_NEAR(areaOf(zones.at(1)) / areaOf(zones.at(3)), 2, 1e-6);
  }
}

// A result means the rows that its run has selected, also to workers, and whatever is selected since.
TEST_F(ZonesTool, GivesWorkersTheRowsOfAResult) {
  createGrid(1);
  create(L"places", qiroGeometryPoint, 6933, {Shape::point(200, 200), Shape::point(800, 800)});
  create(L"low", qiroGeometryPolygon, 6933, {Shape::envelope({0, 0, 500, 500})});
  create(L"high", qiroGeometryPolygon, 6933, {Shape::envelope({500, 500, 1000, 1000})});
  Variant low, high, pieces;
  // Both calls select in the same places, one after the other. The second selects (800, 800),
  // while low must go on meaning (200, 200).
  ASSERT_OK(gp.call(L"SelectByLocation_sample", {L"places", L"INTERSECT", L"low"}, low));
  ASSERT_OK(gp.call(L"SelectByLocation_sample", {L"places", L"INTERSECT", L"high"}, high));
  shareWith(2);
  setting(L"DoNotProcessWhenShared", 1);
  ASSERT_EQ(gp.call(L"Zones_sample", {low, L"pieces", 50.0}, pieces), S_OK) << messages();
  // The run itself leaves the piece to the workers, so its output may be read only when they are
  // done.
  ASSERT_TRUE(comesTrue([&] { return statuses() == "2"; })) << statuses();
  // The place at 200 and the distance of 50 give 250. With the rows selected last it would be 850.
  EXPECT_NEAR(zonesOf(L"pieces").at(1).extent().XMax, 250, 1);
}

TEST_F(ZonesTool, KeepsTheOldOutputWhereNoPartitionCanBeUsed) {
  // The ring crosses itself at (5, 5), which makes it no valid polygon.
  Shape bow(qiroGeometryPolygon);
  bow.beginPart();
  for (const WKSPoint at : {WKSPoint{0, 0}, {10, 10}, {10, 0}, {0, 10}, {0, 0}}) bow.add(at);
  createPlaces();
  gp.put(L"overwriteOutput", true);
  gp.put(L"cartographicPartitions", L"");
  run(L"pieces");
  create(L"damaged", qiroGeometryPolygon, 6933, {bow});
  create(L"empty", qiroGeometryPolygon, 6933, {});
  // Each std::pair turns its literals into pointers, so both have the same type although their
  // texts differ in length. The list needs that.
  for (const auto& [partitions, words] : {std::pair(L"damaged", "No partition of 'damaged' can be worked on"),
                                          std::pair(L"empty", "'empty' holds no partitions")}) {
    Variant result;
    gp.put(L"cartographicPartitions", partitions);
    EXPECT_TRUE(FAILED(gp.call(L"Zones_sample", {L"places", L"pieces", 120.0}, result)));
    EXPECT_NE(messages().find(words), std::string::npos) << messages();
    // One zone is what the run before the loop wrote. The tool may replace the old output only
    // when it knows that it has partitions to work on, even with overwriteOutput set.
    EXPECT_EQ(zonesOf(L"pieces").size(), 1U);
  }
}

// What the workers write is the run's, as what it writes itself. The geodatabase refuses to note that it counts.
TEST_F(ZonesTool, GivesTheOldOutputItsPlaceBack) {
  createGrid(3), createPlaces();
  gp.put(L"overwriteOutput", true);
  gp.put(L"cartographicPartitions", L"");
  run(L"pieces");
  gp.put(L"cartographicPartitions", L"parts");
  shareWith(3);
  // The trigger refuses rows whose value starts with a minus and ends in \" pieces\", and ABORT
  // hands its text on as the error of the insert. It is made only now because the first run has to
  // go through.
  ASSERT_OK(workspace->ExecuteSQL(
      L"CREATE TRIGGER refused BEFORE INSERT ON qiro_objects WHEN CAST(new.value AS TEXT) LIKE '-% pieces' "
      L"BEGIN SELECT RAISE(ABORT, 'not now'); END"));
  Variant result;
  EXPECT_TRUE(FAILED(gp.call(L"Zones_sample", {L"places", L"pieces", 120.0}, result)));
  EXPECT_NE(messages().find("not now"), std::string::npos) << messages();
  EXPECT_EQ(zonesOf(L"pieces").size(), 1U);
  // One table means that the failed run has removed its own unfinished output besides putting the
  // old one back.
  EXPECT_EQ(askSqlite(file(), "SELECT count(*) FROM gpkg_contents WHERE table_name LIKE 'pieces%'"), "1");
}

}  // namespace
}  // namespace qiro::test
