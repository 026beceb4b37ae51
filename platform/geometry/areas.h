// Areas: polygons that are asked which places lie inside them.
//
//   Areas areas;
//   const Areas::Area lake = areas.add(polygon);
//   if (areas.contain(lake, {x, y})) …
//
// Edges are kept in runs with their extent, so that a question looks at few of them. Places on an outline
// may count as inside or not. Everything lies in scratch arrays.
#pragma once

#include "platform/geometry/shape.h"
#include "platform/os/scratchfile.h"

namespace qiro {

class Areas {
 public:
  struct Area {
    std::uint64_t firstRun = 0;
    std::uint64_t runs = 0;
  };

  Area add(const Shape& polygon);
  bool contain(const Area& area, WKSPoint at);

 private:
  static constexpr std::size_t kRun = 32;
  struct Run {
    double yMin, yMax, xMax;
    std::uint64_t first, edges;
  };

  ScratchArray<WKSPoint> vertices_;
  ScratchArray<Run> runs_;
};

}  // namespace qiro
