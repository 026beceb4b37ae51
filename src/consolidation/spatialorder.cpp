#include "src/consolidation/spatialorder.h"

#include <algorithm>
#include <cmath>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/cursor.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/rowkey.h"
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

// Folded in its middle, the square lies on each of its quarters: from outside in it is found which these are, and
// from inside out where on the curve that is. Keys are fractions of 2^64, which begin anew as the curve does.
double spatialCurveKey(double x, double y, int depth) {
  std::uint64_t rights = 0, uppers = 0;
  for (int i = 0; i < depth; ++i) {
    rights = rights << 1 | (x > 0.5), uppers = uppers << 1 | (y > 0.5);
    x = std::abs(x - 0.5) * 2, y = std::abs(y - 0.5) * 2;
  }
  constexpr std::uint64_t kHalf = 1ULL << 63;
  std::uint64_t key = kHalf;
  for (int i = 0; i < depth; ++i, rights >>= 1, uppers >>= 1) {
    const std::uint64_t quarter = (rights & 1) * 3 ^ (uppers & 1);
    const std::uint64_t isBackwards = quarter & 1;
    key = ((key ^ (0 - isBackwards)) >> 2) + (quarter << 62) - (kHalf >> 2);
  }
  return std::ldexp(static_cast<double>(key), -64);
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
    check(feature->get_Shape(geometry.out()));
    const Shape* const shape = geometry ? shapeOf(geometry.get()) : nullptr;
    rows.add({shape && !shape->xy.empty() ? square.keyOf(shape->xy.front()) : 0, keyOf(*feature)});
  }
  check(next);
  std::vector<std::int64_t> ids;
  ids.reserve(rows.size());
  rows.inOrder([&](const PlacedRow& row) { ids.push_back(row.id); });
  return ids;
}

}  // namespace qiro::consolidation
