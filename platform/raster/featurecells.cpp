/*
 * Turns the features of a class into a block of cells with numbers, on demand. For each window a
 * spatial search finds the features around it, their shapes are brought into the cells' coordinate
 * system and burnt in ascending order of their keys, so that the last one wins. On request the
 * same shapes are burnt again in the opposite order, and the two results are compared cell by cell
 * to tell where different numbers overlap. That answer belongs to the block read last.
 */
#include "platform/raster/featurecells.h"

#include <algorithm>
#include <map>

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/losses.h"
#include "platform/geodatabase/cursor.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/rowkey.h"
#include "platform/geodatabase/table.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/operations.h"
#include "platform/geometry/shownarea.h"
#include "platform/geometry/spatialreferenceenvironment.h"
#include "platform/raster/rasterengine.h"
#include "platform/text/errortext.h"
#include "platform/text/told.h"

namespace qiro {

FeatureCells::FeatureCells(ComPtr<IFeatureClass> features, ComPtr<ISpatialFilter> filter,
                           const raster::Layout& layout, ComPtr<ISpatialReference> reference, Number number)
    : features_(std::move(features)),
      filter_(std::move(filter)),
      layout_(layout),
      reference_(std::move(reference)),
      number_(std::move(number)) {
  ComPtr<ISpatialReference> own;
  // Only the grid of the given layout is kept; the numbers need 32 signed bits, because kNone is
  // -1.
  layout_.type = PixelS32, layout_.bands = 1, layout_.noData = kNone;
  check(filter_->put_SpatialRel(qiroSpatialRelEnvelopeIntersects));
  check(query<IFilterExtended>(filter_)->put_FilterTolerance(kAsCompared));
  check(query<IGeoDataset>(features_)->get_SpatialReference(own.out()));
  reference_ =
      asItLies(reference_.get(), layout_.grid.extent());  // world grids often run from 0 to 360 degrees
  isProjected_ = !isSameSystem(own.get(), reference_.get());
  const auto from = coordinateSystemOf(own.get()), to = coordinateSystemOf(reference_.get());
  if (from && to) demandWay(*from, *to);
}

// A feature may reach to places that the cells' coordinate system cannot show, as a country does that has
// islands in another ocean. Then what lies among the cells is all of it that counts; if they reach to such places
// themselves, what their map shows.
Shape FeatureCells::shapeAmongCells(const ComPtr<IGeometry>& shape) const {
  // Shapes of the same system are copied as they are. Others are projected as a clone, so that the
  // feature's own geometry keeps its coordinates for the second attempt below.
  const Shape& whole = *shapeOf(shape.get());
  if (!isProjected_) return whole;
  const auto shown = cloneOf(shape);
  if (SUCCEEDED(project(shown.get(), reference_.get(), kAsCompared))) return *shapeOf(shown.get());
  // The failure is dealt with here, so its error object must not stay behind for a later call to
  // report.
  SetErrorInfo(0, nullptr);

  const auto own = told(shape, &IGeometry::get_SpatialReference);
  const auto from = coordinateSystemOf(own.get()), to = coordinateSystemOf(reference_.get());
  try {
    // The block's whole raster extent is taken back into the features' system, the shape is cut
    // there, and only the remaining part is transformed.
    const Shape cells = shownExtent(layout_.grid.extent(), *to, *from);
    Shape part = intersectionOf(whole, cells, whole.dimension());
    transformed(part, *from, *to, kAsCompared);
    return part;
  } catch (const Failure&) {
    return shownArea(whole, *from, *to);
  }
}

// A damaged shape costs its own cells alone.
void FeatureCells::leaveOut(IFeature& feature) {
  const std::int64_t id = keyOf(feature);
  const std::wstring reason(takeErrorText().view());
  // Neighbouring blocks find the same feature again, so the set of keys keeps it from being told
  // twice.
  if (!leftOut_.insert(id).second) return;
  const Losses cells(std::wstring(told(features_, &IDataset::get_Name).view()));
  Losses::tell(L"feature " + std::to_wstring(id) + L" is left out. " + reason);
}

void FeatureCells::read(std::int32_t, const raster::Window& window, void* cells) {
  const raster::CellGrid& all = layout_.grid;
  raster::CellGrid grid = all;
  // Rows count downwards from yMax, columns to the right from xMin.
  grid.xMin += window.column * all.cellX, grid.yMax -= window.row * all.cellY;
  grid.columns = window.columns, grid.rows = window.rows;
  auto* const numbers = static_cast<std::int32_t*>(cells);
  // Burning changes only the cells that a shape covers, so the others need kNone beforehand, also
  // where no feature is found.
  std::fill_n(numbers, window.cells(), kNone);
  // Without this, isShared would answer from the block before when this one has no overlap to
  // examine.
  winners_.clear();

  // The map sorts by key, whatever order the cursor has; this is what lets the greatest object id
  // win.
  std::map<std::int64_t, raster::NumberedShape> found;
  ComPtr<IFeatureCursor> cursor;
  ComPtr<IFeature> feature;
  check(filter_->putref_Geometry(query<IGeometry>(makeEnvelope(grid.extent(), reference_.get())).get()));
  check(features_->Search(filter_.get(), VARIANT_TRUE, cursor.out()));
  HRESULT next = S_OK;
  while ((next = cursor->NextFeature(feature.out())) == S_OK) {
    ComPtr<IGeometry> shape;
    const std::int32_t number = number_(*feature);
    if (number < 0) continue;
    const HRESULT read = feature->get_Shape(shape.out());
    // Only E_FAIL counts as a damaged shape. Any other failure goes to check, and a feature with a
    // null shape is passed over.
    if (read == E_FAIL)
      leaveOut(*feature);
    else if (check(read), shape)
      found.insert_or_assign(keyOf(*feature), raster::NumberedShape{shapeAmongCells(shape), number});
  }
  // The loop also ends on an error, which must not pass for the end of the features.
  check(next);
  if (found.empty()) return;
  std::vector<raster::NumberedShape> shapes;
  for (auto& [id, shape] : found) shapes.push_back(std::move(shape));
  raster::engine().burn(grid, shapes, numbers);
  if (findsShared_ && shapes.size() > 1) findSharedCells(grid, shapes, numbers);
}

// The last shape wins a cell, so two of different numbers share those where another one wins in the opposite order. Where
// several have one number they have to lie side by side in that order.
void FeatureCells::findSharedCells(const raster::CellGrid& grid, std::vector<raster::NumberedShape>& shapes,
                                   const std::int32_t* cells) {
  const auto burn = [&](std::vector<std::int32_t>& winners) {
    winners.assign(static_cast<std::size_t>(grid.rows) * static_cast<std::size_t>(grid.columns), kNone);
    raster::engine().burn(grid, shapes, winners.data());
  };
  std::set<std::int32_t> numbers;
  for (const raster::NumberedShape& shape : shapes) numbers.insert(shape.number);
  if (numbers.size() < 2) return;
  // With all numbers different, the order already burnt will do, which saves one burning.
  if (numbers.size() == shapes.size()) {
    winners_.assign(cells, cells + static_cast<std::ptrdiff_t>(grid.rows) * grid.columns);
  } else {
    // Take shapes numbered 5, 7, 5 over one cell: 5 wins in both directions and the overlap stays
    // hidden. Sorted as 5, 5, 7, the cell gets 7, and reversed it gets 5, so it is shared.
    std::ranges::sort(shapes, {}, &raster::NumberedShape::number);
    burn(winners_);
  }
  std::ranges::reverse(shapes);
  burn(winnersTheOtherWay_);
}

}  // namespace qiro
