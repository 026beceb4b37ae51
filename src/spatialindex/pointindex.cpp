/*
 * Answers which stored points lie near a point, a box or a geometry, and passes matches on to an
 * output table. Points enter the grid cells one by one; box searches copy out what they take,
 * while closest-point searches measure each candidate from the query geometry and keep the best.
 * If a table is open and more than the closest is wanted, the same search also offers its matches
 * as rows. The table therefore has to be set before the searches that fill it, and the query
 * extents added before searches without a distance.
 */
#include "qiro/spatialindex/pointindex.h"

#include <cmath>

#include "platform/geometry/geometry.h"
#include "src/spatialindex/neartable.h"
#include "src/spatialindex/pointcells.h"
#include "src/spatialindex/pointmeasure.h"

namespace qiro {

using Geometry_index::indexCall;
using Geometry_index::NearMatch;
using Geometry_index::NearTable;
using Geometry_index::PointCells;
using Geometry_index::PointMeasure;

class PointIndex::Impl {
 public:
  // The grid is laid over this first extent for good. Extents added later only widen reach_, and
  // points beyond the grid go to its border cells.
  explicit Impl(IEnvelope* given) : extent(given), cells(envelopeOf(given)) { setReach(); }

  struct Wanted {
    std::int32_t inputId, excludedId;
    double radius;
    bool closestOnly;        // no rows are written
    bool anyInside = false;  // whichever of the points inside an area will do
  };
  std::optional<NearMatch> closest(PointMeasure& measure, const Wanted& wanted);
  std::optional<NearMatch> closestAnywhere(PointMeasure& measure, Wanted wanted);
  // Appends copies of the points around a box that are taken.
  template <class Takes>
  std::int32_t collect(const WKSEnvelope& box, std::int32_t excludedId, double radius,
                       BaseArray<PointIndexRec*>& result, Takes takes);
  // Where a search leaves what it has found.
  struct Answers {
    IPoint** location;
    std::int32_t* nearId;
    double *x, *y, *z, *distance, *zDistance;
  };
  template <class Find>
  bool answer(IGeometry* geometry, double zTolerance, const Answers& answers, Find find);
  void add(const PointIndexRec& point);
  void setReach();
  void offer(std::int32_t inputId, NearMatch match, bool testsZ);

  // The caller's own envelope, not a clone: AddInputExtent widens it in place.
  ComPtr<IEnvelope> extent;
  PointCells cells;
  NearTable rows{NearTable::Columns::withZ};
  // Both are set by SetOutputTable, and only when it is given another table than the open one.
  bool closestOnly = false, keepsNearest = false;

 private:
  WKSEnvelope reach_;  // of searches without a distance: the extents, and points outside of them
};

void PointIndex::Impl::add(const PointIndexRec& point) {
  cells.add(point);
  reach_.Union(point.x, point.y);
}

void PointIndex::Impl::setReach() { reach_.Union(envelopeOf(extent.get())); }

// Kept matches have z values only where these were tested.
void PointIndex::Impl::offer(std::int32_t inputId, NearMatch match, bool testsZ) {
  // The match is a copy, so the best match that closest returns keeps its z values.
  if (keepsNearest && !testsZ) match.z = match.zDistance = 0;
  rows.offer(inputId, match);
}

template <class Takes>
std::int32_t PointIndex::Impl::collect(const WKSEnvelope& box, std::int32_t excludedId, double radius,
                                       BaseArray<PointIndexRec*>& result, Takes takes) {
  return indexCall([&] {
    // The array may hold points from earlier calls; only the new ones are counted.
    const std::int32_t before = result.GetCount();
    cells.visit(box, radius, [&](const PointIndexRec& point) {
      if (point.id == excludedId || !takes(point)) return true;
      auto copy = std::make_unique<PointIndexRec>(point);
      // Inside the cells this links to another point by its position, which means nothing to the
      // caller.
      copy->next = 0;
      // The unique_ptr owns the copy until the array has taken it, so a failed Add leaks nothing.
      // From then on nothing here deletes it.
      if (!result.Add(copy.get())) throw std::bad_alloc();
      copy.release();
      return true;
    });
    return result.GetCount() - before;
  });
}

// Measures candidates one by one and keeps the best. Rows need all matches within the radius, so
// the search stays wide while they are written; otherwise each better match narrows it.
std::optional<NearMatch> PointIndex::Impl::closest(PointMeasure& measure, const Wanted& wanted) {
  const bool writes = rows.isOpen() && !wanted.closestOnly;
  if (writes) rows.begin();
  std::optional<NearMatch> best;
  // Equal distances are decided by the z distance, where z is tested, and then by the smaller id.
  // So the order of visits does not matter, except where the search stops at the first point
  // inside an area.
  const auto isBetter = [&](const NearMatch& match) {
    if (!best || match.distance != best->distance) return !best || match.distance < best->distance;
    if (measure.testsZ() && match.zDistance != best->zDistance) return match.zDistance < best->zDistance;
    return match.id < best->id;
  };
  double reach = wanted.radius;
  const WKSEnvelope around = measure.shape().extent();
  const auto consider = [&](const PointIndexRec& point) {
    if (point.id == wanted.excludedId) return true;
    const auto match = measure.to(point, reach);
    if (!match) return true;
    if (writes) offer(wanted.inputId, *match, measure.testsZ());
    if (!isBetter(*match)) return true;
    best = match;
    // What is farther away needs no exact measure; ties do.
    if (!writes) reach = match->distance * (1 + 1e-15);
    // A match without a place on the geometry lies inside the area, at distance 0. Nothing can be
    // nearer, so a search for the closest alone ends here, without looking for a smaller id.
    const bool isInside = !match->from;
    return !(isInside && wanted.closestOnly);
  };
  // The order counts for rows, and for which one of the points inside an area is found first.
  if (writes || (measure.shape().isRing() && !wanted.anyInside)) {
    Box<2> box;
    box.add(PlanarMetric::Point{{around.XMin, around.YMin}});
    box.add(PlanarMetric::Point{{around.XMax, around.YMax}});
    // The gap to the extent is no larger than the distance to the shape within it, so a point
    // beyond reach is skipped without the exact measure. Skipping yields true, which lets the
    // visit go on.
    cells.visit(around, wanted.radius, [&](const PointIndexRec& point) {
      return gapSquared(box, PlanarMetric::Point{{point.x, point.y}}) > reach * reach || consider(point);
    });
  } else {
    // reach is passed by reference: when consider lowers it, the tree search narrows as well. With
    // wanted.radius it would stay wide.
    cells.nearestFirst(around, reach, consider);
  }
  if (writes) rows.finish(wanted.inputId);
  return best;
}

// Finds the closest point without a given distance. An area is first asked for points at distance
// 0; only if there are none does the search span everything.
std::optional<NearMatch> PointIndex::Impl::closestAnywhere(PointMeasure& measure, Wanted wanted) {
  wanted.anyInside = true;
  if (measure.shape().isRing()) {
    wanted.radius = 0;
    if (closest(measure, wanted)) {
      // The first pass only tells, by way of the tree, that there is such a point. The second goes
      // through the cells in order, so that their order decides which point inside is returned.
      wanted.anyInside = false;
      return closest(measure, wanted);
    }
  }
  // reach_ spans the added points and the known extents, so from a query within them no point is
  // farther than the diagonal. With 300 by 400 that is 500, and the radius about 500.5. A query
  // outside of the extents may find nothing, which is why AddInputExtent comes first. If all is
  // one place the radius is 1.
  const double diagonal = std::hypot(reach_.Width(), reach_.Height());
  wanted.radius = diagonal == 0 ? 1 : diagonal * 1.001;
  return closest(measure, wanted);
}

template <class Find>
bool PointIndex::Impl::answer(IGeometry* geometry, double zTolerance, const Answers& answers, Find find) {
  *answers.location = nullptr;
  *answers.nearId = 0;
  *answers.x = *answers.y = *answers.z = *answers.distance = *answers.zDistance = 0;
  // The outputs are cleared before this test, so an empty geometry leaves zeros and a null
  // location.
  const Shape* const shape = shapeOf(geometry);
  if (!shape || shape->isEmpty()) return false;
  return indexCall([&] {
    PointMeasure measure(*shape, zTolerance);
    const std::optional<NearMatch> found = find(measure);
    if (!found) return false;
    *answers.nearId = found->id;
    *answers.x = found->place.X, *answers.y = found->place.Y, *answers.z = found->z;
    *answers.distance = found->distance, *answers.zDistance = found->zDistance;
    // x and y are those of the stored point, while the location is the place on the query
    // geometry. For a point inside an area there is no such place, and the location stays null.
    if (found->from) {
      ComPtr<ISpatialReference> reference;
      geometry->get_SpatialReference(reference.out());
      *answers.location = query<IPoint>(makeGeometry(measure.pointOf(*found), reference.get())).detach();
    }
    return true;
  });
}

PointIndex::PointIndex(std::int32_t, IEnvelope* extent) : impl_(std::make_unique<Impl>(extent)) {}
// Defined here because unique_ptr can delete Impl only where the type is complete.
PointIndex::~PointIndex() = default;

// A point that the metric does not take is left out, yet the result is true; false means that the
// point was null or its coordinates could not be read.
bool PointIndex::AddFeature(std::int32_t id, IPoint* point) {
  return SUCCEEDED(answer([&]() -> HRESULT {
    if (!point) return E_POINTER;
    PointIndexRec record{0, 0, 0, id, 0};
    RETURN_IF_FAILED(point->QueryCoords(&record.x, &record.y));
    RETURN_IF_FAILED(point->get_Z(&record.z));
    // An empty point is nowhere, and one at infinity near to nothing.
    if (PlanarMetric().takes(Shape::point(record.x, record.y))) impl_->add(record);
    return S_OK;
  }));
}

// Widens the reach of searches without a distance; the grid stays as it is. Without an argument
// the reach is only united with the present extent again.
void PointIndex::AddInputExtent(IEnvelope* extent) {
  indexCall([&] {
    if (extent && impl_->extent) check(impl_->extent->Union(extent));
    impl_->setReach();
  });
}

// The cells give a rough choice, and the exact test follows. The limit itself counts: with a
// radius of 5, a point 3 across and 4 up is taken, as 25 <= 25.
std::int32_t PointIndex::Search(IPoint* point, std::int32_t excludedId, double radius,
                                BaseArray<PointIndexRec*>& result) {
  WKSPoint at;
  check(point->QueryCoords(&at.X, &at.Y));
  return impl_->collect({at.X, at.Y, at.X, at.Y}, excludedId, radius, result,
                        [&](const PointIndexRec& found) {
                          const double dx = found.x - at.X, dy = found.y - at.Y;
                          return dx * dx + dy * dy <= radius * radius;
                        });
}

// Takes all points of the cells that the grown box meets, so some may lie outside of it. A radius
// of -0.5 or less gives all points but the excluded one.
std::int32_t PointIndex::SearchEnvelope(IEnvelope* envelope, std::int32_t excludedId, double radius,
                                        BaseArray<PointIndexRec*>& result) {
  return impl_->collect(envelopeOf(envelope), excludedId, radius, result,
                        [](const PointIndexRec&) { return true; });
}

bool PointIndex::SnapClosest(IPoint* point, std::int32_t, std::int32_t excludedId, double radius,
                             std::int32_t, double* x, double* y) {
  *x = *y = 0;
  const auto geometry = query<IGeometry>(point);
  const Shape* const shape = shapeOf(geometry.get());
  if (!shape || shape->isEmpty()) return false;
  return indexCall([&] {
    // A tolerance of -1 turns the z test off, and closestOnly keeps the search from writing rows,
    // so the input id of -1 goes nowhere.
    PointMeasure measure(*shape, -1);
    const auto found = impl_->closest(measure, {-1, excludedId, radius, true});
    if (found) *x = found->place.X, *y = found->place.Y;
    return found.has_value();
  });
}

bool PointIndex::SearchClosest2(IGeometry* geometry, std::int32_t inputId, std::int32_t excludedId,
                                double radius, double zTolerance, IPoint** location, std::int32_t* nearId,
                                double* x, double* y, double* z, double* distance, double* zDistance) {
  return impl_->answer(geometry, zTolerance, {location, nearId, x, y, z, distance, zDistance},
                       [&](PointMeasure& measure) {
                         // Whether rows are written follows from the setting of the output table,
                         // not from an argument of the call.
                         return impl_->closest(measure, {inputId, excludedId, radius, impl_->closestOnly});
                       });
}

bool PointIndex::SearchClosest(IGeometry* geometry, std::int32_t inputId, std::int32_t excludedId,
                               double radius, double zTolerance, bool closestOnly, IPoint** location,
                               std::int32_t* nearId, double* x, double* y, double* z, double* distance,
                               double* zDistance) {
  // Only a negative radius together with closestOnly means a search without a distance. In the
  // other cases closestOnly is not passed on, and the setting of the output table holds.
  if (radius >= 0 || !closestOnly) {
    return SearchClosest2(geometry, inputId, excludedId, radius, zTolerance, location, nearId, x, y, z,
                          distance, zDistance);
  }
  const bool found = impl_->answer(
      geometry, zTolerance, {location, nearId, x, y, z, distance, zDistance}, [&](PointMeasure& measure) {
        return impl_->closestAnywhere(measure, {inputId, excludedId, radius, true});
      });
  // A miss leaves -1 here, but 0 on the way through SearchClosest2.
  if (!found) *nearId = -1;
  return found;
}

void PointIndex::SetOutputTable(ITable* table, const wchar_t* nearClassName, double angleDistance,
                                bool closestOnly, std::int32_t keptCount, std::int32_t commitInterval) {
  indexCall([&] {
    // Has to be asked before open, which changes the table that the answer depends on.
    const bool isNew = table && !impl_->rows.isOpenOn(table);
    impl_->rows.open({table, nearClassName, angleDistance, keptCount, commitInterval});
    if (isNew) impl_->closestOnly = closestOnly, impl_->keepsNearest = keptCount > 0;
  });
}

void PointIndex::AddMatchedPoint(double distance, double zDistance, std::int32_t inputId, std::int32_t nearId,
                                 double x, double y, double z, bool testsZ, IPoint* location) {
  // Takes the same way as matches found by closest, so z values are cleared under the same
  // condition.
  indexCall([&] {
    impl_->offer(inputId, {distance, nearId, {x, y}, NearTable::coordinatesOf(location), zDistance, z},
                 testsZ);
  });
}

void PointIndex::AddMatchedToOutputTable(IPoint* location, std::int32_t inputId, std::int32_t nearId,
                                         double distance, double zDistance, double x, double y, double z) {
  // Written directly, past offer: z values stay as given, whatever keepsNearest says.
  indexCall([&] {
    impl_->rows.write(inputId, {distance, nearId, {x, y}, NearTable::coordinatesOf(location), zDistance, z});
  });
}

void PointIndex::AddMatchedToOutputTableEx(std::int32_t inputId, std::int32_t nearId, double distance,
                                           double zDistance, double angle, double x, double y, double z) {
  // The empty braces stand for no place on the geometry; the angle is handed over instead.
  indexCall([&] { impl_->rows.write(inputId, {distance, nearId, {x, y}, {}, zDistance, z}, angle); });
}
std::int32_t PointIndex::GetNumberOfMatched() const { return impl_->rows.rowsWritten(); }

}  // namespace qiro
