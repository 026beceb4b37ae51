/*
 * Runs searches through the public table, cursor, filter and selection interfaces and compares the
 * rows that come back with lists worked out by hand. Most tests follow one path: make a small
 * table, fill it, set up a filter, then let valuesOf join one field of the rows found into a
 * string, or count them. The rows differ in one telling field, so a failure shows which of them
 * was lost or added. Filters are often changed and used again within a test, so the order of the
 * calls on them matters. The last test needs no table, for it hands clauses and a list of fields
 * straight to the parser.
 */
#include "platform/geodatabase/sqlsyntax.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// The members features, closeWorkspace and openWorkspace that the tests use come from the base
// class.
class Search : public OfEveryKind<Geodatabase> {};
INSTANTIATE_FOR_KINDS(Search);

struct WhereCase {
  const wchar_t* clause;
  // An empty string is not null: the clause is good, but no row meets it.
  const char* numbers;  // null: the clause is refused
};

// A refused clause must fail in Search itself, before a row is asked for, and leave words about
// the error. A good one is run a second time by valuesOf, to see which rows it finds.
TEST_P(Search, TakesOneConditionAndNothingElse) {
  const auto table = createPoints(L"points", 6);
  // Semicolons and dashes inside quotes are plain text, so that clause is good and finds nothing,
  // while the same signs outside end in refusal. The two with 1=1) would balance if the clause
  // were merely put between parentheses, so it has to be parsed by itself. SQLite may read an
  // unknown name in double quotes as a string, which would make "NOSUCH" = 'NOSUCH' true for every
  // row instead of an error.
  const WhereCase cases[] = {
      {L"", "0 1 2 3 4 5"},
      {L"NUM > 3", "4 5"},
      {L"\"NUM\" = 2 OR NAME LIKE 'p1%'", "1 2"},
      {L"[NUM] IN (5, 0)", "0 5"},
      {L"NAME = 'it''s; -- no'", ""},
      {L"NUM = (SELECT max(NUM) FROM points)", "5"},
      {L"OBJECTID IN ()", ""},
      {L"NUM = 1; DROP TABLE points", nullptr},
      {L"1=1) OR (1=1", nullptr},  // harmless here, but it is no condition
      {L"1=1) UNION SELECT 1 --", nullptr},
      {L"NUM = ?", nullptr},
      {L"NOSUCH = 1", nullptr},
      {L"\"NOSUCH\" = 'NOSUCH'", nullptr},
      {L"NUM =", nullptr},
      {L"NAME = 'open", nullptr},
      {L"load_extension('x') IS NULL", nullptr},
  };
  for (const WhereCase& each : cases) {
    ComPtr<ICursor> cursor;
    const HRESULT result = table->Search(where(each.clause).get(), VARIANT_TRUE, cursor.out());
    EXPECT_EQ(result == S_OK, each.numbers != nullptr) << narrow(each.clause);
    if (!each.numbers)
      EXPECT_FALSE(pendingError().empty()) << narrow(each.clause);
    else
      EXPECT_EQ(valuesOf(table.get(), L"NUM", where(each.clause).get()), each.numbers) << narrow(each.clause);
  }
  // No clause may have changed the table, least of all the one with DROP TABLE.
  EXPECT_EQ(count(table.get()), 6);
}

TEST_P(Search, ComparesDates) {
  const auto table = createTable(
      L"days", makeFields({makeField(L"DAY", qiroFieldTypeDate), makeField(L"N", qiroFieldTypeInteger)}));
  for (int i = 0; i < 3; ++i) {
    ComPtr<IRow> row;
    ASSERT_OK(table->CreateRow(row.out()));
    // Dates count in days, so N = 0, 1 and 2 fall on 1, 2 and 3 January.
    ASSERT_OK(setValue(row.get(), L"DAY", Variant::date(45292 + i)));  // from 1 January 2024
    ASSERT_OK(setValue(row.get(), L"N", Variant(i)));
    ASSERT_OK(row->Store());
  }
  // Both ways of writing a date have to meet the stored value: from 2 January on there are N = 1
  // and 2, and midnight of 3 January equals N = 2 exactly.
  EXPECT_EQ(valuesOf(table.get(), L"N", where(L"DAY >= date '2024-01-02'").get()), "1 2");
  EXPECT_EQ(valuesOf(table.get(), L"N", where(L"DAY = timestamp '2024-01-03 00:00:00'").get()), "2");
}

TEST_P(Search, ChoosesFieldsAndOrder) {
  const auto table = createPoints(L"points", 4);
  const auto filter = where(L"NUM > 0");
  // The field is NUM in the table; the small letters show that case does not matter here.
  ASSERT_OK(filter->put_SubFields(L"OBJECTID, num"));
  ASSERT_OK(filter->put_PostfixClause(L"ORDER BY NUM DESC"));
  EXPECT_EQ(valuesOf(table.get(), L"NUM", filter.get()), "3 2 1");
  // NAME is not among the chosen fields, so each of the three rows gives a dash in place of its
  // value.
  EXPECT_EQ(valuesOf(table.get(), L"NAME", filter.get()), "- - -");
  // The clause after the condition is held to the same rule: it may order rows but not begin
  // another statement.
  ASSERT_OK(filter->put_PostfixClause(L"; DELETE FROM points"));
  ComPtr<ICursor> cursor;
  EXPECT_LT(table->Search(filter.get(), VARIANT_TRUE, cursor.out()), 0);
}

struct SpatialCase {
  // Read from the filter's geometry to the row's: Within finds the rows that the filter lies
  // within.
  qiroSpatialRelEnum relation;
  // Nine signs for interior, boundary and exterior of both shapes, where F means nothing in
  // common; only qiroSpatialRelRelation is given one here.
  const wchar_t* matrix;
  const char* names;
};

TEST_P(Search, TestsEverySpatialRelation) {
  ComPtr<IFeatureClass> areas;
  ASSERT_OK(features->CreateFeatureClass(
      L"areas",
      makeFields({shapeField(qiroGeometryPolygon, 3035), makeField(L"NAME", qiroFieldTypeString)}).get(),
      nullptr, nullptr, qiroFTSimple, L"Shape", L"", areas.out()));
  // Each square is named for how it lies to the filter's box from 0 to 10. For example, beside
  // begins at X = 10, so it shares an edge with the box but no area, and across shares the corner
  // from 8 to 10.
  const struct {
    const wchar_t* name;
    WKSEnvelope box;
  } squares[] = {{L"inside", {4, 4, 6, 6}},
                 {L"around", {-10, -10, 20, 20}},
                 {L"across", {8, 8, 12, 12}},
                 {L"beside", {10, 0, 12, 5}},
                 {L"away", {30, 30, 40, 40}}};
  const auto table = query<ITable>(areas);
  for (const auto& square : squares) {
    ComPtr<IRow> row;
    ASSERT_OK(table->CreateRow(row.out()));
    const auto shape = makeGeometry(Shape::envelope(square.box), nullptr);
    ASSERT_OK(setValue(row.get(), L"Shape", Variant(static_cast<IUnknown*>(shape.get()))));
    ASSERT_OK(setValue(row.get(), L"NAME", Variant(square.name)));
    ASSERT_OK(row->Store());
  }
  // Within gives around and Contains gives inside, which fixes the direction of the relation.
  // FF*FF**** asks that neither interiors nor boundaries meet, which leaves away alone.
  const SpatialCase cases[] = {
      {qiroSpatialRelIntersects, L"", "inside around across beside"},
      {qiroSpatialRelEnvelopeIntersects, L"", "inside around across beside"},
      {qiroSpatialRelIndexIntersects, L"", "inside around across beside"},
      {qiroSpatialRelTouches, L"", "beside"},
      {qiroSpatialRelOverlaps, L"", "across"},
      {qiroSpatialRelWithin, L"", "around"},
      {qiroSpatialRelContains, L"", "inside"},
      {qiroSpatialRelRelation, L"FF*FF****", "away"},
  };
  for (const SpatialCase& each : cases) {
    const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
    ASSERT_OK(filter->putref_Geometry(makeGeometry(Shape::envelope({0, 0, 10, 10}), nullptr).get()));
    ASSERT_OK(filter->put_SpatialRel(each.relation));
    ASSERT_OK(filter->put_SpatialRelDescription(each.matrix));
    EXPECT_EQ(valuesOf(table.get(), L"NAME", filter.get()), each.names) << each.relation;
    // The same without an index, with few fields, and counted.
    ASSERT_OK(filter->put_SubFields(L"NAME"));
    EXPECT_EQ(valuesOf(table.get(), L"NAME", filter.get()), each.names) << each.relation;
    // The number expected comes from the names: three spaces in "inside around across beside" make
    // four rows.
    const auto words = std::count(each.names, each.names + std::string(each.names).size(), ' ') + 1;
    EXPECT_EQ(count(table.get(), filter.get()), words) << each.relation;
    // Nothing has no place in common with anything.
    if (each.relation == qiroSpatialRelRelation) continue;
    // The filter keeps its relation and its fields; only the geometry is replaced, by a polygon
    // without points.
    ASSERT_OK(filter->putref_Geometry(makeGeometry(qiroGeometryPolygon).get()));
    EXPECT_EQ(count(table.get(), filter.get()), 0) << each.relation;
  }
  // An extent may be open to one side. This one takes all from X = 11 and Y = 4 on: inside ends at
  // 6 and is left out, while beside, which reaches 12 and 5, is still met.
  constexpr double endless = std::numeric_limits<double>::infinity();
  const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
  ASSERT_OK(filter->putref_Geometry(query<IGeometry>(makeEnvelope({11, 4, endless, endless})).get()));
  ASSERT_OK(filter->put_SpatialRel(qiroSpatialRelIntersects));
  EXPECT_EQ(valuesOf(table.get(), L"NAME", filter.get()), "around across beside away");
}

TEST_P(Search, ProjectsShapesAndFilters) {
  const auto table = createPoints(L"points", 3);
  const auto metric = spatialReferenceOf(3857);
  const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  ASSERT_OK(filter->putref_OutputSpatialReference(L"Shape", metric.get()));
  ComPtr<IFeatureCursor> cursor;
  ComPtr<IFeature> feature;
  ComPtr<IGeometry> shape;
  ASSERT_OK(query<IFeatureClass>(table)->Search(filter.get(), VARIANT_TRUE, cursor.out()));
  ASSERT_OK(cursor->NextFeature(feature.out()));
  // The second feature is the point at one degree; the first lies at zero, where a missing
  // projection would not show.
  ASSERT_OK(cursor->NextFeature(feature.out()));
  ASSERT_OK(feature->get_Shape(shape.out()));
  // One degree of longitude is 20037508.34 / 180 = 111319.49 metres in this system.
  EXPECT_NEAR(shapeOf(shape.get())->xy.at(0).X, 111319.49, 0.01);

  const auto area = create<ISpatialFilter>(CLSID_SpatialFilter);
  // The filter is in metres and the data in degrees. The box runs from about 0.9 to 1.08 degrees,
  // so it holds point 1 and neither 0 nor 2.
  ASSERT_OK(area->putref_Geometry(
      makeGeometry(Shape::envelope({100'000, 100'000, 120'000, 120'000}), metric.get()).get()));
  ASSERT_OK(area->put_SpatialRel(qiroSpatialRelIntersects));
  EXPECT_EQ(valuesOf(table.get(), L"NUM", area.get()), "1");
}

// Brazil lies where no map of a zone in Europe goes.
TEST_P(Search, FindsNothingWhereTheMapOfTheDataEnds) {
  ComPtr<IFeatureClass> wells;
  const auto fields =
      makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPoint, 32633)});
  ASSERT_OK(features->CreateFeatureClass(L"wells", fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape",
                                         L"", wells.out()));
  ComPtr<IFeature> well;
  ASSERT_OK(wells->CreateFeature(well.out()));
  // An easting of 500'000 is the middle meridian of the zone, 15 degrees east, and the northing
  // puts the well between 49 and 50 degrees north.
  ASSERT_OK(well->putref_Shape(makeGeometry(Shape::point(500'000, 5'500'000)).get()));
  ASSERT_OK(well->Store());
  const auto area = create<ISpatialFilter>(CLSID_SpatialFilter);
  ASSERT_OK(area->put_SpatialRel(qiroSpatialRelIntersects));
  // The first box lies wholly beyond the zone and must give no rows rather than an error. The
  // second also begins out there but reaches 20 east and 60 north, so the well must be found
  // although part of the box cannot be projected well.
  for (const auto& [box, found] : {std::pair(WKSEnvelope{-70, -10, -40, 4}, 0), {{-70, -10, 20, 60}, 1}}) {
    ASSERT_OK(
        area->putref_Geometry(makeGeometry(Shape::envelope(box), spatialReferenceOf(4326).get()).get()));
    EXPECT_EQ(count(query<ITable>(wells).get(), area.get()), found) << box.XMax;
  }
}

// Where a map ends, at 180 degrees or at a pole, an extent is neither what lies around it nor the box that holds it.
TEST_P(Search, FindsWhatLiesInExtentsThatEndWithTheirMap) {
  constexpr double kEnd = 20037508.342789244;  // 180 degrees in metres on maps with straight meridians
  constexpr std::int32_t kDegrees = 4326, kPlain = 4087, kEqualArea = 8857, kWeb = 3857, kArctic = 3413;
  // The index of a place becomes its NUM. The first and the sixth after it lie on the same
  // meridian, written once as -180 and once as 180.
  const WKSPoint places[] = {{-180, 0}, {-175, 10}, {-100, 20}, {0, 50}, {100, 75}, {175, 10}, {180, 5}};
  // In the first case -19e6 metres are about -170.7 degrees, so the strip holds places 0 and 1 but
  // not 6, which is written as 180. In the second, 3e6 metres are about 27 degrees north, which
  // leaves out places 3 and 4 at 50 and 75. A latitude of -90 has no finite place on the web map,
  // and the arctic square holds the pole inside it, so its edges alone do not tell which latitudes
  // it covers.
  struct {
    std::int32_t data, system;
    WKSEnvelope extent;
    const char* found;
  } const cases[] = {
      {kDegrees, kPlain, {-kEnd, -5e6, -19e6, 5e6}, "0 1"},
      {kDegrees, kPlain, {-kEnd, -5e6, kEnd, 3e6}, "0 1 2 5 6"},
      {kDegrees, kPlain, {-kEnd, -1e7, kEnd, 9e6}, "0 1 2 3 4 5 6"},
      {kDegrees, kEqualArea, {1.6e7, -1e6, 17243959.1, 2e6}, "5 6"},
      {kWeb, kDegrees, {-180, -80, 180, 80}, "0 1 2 3 4 5 6"},
      {kWeb, kDegrees, {-180, -90, 180, 60}, "0 1 2 3 5 6"},
      {kWeb, kArctic, {-2e6, -2e6, 2e6, 2e6}, "4"},
      {kDegrees, kDegrees, {-178, 15, 176, 25}, "2"},  // no strip from 176 to 182
  };
  for (const std::int32_t data : {kDegrees, kWeb}) {
    ComPtr<IFeatureClass> towns;
    const auto fields =
        makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPoint, data),
                    makeField(L"NUM", qiroFieldTypeInteger)});
    const std::wstring name = L"towns" + std::to_wstring(data);
    ASSERT_OK(features->CreateFeatureClass(name.c_str(), fields.get(), nullptr, nullptr, qiroFTSimple,
                                           L"Shape", L"", towns.out()));
    for (int i = 0; const WKSPoint& at : places) {
      ComPtr<IFeature> town;
      ASSERT_OK(towns->CreateFeature(town.out()));
      // The places are always given in degrees with their reference, so the class in metres has to
      // project them when they are stored.
      ASSERT_OK(town->putref_Shape(
          makeGeometry(Shape::point(at.X, at.Y), spatialReferenceOf(kDegrees).get()).get()));
      ASSERT_OK(setValue(town.get(), L"NUM", Variant(i++)));
      ASSERT_OK(town->Store());
    }
    for (const auto& each : cases) {
      // Both classes stay in the geodatabase, and each answers only the cases written for its
      // system.
      if (each.data != data) continue;
      const auto area = create<ISpatialFilter>(CLSID_SpatialFilter);
      ASSERT_OK(area->put_SpatialRel(qiroSpatialRelIntersects));
      ASSERT_OK(area->putref_Geometry(
          query<IGeometry>(makeEnvelope(each.extent, spatialReferenceOf(each.system).get())).get()));
      EXPECT_EQ(valuesOf(query<ITable>(towns).get(), L"NUM", area.get()), each.found)
          << each.system << " " << each.extent.XMin;
    }
  }
}

// Two islands, one of them on 180 degrees with the numbers of both sides: its envelope holds all but itself.
TEST_P(Search, FindsAreasAcross180DegreesWhereTheyLie) {
  ComPtr<IFeatureClass> lands;
  const auto fields =
      makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPolygon, 4326)});
  ASSERT_OK(features->CreateFeatureClass(L"lands", fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape",
                                         L"", lands.out()));
  // Read as plain numbers, the first ring is 358 degrees wide; on the earth it is 2.
  Shape islands(qiroGeometryPolygon);
  for (const std::vector<WKSPoint>& ring :
       {std::vector<WKSPoint>{{179, -20}, {179, -16}, {-179, -16}, {-179, -20}, {179, -20}},
        {{170, -19}, {170, -18}, {171, -18}, {171, -19}, {170, -19}}}) {
    islands.beginPart();
    for (const WKSPoint& at : ring) islands.add(at);
  }
  ComPtr<IFeature> land;
  ASSERT_OK(lands->CreateFeature(land.out()));
  ASSERT_OK(land->putref_Shape(makeGeometry(islands).get()));
  ASSERT_OK(land->Store());
  const auto area = create<ISpatialFilter>(CLSID_SpatialFilter);
  for (const auto relation : {qiroSpatialRelIntersects, qiroSpatialRelEnvelopeIntersects}) {
    ASSERT_OK(area->put_SpatialRel(relation));
    // The boxes lie in the first island east and west of 180 degrees, then in the second island,
    // all between its southern and northern edges.
    for (const auto& [west, found] : {std::pair(179.4, 1), {-179.6, 1}, {170.4, 1}}) {
      const WKSEnvelope box{west, -19, west + 0.2, -18};
      ASSERT_OK(area->putref_Geometry(makeGeometry(Shape::envelope(box)).get()));
      EXPECT_EQ(count(query<ITable>(lands).get(), area.get()), found) << west << " " << relation;
    }
  }
  // The loop leaves the envelope relation set, and the next check is about the shapes themselves.
  ASSERT_OK(area->put_SpatialRel(qiroSpatialRelIntersects));
  // 100 lies between -179 and 179, so an envelope made of the bare numbers would hold this box,
  // yet neither island is there.
  ASSERT_OK(area->putref_Geometry(makeGeometry(Shape::envelope({100, -19, 101, -18})).get()));
  EXPECT_EQ(count(query<ITable>(lands).get(), area.get()), 0);
}

// The index prepares statements of its own when a file is searched for the first time.
TEST_P(Search, FindsPlacesInAFileJustOpened) {
  // The table returned is dropped at once, so that nothing of it is held while the workspace
  // closes.
  createPoints(L"points", 3);
  closeWorkspace(), openWorkspace();
  ComPtr<ITable> table;
  ASSERT_OK(features->OpenTable(L"points", table.out()));
  const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
  ASSERT_OK(filter->putref_Geometry(makeGeometry(Shape::envelope({0.5, 0.5, 1.5, 1.5}), nullptr).get()));
  ASSERT_OK(filter->put_SpatialRel(qiroSpatialRelEnvelopeIntersects));
  EXPECT_EQ(valuesOf(table.get(), L"NUM", filter.get()), "1");
}

TEST_P(Search, HonoursSetsOfIdsAndSelections) {
  const auto table = createPoints(L"points", 10);
  const auto ids = create<IFIDSet>(CLSID_FIDSet);
  // Out of order, with one id twice and one that no row has. Row 2 has NUM = 1 and fails the
  // clause, so 5 and 9 remain, each once and in order.
  for (const std::int32_t id : {9, 2, 2, 5, 77}) ids->Add(id);
  const auto filter = where(L"NUM > 1");
  ASSERT_OK(query<IFilterFIDSet>(filter)->putref_FIDSet(ids.get()));
  EXPECT_EQ(valuesOf(table.get(), L"OBJECTID", filter.get()), "5 9");

  const auto select = [&](const wchar_t* clause) {
    ComPtr<ISelectionSet> selection;
    EXPECT_OK(table->Select(where(clause).get(), qiroSelectionTypeIDSet, qiroSelectionOptionNormal, nullptr,
                            selection.out()));
    return selection;
  };
  // low holds NUM 0 to 5 and high 4 to 9. They share 4 and 5, so the union has 10 rows, the
  // difference 0 to 3 has 4, and the symmetric difference 10 - 2 = 8.
  const auto low = select(L"NUM < 6"), high = select(L"NUM > 3");
  const struct {
    qiroSetOperation operation;
    std::int32_t rows;
  } cases[] = {
      {qiroSetUnion, 10}, {qiroSetIntersection, 2}, {qiroSetDifference, 4}, {qiroSetSymDifference, 8}};
  for (const auto& each : cases) {
    ComPtr<ISelectionSet> result;
    std::int32_t rows = 0;
    ASSERT_OK(low->Combine(high.get(), each.operation, result.out()));
    ASSERT_OK(result->get_Count(&rows));
    EXPECT_EQ(rows, each.rows) << each.operation;
  }
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  // A search in a selection has to meet both conditions: above 4 and below 6 there is only 5.
  ASSERT_OK(low->Search(where(L"NUM > 4").get(), VARIANT_TRUE, cursor.out()));
  ASSERT_OK(cursor->NextRow(row.out()));
  EXPECT_EQ(valueOf(row.get(), L"NUM").integer(), 5);
  EXPECT_EQ(cursor->NextRow(row.out()), S_FALSE);
}

TEST_P(Search, ChecksConditionsFromOutside) {
  // Two fields that differ only in case must not make POP ambiguous.
  const auto fields =
      makeFields({makeField(L"POP", qiroFieldTypeInteger), makeField(L"pop", qiroFieldTypeInteger)});
  // Stricter than a search in a table: only listed fields count, and a subquery, which Search
  // takes, is refused here.
  const struct {
    const wchar_t* clause;
    bool good;
  } cases[] = {
      {L"POP > 3 AND POP < 9", true}, {L"", true},
      {L"AREA > 3", false},           {L"rowid > 3", false},  // databases have columns that no list shows
      {L"abs(oid) > 3", false},       {L"POP IN (SELECT 1)", false},
      {L"POP; DELETE", false}};
  for (const auto& each : cases) {
    BString parsed;
    EXPECT_EQ(SUCCEEDED(parseWhereClause(each.clause, fields.get(), parsed.out())), each.good)
        << narrow(each.clause);
  }
}

}  // namespace
}  // namespace qiro::test
