/*
 * Works out how cells lie over an extent: how many fit, whether two grids share their lines, and
 * what a grid becomes in another coordinate system. Distances are turned into steps of a cell and
 * compared with a small tolerance, as quotients of doubles rarely come out whole. Projecting a
 * grid goes through ofSize, and that through withRoomFor.
 */
#include "platform/raster/cellgrid.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "platform/raster/onmap.h"

namespace qiro::raster {
namespace {

constexpr double kTolerance = 1e-8;  // of a step
constexpr double kAligned = 1e-3;    // of a cell

}  // namespace

double turnOf(const CoordinateSystem* system) {
  const bool isGeographic = system && system->kind() == CoordinateSystem::Kind::geographic;
  // With a unit of pi / 180 this is 360.
  return isGeographic ? 2 * std::numbers::pi / system->unit() : std::numeric_limits<double>::infinity();
}

double wholeStepsBelow(double distance, double step) { return std::floor(distance / step + kTolerance); }
// A quotient of 3.000000001 gives 3 rather than 4.
double wholeStepsAbove(double distance, double step) { return std::ceil(distance / step - kTolerance); }

// Columns and rows must not be 0, since they divide the sides.
CellGrid CellGrid::over(const WKSEnvelope& extent, std::int32_t columns, std::int32_t rows) {
  return {extent.XMin, extent.YMax, extent.Width() / columns, extent.Height() / rows, columns, rows};
}

CellGrid CellGrid::ofSize(const WKSEnvelope& extent, double cellX, double cellY) {
  const auto count = [](double steps) {
    // Rounded to the nearest: 10.4 steps give 10 cells, 10.6 give 11. The limits come before the
    // cast, which is undefined for numbers that do not fit.
    return static_cast<std::int32_t>(std::clamp(std::round(steps), 1.0, 2147483647.0));
  };
  const WKSEnvelope room = withRoomFor(extent, cellX, cellY);
  return {room.XMin, room.YMax, cellX, cellY, count(room.Width() / cellX), count(room.Height() / cellY)};
}

bool CellGrid::isAligned(const CellGrid& other) const {
  // Differences of the cell sizes add up over the whole width.
  const auto same = [](double a, double b, std::int32_t cells) {
    // Sizes of 10 and 10.0001 drift apart by 0.1 over 1000 columns, more than the 0.01 allowed.
    return std::abs(a - b) * std::max(cells, 1) < kAligned * a;
  };
  const auto onLine = [](double distance, double step) {
    const double steps = distance / step;
    return std::abs(steps - std::round(steps)) < kAligned;
  };
  return same(cellX, other.cellX, other.columns) && same(cellY, other.cellY, other.rows) &&
         onLine(other.xMin - xMin, cellX) && onLine(yMax - other.yMax, cellY);
}

bool CellGrid::hasCentreIn(const WKSEnvelope& extent) const {
  const auto has = [](double from, double to, double step, std::int32_t cells) {
    // Centres lie half a step into their cells. With steps of 10, an extent from 12 to 14 gives
    // first 1 and last 0, so none; up to 16 it holds the centre at 15.
    const double first = wholeStepsAbove(from - step / 2, step), last = wholeStepsBelow(to - step / 2, step);
    return std::max(first, 0.0) <= std::min(last, cells - 1.0);
  };
  return has(extent.XMin - xMin, extent.XMax - xMin, cellX, columns) &&
         has(yMax - extent.YMax, yMax - extent.YMin, cellY, rows);
}

WKSEnvelope withRoomFor(const WKSEnvelope& extent, double cellX, double cellY) {
  WKSEnvelope room = extent;
  // Half of what is missing goes to each side: a width of 2 with cells of 10 grows by 4 both ways.
  if (extent.Width() < cellX / 2) room.Expand((cellX - extent.Width()) / 2, 0, false);
  if (extent.Height() < cellY / 2) room.Expand(0, (cellY - extent.Height()) / 2, false);
  return room;
}

WKSEnvelope projected(const WKSEnvelope& extent, const CoordinateSystem* from, const CoordinateSystem* to) {
  return !from || !to || from->sameAs(*to) || extent.IsEmpty() ? extent : OnMap(extent, *from, *to).extent();
}

CellGrid projected(const CellGrid& grid, const CoordinateSystem* from, const CoordinateSystem* to) {
  if (!from || !to || from->sameAs(*to)) return grid;
  const OnMap shown(grid.extent(), *from, *to);
  const WKSEnvelope extent = shown.extent();
  const double cell = shown.cellSize(grid.cellX, grid.cellY);
  CellGrid there = CellGrid::ofSize(extent, cell, cell);
  // Around the whole earth there is no room for one more.
  const double turn = turnOf(to);
  // Cells of 11 degrees round to 33 columns, or 363 degrees, so one is taken away. An endless turn
  // never gets here.
  if (extent.Width() > turn * (1 - 1e-9) && there.columns > 1 && there.columns * cell > turn * (1 + 1e-9))
    --there.columns;
  return there;
}

}  // namespace qiro::raster
