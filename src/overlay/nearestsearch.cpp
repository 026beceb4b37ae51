/*
 * Pairs input features with their nearest selecting feature, or with those within a distance. The
 * selecting side is loaded into a nearest-neighbour index first; the index is then finished and
 * searched around the input features, so the two passes cannot be swapped. Both run through one
 * loop that filters by area, steps the progress and turns the failure of a single shape into a row
 * left out. Geodesic limits go to the index in metres, and the distances found are divided back on
 * return.
 */
#include "src/overlay/nearestsearch.h"

#include <limits>

#include "platform/com/answer.h"
#include "platform/geometry/geometry.h"
#include "qiro/spatialindex/knnindex.h"

namespace qiro {
namespace {

// Texts of the string table.
constexpr int kReadingSelecting = 5201, kFinalSelection = 5205;

class IndexProgress final : public KNN_index_base::Progress {
 public:
  explicit IndexProgress(LocationProgress& progress) : progress_(progress) {}
  bool is_cancelled() override { return progress_.isCancelled(); }
  void index_destroyed() override {}
  void report_progress(int count) override { progress_.showStep(count); }

 private:
  LocationProgress& progress_;
};

bool isGeodesic(LocationMethod method) {
  return method == LocationMethod::withinADistanceGeodesic || method == LocationMethod::closestGeodesic;
}

// Stays 1 for a reference that is not projected or names no linear unit, so the distance given
// with a geographic reference already counts as metres.
double metresPerUnit(ISpatialReference* reference) {
  const auto projected = query<IProjectedCoordinateSystem>(reference);
  ComPtr<ILinearUnit> unit;
  double metres = 1;
  if (projected && SUCCEEDED(projected->get_CoordinateUnit(unit.out())) && unit)
    unit->get_MetersPerUnit(&metres);
  return metres;
}

// For a few input features the others are read around them alone.
WKSEnvelope areaOfNearest(KNN_index_base& index, LocationSide& input, LocationSide& selecting,
                          const WKSEnvelope& otherwise, double limit, ISpatialReference* reference) {
  constexpr std::int32_t kFew = 100, kMany = 10000;
  // Reading around the input pays when few features meet a large layer: 100 input features against
  // 10000 selecting ones qualify, 101 do not, and the caller's envelope is then kept.
  if (!selecting.isWholeLayer() || input.count() > kFew || selecting.count() < kMany) return otherwise;
  WKSEnvelope box;
  input.find(WKSEnvelope());
  while (input.next()) box.Union(input.box());
  if (box.IsEmpty()) return otherwise;
  const ComPtr<IEnvelope> found = index.determine_search_extent_of_feature_class_for_knn(
      selecting.features(), selecting.definition().get(), makeEnvelope(box, reference).get(), 1, limit);
  return found ? envelopeOf(found.get()) : otherwise;
}

}  // namespace

// Relies on the order of the LocationMethod enumerators: whatever stands from closest to
// closestGeodesic is taken here, so a new one placed between them would be too.
bool asksForNearest(const Relationship& relationship) {
  return relationship.distance >= 0 && relationship.method >= LocationMethod::closest &&
         relationship.method <= LocationMethod::closestGeodesic;
}

NearestPairs findNearest(LocationSide& input, LocationSide& selecting,
                         const NearestRelationship& relationship, const WKSEnvelope& area,
                         ISpatialReference* reference, LocationProgress& progress) {
  const bool geodesic = isGeodesic(relationship.method);
  const bool closest = relationship.method != LocationMethod::withinADistanceGeodesic;
  const double unit = geodesic ? metresPerUnit(reference) : 1;
  // For the closest methods 0 means no limit; for withinADistanceGeodesic it stays a limit of 0.
  // With a unit of 0.5 metres, a distance of 500 becomes a limit of 250, and a neighbour found at
  // 100 metres is returned as 200.
  const double limit = closest && relationship.distance == 0 ? std::numeric_limits<double>::max()
                                                             : relationship.distance * unit;
  IndexProgress indexProgress(progress);
  std::unique_ptr<KNN_index_base> index;
  if (geodesic)
    index = std::make_unique<KNN_index_geodesic>(&indexProgress, false);
  else
    index = std::make_unique<KNN_index_planar>(&indexProgress, false);

  const auto forEach = [&](LocationSide& side, const WKSEnvelope& within, int text, auto use) {
    progress.start(text, progress.isShown() ? side.count() : 0);
    side.find(within);
    while (side.next()) {
      progress.step();
      if ((!area.IsEmpty() && area.Disjoint(side.box())) || !side.hasShape()) continue;
      try {
        use(side.number(), side.geometry());
      } catch (const Failure& failure) {
        // E_FAIL costs one feature, which its side records with the words of the failure; another
        // code ends the whole search.
        if (failure.code != E_FAIL) throw;
        side.leaveOut(side.number(), failure.words);
      }
    }
  };
  bool any = false;
  // What is farther away than the limit is not read. Degrees do not tell how far that is.
  WKSEnvelope near = geodesic ? WKSEnvelope() : input.extent();
  near.Expand(limit, limit, false);
  // A given area replaces the envelope worked out from the input. The narrower extent below is
  // tried just for the closest methods, where one neighbour is enough.
  if (!area.IsEmpty()) near = area;
  if (area.IsEmpty() && closest) near = areaOfNearest(*index, input, selecting, near, limit, reference);
  forEach(selecting, near, kReadingSelecting, [&](RowNumber row, IGeometry* shape) {
    index->add_feature(static_cast<std::int32_t>(row), 0, shape);
    any = true;
  });
  NearestPairs found;
  if (!any) return found;
  index->finish_adding_features();
  KNN_index_base::Iterator_short nearest;
  forEach(input, area, kFinalSelection, [&](RowNumber row, IGeometry* shape) {
    // The count is 1 unless the method is the within-distance one and allPairs is set; the closest
    // methods ignore allPairs.
    index->search_neighbourhood(shape, -1, -1, closest || !relationship.allPairs ? 1 : -1, limit, nearest);
    while (nearest.has_next()) {
      const KNN_index_base::KNN_result_short result = nearest.next();
      found.pairs.push_back({row, RowNumber(result.id)});
      found.distances.push_back(result.distance / unit);
    }
  });
  return found;
}

}  // namespace qiro
