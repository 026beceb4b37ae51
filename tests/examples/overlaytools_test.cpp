// The overlay tools of the sample toolbox, as scripts call them.
#include "platform/carto/layer.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/operations.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/scriptobject.h"
#include "platform/gp/utilities.h"
#include "qiro/support/latebound.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// Runs the toolbox's geoprocessing tools by name through a late-bound script object and checks the
// tables they write and the messages they give. A test fills the workspace with small polygon
// layers by createPolygons, calls run, then reads the result back through open, shapesOf or areas.
// Polygons carry the numbers 0, 10, 20 and so on in one integer field, so an output row tells from
// which input it came. run leaves the outcome of the tool in succeeded, which has to be read
// before the next run replaces it. Settings put on gp, such as the extent or the output system,
// hold for the later calls of the same test until they are put again.
class OverlayTools : public Geodatabase {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    // With the workspace set, the tests can name inputs and outputs without a path, as in
    // run(tool, L"fields", L"soils", L"cut").
    gp.put(L"workspace", folder.file(L"city.gdb").c_str());
  }

  // Writes one feature per shape, in the order of the list. The default reference is UTM zone 33
  // north; tests pass 0 for a layer without a coordinate system and 4326 for degrees. Failures are
  // noted by EXPECT_OK and do not end the function, so a broken layer shows up again in the checks
  // that follow.
  ComPtr<IFeatureClass> createPolygons(const wchar_t* name, const wchar_t* field,
                                       const std::vector<Shape>& shapes, std::int32_t reference = 32633) {
    ComPtr<IFeatureClass> made;
    ComPtr<IGeometryDef> definition;
    const auto shape = shapeField(qiroGeometryPolygon, reference);
    EXPECT_OK(shape->get_GeometryDef(definition.out()));
    // The first shape decides for the whole layer whether it holds heights, so the shapes of one
    // list should agree. An empty list gives a layer without heights. The definition has to be
    // edited before CreateFeatureClass reads the fields.
    EXPECT_OK(
        query<IGeometryDefEdit>(definition)->put_HasZ(toVariantBool(!shapes.empty() && shapes[0].hasZ)));
    const auto fields = makeFields(
        {makeField(L"OBJECTID", qiroFieldTypeOID), shape, makeField(field, qiroFieldTypeInteger, 0, false)});
    EXPECT_OK(features->CreateFeatureClass(name, fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape", L"",
                                           made.out()));
    for (std::size_t i = 0; i < shapes.size(); ++i) {
      ComPtr<IFeature> feature;
      EXPECT_OK(made->CreateFeature(feature.out()));
      EXPECT_OK(feature->putref_Shape(makeGeometry(shapes[i]).get()));
      // Row i gets i * 10: the first shape has 0, the second 10, the third 20. Tests compare these
      // numbers with the output, so the order of the shapes matters.
      EXPECT_OK(setValue(feature.get(), field, Variant(static_cast<std::int32_t>(i) * 10)));
      EXPECT_OK(feature->Store());
    }
    return made;
  }
  // The messages of the run.
  std::string run(const wchar_t* tool, const wchar_t* input, const wchar_t* over, const wchar_t* output) {
    // Passes three arguments in order; for tools that take something else in second or third
    // place, such as a field or a relationship, the parameter names do not fit. Tools with a
    // fourth argument have to be called through gp directly.
    Variant result;
    // Anything but S_OK counts as failure, other success codes included.
    succeeded = gp.call(tool, {input, over, output}, result) == S_OK;
    // This second call reuses result and so drops what the tool itself returned. It leaves
    // succeeded alone, which still speaks of the tool.
    gp.call(L"GetMessages", {}, result);
    return narrow(result.text().view());
  }
  ComPtr<ITable> open(const wchar_t* name) {
    ComPtr<ITable> table;
    EXPECT_OK(features->OpenTable(name, table.out()));
    return table;
  }
  // Returns the shapes in the order in which the cursor yields the rows. No order is asked for, so
  // tests that compare lists rely on the order in which the tool wrote them.
  std::vector<Shape> shapesOf(const wchar_t* name) {
    ComPtr<ICursor> rows;
    ComPtr<IRow> row;
    std::vector<Shape> shapes;
    EXPECT_OK(open(name)->Search(nullptr, VARIANT_TRUE, rows.out()));
    while (rows->NextRow(row.out()) == S_OK) {
      ComPtr<IGeometry> shape;
      EXPECT_OK(query<IFeature>(row)->get_Shape(shape.out()));
      // The shape is copied into the vector before the next NextRow replaces the row.
      shapes.push_back(*shapeOf(shape.get()));
    }
    return shapes;
  }
  // Rounds each area to a whole number and puts a space behind it, also behind the last: two
  // halves of a 10 by 10 box give "50 50 ". A table without rows gives an empty string.
  std::string areas(const wchar_t* name) {
    std::string text;
    for (const Shape& shape : shapesOf(name)) text += std::to_string(std::lround(areaOf(shape))) + " ";
    return text;
  }

  LateBound gp{create<IDispatch>(CLSID_GeoprocessorObject)};
  // Set by run alone; a direct gp.call does not change it.
  bool succeeded = false;
  // Counted up before use to give outputs of one test names of their own. It starts at 0 again
  // with each test, since the fixture is built anew.
  int outputs = 0;
};

// Takes the lower left corner and the size, not two corners: box(20, 0, 10, 10) reaches from 20 to
// 30 in x.
Shape box(double x, double y, double width, double height) {
  return Shape::envelope({x, y, x + width, y + height});
}

TEST_F(OverlayTools, KeepWhatTheirNameSaysWithItsAttributes) {
  createPolygons(L"fields", L"CROP", {box(0, 0, 10, 10), box(20, 0, 10, 10)});
  createPolygons(L"soils", L"SOIL", {box(-5, -5, 10, 20), box(5, -5, 5, 20)});
  // The two soils split the first field at x = 5 and miss the second, which begins at x = 20.
  // Intersect thus gives two halves of 50, Identity adds the untouched 100 with "-" for the soil
  // it lacks, Clip keeps the first field in one piece and Erase keeps the second. Clip and Erase
  // have a null in the last column because the check of SOIL is skipped for them.
  const struct {
    const wchar_t *tool, *output;
    const char *areas, *crops, *soils;
  } cases[] = {{L"Intersect_sample", L"shared", "50 50 ", "0 0", "0 10"},
               {L"Identity_sample", L"cut", "50 50 100 ", "0 0 10", "0 10 -"},
               {L"Clip_sample", L"inside", "100 ", "0", nullptr},
               {L"Erase_sample", L"outside", "100 ", "10", nullptr}};
  for (const auto& each : cases) {
    const std::string messages = run(each.tool, L"fields", L"soils", each.output);
    ASSERT_TRUE(succeeded) << messages;
    EXPECT_EQ(areas(each.output), each.areas);
    EXPECT_EQ(valuesOf(open(each.output).get(), L"CROP"), each.crops);
    if (each.soils) {
      EXPECT_EQ(valuesOf(open(each.output).get(), L"SOIL"), each.soils);
    }
  }
  // An area that allows no null is the piece's own.
  createPolygons(L"lots", L"Shape_Area", {box(0, 0, 10, 10), box(20, 0, 10, 10)});
  // The lots hold 0 and 10 in Shape_Area, yet the output must show the areas of the pieces. The
  // space is added because valuesOf, unlike areas, ends without one.
  for (const auto& each : cases) {
    const std::wstring output = std::wstring(L"lots_") + each.output;
    const std::string messages = run(each.tool, L"lots", L"soils", output.c_str());
    ASSERT_TRUE(succeeded) << messages;
    EXPECT_EQ(valuesOf(open(output.c_str()).get(), L"Shape_Area") + " ", each.areas);
  }
  // Each soil covers half of the first field: 50 of its 100 units of area, which is also 50
  // percent. The second field meets no soil and gets no row.
  run(L"Tabulate_sample", L"fields", L"soils", L"shares");
  EXPECT_EQ(valuesOf(open(L"shares").get(), L"AREA"), "50 50");
  EXPECT_EQ(valuesOf(open(L"shares").get(), L"PERCENTAGE"), "50 50");
}

// Each as "50z7 100": its area and, where it has heights, the first of them.
TEST_F(OverlayTools, GiveHeightsOnlyWhereAnInputHasThem) {
  Shape high = box(-5, -5, 10, 20);
  // Heights have to be switched on before z is filled, for fill writes only to entries that exist.
  high.setAware(true, false, false);
  std::ranges::fill(high.z, 7);
  createPolygons(L"flat", L"CROP", {box(0, 0, 10, 10), box(20, 0, 10, 10)});
  createPolygons(L"soils", L"SOIL", {box(-5, -5, 10, 20)});
  createPolygons(L"hills", L"HILL", {high});
  // The hill covers 5 by 10 of the first field, so the shared 50 has the height 7 and the rest of
  // the flat layer has none. The other way round the hill, 10 by 20, is cut into 50 and 150, and
  // both keep their heights. The last case has the same box without heights as a control.
  const struct {
    const wchar_t *input, *over;
    const char* pieces;
  } cases[] = {{L"flat", L"hills", "50z7 50 100 "},
               {L"hills", L"flat", "50z7 150z7 "},
               {L"flat", L"soils", "50 50 100 "}};
  for (const auto& [input, over, pieces] : cases) {
    const std::wstring output = L"cut" + std::to_wstring(++outputs);
    const std::string told = run(L"Identity_sample", input, over, output.c_str());
    std::string found;
    for (const Shape& piece : shapesOf(output.c_str())) {
      found += std::to_string(std::lround(areaOf(piece)));
      // Whether heights exist is asked of each piece, since one output may hold pieces with and
      // without them.
      if (piece.hasZ) found += "z" + std::to_string(std::lround(piece.z[0]));
      found += " ";
    }
    EXPECT_EQ(found, pieces) << told;
    EXPECT_EQ(told.find("Z values"), std::string::npos) << told;
  }
}

TEST_F(OverlayTools, SeeTheFieldsOfALayerAsItShowsThem) {
  const auto fields = createPolygons(L"fields", L"CROP", {box(0, 0, 10, 10)});
  createPolygons(L"soils", L"SOIL", {box(-5, -5, 20, 20)});
  const auto info = create<IGPFieldInfo>(CLSID_GPFieldInfo);
  // The layer shows CROP under the name PLANT. The tools must go by this name and not by that of
  // the table below.
  info->AddField(L"CROP", L"PLANT", VARIANT_TRUE, 0);
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  ASSERT_OK(layer->putref_FeatureClass(fields.get()));
  ASSERT_OK(query<IFieldInfoHolder>(layer)->putref_FieldInfo(info.get()));
  ASSERT_OK(query<ILayer>(layer)->put_Name(L"Farmland"));
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  // Makes the layer known by its name, so that gp, which is another object, finds "Farmland"
  // without a path.
  ASSERT_OK(utilities->AddLayer(query<ILayer>(layer).get()));
  std::int32_t field = -1;
  for (const wchar_t* tool : {L"Clip_sample", L"Tabulate_sample"}) {
    // The name of the tool also serves as the name of its output, which keeps the two results
    // apart.
    const std::string told = run(tool, L"Farmland", L"soils", tool);
    ASSERT_TRUE(succeeded) << told;
    EXPECT_OK(open(tool)->FindField(L"PLANT", &field));
    EXPECT_GE(field, 0);
  }
  // Here the second argument is the field to count by. The one feature has the value 0, hence "0:
  // 1".
  EXPECT_NE(run(L"CountFeatures_sample", L"Farmland", L"PLANT", L"plants").find("0: 1"), std::string::npos);
  // The registration is seen beyond this utilities object, so it is taken back at the end.
  EXPECT_OK(utilities->RemoveLayer(L"Farmland"));
}

TEST_F(OverlayTools, SayWhenNothingIsLeftOrSomethingIsWrong) {
  // A ring that crosses itself at (5, 5) and forms two triangles of 25 each. They run round in
  // opposite directions, so their signed areas would cancel to 0; the repaired shape must have 50.
  Shape crossed(qiroGeometryPolygon);
  crossed.beginPart();
  for (const WKSPoint at : {WKSPoint{0, 0}, {10, 10}, {10, 0}, {0, 10}, {0, 0}}) crossed.add(at);
  createPolygons(L"fields", L"CROP", {crossed});
  createPolygons(L"far", L"SOIL", {box(50, 50, 1, 1)});
  createPolygons(L"all", L"SOIL", {box(-1, -1, 20, 20)});
  createPoints(L"wells", 3);
  // An empty result is a success with a message, not a failure.
  EXPECT_NE(run(L"Intersect_sample", L"fields", L"far", L"nothing").find("The output is empty."),
            std::string::npos);
  EXPECT_TRUE(succeeded);
  EXPECT_NE(run(L"Erase_sample", L"fields", L"all", L"none").find("The output is empty."), std::string::npos);
  const std::string repaired = run(L"Intersect_sample", L"fields", L"all", L"repaired");
  EXPECT_NE(repaired.find("Feature 1 of 'fields'"), std::string::npos) << repaired;
  EXPECT_EQ(areas(L"repaired"), "50 ");
  // Points have no area to erase with, so the tool has to refuse them and report failure.
  EXPECT_NE(run(L"Erase_sample", L"fields", L"wells", L"wrong").find("Points cannot cover"),
            std::string::npos);
  EXPECT_FALSE(succeeded);
  // The type of the layer is changed behind the workspace's back, so it is closed before and
  // opened again after the change.
  closeWorkspace();
  askSqlite(
      file(),
      "UPDATE gpkg_geometry_columns SET geometry_type_name = 'GEOMETRYCOLLECTION' WHERE table_name = 'far'");
  openWorkspace();
  for (const wchar_t* const tool : {L"Tabulate_sample", L"Clip_sample"}) {
    const std::string told = run(tool, L"fields", L"far", L"mixed");
    EXPECT_FALSE(succeeded);
    EXPECT_NE(told.find("The shapes of 'far' are no points, lines or polygons"), std::string::npos) << told;
  }
}

// More pieces than are written at once: each must have the attributes of the lots that it comes from.
TEST_F(OverlayTools, GiveEveryPieceTheAttributesOfItsPlace) {
  // Two grids of 30 by 30 boxes, the second moved by half a box both ways, so that a box in the
  // middle of one grid is cut into four by the other.
  std::vector<Shape> lots, shifted;
  for (int i = 0; i < 900; ++i) {
    lots.push_back(box(i % 30 * 10, i / 30 * 10, 10, 10));
    shifted.push_back(box(i % 30 * 10 + 5, i / 30 * 10 + 5, 10, 10));
  }
  createPolygons(L"lots", L"LOT", lots);
  createPolygons(L"shifted", L"SOIL", shifted);
  const std::string told = run(L"Intersect_sample", L"lots", L"shifted", L"pieces");
  ASSERT_TRUE(succeeded) << told;
  ComPtr<ICursor> rows;
  ComPtr<IRow> row;
  ASSERT_OK(open(L"pieces")->Search(nullptr, VARIANT_TRUE, rows.out()));
  int pieces = 0;
  for (; rows->NextRow(row.out()) == S_OK; ++pieces) {
    ComPtr<IEnvelope> extent;
    ASSERT_OK(query<IFeature>(row)->get_Extent(extent.out()));
    const WKSEnvelope at = envelopeOf(extent.get());
    // Works out from a piece's lower left corner which box it came from: the column plus 30 times
    // the row, times 10 as createPolygons numbers them. A piece at (10, 15) lies in column 1, row
    // 1 of the lots, which gives 310; with the shift of 5 it lies in column 0, row 1 of the other
    // grid, which gives 300.
    const auto numberAt = [&](double shift) {
      return 10 * (std::floor((at.XMin - shift) / 10) + 30 * std::floor((at.YMin - shift) / 10));
    };
    ASSERT_EQ(valueOf(row.get(), L"LOT").lVal, numberAt(0));
    ASSERT_EQ(valueOf(row.get(), L"SOIL").lVal, numberAt(5));
  }
  // Of the shifted boxes, 900 meet the lot at their own place, 30 * 29 = 870 the one to the right,
  // as many the one above, and 29 * 29 = 841 the one across the corner: 3481 in all.
  EXPECT_EQ(pieces, 900 + 2 * 870 + 841);
}

// Both inputs have a field with a name that the tool uses for its results. The inputs keep their
// names and the results move to AREA_1 and PERCENTAGE_1. The soil covers the right half of the
// second field, so the values are 10 and 0 from the inputs, then 50 and 50.
TEST_F(OverlayTools, TabulateIntoFieldsOfTheirOwn) {
  createPolygons(L"fields", L"AREA", {box(0, 0, 10, 10), box(20, 0, 10, 10)});
  createPolygons(L"soils", L"PERCENTAGE", {box(25, 0, 10, 10)});
  run(L"Tabulate_sample", L"fields", L"soils", L"shares");
  const auto shares = open(L"shares");
  EXPECT_EQ(valuesOf(shares.get(), L"AREA"), "10");
  EXPECT_EQ(valuesOf(shares.get(), L"PERCENTAGE"), "0");
  EXPECT_EQ(valuesOf(shares.get(), L"AREA_1"), "50");
  EXPECT_EQ(valuesOf(shares.get(), L"PERCENTAGE_1"), "50");
}

TEST_F(OverlayTools, LookOnlyAtWhatLiesInTheirExtent) {
  std::vector<Shape> lots, world;
  for (int i = 0; i < 100; ++i) lots.push_back(box(i % 10 * 10, i / 10 * 10, 10, 10));
  // Boxes of 10 by 10 degrees over the whole earth, 36 to a row and 18 rows from the south pole
  // up.
  for (int i = 0; i < 36 * 18; ++i) world.push_back(box(i % 36 * 10 - 180, i / 36 * 10 - 90, 10, 10));
  createPolygons(L"lots", L"LOT", lots);
  createPolygons(L"lake", L"SOIL", {box(12, 12, 12, 3)});
  createPolygons(L"project", L"SOIL", {box(400'000, 5'000'000, 100'000, 100'000)});
  createPolygons(L"world", L"LAND", world, 4326);
  // Most of the world cannot be shown in the project's system.
  gp.put(L"outputCoordinateSystem", L"32633");
  const std::string told = run(L"Clip_sample", L"world", L"project", L"land");
  ASSERT_TRUE(succeeded) << told;
  // The project, 100 km by 100 km, lies within one box of the world, so the output is a single
  // piece of its full size.
  EXPECT_EQ(areas(L"land"), "10000000000 ");
  // MINOF is the area common to both inputs, here that of the lake. It meets two of the 100 lots:
  // one loses 8 * 3 = 24 and keeps 76, the other loses 4 * 3 = 12 and keeps 88. The other 98 are
  // not in the output.
  gp.put(L"extent", L"MINOF");
  run(L"Erase_sample", L"lots", L"lake", L"dry");
  EXPECT_EQ(areas(L"dry"), "76 88 ");
}

TEST_F(OverlayTools, FindWhatBeginsOutsideOfTheirExtentWithLittleMemoryToo) {
  constexpr int corners = 40'000;
  Shape field(qiroGeometryPolygon);
  field.beginPart();
  for (const WKSPoint& at : {WKSPoint{0, 0}, WKSPoint{0, 100}, WKSPoint{100, 100}}) field.add(at);
  // Puts 40,000 corners on the lower side, from x = 100 down to 0.0025. The closing point follows
  // separately, so the field is a plain square of 100 by 100 with far more corners than the
  // threshold of 10 set below.
  for (int i = 0; i < corners; ++i) field.add({100.0 * (corners - i) / corners, 0});
  field.add({0, 0});
  createPolygons(L"fields", L"CROP", {field});
  createPolygons(L"soils", L"SOIL", {box(50, 50, 10, 10)});
  gp.put(L"tilingThreshold", 10);
  const std::string told = run(L"Clip_sample", L"fields", L"soils", L"inside");
  // The soil lies in the middle of the field, away from all its corners. It must still be found
  // inside, and come out as one piece.
  EXPECT_EQ(areas(L"inside"), "100 ") << told;
}

TEST_F(OverlayTools, AndTheirNeighboursTellWhenOneSideAloneHasASystem) {
  createPolygons(L"known", L"CROP", {box(0, 0, 10, 10)});
  createPolygons(L"loose", L"CROP", {box(0, 0, 10, 10)}, 0);
  // The columns are named by place, for the layer without a system stands second for two tools and
  // third for SelectByLocation, where the relationship stands between the layers.
  const struct {
    const wchar_t *tool, *second, *third;
  } cases[] = {{L"Clip_sample", L"loose", L"clipped"},
               {L"Near_sample", L"loose", L"near"},
               {L"SelectByLocation_sample", L"INTERSECT", L"loose"}};
  for (const auto& [tool, second, third] : cases) {
    const std::string told = run(tool, L"known", second, third);
    EXPECT_TRUE(succeeded);
    EXPECT_NE(told.find("no coordinate system"), std::string::npos) << told;
  }
  // The counterpart: two inputs with the same system must not bring the warning.
  EXPECT_EQ(run(L"Near_sample", L"known", L"known", L"itself").find("no coordinate system"),
            std::string::npos);
  const std::string told = run(L"SelectByLocation_sample", L"loose", L"INTERSECT", L"known");
  EXPECT_NE(told.find("1 features selected"), std::string::npos) << told;
}

// Coordinates of an unknown system are those of the others, whatever system the output gets.
TEST_F(OverlayTools, TakeLooseCoordinatesForThoseOfTheOthers) {
  for (const wchar_t* const name : {L"known", L"loose"})
    createPolygons(name, name, {box(400'000, 5'000'000, 100, 100)},
                   name == std::wstring_view(L"known") ? 32633 : 0);
  // Run once without an output system and once with the neighbouring UTM zone. If the loose
  // numbers were taken for those of the output, the boxes would lie a zone apart and share
  // nothing.
  for (const wchar_t* const system : {L"", L"32632"}) {
    gp.put(L"outputCoordinateSystem", system);
    for (const auto& [first, second] : {std::pair(L"known", L"loose"), std::pair(L"loose", L"known")}) {
      for (const wchar_t* const tool : {L"Intersect_sample", L"Clip_sample", L"Identity_sample"}) {
        const std::wstring output = L"out" + std::to_wstring(++outputs);
        const std::string told = run(tool, first, second, output.c_str());
        ASSERT_TRUE(succeeded) << told;
        ASSERT_EQ(shapesOf(output.c_str()).size(), 1U) << narrow(output) << told;
        // The tolerance of one percent leaves room for the change of scale in the other zone.
        EXPECT_NEAR(areaOf(shapesOf(output.c_str())[0]), 10'000, 100);
      }
      const std::wstring near = L"near" + std::to_wstring(++outputs);
      run(L"Near_sample", first, second, near.c_str());
      EXPECT_EQ(valuesOf(open(near.c_str()).get(), L"NEAR_DIST"), "0");
      for (const wchar_t* const relationship : {L"INTERSECT", L"CLOSEST_GEODESIC"}) {
        const std::string selected = run(L"SelectByLocation_sample", first, relationship, second);
        EXPECT_NE(selected.find("1 features selected"), std::string::npos) << selected;
      }
    }
  }
}

// A thousandth is a hundred metres in degrees. In a plan it is a millimetre, by which neighbours may be apart.
TEST_F(OverlayTools, CompareLooseCoordinatesAsExactlyAsTheyAre) {
  // Two lots lie side by side with a gap, and the zone covers the lower half of the first. One
  // selected feature means that the gap was seen, two that it was taken for contact. The first
  // row, with seven decimals and a gap of 0.0001, must keep the lots apart; in "rooms" the second
  // lot begins at 32.346, a thousandth beyond the zone's edge at 32.345, and must still count.
  const struct {
    const wchar_t *lots, *zones;
    double x, y, side, gap;
    const char* selected;
  } cases[] = {{L"lots", L"zones", 8.1234567, 50.7654321, 0.0004, 0.0001, "1 features selected"},
               {L"plots", L"yards", 8.123457, 50.765432, 0.0004, 0.000001, "2 features selected"},
               {L"benches", L"tables", 1.0 / 3, 2.0 / 3, 1, 0.001, "2 features selected"},
               {L"rooms", L"walls", 12.345, 67.891, 20, 0.001, "2 features selected"},
               {L"shelves", L"boards", 12.345, 67.891, 1, 0.001, "2 features selected"}};
  for (const auto& [lots, zones, x, y, side, gap, selected] : cases) {
    createPolygons(lots, L"CROP", {box(x, y, side, side), box(x + side + gap, y, side, side)}, 0);
    createPolygons(zones, L"SOIL", {box(x, y, side, side / 2)}, 0);
    std::string told = run(L"SelectByLocation_sample", lots, L"INTERSECT", zones);
    EXPECT_NE(told.find(selected), std::string::npos) << told;
    // Writes to a shapefile, named after the lots so that the cases do not collide. No feature may
    // be dropped on the way.
    told = run(L"Clip_sample", lots, zones, folder.file(lots + std::wstring(L".shp")).c_str());
    EXPECT_TRUE(succeeded && told.find("left out") == std::string::npos) << told;
  }
}

TEST_F(OverlayTools, AndTheirNeighboursTakeIdsOfMoreThan32Bits) {
  createPolygons(L"fields", L"CROP", {box(0, 0, 10, 10), box(20, 0, 10, 10)});
  createPolygons(L"small", L"SOIL", {box(21, 1, 2, 2)});
  closeWorkspace();
  // The ids become 2^60 and 2^60 + 1. A double cannot tell these two apart, so a detour through
  // one would show just as a cut to 32 bits would. The table counts as a layer only with its
  // entries in the two gpkg tables.
  EXPECT_EQ(askSqlite(file(),
                      "CREATE TABLE large (id INTEGER PRIMARY KEY, geom POLYGON); "
                      "INSERT INTO large SELECT OBJECTID + 1152921504606846975, Shape FROM fields; "
                      "INSERT INTO gpkg_contents (table_name, data_type, identifier, srs_id) "
                      "VALUES ('large', 'features', 'large', 32633); "
                      "INSERT INTO gpkg_geometry_columns VALUES ('large', 'geom', 'POLYGON', 32633, 0, 0)"),
            "");
  openWorkspace();
  for (const auto& [first, second] : {std::pair(L"large", L"small"), std::pair(L"small", L"large")}) {
    const std::wstring output = L"of_" + std::wstring(first);
    std::string told = run(L"Intersect_sample", first, second, output.c_str());
    EXPECT_EQ(areas(output.c_str()), "4 ") << told;
    told = run(L"Near_sample", first, second, (output + L"_near").c_str());
    EXPECT_TRUE(succeeded) << told;
  }
  // The small box begins at x = 21: it is 11 away from the first feature, which ends at 10, and
  // lies within the second, which gives 0.
  EXPECT_EQ(askSqlite(file(), "SELECT IN_FID, NEAR_FID, NEAR_DIST FROM of_large_near ORDER BY 1"),
            "1152921504606846976|1|11.0\n1152921504606846977|1|0.0");
  EXPECT_EQ(askSqlite(file(), "SELECT IN_FID, NEAR_FID FROM of_small_near"), "1|1152921504606846977");
  EXPECT_EQ(askSqlite(file(), "SELECT FID_large FROM of_small"), "1152921504606846977");
  run(L"CountFeatures_sample", L"large", L"id", L"counted");
  EXPECT_EQ(valuesOf(open(L"counted").get(), L"VALUE"), "1152921504606846976 1152921504606846977");
}

TEST_F(OverlayTools, AndTheirNeighboursTellWhenADistanceIsInDegrees) {
  Variant messages;
  createPolygons(L"known", L"CROP", {box(0, 0, 10, 10)});
  createPolygons(L"round", L"CROP", {box(0, 0, 10, 10)}, 4326);
  for (const wchar_t* const input : {L"known", L"round"}) {
    // Called directly since the search distance is a fourth argument.
    gp.call(L"Near_sample", {input, L"known", String(input) + L"_near", Variant(1000.0)}, messages);
    gp.call(L"GetMessages", {}, messages);
    // Compares two truths: the message must come for the layer in degrees and must stay away for
    // the one in metres.
    EXPECT_EQ(messages.text().view().find(L"1000 is in degrees") != std::wstring_view::npos,
              input == std::wstring_view(L"round"));
  }
}

TEST_F(OverlayTools, TakeLayersWithoutSystemIdsOrFeatures) {
  createPolygons(L"fields", L"CROP", {box(0, 0, 10, 10)});
  createPolygons(L"nowhere", L"CROP", {box(0, 0, 10, 10)}, 0);
  createPolygons(L"soils", L"SOIL", {box(0, 0, 5, 10)});
  closeWorkspace();
  // The view "wet" has no id column, and "sketches" declares nothing closer than GEOMETRY and has
  // no rows. Together with "nowhere", which has no system, these are the odd inputs of the cases
  // below; erasing by the empty table must leave the field whole.
  askSqlite(file(),
            "CREATE VIEW wet AS SELECT Shape, SOIL FROM soils; CREATE TABLE sketches(id INTEGER PRIMARY KEY, "
            "geom GEOMETRY); INSERT INTO gpkg_contents(table_name, data_type, identifier, srs_id) "
            "VALUES('wet', 'features', 'wet', 32633), ('sketches', 'features', 'sketches', 32633); "
            "INSERT INTO gpkg_geometry_columns VALUES('wet', 'Shape', 'POLYGON', 32633, 0, 0), "
            "('sketches', 'geom', 'GEOMETRY', 32633, 0, 0);");
  openWorkspace();
  const struct {
    const wchar_t *tool, *input, *over;
    const char* areas;
  } cases[] = {
      {L"Clip_sample", L"fields", L"wet", "50 "},        {L"Intersect_sample", L"wet", L"fields", "50 "},
      {L"Identity_sample", L"fields", L"wet", "50 50 "}, {L"Erase_sample", L"fields", L"sketches", "100 "},
      {L"Clip_sample", L"nowhere", L"soils", "50 "},     {L"Identity_sample", L"soils", L"nowhere", "50 "}};
  for (const wchar_t* system : {L"", L"32633"}) {
    gp.put(L"outputCoordinateSystem", system);
    int number = 0;
    for (const auto& each : cases) {
      const std::wstring output = std::wstring(L"result") + system + L"_" + std::to_wstring(++number);
      const std::string told = run(each.tool, each.input, each.over, output.c_str());
      ASSERT_TRUE(succeeded) << number << ": " << told;
      EXPECT_EQ(areas(output.c_str()), each.areas) << number;
    }
  }
}

// Projected there and back, corners lie beside themselves by a rounding.
TEST_F(OverlayTools, KnowALayerAgainInAnotherSystem) {
  std::vector<Shape> lots;
  for (int i = 0; i < 400; ++i) lots.push_back(box(400'000 + i % 20 * 50, 5'000'000 + i / 20 * 40, 50, 40));
  createPolygons(L"lots", L"LOT", lots);
  Variant result;
  gp.put(L"outputCoordinateSystem", L"4326");
  ASSERT_OK(gp.call(L"CopyFeatures_sample", {L"lots", L"copy"}, result));
  // Cleared after the copy, so that the overlays below run without a set output system.
  gp.put(L"outputCoordinateSystem", L"");
  for (const auto& [first, second] : {std::pair(L"lots", L"copy"), std::pair(L"copy", L"lots")}) {
    const std::wstring name = first;
    run(L"Identity_sample", first, second, (name + L"_cut").c_str());
    // Exactly one piece per lot. Slivers along the sides, left by corners that no longer match,
    // would raise the number or leave something for Erase.
    EXPECT_EQ(shapesOf((name + L"_cut").c_str()).size(), 400U);
    EXPECT_NE(run(L"Erase_sample", first, second, (name + L"_left").c_str()).find("The output is empty."),
              std::string::npos);
  }
}

// The sides of a layer's extent are bent in another system. What lies at the very edge counts all the same.
TEST_F(OverlayTools, MissNothingAtTheEdgeOfALayer) {
  std::vector<Shape> lots;
  // Tiny boxes along the parallel of 20 degrees, from 5 west to 33.9 east. In UTM zone 33 this
  // line sinks to its lowest at 15 degrees east, so an extent made from the projected corners
  // alone would lose those in the middle.
  for (int i = 0; i < 390; ++i) lots.push_back(box(i * 0.1 - 5, 20, 1e-5, 1e-5));
  lots.push_back(box(0, 30, 1, 1));
  createPolygons(L"lots", L"LOT", lots, 4326);
  createPolygons(L"all", L"SOIL", {box(-20, 0, 80, 80)}, 4326);
  gp.put(L"outputCoordinateSystem", L"32633");
  for (const wchar_t* extent : {L"MAXOF", L"MINOF"}) {
    gp.put(L"extent", extent);
    const std::wstring output = std::wstring(L"cut") + extent;
    const std::string told = run(L"Clip_sample", L"lots", L"all", output.c_str());
    ASSERT_TRUE(succeeded) << told;
    EXPECT_EQ(shapesOf(output.c_str()).size(), 391U) << told;
  }
}

// The numbers of an extent count where the features lie, whatever the output gets. It picks input features,
// and all that meets these counts.
TEST_F(OverlayTools, TakeAnExtentWhereTheirFeaturesLie) {
  std::vector<Shape> lots;
  for (int i = 0; i < 5; ++i) lots.push_back(box(500'000 + i * 1000, 5'000'000, 1000, 1000));
  createPolygons(L"lots", L"LOT", lots);
  // The first soil covers the upper half of all five lots, the second is a strip across the third
  // lot, right of the frame, which ends at 502,800.
  createPolygons(L"soil", L"SOIL", {box(499'000, 5'000'500, 9000, 9000), box(502'900, 4'999'000, 50, 9000)});
  createPolygons(L"frame", L"SOIL", {box(502'100, 5'000'100, 700, 700)});
  // Runs the five tools with one extent and returns the number of rows each wrote.
  const auto counts = [&](const wchar_t* extent) {
    std::string text;
    gp.put(L"extent", extent);
    for (const wchar_t* const tool :
         {L"Intersect_sample", L"Identity_sample", L"Clip_sample", L"Erase_sample", L"Tabulate_sample"}) {
      const std::wstring output = L"out" + std::to_wstring(++outputs);
      const std::string told = run(tool, L"lots", L"soil", output.c_str());
      EXPECT_TRUE(succeeded) << told;
      std::int32_t rows = 0;
      open(output.c_str())->RowCount(nullptr, &rows);
      text += std::to_string(rows) + " ";
    }
    return text;
  };
  // The frame picks the third lot alone. It meets both soils, the strip too although that lies
  // outside the frame: two pieces for Intersect, a third for the rest with Identity, one each for
  // Clip and Erase, and two rows for Tabulate.
  const std::string wanted = "2 3 1 1 2 ";
  for (const wchar_t* const system : {L"", L"4326", L"3857"}) {
    gp.put(L"outputCoordinateSystem", system);
    EXPECT_EQ(counts(L"502100 5000100 502800 5000800"), wanted) << narrow(system);
    EXPECT_EQ(counts(L"frame"), wanted) << narrow(system);
  }
}

// One shape that cannot be read ends nothing but its own part.
TEST_F(OverlayTools, TellHowManyFeaturesHaveNoShape) {
  constexpr double far = std::numeric_limits<double>::infinity();
  const Shape none(qiroGeometryPolygon);
  // Rows 2 and 4 have an empty shape and row 5 lies at infinity. The two reasons are counted
  // apart, and the message has its singular and plural. The sound layer "zones" must not be
  // mentioned.
  createPolygons(L"lots", L"lot", {box(0, 0, 10, 10), none, box(20, 0, 10, 10), none, box(far, far, 1, 1)});
  createPolygons(L"zones", L"zone", {box(5, 0, 10, 10)});
  for (const wchar_t* const tool : {L"Identity_sample", L"Erase_sample", L"Intersect_sample"}) {
    const std::string told = run(tool, L"lots", L"zones", (std::wstring(L"of") + tool).c_str());
    EXPECT_NE(told.find("lots: 2 rows were left out for want of a shape."), std::string::npos) << told;
    EXPECT_NE(told.find("lots: 1 row was left out for want of a finite place."), std::string::npos) << told;
    EXPECT_EQ(told.find("zones: "), std::string::npos) << told;
  }
}

TEST_F(OverlayTools, LeaveOutCurvesOfOtherPrograms) {
  createPolygons(L"lots", L"LOT", {box(0, 0, 10, 10), box(20, 0, 10, 10)});
  createPolygons(L"soil", L"SOIL", {box(5, 0, 20, 10)});
  // Replaces four bytes behind the first 41 and keeps the rest, so that the head of the blob and
  // its length stay as they were. The tool must name this feature and go on: the soil covers x
  // from 20 to 25 of the other lot, which leaves 50.
  ASSERT_OK(
      workspace->ExecuteSQL(L"UPDATE lots SET Shape = CAST(substr(Shape, 1, 41) || x'0A000000' || "
                            L"substr(Shape, 46) AS BLOB) WHERE OBJECTID = 1"));
  const std::string told = run(L"Clip_sample", L"lots", L"soil", L"cut");
  ASSERT_TRUE(succeeded) << told;
  EXPECT_NE(told.find("Feature 1 of 'lots': "), std::string::npos) << told;
  EXPECT_EQ(areas(L"cut"), "50 ");
}

// Without a head nobody knows where a shape lies: no search in an area finds it.
TEST_F(OverlayTools, NameWhatIsDamagedAndWhoseValuesAreCut) {
  const auto lots = createPolygons(L"lots", L"LOT", {box(0, 0, 10, 10), box(20, 0, 10, 10)});
  const auto soil = createPolygons(L"soil", L"SOIL", {box(5, 0, 20, 10), box(0, 0, 30, 10)});
  ASSERT_OK(soil->AddField(makeField(L"SURVEYED", qiroFieldTypeDate).get()));
  ASSERT_OK(workspace->ExecuteSQL(L"UPDATE soil SET SURVEYED = '2024-05-06T07:08:09'"));
  // One shape is spoilt on each side. Lot 1 and soil 2 remain, which share one piece, and so just
  // one date is cut below.
  ASSERT_OK(workspace->ExecuteSQL(L"UPDATE lots SET Shape = x'00' WHERE OBJECTID = 2"));
  ASSERT_OK(workspace->ExecuteSQL(L"UPDATE soil SET Shape = x'00' WHERE OBJECTID = 1"));
  for (const wchar_t* const tool : {L"Intersect_sample", L"Tabulate_sample"}) {
    const std::string told = run(tool, L"lots", L"soil", tool);
    ASSERT_TRUE(succeeded) << told;
    for (const char* const words : {"Feature 2 of 'lots': ", "Feature 1 of 'soil': "})
      EXPECT_NE(told.find(words), std::string::npos) << told;
  }
  // Date fields of a shapefile hold the day alone, so the time 07:08:09 cannot be kept and the
  // user has to be told.
  const std::string told = run(L"Intersect_sample", L"lots", L"soil", folder.file(L"cut.shp").c_str());
  EXPECT_NE(told.find("soil: 1 value of 'SURVEYED' was written without the time of day"), std::string::npos)
      << told;
}

// An arctic map has no place for the other pole: what lies there covers nothing of it.
TEST_F(OverlayTools, LeaveOutWhatTheirSystemCannotShow) {
  // The first lot lies round the north pole. The second lies near 135 degrees east and 77 north,
  // within the second land, and is erased. The third is so far out that it falls near 73 degrees
  // south, where the first land lies; as that land is left out, this lot survives with its 1e10.
  createPolygons(L"ice", L"LOT",
                 {box(-1e5, -1e5, 2e5, 2e5), box(1e6, 1e6, 1e5, 1e5), box(-6e7, -6e7, 1e5, 1e5)}, 3995);
  createPolygons(L"lands", L"SOIL", {box(-180, -90, 360, 20), box(120, 70, 30, 10)}, 4326);
  const std::string told = run(L"Erase_sample", L"ice", L"lands", L"free");
  ASSERT_TRUE(succeeded) << told;
  EXPECT_NE(told.find("Feature 1 of 'lands'"), std::string::npos) << told;
  EXPECT_EQ(areas(L"free"), "40000000000 10000000000 ");
}

// Two islands, one of them on 180° with the numbers of both sides in its ring: nothing of it lies on the
// other side of the earth.
TEST_F(OverlayTools, TakePolygonsAcross180DegreesAsTheyAreMeant) {
  Shape islands(qiroGeometryPolygon);
  const std::vector<WKSPoint> across{{179, 0}, {180, 2.5}, {-179, 5}, {-178, 1}, {-180, 0.2}, {179, 0}};
  for (const std::vector<WKSPoint>& ring : {across, box(0, 1, 1, 1).xy}) {
    islands.beginPart();
    for (const WKSPoint& at : ring) islands.add(at);
  }
  createPolygons(L"islands", L"SOIL", {islands}, 4326);
  // The first two lots lie on the island, on either side of 180 degrees. The third, at 20 degrees
  // east, would be hit if the ring were read as running the long way round the earth.
  createPolygons(L"lots", L"LOT",
                 {box(-179.55, 1.45, 0.1, 0.1), box(179.55, 0.75, 0.1, 0.1), box(20, 1.45, 0.1, 0.1)}, 4326);
  std::string told = run(L"Clip_sample", L"lots", L"islands", L"cut");
  ASSERT_TRUE(succeeded) << told;
  EXPECT_EQ(shapesOf(L"cut").size(), 2U);
  told = run(L"SelectByLocation_sample", L"lots", L"INTERSECT", L"islands");
  EXPECT_NE(told.find("2 features selected"), std::string::npos) << told;
  Variant result;
  // With a distance of 0 a row is written only for the lots that touch an island, so two of the
  // three are expected.
  ASSERT_OK(gp.call(L"Near_sample", {L"lots", L"islands", L"distances", 0.0}, result));
  std::int32_t rows = 0;
  EXPECT_OK(open(L"distances")->RowCount(nullptr, &rows));
  EXPECT_EQ(rows, 2);
}

// Every country is cut by the zones, and nothing of it is lost.
TEST_F(OverlayTools, LoseNothingOfRealCountries) {
  const auto data = std::filesystem::path(SAMPLE_DATA) / "africa.gpkg";
  const std::wstring countries = (data / "countries").wstring(), zones = (data / "utmzones").wstring();
  // An equal-area system, so that areas of pieces may be added up and compared wherever they lie.
  gp.put(L"outputCoordinateSystem", L"6933");
  const auto areaLeftBy = [&](const wchar_t* tool, const wchar_t* output) {
    const std::string messages = run(tool, countries.c_str(), zones.c_str(), output);
    EXPECT_TRUE(succeeded) << messages;
    double area = 0;
    for (const Shape& shape : shapesOf(output)) area += areaOf(shape);
    return area;
  };
  const double shared = areaLeftBy(L"Intersect_sample", L"shared");
  const double inside = areaLeftBy(L"Clip_sample", L"inside"),
               outside = areaLeftBy(L"Erase_sample", L"outside");
  Variant result;
  // The copy has to stay in degrees, because the loop below projects it itself.
  gp.put(L"outputCoordinateSystem", L"");
  ASSERT_OK(gp.call(L"CopyFeatures_sample", {countries.c_str(), L"whole"}, result));
  const auto from = CoordinateSystem::fromCode(4326), to = CoordinateSystem::fromCode(6933);
  double whole = 0;  // with edges that run as they do in degrees
  for (Shape shape : shapesOf(L"whole")) {
    // Changes the shape in place, which is why the loop takes copies. kAsCompared makes this
    // reference area follow the same edges as the tools' results; with straight edges between
    // projected corners the sums would not agree to a billionth.
    transformed(shape, *from, *to, kAsCompared);
    whole += areaOf(shape);
  }
  EXPECT_NEAR(shared, inside, whole * 1e-9);
  EXPECT_NEAR(inside + outside, whole, whole * 1e-9);
}

}  // namespace
}  // namespace qiro::test
