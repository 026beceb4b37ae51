// PointSet: points that come one by one, each asked how near the others are already.
//
//   PointSet taken(extent, 25);
//   if (taken.distanceTo(at) >= 25) taken.add(at);
//
// A grid with cells of the expected distance keeps the search to the cells around a point.
#pragma once

#include <cstdint>
#include <unordered_map>
#include <vector>

#include "platform/geometry/wks.h"

namespace qiro {

class PointSet {
 public:
  // `distance` is the one that answers are compared with: farther points are not looked for.
  PointSet(const WKSEnvelope& extent, double distance);

  void add(WKSPoint at);
  // To the nearest point held; infinity when none is within the set's distance.
  double distanceTo(WKSPoint at) const;
  std::size_t size() const { return size_; }

 private:
  struct Cell {
    std::int64_t column;
    std::int64_t row;
    friend bool operator==(const Cell&, const Cell&) = default;
  };
  struct Hash {
    std::size_t operator()(const Cell& cell) const;
  };
  Cell cellOf(WKSPoint at) const;

  WKSPoint origin_;
  double distance_;
  std::size_t size_ = 0;
  std::unordered_map<Cell, std::vector<WKSPoint>, Hash> cells_;
};

}  // namespace qiro
