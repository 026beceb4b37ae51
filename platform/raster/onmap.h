// What of an extent, or of a grid of cells, lies on the map of another coordinate system, and how large cells are there.
// Whoever brings rasters or their extents to another map asks this, and nothing else.
//
//   const OnMap there(extent, *from, *to);
//   there.extent(); there.cellSize(30, 30); if (!there.isWhole()) …
#pragma once

#include <vector>

#include "platform/geometry/coordinatesystem.h"

namespace qiro::raster {

// Whether a pole lies inside of an extent on a projected map, and so no corner or side tells of it.
bool holdsPole(const WKSEnvelope& extent, const CoordinateSystem& system);

class OnMap {
 public:
  OnMap(const WKSEnvelope& extent, const CoordinateSystem& from, const CoordinateSystem& to);

  // Nothing is left out.
  bool isWhole() const { return isWhole_; }
  // It lies across the ends of the other map, which has it on both sides and is shown in its whole width.
  bool isTorn() const;
  // And more of that width lies between its sides than on them.
  bool isMostlyBetween() const;
  // The box around what is shown. Longitudes go on where their map ends, so that it is no wider than it has to be.
  // Throws where nothing has a place.
  WKSEnvelope extent() const;
  // Of square cells, where the other map is used: the way between two opposite corners by the cells on the diagonal.
  // Around a pole that says nothing; there as many cells cover the area as did before.
  double cellSize(double cellX, double cellY) const;
  // Where sizes are taken from, as the extent has it: the part for which the other map is used.
  const WKSEnvelope& measured() const { return measured_; }

 private:
  bool showsSoundly(const WKSEnvelope& part) const;
  std::vector<WKSEnvelope> sides() const;
  WKSEnvelope boxAround(const WKSEnvelope& part) const;

  const CoordinateSystem &from_, &to_;
  std::vector<WKSEnvelope> parts_;
  WKSEnvelope measured_;  // what the cells' size is taken from
  bool isWhole_ = true;
};

}  // namespace qiro::raster
