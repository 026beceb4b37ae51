#include "platform/raster/featurecells.h"

#include <algorithm>

#include "platform/com/answer.h"
#include "platform/geodatabase/cursor.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/table.h"
#include "platform/geometry/geometry.h"
#include "platform/raster/rasterengine.h"
#include "platform/text/bstring.h"

namespace qiro {

FeatureCells::FeatureCells(ComPtr<IFeatureClass> features, ComPtr<ISpatialFilter> filter,
                           const raster::Layout& layout, ComPtr<ISpatialReference> reference, Number number)
    : features_(std::move(features)),
      filter_(std::move(filter)),
      layout_(layout),
      reference_(std::move(reference)),
      number_(std::move(number)) {
  BString shapeField;
  layout_.type = PixelS32, layout_.bands = 1, layout_.noData = kNone;
  check(features_->get_ShapeFieldName(shapeField.out()));
  check(filter_->put_SpatialRel(qiroSpatialRelEnvelopeIntersects));
  check(filter_->putref_OutputSpatialReference(shapeField, reference_.get()));
}

void FeatureCells::read(std::int32_t, const raster::Window& window, void* cells) {
  const raster::CellGrid& all = layout_.grid;
  raster::CellGrid grid = all;
  grid.xMin += window.column * all.cellX, grid.yMax -= window.row * all.cellY;
  grid.columns = window.columns, grid.rows = window.rows;
  auto* const numbers = static_cast<std::int32_t*>(cells);
  std::fill_n(numbers, window.cells(), kNone);

  struct Found {
    std::int32_t id;
    raster::NumberedShape shape;
  };
  std::vector<Found> found;
  ComPtr<IFeatureCursor> cursor;
  ComPtr<IFeature> feature;
  check(filter_->putref_Geometry(query<IGeometry>(makeEnvelope(grid.extent(), reference_.get())).get()));
  check(features_->Search(filter_.get(), VARIANT_TRUE, cursor.out()));
  HRESULT next = S_OK;
  while ((next = cursor->NextFeature(feature.out())) == S_OK) {
    const std::int32_t number = number_(*feature);
    ComPtr<IGeometry> shape;
    std::int32_t id = 0;
    if (number < 0) continue;
    check(feature->get_Shape(shape.out()));
    check(feature->get_OID(&id));
    if (shape) found.push_back({id, {*shapeOf(shape.get()), number}});
  }
  check(next);
  if (found.empty()) return;
  std::ranges::sort(found, {}, &Found::id);
  std::vector<raster::NumberedShape> shapes;
  for (Found& one : found) shapes.push_back(std::move(one.shape));
  raster::engine().burn(grid, shapes, numbers);
}

}  // namespace qiro
