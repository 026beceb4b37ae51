#include "src/consolidation/spatialorder.h"

#include <algorithm>
#include <cmath>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/cursor.h"
#include "platform/geodatabase/filter.h"
#include "platform/geometry/geometry.h"
#include "platform/os/sortedruns.h"
#include "platform/text/bstring.h"

namespace qiro::consolidation {
namespace {

constexpr int kDepth = 27;  // finer ones change nothing in a number of 53 bits
constexpr std::uint32_t kRowsBetweenQuestions = 1000;

struct PlacedRow {
  double key;
  std::int64_t id;
};
struct ByKey {
  bool operator()(const PlacedRow& a, const PlacedRow& b) const { return a.key < b.key; }
};

// Brings the world into the unit square: evenly, and in the middle of its shorter side.
class UnitSquare {
 public:
  explicit UnitSquare(IFeatureClass& features) {
    ComPtr<IEnvelope> extent;
    double xMax = 0, yMax = 0;
    const auto dataset = query<IGeoDataset>(&features);
    if (!dataset || FAILED(dataset->get_Extent(extent.out())) || !extent) return;
    if (FAILED(extent->QueryCoords(&xMin_, &yMin_, &xMax, &yMax))) return;
    const double width = xMax > xMin_ ? xMax - xMin_ : 1, height = yMax > yMin_ ? yMax - yMin_ : 1;
    side_ = std::max(width, height);
    xOffset_ = (1 - width / side_) / 2, yOffset_ = (1 - height / side_) / 2;
  }
  double keyOf(const WKSPoint& point) const {
    return spatialCurveKey((point.X - xMin_) / side_ + xOffset_, (point.Y - yMin_) / side_ + yOffset_,
                           kDepth);
  }

 private:
  double xMin_ = 0, yMin_ = 0, side_ = 1, xOffset_ = 0, yOffset_ = 0;
};

ComPtr<IFeatureCursor> shapesOf(IFeatureClass& features) {
  BString shape;
  ComPtr<IFeatureCursor> cursor;
  const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  check(features.get_ShapeFieldName(shape.out()));
  check(filter->put_SubFields(shape));
  check(features.Search(filter.get(), VARIANT_TRUE, cursor.out()));
  return cursor;
}

}  // namespace

double spatialCurveKey(double x, double y, int depth) {
  if (x == 1 && y == 1) return 0.5;
  const bool right = x > 0.5, upper = y > 0.5;
  const int quarter = right ? (upper ? 2 : 3) : (upper ? 1 : 0);
  double key = depth == 1 ? 0.5 : spatialCurveKey(std::abs(x - 0.5) * 2, std::abs(y - 0.5) * 2, depth - 1);
  if (quarter % 2 == 1) key = 1 - key;
  key = (quarter + key - 0.5) / 4;
  return key - std::floor(key);
}

std::vector<std::int64_t> idsInSpatialOrder(IFeatureClass& features) {
  const UnitSquare square(features);
  SortedRuns<PlacedRow, ByKey> rows;
  const auto cursor = shapesOf(features);
  ComPtr<IFeature> feature;
  HRESULT next = S_OK;
  for (std::uint32_t i = 0; (next = cursor->NextFeature(feature.out())) == S_OK; ++i) {
    if (i % kRowsBetweenQuestions == 0) RunningTracker::goOn();
    ComPtr<IGeometry> geometry;
    std::int32_t id = 0;
    check(feature->get_OID(&id));
    check(feature->get_Shape(geometry.out()));
    const Shape* const shape = geometry ? shapeOf(geometry.get()) : nullptr;
    rows.add({shape && !shape->xy.empty() ? square.keyOf(shape->xy.front()) : 0, id});
  }
  check(next);
  std::vector<std::int64_t> ids;
  ids.reserve(rows.size());
  rows.inOrder([&](const PlacedRow& row) { ids.push_back(row.id); });
  return ids;
}

}  // namespace qiro::consolidation
