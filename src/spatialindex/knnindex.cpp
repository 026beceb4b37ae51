/*
 * Gathers features in a spatial index and answers which of them lie nearest to a query geometry.
 * Features are added first, then the index is finished once, and only after that can it be
 * searched; a state in the implementation holds callers to this order. Adding, finishing and
 * searching run through knnCall, so that failures leave as the index's own exception. A search
 * brings the query into the index's coordinate system, lets the feature index fill a
 * Found_features, and turns what it harvests into sorted results. Planar and geodesic indexes
 * share all this and differ in which systems they need and whether features are projected.
 */
#include "qiro/spatialindex/knnindex.h"

#include <algorithm>
#include <tuple>

#include "platform/geometry/geometry.h"
#include "src/spatialindex/knnimpl.h"

namespace qiro {

using Geometry_index::Feature;
using Geometry_index::Feature_index;
using Geometry_index::featureOf;
using Geometry_index::Found_features;
using Geometry_index::Nearness;

namespace {

// Makes -3 and 3 the same part. The smallest 16-bit number stays negative, because 32768 does not
// fit and wraps around to -32768.
std::int16_t withoutSign(std::int16_t part) { return static_cast<std::int16_t>(std::abs(part)); }

// Short results have no such fields. The overload is still needed: the search names describe() for
// both kinds of result, and its test of isLong is made at run time.
void describe(KNN_index_base::KNN_result_short&, const Nearness&, const Feature_index&) {}

void describe(KNN_index_base::KNN_result_long& result, const Nearness& nearness, const Feature_index& index) {
  // Between two equal points there is no direction, so 0 is answered without asking the index.
  const bool meets = nearness.onQuery == nearness.onFeature;
  result.query_x = nearness.onQuery.X, result.query_y = nearness.onQuery.Y;
  result.feature_x = nearness.onFeature.X, result.feature_y = nearness.onFeature.Y;
  result.direction = meets ? 0 : index.direction(nearness.onQuery, nearness.onFeature);
  result.query_part = nearness.queryPart;
  result.feature_part = nearness.featurePart;
}

}  // namespace

// The progress object is called once more here, so it has to outlive the index.
KNN_index_base::Impl::~Impl() {
  if (progress_) progress_->index_destroyed();
}

// The clock is asked before is_cancelled(), so the caller's code runs only when a poll is due,
// however often the loops come by.
void KNN_index_base::Impl::check() {
  if (progress_ && cancelClock_.isDue() && progress_->is_cancelled()) {
    throw Exception{{E_ABORT, L"The search for neighbours was cancelled."}};
  }
}

void KNN_index_base::Impl::addFeatures(std::uint64_t count) {
  featuresDone_ += count;
  if (progress_ && reportClock_.isDue()) progress_->report_progress(static_cast<int>(featuresDone_));
}

// The first system to be found stays; later calls change nothing. A planar index may go without
// one, and then the next feature is asked again. A geodesic index throws instead, and replaces a
// projected system by the geographic one beneath it.
void KNN_index_base::Impl::setWorkingReference(ISpatialReference* reference) {
  if (system_) return;
  auto working = coordinateSystemOf(reference);
  const auto tolerance = query<ISpatialReferenceTolerance>(reference);
  double known = 0;
  // Geodesic indexes keep the default tolerance.
  if (!geodesic_ && tolerance && tolerance->get_XYTolerance(&known) == S_OK && known > 0) tolerance_ = known;
  if (geodesic_) {
    if (working && working->kind() == CoordinateSystem::Kind::projected) working = working->geographic();
    if (!working || working->kind() != CoordinateSystem::Kind::geographic) {
      throw Exception{{E_FAIL, L"Geodesic distances need a geographic or projected coordinate system."}};
    }
  }
  system_ = working;
}

// The answer points either into the geometry or to `made`, so both have to live as long as it is
// used.
const Shape* KNN_index_base::Impl::shapeIn(IGeometry* geometry, Shape& made) const {
  const Shape* const shape = shapeOf(geometry);
  if (!shape) throw Exception{{E_INVALIDARG, L"Geometries of this kind have no distance."}};
  ComPtr<ISpatialReference> reference;
  geometry->get_SpatialReference(reference.out());
  const auto system = coordinateSystemOf(reference.get());
  if (geodesic_ && (!system || system->kind() == CoordinateSystem::Kind::other)) {
    throw Exception{{E_FAIL, L"Geodesic distances need geometries with a coordinate system."}};
  }
  // When one of the systems is unknown, the coordinates are compared as they are.
  if (!system || !system_ || system->sameAs(*system_)) return shape;
  made = *shape;
  made.setAware(false, false, false);
  transformed(made, *system, *system_, kAsCompared);
  return &made;
}

// Made on first use, because a geodesic index needs the system that the first feature may bring.
// Without features it stays null, which finish() and search() allow for.
Feature_index& KNN_index_base::Impl::features() {
  if (!features_) features_ = geodesic_ ? Feature_index::geodesic(system_) : Feature_index::planar();
  return *features_;
}

void KNN_index_base::Impl::add(std::int32_t id, std::int16_t part, IGeometry* geometry) {
  if (state_ != State::adding)
    throw Exception{{E_FAIL, L"The index of neighbours is finished and takes no more features."}};
  const Shape* shape = shapeOf(geometry);
  if (!geometry || (shape && shape->isEmpty())) return;
  if (!system_) {
    ComPtr<ISpatialReference> reference;
    geometry->get_SpatialReference(reference.out());
    setWorkingReference(reference.get());
  }
  // A kind without a shape also goes to shapeIn(), which throws the matching error.
  Shape made;
  // A planar index takes the coordinates as they come.
  if (geodesic_ || !shape) shape = shapeIn(geometry, made);
  features().add(featureOf(id, part), *shape);
  check();
}

void KNN_index_base::Impl::finish() {
  if (state_ == State::finishing)
    throw Exception{
        {E_FAIL, L"The index of neighbours was cancelled while it was finished: make a new one."}};
  if (state_ == State::finished) throw Exception{{E_FAIL, L"The index of neighbours is finished already."}};
  // Set before the build: if that is cancelled or fails, the state stays here and the half-built
  // index refuses both searches and another finish.
  state_ = State::finishing;
  if (features_) features_->build(*this);
  state_ = State::finished;
}

template <class Result>
std::vector<Result> KNN_index_base::Impl::search(IGeometry* query, const Wanted& wanted) {
  if (state_ != State::finished) throw Exception{{E_FAIL, L"The index of neighbours is not finished yet."}};
  std::vector<Result> results;
  // The negated comparison also turns away a distance that is not a number, not just negative
  // ones.
  if (!features_ || !query || wanted.count == 0 || !(wanted.within >= 0)) return results;

  Shape made;
  ScratchArray<Nearness> nearness;
  constexpr bool isLong = std::is_same_v<Result, KNN_result_long>;
  // Features within the tolerance count as touching, so the search reaches at least that far. With
  // a wanted distance of 0 and a tolerance of 0.001, a feature 0.0004 away is found, and its
  // distance is then cut to 0 below.
  const auto found = Found_features::make(wanted.count, std::max(wanted.within, tolerance_));
  features_->search(*shapeIn(query, made), {wanted.excludes, wanted.anyWithin, isLong ? &nearness : nullptr},
                    *found, *this);

  const auto details = nearness.read();
  found->harvest([&](const Found_features::Found& one) {
    if (results.size() % 256 == 0) check();
    Result result{};
    result.distance = std::min(one.distance, wanted.within);
    result.id = idOf(one.feature);
    result.part = partOf(one.feature);
    if (isLong) describe(result, details[one.detail], *features_);
    results.push_back(result);
  });
  // Harvesting has no order, and cutting distances can make new ties: 0.0002 and 0.0004 may both
  // have become 0, and then part and id decide.
  std::sort(results.begin(), results.end(), [](const Result& a, const Result& b) {
    return std::tie(a.distance, a.part, a.id) < std::tie(b.distance, b.part, b.id);
  });
  return results;
}

KNN_index_base::KNN_index_base(std::unique_ptr<Impl> impl) : impl_(std::move(impl)) {}
KNN_index_base::~KNN_index_base() = default;

KNN_index_planar::KNN_index_planar(Progress* progress, bool)
    : KNN_index_base(std::make_unique<Impl>(progress, false)) {}
KNN_index_geodesic::KNN_index_geodesic(Progress* progress, bool)
    : KNN_index_base(std::make_unique<Impl>(progress, true)) {}

// Has to come before the first feature that brings a system, or it has no effect.
void KNN_index_geodesic::set_working_spatial_reference(ISpatialReference* reference) {
  knnCall([&] { impl_->setWorkingReference(reference); });
}

void KNN_index_base::add_feature(std::int32_t id, std::int16_t part, IGeometry* geometry) {
  knnCall([&] { impl_->add(id, part, geometry); });
}
void KNN_index_base::finish_adding_features() {
  knnCall([&] { impl_->finish(); });
}

namespace {

// An id of -1 excludes nothing. Otherwise the sign of the part is ignored: excluding part -2 of
// feature 7 also excludes its part 2.
std::function<bool(Feature)> without(std::int32_t id, std::int16_t part) {
  if (id == -1) return {};
  return [id, part](Feature feature) {
    return idOf(feature) == id && withoutSign(partOf(feature)) == withoutSign(part);
  };
}

}  // namespace

// The iterator is refilled and rewound only after the search has succeeded; when it throws, the
// earlier results and position remain.
template <class Result>
unsigned int KNN_index_base::search(IGeometry* query, const Wanted& wanted, Iterator<Result>& results) {
  return knnCall([&] {
    results.results_ = impl_->search<Result>(query, wanted);
    results.next_ = 0;
    return static_cast<unsigned int>(results.results_.size());
  });
}

unsigned int KNN_index_base::search_neighbourhood(IGeometry* query, std::int32_t id, std::int16_t part, int k,
                                                  double max_distance, Iterator_short& results) {
  return search(query, {without(id, part), false, k, max_distance}, results);
}
unsigned int KNN_index_base::search_neighbourhood(IGeometry* query, std::int32_t id, std::int16_t part, int k,
                                                  double max_distance, Iterator_long& results) {
  return search(query, {without(id, part), false, k, max_distance}, results);
}
// The filter sees parts without their sign, and true keeps a feature out. Any features within the
// distance will do here, not just the nearest.
unsigned int KNN_index_base::search_neighbourhood_no_distance(IGeometry* query, Filter filter, void* context,
                                                              int k, double max_distance,
                                                              Iterator_short& results) {
  std::function<bool(Feature)> excludes;
  if (filter) {
    excludes = [=](Feature feature) { return filter(idOf(feature), withoutSign(partOf(feature)), context); };
  }
  return search(query, {excludes, true, k, max_distance}, results);
}

// Grows with the number of points: 3 points give 768. What is not a point collection counts as one
// point.
unsigned int KNN_index_base::estimate_geometry_size(IGeometry* geometry) {
  constexpr unsigned int kPoint = 256;
  std::int32_t count = 1;
  if (const auto points = query<IPointCollection>(geometry)) points->get_PointCount(&count);
  return kPoint * static_cast<unsigned int>(count);
}

}  // namespace qiro
