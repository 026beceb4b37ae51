// Datasets that are written anew without unused fields.
#include "platform/carto/representation.h"
#include "platform/com/classid.h"
#include "platform/geodatabase/relationship.h"
#include "src/consolidation/offlinepackage.h"
#include "tests/consolidation/packing.h"

namespace qiro::test {
namespace {

using namespace consolidation;

// Calls trimDataset on a small point dataset and asks the database by SQL what is left of it.
// SetUp fills the rows with add and leaves a gap in their ids, and trim turns the call into a
// result code. One test expects the column to go while the rows keep their ids; the other two
// expect success with the column untouched, because a drawing or a relationship hangs on the
// dataset.
class Trimming : public Packing {
 protected:
  void SetUp() override {
    Packing::SetUp();
    packageRun.options.deleteFields = true;
    ComPtr<IFeatureClass> made;
    ASSERT_OK(features->CreateFeatureClass(
        L"points",
        makeFields({shapeField(qiroGeometryPoint), makeField(L"NUM", qiroFieldTypeInteger),
                    makeField(L"UNUSED", qiroFieldTypeString, 20), makeField(L"GID", qiroFieldTypeGlobalID)})
            .get(),
        nullptr, nullptr, qiroFTSimple, L"Shape", L"", made.out()));
    points = query<ITable>(made);
    // The third row gets no shape, so the rewriting also meets a null geometry.
    add(1, {{0, 0}}), add(2, {{9, 9}}), add(3, {}), add(4, {{0, 9}});
    ask("DELETE FROM points WHERE OBJECTID = 2");  // others refer to those behind it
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
  HRESULT trim() {
    // The name is given in lower case while the column is UNUSED, so it has to be matched without
    // regard to case.
    return answer([&] { trimDataset(packageRun, *query<IDataset>(points), {L"unused"}); });
  }

  ComPtr<ITable> points;
};

TEST_F(Trimming, KeepsTheRowsWithTheirIds) {
  // As GeoPackages of other programs have them.
  ask("UPDATE sqlite_sequence SET seq = 3000000000 WHERE name = 'points'");
  // The raised sequence makes this id 3000000001, above the 2147483647 that a signed 32-bit number
  // can hold.
  add(6, {{8, 1}});
  constexpr const char* kRows = "SELECT group_concat(OBJECTID || ':' || NUM || ':' || GID) FROM points";
  const std::string before = ask(kRows);
  // It has no shape field, so the last check, which lists 'features' only, does not count it; a
  // second name there would be a leftover.
  createTable(L"points_trimmed", makeFields({makeField(L"NUM", qiroFieldTypeInteger)}));
  ASSERT_OK(trim());
  EXPECT_EQ(ask(kRows), before);
  EXPECT_EQ(ask("SELECT group_concat(OBJECTID) FROM points"), "1,3,4,3000000001");
  EXPECT_EQ(ask("SELECT count(*) FROM pragma_table_info('points') WHERE name = 'UNUSED'"), "0");
  EXPECT_EQ(ask("SELECT group_concat(table_name) FROM gpkg_contents WHERE data_type = 'features'"), "points");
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
  // count skips nulls, so 3 means that the four added rows less the deleted one still have their
  // text.
  EXPECT_EQ(ask("SELECT count(UNUSED) FROM points"), "3");
}

TEST_F(Trimming, LeavesRelatedDatasetsAlone) {
  const auto notes = createTable(L"notes", makeFields({makeField(L"POINT", qiroFieldTypeInteger)}));
  ComPtr<IRelationshipClass> relationship;
  // The keys are OBJECTID and POINT, not the field to be dropped: the relationship alone is enough
  // to keep the dataset as it is.
  ASSERT_OK(features->CreateRelationshipClass(L"about", query<IObjectClass>(points).get(),
                                              query<IObjectClass>(notes).get(), L"f", L"b", 2, L"OBJECTID",
                                              L"POINT", relationship.out()));
  ASSERT_OK(trim());
  EXPECT_EQ(ask("SELECT count(UNUSED) FROM points"), "3");
}

}  // namespace
}  // namespace qiro::test
