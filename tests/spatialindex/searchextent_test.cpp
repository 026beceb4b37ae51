/*
 * Checks the extent that a k-nearest search may be limited to: it has to hold the nearest
 * candidates of places in the searched window, yet leave out much of the data where it can. Each
 * test writes its points to a feature class with createPlaces, which also keeps them in memory, so
 * that the expected neighbours or bounds can be worked out apart from the index. The planar and
 * the geodesic index answer through the same base class and mostly run through the same checks.
 */
#include <random>

#include "platform/geodatabase/cursor.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/geometry.h"
#include "qiro/spatialindex/knnindex.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// The generator is shared by createPlaces and the test bodies, so an added draw changes all later
// places and windows of that test.
class SearchExtentOfClass : public Geodatabase {
 protected:
  // Random points in a window, in a class of their own, and some others.
  ComPtr<IFeatureClass> createPlaces(const wchar_t* name, const WKSEnvelope& window, int count,
                                     const std::vector<WKSPoint>& others = {}) {
    std::uniform_real_distribution<double> x(window.XMin, window.XMax), y(window.YMin, window.YMax);
    ComPtr<IFeatureClass> created;
    const auto fields = makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPoint)});
    EXPECT_OK(features->CreateFeatureClass(name, fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape", L"",
                                           created.out()));
    const auto table = query<ITable>(created);
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> row;
    EXPECT_OK(table->Insert(VARIANT_TRUE, cursor.out()));
    EXPECT_OK(table->CreateRowBuffer(row.out()));
    // Replaces the places of an earlier call: the list describes only the class created last.
    places = others;
    for (int i = 0; i < count; ++i) places.push_back({x(random), y(random)});
    for (const WKSPoint at : places) {
      EXPECT_OK(setValue(row.get(), L"Shape", pointAt(at.X, at.Y)));
      EXPECT_OK(cursor->InsertRow(row.get(), nullptr));
    }
    // The cursor was opened with buffering, so rows may still wait in it until they are flushed.
    EXPECT_OK(cursor->Flush());
    return created;
  }

  std::mt19937_64 random{5};
  std::vector<WKSPoint> places;
};

// For places in the window searched, the nearest features lie in the extent: in the north too, where degrees
// of longitude are short.
TEST_F(SearchExtentOfClass, HoldsTheNearestFeatures) {
  const auto reference = spatialReferenceOf(4326);
  const auto system = CoordinateSystem::fromCode(4326);
  // Distances are taken as the index under test takes them: along the globe, or plainly in
  // degrees.
  const auto measured = [&](WKSPoint a, WKSPoint b, bool geodesic) {
    return geodesic ? geodesicDistance(a, b, *system) : a.Distance(b);
  };
  KNN_index_planar planar(nullptr, false);
  KNN_index_geodesic geodesic(nullptr, false);
  // Becomes true once an extent covers less than a quarter of the area. Without this check an
  // index that returned all data each time would pass.
  bool isSmaller = false;
  for (int round = 0; round < 4; ++round) {
    // Odd rounds lie in the north, where a degree of longitude shrinks to half its length at 60
    // degrees and to about an eighth at 83.
    const WKSEnvelope area = round % 2 ? WKSEnvelope{-40, 60, 40, 83} : WKSEnvelope{0, -20, 60, 20};
    const auto candidates = createPlaces((L"places" + std::to_wstring(round)).c_str(), area, 3000);
    // Windows may begin up to 5 degrees west of the data and end up to 1 degree east of it, but
    // stay within its latitudes.
    std::uniform_real_distribution<double> x(area.XMin - 5, area.XMax), y(area.YMin, area.YMax - 1);
    for (int trial = 0; trial < 10; ++trial) {
      const WKSPoint corner{x(random), y(random)};
      const WKSEnvelope searched{corner.X, corner.Y, corner.X + 1, corner.Y + 1};
      for (const bool isGeodesic : {false, true}) {
        KNN_index_base& index = isGeodesic ? static_cast<KNN_index_base&>(geodesic) : planar;
        const unsigned int k = trial % 2 ? 1 : 8;
        const auto extent = index.determine_search_extent_of_feature_class_for_knn(
            candidates.get(), nullptr, makeEnvelope(searched, reference.get()).get(), k,
            std::numeric_limits<double>::max());
        ASSERT_TRUE(extent);
        const WKSEnvelope box = envelopeOf(extent.get());
        isSmaller = isSmaller || box.Area() < area.Area() / 4;
        for (int i = 0; i < 4; ++i) {
          // Gives the four corners of the window: i = 2 is the upper left one, with 0 added to x
          // and 1 to y.
          const WKSPoint from{searched.XMin + i % 2, searched.YMin + i / 2};
          std::vector<WKSPoint> nearest = places;
          std::partial_sort(nearest.begin(), nearest.begin() + k, nearest.end(), [&](WKSPoint a, WKSPoint b) {
            return measured(from, a, isGeodesic) < measured(from, b, isGeodesic);
          });
          for (unsigned int n = 0; n < k; ++n) {
            // Contains() takes an envelope, so the point is passed as a box without size.
            ASSERT_TRUE(box.Contains({nearest[n].X, nearest[n].Y, nearest[n].X, nearest[n].Y}))
                << "round " << round << ", trial " << trial << ", geodesic " << isGeodesic;
          }
        }
      }
    }
  }
  EXPECT_TRUE(isSmaller);
}

// From the far end, what lies beside the window is nearer than what it holds.
TEST_F(SearchExtentOfClass, HoldsWhatIsNearestToPlacesOutsideOfTheData) {
  const auto reference = spatialReferenceOf(4326);
  // From (0, 5) the place (1, 5) is nearest, at 1 against 2.8. From (-4, 5) it is 5 away and (0,
  // 2.2) only about 4.9, so an extent reckoned from the near end alone would miss the latter.
  const auto candidates = createPlaces(L"town", {5, 0, 10, 10}, 1200, {{1, 5}, {0, 2.2}});
  KNN_index_planar planar(nullptr, false);
  KNN_index_geodesic geodesic(nullptr, false);
  for (KNN_index_base* const index : std::initializer_list<KNN_index_base*>{&planar, &geodesic}) {
    const auto extent = index->determine_search_extent_of_feature_class_for_knn(
        candidates.get(), nullptr, makeEnvelope({-4, 5, 0, 5.01}, reference.get()).get(), 1,
        std::numeric_limits<double>::max());
    ASSERT_TRUE(extent);
    EXPECT_TRUE(envelopeOf(extent.get()).Contains({0, 2.2, 0, 2.2}));
  }
}

// On this map the place in the east seems eight times as far away as the one in the north, and is nearer.
TEST_F(SearchExtentOfClass, HoldsWhatAMapShowsFarAway) {
  const auto map = CoordinateSystem::fromCode(4087), globe = CoordinateSystem::fromCode(4326);
  // From (0, 84) the map shows (4, 84) at 4 degrees and (0, 84.5) at 0.5. On the ground 4 degrees
  // of longitude shrink to about 0.42 degrees of latitude there, so the eastern place is nearer.
  const auto candidates = createPlaces(L"north", {0, 86, 6, 88}, 1500, {{0, 84.5}, {4, 84}});
  KNN_index_geodesic index(nullptr, false);
  const auto searched = makeEnvelope(transformed(WKSEnvelope{0, 84, 0.01, 84.01}, *globe, *map),
                                     spatialReferenceOf(4087).get());
  const auto extent = index.determine_search_extent_of_feature_class_for_knn(
      candidates.get(), nullptr, searched.get(), 1, std::numeric_limits<double>::max());
  ASSERT_TRUE(extent);
  const WKSEnvelope box = transformed(envelopeOf(extent.get()), *map, *globe);
  // Reaching past longitude 4 shows that the eastern place is in the extent.
  EXPECT_GT(box.XMax, 4);
  EXPECT_LT(box.YMax, 87);  // and not all there is
}

TEST_F(SearchExtentOfClass, IsAllDataWhereNothingIsGained) {
  const auto reference = spatialReferenceOf(4326);
  const auto candidates = createPlaces(L"places", {0, 0, 10, 10}, 1200);
  WKSEnvelope all;
  for (const WKSPoint at : places) all.Union(at.X, at.Y);
  KNN_index_planar planar(nullptr, false);
  KNN_index_geodesic geodesic(nullptr, false);
  // A null result becomes an empty envelope, so IsEmpty() accepts either answer.
  const auto extent = [&](KNN_index_base& index, const WKSEnvelope& searched, unsigned int k,
                          double maximum) {
    const auto found = index.determine_search_extent_of_feature_class_for_knn(
        candidates.get(), nullptr, makeEnvelope(searched, reference.get()).get(), k, maximum);
    return found ? envelopeOf(found.get()) : WKSEnvelope();
  };
  constexpr double kAny = std::numeric_limits<double>::infinity();
  // Only the eastern edge has to match; on the other sides the box may reach past the data.
  const auto isAll = [&](const WKSEnvelope& box) {
    return std::fabs(box.XMax - all.XMax) < 1e-6 && box.Contains(all);
  };
  // More neighbours are wanted than the 1200 there are, so nothing can be left out.
  EXPECT_TRUE(isAll(extent(planar, {4, 4, 5, 5}, 0xFFFFFFFF, kAny)));
  // The window covers all the data already.
  EXPECT_TRUE(isAll(extent(planar, {-1, -1, 11, 11}, 1, kAny)));
  EXPECT_FALSE(isAll(extent(planar, {4, 4, 5, 5}, 1, kAny)));
  // From longitude -175 the data's edge at 10 is 185 degrees away eastwards but 175 westwards.
  EXPECT_TRUE(
      isAll(extent(geodesic, {-175, 4, -174, 5}, 1, kAny)));  // the near way leads round the other side
  // With 2000 wanted of 1200, only the maximum limits the extent: window edge 5 plus 1, and a
  // margin of 0.001.
  EXPECT_NEAR(extent(planar, {4, 4, 5, 5}, 2000, 1).XMax, 6.001, 1e-9);
  EXPECT_TRUE(extent(planar, {20, 20, 21, 21}, 1, 1).IsEmpty());  // nothing within reach
  EXPECT_FALSE(
      planar.determine_search_extent_of_feature_class_for_knn(candidates.get(), nullptr, nullptr, 1, 1));

  // Counted from 0 to 360 degrees, beside a place that is no number.
  const auto damaged = createPlaces(L"damaged", {200, 0, 210, 10}, 1200, {{kAny, kAny}});
  const auto turned = asItLies(reference.get(), {0, 0, 360, 10});
  EXPECT_TRUE(geodesic.determine_search_extent_of_feature_class_for_knn(
      damaged.get(), nullptr, makeEnvelope({204, 4, 205, 5}, turned.get()).get(), 1, kAny));
}

}  // namespace
}  // namespace qiro::test
