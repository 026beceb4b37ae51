// BoxIndex: finds the boxes that meet a box, among many that do not change.
//
//   const BoxIndex index(boxes);
//   std::vector<std::uint32_t> found;
//   index.find(area, found);                 // positions in `boxes`, in ascending order
//
// Boxes lie packed in groups of sixteen neighbours, these again in groups, and so on (sort-tile-recursive).
// It takes about 40 bytes a box, in memory: for more than fits there, and for the nearest, see boxtree.h.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/geometry/wks.h"

namespace qiro {

class BoxIndex {
 public:
  explicit BoxIndex(const std::vector<WKSEnvelope>& boxes);

  const WKSEnvelope& all() const { return all_; }
  // Touching is meeting. Empty boxes are never found.
  void find(const WKSEnvelope& area, std::vector<std::uint32_t>& found) const;

 private:
  void collect(std::size_t level, std::size_t group, const WKSEnvelope& area,
               std::vector<std::uint32_t>& found) const;

  std::vector<std::uint32_t> order_;              // of the boxes in the lowest level
  std::vector<std::vector<WKSEnvelope>> levels_;  // from the boxes themselves up to a single group
  WKSEnvelope all_;
};

}  // namespace qiro
