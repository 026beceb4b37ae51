#include "platform/raster/cellgrid.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "platform/com/answer.h"
#include "platform/geometry/operations.h"

namespace qiro::raster {
namespace {

constexpr double kTolerance = 1e-8;  // of a step
constexpr double kAligned = 1e-3;    // of a cell

Shape projectedShape(Shape shape, const CoordinateSystem& from, const CoordinateSystem& to) {
  transformed(shape, from, to);
  return shape;
}

}  // namespace

double turnOf(const CoordinateSystem* system) {
  const bool isGeographic = system && system->kind() == CoordinateSystem::Kind::geographic;
  return isGeographic ? 2 * std::numbers::pi / system->unit() : std::numeric_limits<double>::infinity();
}

double wholeStepsBelow(double distance, double step) { return std::floor(distance / step + kTolerance); }
double wholeStepsAbove(double distance, double step) { return std::ceil(distance / step - kTolerance); }

CellGrid CellGrid::over(const WKSEnvelope& extent, std::int32_t columns, std::int32_t rows) {
  return {extent.XMin, extent.YMax, extent.Width() / columns, extent.Height() / rows, columns, rows};
}

bool CellGrid::isAligned(const CellGrid& other) const {
  // Differences of the cell sizes add up over the whole width.
  const auto same = [](double a, double b, std::int32_t cells) {
    return std::abs(a - b) * std::max(cells, 1) < kAligned * a;
  };
  const auto onLine = [](double distance, double step) {
    const double steps = distance / step;
    return std::abs(steps - std::round(steps)) < kAligned;
  };
  return same(cellX, other.cellX, other.columns) && same(cellY, other.cellY, other.rows) &&
         onLine(other.xMin - xMin, cellX) && onLine(yMax - other.yMax, cellY);
}

namespace {

// Sides bend, so they are cut into pieces first. The whole area goes over, with the pole that may lie in it.
Shape outlineIn(const WKSEnvelope& extent, const CoordinateSystem& from, const CoordinateSystem& to) {
  const double piece = std::max(extent.MaxDimension() / 20, 1e-12);
  return projectedShape(densified(Shape::envelope(extent), piece), from, to);
}

// The area that a system is meant for, in another one; empty when unknown.
WKSEnvelope areaOfUse(const CoordinateSystem& system, const CoordinateSystem& in) {
  const auto globe = system.geographic();
  const WKSEnvelope& area = system.areaOfUse();
  if (!globe || area.IsEmpty()) return {};
  const double degree = std::numbers::pi / 180 / globe->unit();
  return transformed(
      WKSEnvelope{area.XMin * degree, area.YMin * degree, area.XMax * degree, area.YMax * degree}, *globe,
      in);
}

}  // namespace

bool isShown(const WKSEnvelope& extent, const CoordinateSystem& from, const CoordinateSystem& to) {
  try {
    outlineIn(extent, from, to);
    projectedShape(Shape::point(extent.XMin, extent.YMin), from, to);
    projectedShape(Shape::point(extent.XMax, extent.YMax), from, to);
    return true;
  } catch (const Failure&) {
    return false;
  }
}

WKSEnvelope shownPart(const WKSEnvelope& extent, const CoordinateSystem* from, const CoordinateSystem* to) {
  if (!from || !to || from->sameAs(*to) || extent.IsEmpty()) return extent;
  if (isShown(extent, *from, *to)) return extent;
  WKSEnvelope part = areaOfUse(*to, *from);
  if (part.IsEmpty()) return extent;
  // Around the whole earth it does not matter where the longitudes begin, at -180 or at 0.
  if (part.Width() > turnOf(from) * (1 - 1e-9)) part.XMin = extent.XMin, part.XMax = extent.XMax;
  part.Intersect(extent);
  return part.IsEmpty() ? extent : part;
}

WKSEnvelope projected(const WKSEnvelope& all, const CoordinateSystem* from, const CoordinateSystem* to) {
  if (!from || !to || from->sameAs(*to) || all.IsEmpty()) return all;
  const WKSEnvelope extent = shownPart(all, from, to);
  try {
    return outlineIn(extent, *from, *to).extent();
  } catch (const Failure&) {
    // What has no place lies in the middle, as the pole does on its own maps.
    WKSEnvelope rest = transformed(extent, *from, *to);
    if (const WKSEnvelope room = areaOfUse(*to, *to); !room.IsEmpty()) rest.Intersect(room);
    return rest;
  }
}

// How long the way from corner to corner is in another system. Where its map ends between them, the corners may lie
// anywhere: then the ways on both sides count.
static double diagonalIn(const WKSEnvelope& extent, const CoordinateSystem& from,
                         const CoordinateSystem& to) {
  const WKSPoint low = projectedShape(Shape::point(extent.XMin, extent.YMin), from, to).xy.front();
  const WKSPoint high = projectedShape(Shape::point(extent.XMax, extent.YMax), from, to).xy.front();
  if (!std::isfinite(turnOf(&from))) return low.Distance(high);  // the way may lead over a pole
  Shape way(qiroGeometryPolyline);
  way.beginPart();
  way.add({extent.XMin, extent.YMin}), way.add({extent.XMax, extent.YMax});
  try {
    way = projectedShape(densified(way, extent.MaxDimension() / 20), from, to);
  } catch (const Failure&) {
    return low.Distance(high);  // some of it has no place there
  }
  if (way.parts.size() < 2) return low.Distance(high);
  double length = 0;
  for (std::size_t part = 0; part < way.parts.size(); ++part)
    length += way.xy[way.parts[part].start].Distance(way.xy[way.partEnd(part) - 1]);
  return length;
}

double projectedCellSize(const WKSEnvelope& all, double cellX, double cellY, const CoordinateSystem& from,
                         const CoordinateSystem& to) {
  const WKSEnvelope extent = shownPart(all, &from, &to);
  const double size =
      diagonalIn(extent, from, to) / std::hypot(extent.Width() / cellX, extent.Height() / cellY);
  if (!(size > 0 && std::isfinite(size)))
    throw Failure{E_INVALIDARG, L"The extent has no cell size in the other coordinate system."};
  return size;
}

CellGrid projected(const CellGrid& grid, const CoordinateSystem* from, const CoordinateSystem* to) {
  if (!from || !to || from->sameAs(*to)) return grid;
  const WKSEnvelope extent = projected(grid.extent(), from, to);
  const double cell = projectedCellSize(grid.extent(), grid.cellX, grid.cellY, *from, *to);
  const auto count = [&](double length) {
    return static_cast<std::int32_t>(std::clamp(std::round(length / cell), 1.0, 2147483647.0));
  };
  CellGrid there{extent.XMin, extent.YMax, cell, cell, count(extent.Width()), count(extent.Height())};
  // Around the whole earth there is no room for one more.
  const double turn = turnOf(to);
  if (extent.Width() > turn * (1 - 1e-9) && there.columns > 1 && there.columns * cell > turn * (1 + 1e-9))
    --there.columns;
  return there;
}

}  // namespace qiro::raster
