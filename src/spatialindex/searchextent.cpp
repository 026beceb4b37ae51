// Which part of a feature class the index needs: a window around the places of the queries that holds k whole
// features already, widened by its own diagonal. What lies farther away cannot be among the k nearest.
#include <numbers>
#include <numeric>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/cursor.h"
#include "platform/geodatabase/dataset.h"
#include "platform/geodatabase/filter.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/geometry.h"
#include "platform/os/utf8.h"
#include "platform/text/bstring.h"
#include "platform/text/told.h"
#include "src/spatialindex/knnimpl.h"

namespace qiro {
namespace {

// A little more than what was computed, against rounding.
constexpr double kMargin = 1.001;

double diagonalOf(const WKSEnvelope& box) { return std::hypot(box.Width(), box.Height()); }

WKSEnvelope united(WKSEnvelope a, const WKSEnvelope& b) { return a.Union(b), a; }
WKSEnvelope shared(WKSEnvelope a, const WKSEnvelope& b) { return a.Intersect(b), a; }

class SearchExtent {
 public:
  SearchExtent(IFeatureClass* candidates, IQueryFilter* filter, const WKSEnvelope& all,
               ISpatialReference* reference, bool geodesic, Geometry_index::Cancel_tracker& tracker)
      : candidates_(candidates), filter_(filter), all_(all), reference_(reference), tracker_(tracker) {
    const auto system = coordinateSystemOf(reference);
    if (geodesic && system && system->kind() == CoordinateSystem::Kind::geographic) radians_ = system->unit();
  }

  // By a distance on every side. Degrees of longitude are shorter than those of latitude, the more so the
  // farther from the equator; near a pole every longitude is close.
  WKSEnvelope grown(WKSEnvelope box, double by) const {
    double across = by;
    if (radians_ > 0) {
      const double latitude = (std::max(std::fabs(box.YMin), std::fabs(box.YMax)) + by) * radians_;
      const double shrinking = latitude < std::numbers::pi / 2 ? std::cos(latitude) : 0;
      across = std::min(by / std::max(shrinking, 1e-9), 2 * std::numbers::pi / radians_);
    }
    box.Expand(across, by, false);
    return box;
  }

  // The extent of the first `count` features that lie inside the window whole; empty when there are fewer.
  WKSEnvelope sample(const WKSEnvelope& window, std::uint32_t count) const {
    const auto cursor = featuresIn(window);
    WKSEnvelope extent;
    std::uint32_t found = 0;
    ComPtr<IFeature> feature;
    HRESULT result;
    while (tracker_.check(), (result = cursor->NextFeature(feature.out())) == S_OK) {
      ComPtr<IGeometry> shape;
      check(feature->get_Shape(shape.out()));
      const WKSEnvelope box = envelopeOf(shape.get());
      if (box.IsEmpty() || !window.Contains(box)) continue;
      extent.Union(box);
      if (++found == count) return extent;
    }
    check(result);
    return {};
  }

  // Halves the way between a window that holds too little and one that holds enough.
  WKSEnvelope around(const WKSEnvelope& searched, const WKSEnvelope& data, std::uint32_t count) const {
    constexpr int kSteps = 16;
    WKSEnvelope enough = united(data, searched);
    WKSEnvelope tooLittle = shared(grown(searched, searched.Distance(data)), enough);
    const double tolerance =
        1e-7 * (std::fabs(data.XMin) + std::fabs(data.YMin) + std::fabs(data.XMax) + std::fabs(data.YMax));
    for (int step = 0; step < kSteps; ++step) {
      if (grown(tooLittle, kMargin * diagonalOf(tooLittle)).Contains(data)) break;
      const double between =
          std::fabs(tooLittle.XMin - enough.XMin) + std::fabs(tooLittle.YMin - enough.YMin) +
          std::fabs(tooLittle.XMax - enough.XMax) + std::fabs(tooLittle.YMax - enough.YMax);
      if (between < tolerance) break;
      const WKSEnvelope middle{
          std::midpoint(tooLittle.XMin, enough.XMin), std::midpoint(tooLittle.YMin, enough.YMin),
          std::midpoint(tooLittle.XMax, enough.XMax), std::midpoint(tooLittle.YMax, enough.YMax)};
      (sample(middle, count).IsEmpty() ? tooLittle : enough) = middle;
    }
    // Of places beside the data, too, one of these features is no farther away than the diagonal.
    return shared(grown(enough, kMargin * diagonalOf(enough)), data);
  }

 private:
  ComPtr<IFeatureCursor> featuresIn(const WKSEnvelope& window) const {
    const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
    BString idField, shapeField, clause;
    check(candidates_->get_OIDFieldName(idField.out()));
    check(candidates_->get_ShapeFieldName(shapeField.out()));
    if (filter_) check(filter_->get_WhereClause(clause.out()));
    const std::wstring fields = std::wstring(idField.view()) + L"," + std::wstring(shapeField.view());
    check(filter->put_SubFields(fields.c_str()));
    // An index lists all that it finds before the first feature comes.
    if (!window.Contains(all_)) {
      check(filter->putref_Geometry(query<IGeometry>(makeEnvelope(window, reference_)).get()));
      check(filter->put_GeometryField(shapeField.get()));
      check(filter->put_SpatialRel(qiroSpatialRelIndexIntersects));
    }
    check(filter->putref_OutputSpatialReference(shapeField.get(), reference_));
    check(filter->put_WhereClause(clause.get()));
    ComPtr<IFeatureCursor> cursor;
    check(candidates_->Search(filter.get(), VARIANT_TRUE, cursor.out()));
    return cursor;
  }

  IFeatureClass* candidates_;
  IQueryFilter* filter_;
  WKSEnvelope all_;  // the extent of the class
  ISpatialReference* reference_;
  Geometry_index::Cancel_tracker& tracker_;
  double radians_ = 0;  // in one unit, where distances are geodesic and coordinates are angles
};

// The class's extent in another reference; empty when it has none there.
WKSEnvelope extentOf(IFeatureClass* features, ISpatialReference* reference, bool geodesic) {
  ComPtr<IEnvelope> extent;
  const auto dataset = query<IGeoDataset>(features);
  if (!dataset || FAILED(dataset->get_Extent(extent.out())) || !extent) return {};
  const auto geometry = cloneOf(query<IGeometry>(extent));
  if (geodesic) {
    ComPtr<ISpatialReference> own;
    double tolerance = 0;
    geometry->get_SpatialReference(own.out());
    if (const auto known = query<ISpatialReferenceTolerance>(own)) known->get_XYTolerance(&tolerance);
    query<IEnvelope>(geometry)->Expand(100 * tolerance, 100 * tolerance, VARIANT_FALSE);
  }
  return SUCCEEDED(geometry->Project(reference)) ? envelopeOf(geometry.get()) : WKSEnvelope();
}

// Whether places of the two can be so far apart in longitude that the near way leads round the other side.
bool spanTheGlobe(const WKSEnvelope& searched, const WKSEnvelope& data, ISpatialReference* reference) {
  const auto system = coordinateSystemOf(reference);
  const auto geographic = system ? system->geographic() : nullptr;
  // A place that is no number may lie anywhere.
  if (!geographic || !std::isfinite(data.Width() + data.Height())) return true;
  Shape a = Shape::envelope(searched), b = Shape::envelope(data);
  transformed(a, *system, *geographic);
  transformed(b, *system, *geographic);
  const WKSEnvelope one = a.extent(), other = b.extent();
  const double widest = std::max({std::fabs(other.XMin - one.XMin), std::fabs(other.XMin - one.XMax),
                                  std::fabs(other.XMax - one.XMin), std::fabs(other.XMax - one.XMax)});
  return widest * geographic->unit() > 170 * std::numbers::pi / 180;
}

}  // namespace

ComPtr<IEnvelope> KNN_index_base::determine_search_extent_of_feature_class_for_knn(IFeatureClass* candidates,
                                                                                   IQueryFilter* filter,
                                                                                   IEnvelope* search_envelope,
                                                                                   unsigned int k,
                                                                                   double max_distance) {
  return knnCall([&]() -> ComPtr<IEnvelope> {
    constexpr unsigned int kMostNeighbours = 1000;  // for more, all data is as good
    if (!candidates || !search_envelope) return nullptr;
    ComPtr<ISpatialReference> reference;
    query<IGeometry>(search_envelope)->get_SpatialReference(reference.out());
    const WKSEnvelope searched = envelopeOf(search_envelope);
    const bool geodesic = is_geodesic();
    const auto system = coordinateSystemOf(reference.get());
    // Maps stretch distances, each in its own way: what is near on the ellipsoid is told in degrees.
    if (geodesic && system && system->kind() == CoordinateSystem::Kind::projected) {
      // Data without a coordinate system cannot be taken there.
      if (!coordinateSystemOf(told(candidates, &IGeoDataset::get_SpatialReference).get())) return nullptr;
      const auto globe = system->geographic();
      const auto there = spatialReferenceOf(fromUtf8(globe->wkt2()));
      const auto found = determine_search_extent_of_feature_class_for_knn(
          candidates, filter, makeEnvelope(transformed(searched, *system, *globe), there.get()).get(), k,
          max_distance);
      if (!found) return nullptr;
      return makeEnvelope(transformed(envelopeOf(found.get()), *globe, *system), reference.get());
    }
    const WKSEnvelope all = extentOf(candidates, reference.get(), geodesic);
    WKSEnvelope data = all;
    if (!geodesic && max_distance < std::numeric_limits<double>::max()) {
      WKSEnvelope reached = searched;
      reached.Expand(kMargin * max_distance, kMargin * max_distance, false);
      data.Intersect(reached);
    }
    if (data.IsEmpty() || searched.IsEmpty()) return nullptr;

    const SearchExtent extent(candidates, filter, all, reference.get(), geodesic, *impl_);
    const bool isWide = geodesic && spanTheGlobe(searched, data, reference.get());
    if (!isWide && k <= kMostNeighbours && !extent.sample(data, std::max(2 * k, kMostNeighbours)).IsEmpty()) {
      data = extent.around(searched, data, k);
    }
    return makeEnvelope(data, reference.get());
  });
}

}  // namespace qiro
