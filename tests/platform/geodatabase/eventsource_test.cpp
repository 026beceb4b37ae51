// Points made from the coordinates in a table.
#include <fstream>

#include "platform/com/clone.h"
#include "platform/com/elements.h"
#include "platform/com/losses.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/name.h"
#include "tests/support/geodatabase.h"
#include "tests/support/storedform.h"

namespace qiro::test {
namespace {

// Tests start with towns, a plain table of three rows without shapes, and get points by naming it
// together with its columns for x and y.
class EventSource : public OfEveryKind<Geodatabase> {
 protected:
  void SetUp() override {
    OfEveryKind::SetUp();
    const auto towns = createTable(L"towns", makeFields({makeField(L"NAME", qiroFieldTypeString, 20),
                                                         makeField(L"LON", qiroFieldTypeDouble),
                                                         makeField(L"LAT", qiroFieldTypeDouble)}));
    ComPtr<ICursor> inserts;
    ComPtr<IRowBuffer> row;
    ASSERT_OK(towns->Insert(VARIANT_FALSE, inserts.out()));
    ASSERT_OK(towns->CreateRowBuffer(row.out()));
    // Nowhere has a latitude but no longitude, so it is a row without a point. The buffer is used
    // again for each row, so the empty LON has to be set, or Accra's -0.2 would stay.
    const struct {
      const wchar_t* name;
      Variant lon, lat;
    } rows[] = {{L"Accra", -0.2, 5.6}, {L"Nowhere", Variant(), 1.0}, {L"Lagos", 3.4, 6.5}};
    for (const auto& each : rows) {
      setValue(row.get(), L"NAME", each.name);
      setValue(row.get(), L"LON", each.lon);
      setValue(row.get(), L"LAT", each.lat);
      ASSERT_OK(inserts->InsertRow(row.get(), nullptr));
    }
    ASSERT_OK(inserts->Flush());
  }
  // Only puts the name together: the table's own full name, the two columns as properties, and
  // system 4326. A column that does not exist makes Open fail, as DeletesNoRows shows.
  ComPtr<IXYEventSourceName> nameOf(const wchar_t* table, const wchar_t* x, const wchar_t* y) {
    ComPtr<ITable> opened;
    ComPtr<IName> full;
    EXPECT_OK(features->OpenTable(table, opened.out()));
    EXPECT_OK(query<IDataset>(opened)->get_FullName(full.out()));
    const auto fields = create<IPropertySet>(CLSID_PropertySet);
    fields->SetProperty(L"XField", Variant(x));
    fields->SetProperty(L"YField", Variant(y));
    const auto name = create<IXYEventSourceName>(CLSID_XYEventSourceName);
    name->putref_EventTableName(full.get());
    name->putref_EventProperties(fields.get());
    name->putref_SpatialReference(spatialReferenceOf(4326).get());
    return name;
  }
  static ComPtr<ITable> open(IUnknown* name) {
    ComPtr<IUnknown> opened;
    EXPECT_OK(query<IName>(name)->Open(opened.out()));
    return query<ITable>(opened);
  }
  // "city.public.towns.LON" of a join.
  static std::wstring fieldEndingIn(ITable& table, const std::wstring& end) {
    // A join puts the table before the field, so only the end is compared. The dot is part of it,
    // so LON does not match a field such as XLON. Without a match the result is empty.
    ComPtr<IFields> fields;
    EXPECT_OK(table.get_Fields(fields.out()));
    for (const ComPtr<IField>& field : elementsOf(fields)) {
      BString name;
      EXPECT_OK(field->get_Name(name.out()));
      if (name.view().ends_with(L"." + end)) return std::wstring(name.view());
    }
    return {};
  }
  static ComPtr<IQueryFilter> within(double x1, double y1, double x2, double y2) {
    const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
    filter->putref_Geometry(query<IGeometry>(makeEnvelope({x1, y1, x2, y2}, nullptr)).get());
    filter->put_SpatialRel(qiroSpatialRelIntersects);
    return query<IQueryFilter>(filter);
  }
};
INSTANTIATE_FOR_KINDS(EventSource);

TEST_P(EventSource, HasAPointForEachRowWithCoordinates) {
  // The column is called LAT: columns are found without regard to case.
  const auto name = nameOf(L"towns", L"LON", L"lat");
  const auto towns = open(name.get());
  ASSERT_TRUE(query<IFeatureClass>(towns));
  EXPECT_EQ(count(towns.get()), 3);
  // Lagos lies at 3.4, 6.5, inside this box. The bigger box after it takes in Accra too but not
  // Nowhere, so it finds 2 of the 3 rows.
  EXPECT_EQ(valuesOf(towns.get(), L"NAME", within(2, 6, 4, 7).get()), "Lagos");
  EXPECT_EQ(count(towns.get(), within(-1, 0, 4, 7).get()), 2);
  EXPECT_EQ(valuesOf(towns.get(), L"NAME", where(L"LON < 0").get()), "Accra");
  ComPtr<IEnvelope> extent;
  WKSEnvelope box;
  ASSERT_OK(query<IGeoDataset>(towns)->get_Extent(extent.out()));
  ASSERT_OK(extent->QueryWKSCoords(&box));
  // Spans Accra and Lagos. Had Nowhere counted with its latitude, the least y would be 1.0 instead
  // of 5.6.
  EXPECT_EQ(std::vector({box.XMin, box.YMin, box.XMax, box.YMax}), std::vector({-0.2, 5.6, 3.4, 6.5}));

  // A copy is a feature class of its own, which others read.
  ASSERT_NO_THROW(copyTable(*towns, L"places", *workspace));
  // All 3 rows are copied, and the one without a point has a null Shape.
  EXPECT_EQ(ask("SELECT count(*), count(\"Shape\") FROM places"), "3|2");
  // Whatever shapes the table has.
  const auto turned = open(nameOf(L"places", L"LAT", L"LON").get());
  std::wstring told;
  // Has to exist before the copy to hear of its losses. The table behind this source has a Shape
  // of its own, and leaving that for the new points must not be told as a loss.
  const Losses losses(datasetNameOf(turned.get()), [&](const std::wstring& loss) { told += loss; });
  // With x and y exchanged, Lagos is at 6.5, 3.4.
  EXPECT_EQ(count(copyTable(*turned, L"turned", *workspace).get(), within(6, 3, 7, 4).get()), 1);
  EXPECT_EQ(told, L"");
}

TEST_P(EventSource, IsOpenedAgainByItsName) {
  const auto name = nameOf(L"towns", L"LON", L"LAT");
  const auto towns = open(name.get());
  // Pointers are compared: a name that says the same leads to the very object that is open,
  // whether it is a clone, the source's own full name or one read back from its stored form.
  // Exchanged columns lead to another.
  EXPECT_EQ(open(cloneOf(name).get()), towns);
  EXPECT_NE(open(nameOf(L"towns", L"LAT", L"LON").get()), towns);
  ComPtr<IName> full;
  ASSERT_OK(query<IDataset>(towns)->get_FullName(full.out()));
  EXPECT_EQ(open(full.get()), towns);
  EXPECT_EQ(open(fromStoredForm(storedForm(name.get())).get()), towns);
}

// Whoever takes one for the other shows points at the wrong places.
TEST_P(EventSource, InAnotherCoordinateSystemIsAnother) {
  const std::pair<int, ComPtr<ISpatialReference>> systems[] = {
      {0, nullptr}, {4326, spatialReferenceOf(4326)}, {32633, spatialReferenceOf(32633)}};
  for (const auto& [first, system] : systems) {
    for (const auto& [second, otherSystem] : systems) {
      // Three systems make nine pairs, and only the three of a system with itself are equal.
      // Having none equals only having none.
      const auto one = nameOf(L"towns", L"LON", L"LAT"), other = cloneOf(one);
      one->putref_SpatialReference(system.get()), other->putref_SpatialReference(otherSystem.get());
      EXPECT_EQ(isEqualObject(one.get(), other.get()), first == second) << first << " " << second;
    }
  }
}

// Where journeys begin, and where they end.
TEST_P(EventSource, OfJoinsByOtherKeysAreOthers) {
  // SQLite fills an integer primary key by itself; the server needs serial for that.
  ask("CREATE TABLE journeys (id " + std::string(onServer ? "serial" : "integer") +
      " PRIMARY KEY, origin text, target text)");
  ask("INSERT INTO journeys (origin, target) VALUES ('Accra', 'Lagos')");
  ComPtr<ITable> towns, journeys;
  ASSERT_OK(features->OpenTable(L"towns", towns.out()));
  ASSERT_OK(features->OpenTable(L"journeys", journeys.out()));
  // Joins the journeys to their towns by one column and makes points from the joined fields. All
  // but the key stays the same, even the name of the relationship, so the key alone has to tell
  // the sources apart.
  const auto pointsBy = [&](const wchar_t* key) {
    const auto relationships = create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory);
    ComPtr<IRelationshipClass> related;
    ComPtr<ITable> joined;
    ComPtr<IName> table;
    EXPECT_OK(relationships->OpenRelationshipClass(L"r", query<IObjectClass>(towns).get(), L"NAME",
                                                   query<IObjectClass>(journeys).get(), key, L"", L"",
                                                   qiroRelCardinalityOneToMany, related.out()));
    EXPECT_OK(joinTables(journeys.get(), related.get(), qiroLeftOuterJoin, joined.out()));
    EXPECT_OK(query<IDataset>(joined)->get_FullName(table.out()));
    // nameOf opens its table by name, so it is given towns, and the join takes that place below.
    const auto name =
        nameOf(L"towns", fieldEndingIn(*joined, L"LON").c_str(), fieldEndingIn(*joined, L"LAT").c_str());
    name->putref_EventTableName(table.get());
    return open(name.get());
  };
  const auto origins = pointsBy(L"origin"), targets = pointsBy(L"target");
  // The one journey goes from Accra to Lagos: by origin its point is at -0.2, 5.6, by target at
  // 3.4, 6.5. If the key did not count, the second source would be the first again and the box at
  // Lagos would be empty.
  EXPECT_EQ(count(origins.get(), within(-1, 5, 0, 6).get()), 1);
  EXPECT_EQ(count(targets.get(), within(3, 6, 4, 7).get()), 1);
  // The same key gives the same object, so the difference above does not come from merely opening
  // twice.
  EXPECT_EQ(pointsBy(L"origin"), origins);
}

// It goes with the layer, never with the table behind it.
TEST_P(EventSource, DeletesNoRows) {
  const auto towns = open(nameOf(L"towns", L"LON", L"LAT").get());
  EXPECT_TRUE(FAILED(query<IDataset>(towns)->Delete()));
  EXPECT_TRUE(FAILED(query<IDataset>(towns)->Rename(L"other")));
  EXPECT_TRUE(FAILED(towns->DeleteSearchedRows(nullptr)));
  // A refusal must come before any row is touched, so all 3 are still there.
  EXPECT_EQ(count(towns.get()), 3);
  ComPtr<IUnknown> opened;
  EXPECT_TRUE(FAILED(query<IName>(nameOf(L"towns", L"LON", L"HEIGHT"))->Open(opened.out())));
  // The error names the column, so its reader knows which of the two is missing.
  EXPECT_NE(pendingError().find("HEIGHT"), std::string::npos);
}

}  // namespace
}  // namespace qiro::test
