// Whole copies, as tools ask for them: from paths to paths.
#include "platform/geometry/geometry.h"
#include "platform/os/files.h"
#include "tests/copying/copytest.h"

namespace qiro::test {
namespace {

class CopyFeatures : public Copies {};

TEST_F(CopyFeatures, MakesAnOutputWithAllRows) {
  createPoints(L"places", 3);
  ASSERT_OK(copy(L"places", inCity(L"copied"))) << codes();
  const auto copied = open(L"copied");
  ASSERT_TRUE(copied);
  EXPECT_EQ(valuesOf(copied.get(), L"NAME"), "p0 p1 p2");
  EXPECT_EQ(valuesOf(copied.get(), L"NUM"), "0 1 2");
  EXPECT_EQ(askSqlite(file(), "SELECT group_concat(ST_MinX(Shape)) FROM copied", "spatialite"),
            askSqlite(file(), "SELECT group_concat(ST_MinX(Shape)) FROM places", "spatialite"));
  EXPECT_EQ(askSqlite(file(), "SELECT count(*) FROM rtree_copied_Shape"), "3");
  EXPECT_EQ(codes(), "");
}

TEST_F(CopyFeatures, AppendsToAnOutputThatExists) {
  createPoints(L"places", 2);
  createPoints(L"more", 3);
  ASSERT_OK(copy(L"places", inCity(L"more"))) << codes();
  EXPECT_EQ(valuesOf(open(L"more").get(), L"NAME"), "p0 p1 p2 p0 p1");
}

TEST_F(CopyFeatures, ProjectsIntoTheOutputsSystem) {
  createPoints(L"places", 2);
  set(L"outputCoordinateSystem", L"3857");
  ASSERT_OK(copy(L"places", inCity(L"projected"))) << codes();
  const auto projected = open(L"projected");
  ComPtr<ICursor> rows;
  ComPtr<IRow> row;
  ASSERT_OK(projected->Search(where(L"NUM = 1").get(), VARIANT_TRUE, rows.out()));
  ASSERT_OK(rows->NextRow(row.out()));
  double x = 0, y = 0;
  ASSERT_OK(query<IPoint>(valueOf(row.get(), L"Shape").object())->QueryCoords(&x, &y));
  EXPECT_NEAR(x, 111319.49, 0.01);
  EXPECT_NEAR(y, 111325.14, 0.01);
}

TEST_F(CopyFeatures, RefusesPairsThatDoNotFit) {
  createPoints(L"places", 1);
  createPoints(L"others", 1);
  createTable(L"plain", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID)}));
  EXPECT_EQ(copy(L"places", inCity(L"places")), E_FAIL);
  EXPECT_EQ(copy(L"plain", inCity(L"places")), E_FAIL);
  // A table has no features to make a feature class of.
  EXPECT_EQ(copy(L"plain", inCity(L"new")), E_FAIL);
  EXPECT_EQ(codes(), "572 573 210");
  EXPECT_EQ(count(open(L"places").get()), 1);
}

TEST_F(CopyFeatures, RemovesWhatItMadeWhenItIsCancelled) {
  createPoints(L"places", 3);
  cancel->Cancel();
  EXPECT_EQ(copy(L"places", inCity(L"copied")), E_ABORT);
  EXPECT_FALSE(open(L"copied"));
}

TEST_F(CopyFeatures, DeletesInPlace) {
  createPoints(L"places", 5);
  ASSERT_OK(remove(L"places")) << codes();
  EXPECT_EQ(count(open(L"places").get()), 0);
  EXPECT_EQ(askSqlite(file(), "SELECT count(*) FROM rtree_places_Shape"), "0");
}

}  // namespace
}  // namespace qiro::test
