// The extent of rasters that are saved: clipped to an area, aligned to the grid of a snap raster.
#include <cmath>

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/spatialreference.h"
#include "platform/raster/cellgrid.h"
#include "platform/raster/lossesonmap.h"
#include "platform/raster/onmap.h"
#include "platform/raster/rasterutil.h"
#include "qiro/toolbase/givenextent.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

constexpr double kLastCell = 0.8;  // a last cell counts when at least a fifth of it is there

struct Cells {
  double x = 0, y = 0;
};

HRESULT readCells(IPnt* size, Cells& cells) {
  if (!size) return E_FAIL;
  RETURN_IF_FAILED(size->get_X(&cells.x));
  RETURN_IF_FAILED(size->get_Y(&cells.y));
  return cells.x > 0 && cells.y > 0 ? S_OK : reportError(E_INVALIDARG, L"A cell size must be above 0.");
}

HRESULT meanCells(IRasterProps& raster, Cells& cells) {
  ComPtr<IPnt> size;
  RETURN_IF_FAILED(raster.get_MeanCellSize(size.out()));
  return readCells(size.get(), cells);
}

// So many cells, counted from a part of one on; never none.
HRESULT count(double length, double cell, double added, std::int32_t& cells) {
  const double whole = std::trunc(length / cell + added);
  if (!(whole < std::numeric_limits<std::int32_t>::max()))
    return reportError(E_INVALIDARG, L"The extent has too many cells of this size.");
  cells = std::max(static_cast<std::int32_t>(whole), 1);
  return S_OK;
}

HRESULT putGrid(IRasterProps& raster, const WKSEnvelope& box, ISpatialReference* reference,
                std::int32_t columns, std::int32_t rows) {
  RETURN_IF_FAILED(raster.put_Width(columns));
  RETURN_IF_FAILED(raster.put_Height(rows));
  return raster.putref_Extent(makeEnvelope(box, reference).get());
}

HRESULT extentOf(IRasterProps& raster, WKSEnvelope& box, ComPtr<ISpatialReference>& reference) {
  ComPtr<IEnvelope> extent;
  RETURN_IF_FAILED(raster.get_Extent(extent.out()));
  RETURN_IF_FAILED(raster.get_SpatialReference(reference.out()));
  box = envelopeOf(extent.get());
  return S_OK;
}

// The part of a raster inside an extent. Around the earth the raster goes on where it ends, so the part may lie on both
// sides of that. One as wide as the map is the raster as it lies.
WKSEnvelope partIn(const WKSEnvelope& extent, ISpatialReference* reference, const WKSEnvelope& box,
                   double cell) {
  WKSEnvelope part = box;
  part.Intersect(extent);
  const double turn = raster::turnOf(coordinateSystemOf(reference).get());
  if (part.IsEmpty() || !std::isfinite(turn)) return part;
  for (const double side : {-turn, turn}) {
    WKSEnvelope next = box;
    next.Move(side, 0);
    next.Intersect(extent);
    if (next.Width() > cell / 2) part.Union(next);
  }
  return part.Width() < turn * (1 - 1e-9) ? part : WKSEnvelope{box.XMin, part.YMin, box.XMax, part.YMax};
}

// The part of the raster inside the area, from whole cells on; false when they do not meet. The caller's area
// stays as it is: it may serve for the next raster.
HRESULT clipTo(IEnvelope* area, ISpatialReference* reference, const Cells& cells, WKSEnvelope& box,
               bool& meets) {
  WKSEnvelope part = partIn(extentOver(area, reference, box), reference, box, cells.x);
  meets = !part.IsEmpty();
  if (!meets) return S_OK;
  part.XMin = box.XMin + raster::wholeStepsBelow(part.XMin - box.XMin, cells.x) * cells.x;
  part.YMax = box.YMax - raster::wholeStepsBelow(box.YMax - part.YMax, cells.y) * cells.y;
  meets = part.XMin < part.XMax && part.YMin < part.YMax;
  box = part;
  return S_OK;
}

HRESULT projectTo(ISpatialReference* target, ComPtr<ISpatialReference>& reference, Cells& cells,
                  WKSEnvelope& box) {
  const auto from = coordinateSystemOf(reference.get()), to = coordinateSystemOf(target);
  reference = target;
  if (!from || !to || from->sameAs(*to)) return S_OK;
  return answer([&] {
    const raster::OnMap there(box, *from, *to);
    cells.x = cells.y = there.cellSize(cells.x, cells.y);
    box = raster::withRoomFor(there.extent(), cells.x, cells.y);
  });
}

// Beyond 180 degrees a place has several numbers. The raster gets those by which its extent was asked for.
WKSEnvelope inNumbersOf(IEnvelope* area, ISpatialReference* ofData, ISpatialReference* reference,
                        WKSEnvelope box) {
  const double turn = raster::turnOf(coordinateSystemOf(reference).get());
  const WKSEnvelope asked = envelopeOf(placedExtent(area, ofData, reference).get());
  if (!std::isfinite(turn) || asked.IsEmpty() || isAsWideAsMap(asked, reference)) return box;
  const double apart = (asked.XMin + asked.XMax - box.XMin - box.XMax) / 2;
  box.Move(std::round(apart / turn) * turn, 0);
  return box;
}

// The grid of a snap raster in a reference. With `keep` the snap raster itself is brought there.
HRESULT snapGrid(IRasterProps& snap, ISpatialReference* reference, bool keep, Cells& cells,
                 WKSEnvelope& box) {
  ComPtr<ISpatialReference> own;
  RETURN_IF_FAILED(meanCells(snap, cells));
  RETURN_IF_FAILED(extentOf(snap, box, own));
  if (!reference) return S_OK;
  RETURN_IF_FAILED(projectTo(reference, own, cells, box));
  if (!keep) return S_OK;
  std::int32_t columns = 0, rows = 0;
  RETURN_IF_FAILED(count(box.Width(), cells.x, 0.99, columns));
  RETURN_IF_FAILED(count(box.Height(), cells.y, 0.99, rows));
  box.XMax = box.XMin + columns * cells.x, box.YMax = box.YMin + rows * cells.y;
  RETURN_IF_FAILED(snap.putref_SpatialReference(reference));
  return putGrid(snap, box, reference, columns, rows);
}

// Whether a part that lies across the ends of the raster's map lies across those of the other one, too: then it is as
// wide as that.
bool isTorn(const WKSEnvelope& part, const WKSEnvelope& all, ISpatialReference* reference,
            ISpatialReference* target) {
  const auto from = coordinateSystemOf(reference), to = coordinateSystemOf(target);
  if (!from || !to || (part.XMin >= all.XMin && part.XMax <= all.XMax)) return false;
  return raster::OnMap(part, *from, *to).isTorn();
}

}  // namespace

HRESULT GPFunctionBase::SetClipArea(IRaster* raster, IEnvelope* area, IPnt* cellSize,
                                    ISpatialReference* target) {
  const auto properties = query<IRasterProps>(raster);
  if (!properties) return E_FAIL;
  if (!area && !cellSize && !target) return S_OK;
  Cells cells;
  WKSEnvelope box;
  ComPtr<ISpatialReference> reference;
  RETURN_IF_FAILED(cellSize ? readCells(cellSize, cells) : meanCells(*properties, cells));
  RETURN_IF_FAILED(extentOf(*properties, box, reference));
  box = raster::withRoomFor(box, cells.x, cells.y);
  raster::CellGrid part = raster::CellGrid::ofSize(box, cells.x, cells.y);
  const auto own = coordinateSystemOf(reference.get());
  if (area) {
    bool meets = false, torn = false;
    const WKSEnvelope all = box;
    RETURN_IF_FAILED(clipTo(area, reference.get(), cells, box, meets));
    if (!meets) return S_FALSE;
    part = raster::CellGrid::ofSize(box, cells.x, cells.y);
    RETURN_IF_FAILED(answer([&] { torn = isTorn(box, all, reference.get(), target); }));
    if (torn) box.XMin = all.XMin, box.XMax = all.XMax;
  }
  if (target) {
    const auto ofData = reference;
    RETURN_IF_FAILED(projectTo(target, reference, cells, box));
    if (area) box = inNumbersOf(area, ofData.get(), target, box);
    RETURN_IF_FAILED(properties->putref_SpatialReference(target));
  }
  std::int32_t columns = 0, rows = 0;
  RETURN_IF_FAILED(count(box.Width(), cells.x, kLastCell, columns));
  RETURN_IF_FAILED(count(box.Height(), cells.y, kLastCell, rows));
  const raster::CellGrid there{box.XMin, box.YMax, cells.x, cells.y, columns, rows};
  RETURN_IF_FAILED(
      answer([&] { raster::tellGrown(part, own.get(), there, coordinateSystemOf(reference.get()).get()); }));
  return putGrid(*properties, there.extent(), reference.get(), columns, rows);
}

HRESULT GPFunctionBase::SetClipArea(IRaster* raster, IEnvelope* area, ISpatialReference* target) {
  return SetClipArea(raster, area, nullptr, target);
}

HRESULT GPFunctionBase::SnapRaster(IRaster* raster, IRaster* snapRaster, IEnvelope* area,
                                   ISpatialReference* target) {
  const auto properties = query<IRasterProps>(raster), snap = query<IRasterProps>(snapRaster);
  if (!snap) return S_OK;
  if (!properties) return E_FAIL;
  RETURN_IF_FAILED(SetClipArea(raster, area, nullptr, target));
  Cells cells, steps;
  WKSEnvelope box, grid;
  ComPtr<ISpatialReference> reference;
  RETURN_IF_FAILED(meanCells(*properties, cells));
  RETURN_IF_FAILED(extentOf(*properties, box, reference));
  RETURN_IF_FAILED(snapGrid(*snap, target ? target : reference.get(), target != nullptr, steps, grid));
  box.XMin = grid.XMin + raster::wholeStepsBelow(box.XMin - grid.XMin, steps.x) * steps.x;
  box.YMin = grid.YMin + raster::wholeStepsBelow(box.YMin - grid.YMin, steps.y) * steps.y;
  std::int32_t columns = 0, rows = 0;
  RETURN_IF_FAILED(count(raster::wholeStepsAbove(box.Width(), cells.x), 1, 0, columns));
  RETURN_IF_FAILED(count(raster::wholeStepsAbove(box.Height(), cells.y), 1, 0, rows));
  box.XMax = box.XMin + columns * cells.x, box.YMax = box.YMin + rows * cells.y;
  return putGrid(*properties, box, reference.get(), columns, rows);
}

}  // namespace qiro
