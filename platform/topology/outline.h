// Outlines: the corners of lines and polygons, as the noding of an overlay takes them.
//
//   const Outline whole = outlineOf(shape);
//   const Outline near = partNear(whole, box);      // right within the box, and small
#pragma once

#include <cstdint>
#include <vector>

#include "platform/geometry/shape.h"

namespace qiro::topology {

struct Outline {
  struct Corner {
    WKSPoint at;
    std::uint32_t vertex;  // of the shape
    bool skips = false;    // corners were left out between it and the next one
  };

  int dimension = 0;
  std::vector<Corner> corners;
  std::vector<std::uint32_t> starts;  // of the paths or rings. Rings have their area on the right.
  WKSEnvelope box;
  bool lacksRuns = false;  // some of the shape's paths or rings were left out

  std::size_t end(std::size_t run) const {
    return run + 1 < starts.size() ? starts[run + 1] : corners.size();
  }
};

// The first corner of a ring does not come again at its end.
Outline outlineOf(const Shape& shape);

// Without the corners that have no say in what lies in the box. Nothing is cut, so no coordinate is new: a
// run of corners that all lie beyond one side of the box is left out but for its ends.
Outline partNear(const Outline& outline, const WKSEnvelope& box);

}  // namespace qiro::topology
