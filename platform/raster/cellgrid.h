// Where the cells of a raster lie: in rows from the north, each from the west.
#pragma once

#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/wks.h"

namespace qiro::raster {

struct CellGrid {
  double xMin = 0, yMax = 0;  // the upper left corner
  double cellX = 1, cellY = 1;
  std::int32_t columns = 0, rows = 0;

  WKSEnvelope extent() const { return {xMin, yMax - rows * cellY, xMin + columns * cellX, yMax}; }
  // So many cells between the sides of an extent.
  static CellGrid over(const WKSEnvelope& extent, std::int32_t columns, std::int32_t rows);
  // Cells of a size from the upper left corner on, as many as nearly fill an extent; never none (withRoomFor).
  static CellGrid ofSize(const WKSEnvelope& extent, double cellX, double cellY);
  // Whether the cells of the other lie on cells of this one, or would if it went on.
  bool isAligned(const CellGrid& other) const;
  // Whether a cell has its centre in the extent: else no cell shows what lies there.
  bool hasCentreIn(const WKSEnvelope& extent) const;
  friend bool operator==(const CellGrid&, const CellGrid&) = default;
};

// Of longitude, once around the earth; endless for systems that are not geographic, and without one.
double turnOf(const CoordinateSystem* system);

// How many steps fit into a distance. A corner that is less than 1e-8 of a step off the grid lies on it:
// its last digits do not move it by a cell.
double wholeStepsBelow(double distance, double step);
double wholeStepsAbove(double distance, double step);

// An extent for cells of a size. The only row or column in one that is narrower than half a cell would have its centre
// outside, and so no values: such an extent becomes as wide as a cell, around its middle.
WKSEnvelope withRoomFor(const WKSEnvelope& extent, double cellX, double cellY);

// As they lie on the map of another system (onmap.h). What has no system stays as it is. Throws where nothing has a
// place.
WKSEnvelope projected(const WKSEnvelope& extent, const CoordinateSystem* from, const CoordinateSystem* to);
CellGrid projected(const CellGrid& grid, const CoordinateSystem* from, const CoordinateSystem* to);

}  // namespace qiro::raster
