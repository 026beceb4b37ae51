// Cell sizes of outputs, and extents that hold whole cells.
#include "platform/com/createinstance.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/rastervalues.h"
#include "platform/gp/valuetext.h"
#include "platform/raster/analysisutil.h"
#include "platform/raster/cellgrid.h"
#include "platform/raster/onmap.h"
#include "platform/text/numbers.h"
#include "qiro/outputs/inputshapes.h"
#include "qiro/outputs/rasters.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// Settles the cell size of outputs and makes extents hold a whole number of cells. The first half
// fills a tool's cell size parameter and leaves it alone when it is both altered and filled. The
// second half works on extents: it takes or derives a cell size, then moves the sides to the grid
// of a snap raster or by half cells. A snap raster's grid is brought into the reference of the
// extent first, since origin, step and sides must share one unit before steps are counted. Sizes
// that are not above 0 are turned away before they are stored or divided by.
constexpr double kCellsOfShorterSide = 250;
constexpr double kMostCells = 1000;

// A side of no length does not count; of a point there is no cell size.
double defaultCellSize(const WKSEnvelope& extent, bool limited) {
  // With the limit, 1000 by 500 gives 500 / 250 = 2, which makes 500 cells along the longer side
  // and stands. 10000 by 500 also gives 2, but that makes 5000 cells, so the size becomes 10000 /
  // 1000 = 10. The test for 0 comes first because the second one divides by the size.
  double size = extent.MinDimension() / kCellsOfShorterSide;
  if (size == 0 || (limited && extent.MaxDimension() / size > kMostCells))
    size = extent.MaxDimension() / kMostCells;
  return GetRounded(size, 2);
}

// The grid that outputs are aligned to, in the reference of an extent.
struct SnapGrid {
  double x = 0, y = 0;  // a corner of cells
  // The step along both axes; it stays 0 until snapGridOf has read a raster.
  double cell = 0;

  // With origin 10, cell 30 and value 75, the distance of 65 holds 2 whole steps, so the line at
  // 70 is the answer.
  double below(double origin, double value) const {
    return origin + raster::wholeStepsBelow(value - origin, cell) * cell;
  }
};

HRESULT snapGridOf(IRaster* snapRaster, ISpatialReference* reference, SnapGrid& grid) {
  const auto properties = query<IRasterProps>(snapRaster);
  ComPtr<IEnvelope> extent;
  ComPtr<ISpatialReference> own;
  ComPtr<IPnt> cell;
  if (!properties) return E_FAIL;
  RETURN_IF_FAILED(properties->get_SpatialReference(own.out()));
  RETURN_IF_FAILED(properties->get_Extent(extent.out()));
  RETURN_IF_FAILED(properties->get_MeanCellSize(cell.out()));
  RETURN_IF_FAILED(cell->get_X(&grid.cell));
  const auto from = coordinateSystemOf(own.get()), to = coordinateSystemOf(reference);
  WKSEnvelope box = envelopeOf(extent.get());
  // Step and corner are converted together, and only between two known, different systems.
  // Otherwise the numbers are used as they stand.
  if (from && to && !from->sameAs(*to)) {
    RETURN_IF_FAILED(answer([&] {
      const raster::OnMap there(box, *from, *to);
      grid.cell = there.cellSize(grid.cell, grid.cell);
      box = there.extent();
    }));
  }
  grid.x = box.XMin, grid.y = box.YMin;
  // Callers count steps of this size, so a grid without a positive step is a failure.
  return grid.cell > 0 ? S_OK : E_FAIL;
}

}  // namespace

void GetDefaultCellSize(IArray* parameters, std::int32_t extentIndex, std::int32_t cellSizeIndex,
                        IGPEnvironmentManager* environments) {
  const auto parameter = elementAt<IGPParameter>(parameters, cellSizeIndex);
  if (!parameter || !environments) return;
  VARIANT_BOOL altered = VARIANT_FALSE;
  ComPtr<IGPValue> value;
  parameter->get_Altered(&altered);
  GPFunctionBase::UnpackGPValue(parameters, cellSizeIndex, value.out());
  // A value that is filled but not altered is an earlier default and is worked out again, so that
  // it follows a changed extent.
  if (altered && isFilled(value.get())) return;

  double size = 0;
  // The environment's cell size wins over the extent, which is then not even read.
  if (const auto setting = GPFunctionBase::GetCellsize(environments)) {
    setting->get_X(&size);
  } else {
    ComPtr<IGPValue> area;
    ComPtr<IEnvelope> extent;
    GPFunctionBase::UnpackGPValue(parameters, extentIndex, area.out());
    if (!isFilled(area.get()) || FAILED(GetExtent(environments, area.get(), extent.out())) || !extent) return;
    size = defaultCellSize(envelopeOf(extent.get()), true);
  }
  const auto made = create<IGPCellSize>(CLSID_GPCellSize);
  if (!(size > 0) || !made || FAILED(made->put_CellSize(Variant(size)))) return;
  GPFunctionBase::PackGPValue(query<IGPValue>(made).get(), parameters, cellSizeIndex);
  // Marks the value as a default, so that the test for altered above lets a later call replace it.
  if (const auto edit = query<IGPParameterEdit>(parameter)) edit->put_Altered(VARIANT_FALSE);
}

void GPFunctionBase::UpdateCellSize(std::int32_t index, IArray* parameters, IEnvelope* extent, IPnt* cellSize,
                                    ISpatialReference* fromReference, ISpatialReference* toReference,
                                    IGPMessages*) {
  ComPtr<IGPValue> value;
  VARIANT_BOOL altered = VARIANT_FALSE;
  if (!cellSize || FAILED(UnpackGPValue(parameters, index, value.out())) || !value ||
      FAILED(GetAltered(parameters, index, &altered)) || (altered && isFilled(value.get())))
    return;
  double x = 0, y = 0;
  cellSize->get_X(&x);
  cellSize->get_Y(&y);
  // The size is in units of the first reference. When either reference is missing it is taken over
  // unconverted.
  if (fromReference && toReference && !GEOUTIL_IsRasterSpatialRefCompatiable(fromReference, toReference))
    ProjectCellSize(extent, toReference, x, y);
  if (!(x > 0 && y > 0)) return;
  // A value with room for one number gets the finer side: 10 by 20 is stored as 10.
  if (const auto single = query<IGPCellSize>(value)) {
    single->put_CellSize(Variant(std::min(x, y)));
  } else if (const auto both = query<IGPCellSizeXY>(value)) {
    both->put_X(x);
    both->put_Y(y);
  }
}

HRESULT GetCellsizeAndExtentBase(double cellSize, IEnvelope* extent, int mode,
                                 IGPEnvironmentManager* environments, double* outCellSize,
                                 IEnvelope** outExtent) {
  if (!extent || !outCellSize || !outExtent) return E_POINTER;
  *outExtent = nullptr;
  ComPtr<ISpatialReference> reference;
  RETURN_IF_FAILED(query<IGeometry>(extent)->get_SpatialReference(reference.out()));
  WKSEnvelope box = envelopeOf(extent);
  const auto snapRaster = GPFunctionBase::GetOutputSnapRaster(environments);
  SnapGrid grid;
  // Without a snap raster the grid stays at 0 and is not used below.
  if (snapRaster) RETURN_IF_FAILED(snapGridOf(snapRaster.get(), reference.get(), grid));

  // The caller asks for a derived size by passing 0 or less. The size from the extent has no limit
  // on the longer side here.
  if (!(cellSize > 0)) cellSize = snapRaster ? grid.cell : defaultCellSize(box, false);
  if (!(cellSize > 0)) return reportError(E_FAIL, L"A point has no cell size. Give one, or a larger extent.");
  if (snapRaster) {
    // Counts in output cells, not in steps of the snap grid. With grid lines every 30 from 0, a
    // box from 40 to 100 and cells of 20, the lower side goes to 30, the width of 70 needs 4
    // cells, and the upper side lands on 110.
    const auto above = [&](double from, double to) {
      return from + raster::wholeStepsAbove(to - from, cellSize) * cellSize;
    };
    // The lower sides must move first, because the upper ones are counted from them.
    box.XMin = grid.below(grid.x, box.XMin), box.YMin = grid.below(grid.y, box.YMin);
    box.XMax = above(box.XMin, box.XMax), box.YMax = above(box.YMin, box.YMax);
  } else {
    // Bit 1 moves the lower left corner out, bit 2 the upper right. With cells of 10 and mode 3, 0
    // to 100 becomes -5 to 105, which is 11 cells. With a snap raster the mode has no effect.
    const double half = cellSize / 2;
    if (mode & 1) box.XMin -= half, box.YMin -= half;
    if (mode & 2) box.XMax += half, box.YMax += half;
  }
  // The caller's extent keeps its coordinates; the clone carries the new ones.
  const auto result = cloneOf(ComPtr<IEnvelope>(extent));
  if (!result) return E_FAIL;
  RETURN_IF_FAILED(result->PutWKSCoords(box));
  *outCellSize = cellSize;
  return result.copyTo(outExtent);
}

HRESULT SnapExtentToCell(IEnvelope* extent, WKSPoint cell, bool shiftHalf) {
  WKSEnvelope box = envelopeOf(extent);
  if (!extent || box.IsEmpty()) return E_POINTER;
  // Only the lower left corner is shifted, since the upper sides are set again from the cell
  // counts. Without the shift, a side of no length first gets half a cell so that there is
  // something to count.
  if (shiftHalf) {
    box.XMin -= cell.X / 2, box.YMin -= cell.Y / 2;
  } else {
    if (box.Width() == 0) box.XMax = box.XMin + cell.X / 2;
    if (box.Height() == 0) box.YMax = box.YMin + cell.Y / 2;
  }
  // The count reads the extent object and not the local box, so the box has to be written before
  // it and once more after it.
  RETURN_IF_FAILED(extent->PutWKSCoords(box));
  std::int32_t rows = 0, columns = 0;
  GEOUTIL_GetRowColCountFromExtentCellSize(extent, cell.X, cell.Y, &rows, &columns);
  box.XMax = box.XMin + columns * cell.X, box.YMax = box.YMin + rows * cell.Y;
  RETURN_IF_FAILED(extent->PutWKSCoords(box));
  // A count of 0 leaves no area. The extent has already been changed when this failure is
  // returned.
  return box.Area() == 0 ? E_FAIL : S_OK;
}

}  // namespace qiro
