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
  // One by one, in an order that is always the same, until `visit(position)` answers false. False then.
  template <class Visit>
  bool visit(const WKSEnvelope& area, Visit visit) const {
    return levels_.empty() || area.Disjoint(all_) || visitGroup(levels_.size() - 1, 0, area, visit);
  }

 private:
  static constexpr std::size_t kGroup = 16;

  template <class Visit>
  bool visitGroup(std::size_t level, std::size_t group, const WKSEnvelope& area, Visit& visit) const {
    const std::vector<WKSEnvelope>& boxes = levels_[level];
    const std::size_t end = std::min(boxes.size(), (group + 1) * kGroup);
    for (std::size_t i = group * kGroup; i < end; ++i) {
      if (boxes[i].Disjoint(area)) continue;
      if (!(level == 0 ? visit(order_[i]) : visitGroup(level - 1, i, area, visit))) return false;
    }
    return true;
  }

  std::vector<std::uint32_t> order_;              // of the boxes in the lowest level
  std::vector<std::vector<WKSEnvelope>> levels_;  // from the boxes themselves up to a single group
  WKSEnvelope all_;
};

}  // namespace qiro
