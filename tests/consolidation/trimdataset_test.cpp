// Datasets that are written anew without unused fields, in the order of their places.
#include "platform/carto/representation.h"
#include "platform/com/classid.h"
#include "platform/geodatabase/relationship.h"
#include "src/consolidation/offlinepackage.h"
#include "src/consolidation/spatialorder.h"
#include "tests/consolidation/packing.h"

namespace qiro::test {
namespace {

using namespace consolidation;

TEST(SpatialCurve, IsClosedAndTurnsInEveryQuarter) {
  EXPECT_EQ(spatialCurveKey(1, 1, 64), 0.5);
  EXPECT_EQ(spatialCurveKey(0, 0, 64), 0);
  EXPECT_EQ(spatialCurveKey(0.5, 0.5, 64), 0.875);
  EXPECT_NEAR(spatialCurveKey(0, 1, 64), 0.25, 1e-9);
  EXPECT_NEAR(spatialCurveKey(1, 0, 64), 0.75, 1e-9);
  for (const double x : {0.1, 0.37, 0.9})
    EXPECT_NEAR(spatialCurveKey(x, 0.3, 27), spatialCurveKey(x, 0.3, 64), 1e-15);
}

class Trimming : public Packing {
 protected:
  void SetUp() override {
    Packing::SetUp();
    packageRun.options.deleteFields = packageRun.options.spatialSort = true;
    ComPtr<IFeatureClass> made;
    ASSERT_OK(features->CreateFeatureClass(
        L"points",
        makeFields({shapeField(qiroGeometryPoint), makeField(L"NUM", qiroFieldTypeInteger),
                    makeField(L"UNUSED", qiroFieldTypeString, 20), makeField(L"GID", qiroFieldTypeGlobalID)})
            .get(),
        nullptr, nullptr, qiroFTSimple, L"Shape", L"", made.out()));
    points = query<ITable>(made);
    // The corners of a square, crosswise, and a feature that lies nowhere.
    add(1, {{0, 0}}), add(2, {{9, 9}}), add(3, {{9, 0}}), add(4, {{0, 9}}), add(5, {});
  }
  void add(std::int32_t number, std::optional<std::pair<double, double>> place) {
    ComPtr<IRow> row;
    ASSERT_OK(points->CreateRow(row.out()));
    if (place) {
      ASSERT_OK(setValue(row.get(), L"Shape", pointAt(place->first, place->second)));
    }
    ASSERT_OK(setValue(row.get(), L"NUM", Variant(number)));
    ASSERT_OK(setValue(row.get(), L"UNUSED", Variant(L"lingering")));
    ASSERT_OK(row->Store());
  }
  HRESULT trim(bool areIdsUsed = false) {
    return answer([&] { trimDataset(packageRun, *query<IDataset>(points), {L"unused"}, areIdsUsed); });
  }

  ComPtr<ITable> points;
};

TEST_F(Trimming, KeepsTheRowsAndTheirGlobalIdsInTheOrderOfTheirPlaces) {
  const std::string ids = ask("SELECT group_concat(GID) FROM (SELECT GID FROM points ORDER BY NUM)");
  createTable(L"points_trimmed", makeFields({makeField(L"NUM", qiroFieldTypeInteger)}));
  EXPECT_EQ(idsInSpatialOrder(*query<IFeatureClass>(points)), (std::vector<std::int64_t>{1, 5, 4, 2, 3}));
  ASSERT_OK(trim());
  EXPECT_EQ(ask("SELECT group_concat(NUM) FROM points"), "1,5,4,2,3");
  EXPECT_EQ(ask("SELECT group_concat(GID) FROM (SELECT GID FROM points ORDER BY NUM)"), ids);
  EXPECT_EQ(ask("SELECT count(*) FROM pragma_table_info(\"points\") WHERE name = \"UNUSED\""), "0");
  EXPECT_EQ(ask("SELECT group_concat(table_name) FROM gpkg_contents WHERE data_type = \"features\""),
            "points");
}

// As GeoPackages of other programs have them.
TEST_F(Trimming, TakesIdsOf64Bits) {
  ask("UPDATE sqlite_sequence SET seq = 3000000000 WHERE name = 'points'");
  add(6, {{8, 1}});
  ASSERT_OK(trim());
  EXPECT_EQ(ask("SELECT group_concat(NUM) FROM points"), "1,5,4,2,6,3");
  EXPECT_EQ(ask("SELECT count(*) FROM pragma_table_info(\"points\") WHERE name = \"UNUSED\""), "0");
}

TEST_F(Trimming, KeepsIdsThatAreUsed) {
  ASSERT_OK(trim(true));
  EXPECT_EQ(ask("SELECT group_concat(OBJECTID || \":\" || NUM) FROM points"), "1:1,2:2,3:3,4:4,5:5");
}

// Its drawing hangs on two fields that no layer names.
TEST_F(Trimming, KeepsDrawingsWithTheirFields) {
  ComPtr<IUnknown> extension;
  ComPtr<IRepresentationClass> made;
  ASSERT_OK(query<IWorkspaceExtensionManager>(workspace)->FindExtension(
      makeUid(CLSID_RepresentationWorkspaceExtension).get(), extension.out()));
  ASSERT_OK(query<IRepresentationWorkspaceExtension>(extension)->CreateRepresentationClass(
      query<IFeatureClass>(points).get(), L"points_Rep", L"NUM", L"UNUSED", VARIANT_TRUE, nullptr, nullptr,
      made.out()));
  ASSERT_OK(trim());
  EXPECT_EQ(ask("SELECT group_concat(name || \":\" || table_name) FROM qiro_objects"), "points_Rep:points");
  EXPECT_EQ(ask("SELECT count(UNUSED) FROM points"), "5");
}

TEST_F(Trimming, LeavesRelatedDatasetsAlone) {
  const auto notes = createTable(L"notes", makeFields({makeField(L"POINT", qiroFieldTypeInteger)}));
  ComPtr<IRelationshipClass> relationship;
  ASSERT_OK(features->CreateRelationshipClass(L"about", query<IObjectClass>(points).get(),
                                              query<IObjectClass>(notes).get(), L"f", L"b", 2, L"OBJECTID",
                                              L"POINT", relationship.out()));
  ASSERT_OK(trim());
  EXPECT_EQ(ask("SELECT count(UNUSED) FROM points"), "5");
}

}  // namespace
}  // namespace qiro::test
