#include "platform/raster/featurecells.h"

#include <algorithm>

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/geodatabase/cursor.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/rowkey.h"
#include "platform/geodatabase/table.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/spatialreferenceenvironment.h"
#include "platform/raster/analysisutil.h"
#include "platform/raster/rasterengine.h"

namespace qiro {

FeatureCells::FeatureCells(ComPtr<IFeatureClass> features, ComPtr<ISpatialFilter> filter,
                           const raster::Layout& layout, ComPtr<ISpatialReference> reference, Number number)
    : features_(std::move(features)),
      filter_(std::move(filter)),
      layout_(layout),
      reference_(std::move(reference)),
      number_(std::move(number)) {
  ComPtr<ISpatialReference> own;
  layout_.type = PixelS32, layout_.bands = 1, layout_.noData = kNone;
  check(filter_->put_SpatialRel(qiroSpatialRelEnvelopeIntersects));
  check(query<IGeoDataset>(features_)->get_SpatialReference(own.out()));
  reference_ = asItLies(reference_.get(), layout_.grid.extent());  // world grids often run from 0 to 360 degrees
  isProjected_ = !GEOUTIL_IsRasterSpatialRefCompatiable(own.get(), reference_.get()) ||
                 !isSameSystem(own.get(), reference_.get());
  if (!isProjected_ && query<IGeographicCoordinateSystem>(own)) system_ = coordinateSystemOf(own.get());
}

// A feature may reach to places that the cells' coordinate system cannot show, as a country does that has
// islands in another ocean. Then what lies around the cells is all of it that counts.
Shape FeatureCells::shapeAmongCells(const ComPtr<IGeometry>& shape) const {
  if (!isProjected_) {
    const Shape& own = *shapeOf(shape.get());
    return system_ ? mendedAt180(own, *system_).value_or(own) : own;
  }
  const auto shown = cloneOf(shape);
  if (SUCCEEDED(project(shown.get(), reference_.get(), kAsCompared))) return *shapeOf(shown.get());
  SetErrorInfo(0, nullptr);

  constexpr double kMargin = 1.5;  // edges that are straight in one system are bent in the other
  const auto around = makeEnvelope(layout_.grid.extent(), reference_.get());
  ComPtr<ISpatialReference> own;
  check(shape->get_SpatialReference(own.out()));
  check(query<IGeometry>(around)->Project(own.get()));
  check(around->Expand(kMargin, kMargin, VARIANT_TRUE));
  check(query<ITopologicalOperator>(shown)->Clip(around.get()));
  check(project(shown.get(), reference_.get(), kAsCompared));
  return *shapeOf(shown.get());
}

struct FeatureCells::Found {
  std::int64_t id;
  raster::NumberedShape shape;
};

// `onlyOutgrown`: those that reach farther than their box once they are mended.
void FeatureCells::find(const WKSEnvelope& box, bool onlyOutgrown, std::vector<Found>& found) {
  ComPtr<IFeatureCursor> cursor;
  ComPtr<IFeature> feature;
  check(filter_->putref_Geometry(query<IGeometry>(makeEnvelope(box, reference_.get())).get()));
  check(features_->Search(filter_.get(), VARIANT_TRUE, cursor.out()));
  HRESULT next = S_OK;
  while ((next = cursor->NextFeature(feature.out())) == S_OK) {
    ComPtr<IEnvelope> extent;
    ComPtr<IGeometry> shape;
    if (onlyOutgrown) {
      check(feature->get_Extent(extent.out()));
      const WKSEnvelope own = envelopeOf(extent.get());
      if (boxWhenMended(own, *system_).Width() == own.Width()) continue;
    }
    const std::int32_t number = number_(*feature);
    if (number < 0) continue;
    check(feature->get_Shape(shape.out()));
    if (shape) found.push_back({keyOf(*feature), {shapeAmongCells(shape), number}});
  }
  check(next);
}

void FeatureCells::read(std::int32_t, const raster::Window& window, void* cells) {
  const raster::CellGrid& all = layout_.grid;
  raster::CellGrid grid = all;
  grid.xMin += window.column * all.cellX, grid.yMax -= window.row * all.cellY;
  grid.columns = window.columns, grid.rows = window.rows;
  auto* const numbers = static_cast<std::int32_t*>(cells);
  std::fill_n(numbers, window.cells(), kNone);

  std::vector<Found> found;
  const WKSEnvelope box = grid.extent();
  find(box, false, found);
  // Polygons that go around the globe in their own numbers all cross its middle.
  if (system_) find({0, box.YMin, 0, box.YMax}, true, found);
  if (found.empty()) return;
  std::ranges::sort(found, {}, &Found::id);
  std::vector<raster::NumberedShape> shapes;
  for (Found& one : found) shapes.push_back(std::move(one.shape));
  raster::engine().burn(grid, shapes, numbers);
}

}  // namespace qiro
