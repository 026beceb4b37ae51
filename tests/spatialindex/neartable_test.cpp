// What the indexes of lines and points write into a table of near features.
#include "platform/geodatabase/dataset.h"
#include "platform/geometry/geometry.h"
#include "qiro/spatialindex/lineindex.h"
#include "qiro/spatialindex/pointindex.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// Gives each test a near table, eight lines at known distances and a search from a fixed place, so
// the rows can be worked out by hand. They are read only after SetOutputTable with null has closed
// the output.
class NearTables : public Geodatabase {
 protected:
  ComPtr<ITable> createNearTable() {
    return createTable(
        L"near",
        makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), makeField(L"IN_FID", qiroFieldTypeInteger),
                    makeField(L"NEAR_FID", qiroFieldTypeInteger),
                    makeField(L"NEAR_DIST", qiroFieldTypeDouble),
                    makeField(L"NEAR_ZDIST", qiroFieldTypeDouble), makeField(L"NEAR_X", qiroFieldTypeDouble),
                    makeField(L"NEAR_Z", qiroFieldTypeDouble), makeField(L"NEAR_ANGLE", qiroFieldTypeDouble),
                    makeField(L"NEAR_FC", qiroFieldTypeString)}));
  }
  // Ids 8 and 7 lie at 10, 6 and 5 at 20, 4 and 3 at 30, 2 and 1 at 40. The larger id of a pair
  // goes in first.
  static void fill(LineIndex& index) {
    ASSERT_TRUE(index.Create(0, true, true, nullptr, false));
    for (int i = 0; i < 8; ++i) {
      Shape line(qiroGeometryPolyline);
      line.beginPart();
      line.add({-100, 10.0 * (i / 2 + 1)});  // two at each distance
      line.add({100, 10.0 * (i / 2 + 1)});
      ASSERT_TRUE(index.AddFeature(8 - i, makeGeometry(line).get()));
    }
    index.FinishAdding();
  }
  // Asks from (3, 0), straight below the lines, so the distance is the line's y, NEAR_X is 3 and
  // the angle 90.
  static bool search(LineIndex& index, std::int32_t inputId, double distance) {
    ComPtr<IPoint> point;
    std::int32_t id;
    double x, y, found;
    return index.SearchClosest(query<IGeometry>(makePoint(3, 0)).get(), inputId, -1, distance, true,
                               point.out(), &id, &x, &y, &found);
  }
};

TEST_F(NearTables, LinesKeepTheNearestOfEachInput) {
  const auto table = createNearTable();
  LineIndex index;
  fill(index);
  index.SetOutputTable(table.get(), L"roads", 0, 3, 1000);
  // Six lines lie within 35; kept are 7 and 8 at 10, and 5 at 20, which beats 6 by its smaller id.
  // With two rows for input 71 that makes 5.
  EXPECT_TRUE(search(index, 70, 35));
  EXPECT_TRUE(search(index, 71, 15));
  EXPECT_FALSE(search(index, 72, 5));
  EXPECT_EQ(index.GetNumberOfMatched(), 5);
  index.SetOutputTable(table.get(), L"rivers", 0, 0, 1000);  // changes nothing
  // The fourth argument lands in NEAR_ANGLE and the fifth in NEAR_X.
  index.AddMatchedToOutputTableEx(1, 2, 3, 4, 5, 6);
  index.SetOutputTable(nullptr, L"", 0, 0, 1000);
  EXPECT_EQ(askSqlite(file(),
                      "SELECT IN_FID, NEAR_FID, NEAR_DIST, NEAR_X, NEAR_ANGLE, NEAR_FC, NEAR_Z FROM near "
                      "ORDER BY IN_FID, NEAR_DIST, NEAR_FID"),
            "1|2|3.0|5.0|4.0|roads|\n"
            "70|7|10.0|3.0|90.0|roads|\n70|8|10.0|3.0|90.0|roads|\n70|5|20.0|3.0|90.0|roads|\n"
            "71|7|10.0|3.0|90.0|roads|\n71|8|10.0|3.0|90.0|roads|");
}

// The radius grows until something lies in it; only the last search writes.
TEST_F(NearTables, SearchesWithoutADistanceWriteEachRowOnce) {
  const auto table = createNearTable();
  LineIndex index;
  fill(index);
  index.SetOutputTable(table.get(), L"roads", 0, 0, 1000);
  EXPECT_TRUE(search(index, 70, -1));
  index.SetOutputTable(nullptr, L"", 0, 0, 1000);
  // How many lines the last radius takes in is left open, beyond the pair at 10.
  EXPECT_EQ(askSqlite(file(),
                      "SELECT min(NEAR_DIST), count(*) >= 2, count(*) - count(DISTINCT NEAR_FID) FROM near"),
            "10.0|1|0");
}

TEST_F(NearTables, SearchesWithoutADistanceFindAsManyAsAreWanted) {
  const auto table = createNearTable();
  LineIndex index;
  fill(index);
  // The third nearest is at 20 and the seventh at 40. Asking for nine has to end with the eight
  // there are.
  for (const std::int32_t wanted : {3, 7, 9}) {
    index.SetOutputTable(table.get(), L"roads", 0, wanted, 1000);
    EXPECT_TRUE(search(index, wanted, -1));
    EXPECT_TRUE(search(index, 10 * wanted, -1));  // begins with what the last one needed
    // A table set while another is open is ignored, so each round has to close its own.
    index.SetOutputTable(nullptr, L"", 0, 0, 1000);
  }
  EXPECT_EQ(askSqlite(file(), "SELECT IN_FID, count(*), max(NEAR_DIST) FROM near GROUP BY IN_FID"),
            "3|3|20.0\n7|7|40.0\n9|8|40.0\n30|3|20.0\n70|7|40.0\n90|8|40.0");
}

TEST_F(NearTables, PointsTellTheirHeightsWhereTheseCount) {
  const auto table = createNearTable();
  PointIndex index(10, makeEnvelope({0, 0, 10, 10}).get());
  for (int i = 0; i < 4; ++i) {
    // Point i is 2 * i from the line in plan and i in height.
    const auto point = makePoint(2 * i, 5);
    point->put_Z(i);
    index.AddFeature(i, point.get());
  }
  Shape line(qiroGeometryPolyline);
  line.beginPart();
  line.add({0, 0}, 0);
  line.add({0, 10}, 0);
  line.setAware(true, false, false);
  std::fill(line.z.begin(), line.z.end(), 0);
  const auto search = [&](double zTolerance) {
    ComPtr<IPoint> location;
    std::int32_t id;
    double values[5];
    index.SearchClosest2(makeGeometry(line).get(), 7, -1, 10, zTolerance, location.out(), &id, &values[0],
                         &values[1], &values[2], &values[3], &values[4]);
  };
  index.SetOutputTable(table.get(), L"wells", 2, false, 2, 1000);
  // Point 2, at height 2, is beyond the tolerance.
  search(1.5);
  // With -1 heights do not count: two of the four points within 10 are kept, and both height
  // columns get 0.
  search(-1);
  index.SetOutputTable(nullptr, L"", 0, false, 0, 1000);
  index.SetOutputTable(table.get(), L"wells", 0, true, 0, 1000);  // the nearest only: the tool writes
  search(-1);
  index.SetOutputTable(nullptr, L"", 0, false, 0, 1000);
  // Whole-number division puts rows 1 and 2 in group 0 and rows 3 and 4 in group 1, which keeps
  // the two searches apart.
  EXPECT_EQ(askSqlite(file(),
                      "SELECT NEAR_FID, NEAR_DIST, NEAR_ZDIST, NEAR_Z, NEAR_ANGLE FROM near "
                      "ORDER BY OBJECTID / 3, NEAR_FID"),
            "0|0.0|0.0|0.0|0.0\n1|2.0|1.0|1.0|0.0\n0|0.0|0.0|0.0|0.0\n1|2.0|0.0|0.0|0.0");
}

TEST_F(NearTables, PointsWithoutHeightsGetTheDefaultWhereNullsAreRefused) {
  const auto table = createTable(L"near", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID),
                                                      makeField(L"NEAR_FID", qiroFieldTypeInteger),
                                                      makeField(L"NEAR_Z", qiroFieldTypeDouble, 0, false)}));
  PointIndex index(3, makeEnvelope({0, 0, 10, 10}).get());
  for (int i = 0; i < 3; ++i) {
    const auto point = makePoint(i, 5);
    // Only this point has a height, so 0 and 2 take the column's default of 0.
    if (i == 1) point->put_Z(7);
    index.AddFeature(i, point.get());
  }
  index.SetOutputTable(table.get(), L"wells", 0, false, 0, 1000);
  ComPtr<IPoint> location;
  std::int32_t id;
  double x, y, z, distance, zDistance;
  index.SearchClosest2(query<IGeometry>(makePoint(0, 0)).get(), 7, -1, 10, -1, location.out(), &id, &x, &y,
                       &z, &distance, &zDistance);
  index.SetOutputTable(nullptr, L"", 0, false, 0, 1000);
  EXPECT_EQ(askSqlite(file(), "SELECT NEAR_FID, NEAR_Z FROM near ORDER BY NEAR_FID"), "0|0.0\n1|7.0\n2|0.0");
}

// A trigger that refuses rows stands for a full disk.
TEST_F(NearTables, FailuresReachTheCaller) {
  const auto table = createNearTable();
  ASSERT_EQ(workspace->ExecuteSQL(L"CREATE TRIGGER full BEFORE INSERT ON near WHEN new.IN_FID = 2 "
                                  L"BEGIN SELECT RAISE(ABORT, 'no room'); END"),
            S_OK);
  const auto failureOf = [](const std::function<void()>& call) {
    try {
      call();
    } catch (const HRESULT failure) {
      return FAILED(failure) && pendingError().find("no room") != std::string::npos;
    }
    return false;
  };
  LineIndex index;
  fill(index);
  index.SetOutputTable(table.get(), L"roads", 0, 0, 1000);
  search(index, 1, 15);
  // Outside failureOf, so an exception here would fail the test; the refusal has to show in the
  // next search or on closing.
  search(index, 2, 15);
  EXPECT_TRUE(failureOf([&] {
    search(index, 3, 15);
    index.SetOutputTable(nullptr, L"", 0, 0, 1000);
  }));
  // If the search above threw, its closing call was skipped and the table is still set; a later
  // SetOutputTable would then be ignored.
  index.SetOutputTable(nullptr, L"", 0, 0, 1000);
  {
    // Destroyed with its output open and a row refused. An exception leaving a destructor would
    // end the program.
    LineIndex forgotten;
    fill(forgotten);
    forgotten.SetOutputTable(table.get(), L"roads", 0, 0, 1000);
    search(forgotten, 2, 15);
  }
  index.SetOutputTable(table.get(), L"roads", 0, 0, 1000);
  // Both lines at 10 lie within 15, so an index that has recovered writes two rows.
  search(index, 4, 15);
  index.SetOutputTable(nullptr, L"", 0, 0, 1000);
  EXPECT_EQ(askSqlite(file(), "SELECT count(*) FROM near WHERE IN_FID = 4"), "2");
}

}  // namespace
}  // namespace qiro::test
