// PolygonGrid: a coarse picture of many polygons. Of most places it tells at once that no polygon is near, or
// which one alone is all around them.
//
//   PolygonGrid grid(area, count);
//   grid.add(7, polygon);
//   grid.around(box)                 // 7: inside of it, and no other one there; kNone; or kUndecided
//
// It takes 4 bytes a cell: 1 MB for up to four thousand polygons, 16 MB at most. Polygons that cover each
// other many times over make it useless: it is given up then, and decides nothing.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/geometry/shape.h"

namespace qiro {

class PolygonGrid {
 public:
  static constexpr std::uint32_t kNone = 0xFFFFFFFF, kUndecided = 0xFFFFFFFE;

  PolygonGrid() = default;  // decides nothing
  PolygonGrid(const WKSEnvelope& area, std::size_t polygons);

  void add(std::uint32_t number, const Shape& polygon);  // another kind of shape is taken as unknown
  // One of which nothing but its box is known.
  void addUnknown(const WKSEnvelope& box);
  std::uint32_t around(const WKSEnvelope& box) const;

 private:
  struct Crossing {  // of an outline and the middle of a row
    int row;
    double at;
    friend auto operator<=>(const Crossing&, const Crossing&) = default;
  };

  WKSPoint placed(WKSPoint at) const {
    return {(at.X - origin_.X) * scale_.X, (at.Y - origin_.Y) * scale_.Y};
  }
  std::uint32_t* row(int number) { return cells_.data() + static_cast<std::size_t>(number) * side_; }
  void addEdge(WKSPoint from, WKSPoint to);
  void fill(int row, double from, double to, std::uint32_t number);
  void giveUpWhenFull();

  int side_ = 0;  // cells in a row, and rows
  WKSPoint origin_, scale_;
  double slack_ = 0;  // by which rounding may misplace an outline, in cells
  std::vector<std::uint32_t> cells_;
  std::vector<Crossing> crossings_;  // of the polygon that is added
  std::size_t written_ = 0;
};

}  // namespace qiro
