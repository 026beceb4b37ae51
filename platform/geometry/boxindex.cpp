/*
 * Builds the index once, from the bottom up; nothing changes it afterwards. The constructor puts
 * positions into an order in which neighbours stand together and stacks levels of boxes over it,
 * which visit() then walks from the top down.
 */
#include "platform/geometry/boxindex.h"

#include <algorithm>
#include <numeric>

namespace qiro {
BoxIndex::BoxIndex(const std::vector<WKSEnvelope>& boxes) : order_(boxes.size()) {
  std::iota(order_.begin(), order_.end(), 0U);
  // Only positions are dropped, so those left still count in the caller's `boxes`. When none is
  // left, levels_ stays empty, which visit() checks first.
  std::erase_if(order_, [&](std::uint32_t i) { return boxes[i].IsEmpty(); });
  if (order_.empty()) return;
  const auto across = [&](std::uint32_t i) { return boxes[i].XMin + boxes[i].XMax; };
  const auto along = [&](std::uint32_t i) { return boxes[i].YMin + boxes[i].YMax; };
  // Strips from left to right, each sorted upwards: as many strips as groups in a strip.
  std::ranges::sort(order_, {}, across);
  const double groups = std::ceil(static_cast<double>(order_.size()) / kGroup);
  // A multiple of kGroup, so no group reaches over two strips. For 1000 boxes: 63 groups, root
  // rounded up to 8, strips of 128.
  const std::size_t strip = kGroup * static_cast<std::size_t>(std::ceil(std::sqrt(groups)));
  for (std::size_t from = 0; from < order_.size(); from += strip) {
    const auto begin = order_.begin() + static_cast<std::ptrdiff_t>(from);
    std::ranges::sort(begin, begin + static_cast<std::ptrdiff_t>(std::min(strip, order_.size() - from)), {},
                      along);
  }
  levels_.emplace_back();
  for (const std::uint32_t i : order_) {
    levels_[0].push_back(boxes[i]);
    all_.Union(boxes[i]);
  }
  while (levels_.back().size() > kGroup) {
    const std::vector<WKSEnvelope>& lower = levels_.back();
    // Rounded up, so the last group may be short: 1000 boxes get 63 above them, then 4. `lower`
    // must not be used after the push_back, which may move the levels.
    std::vector<WKSEnvelope> upper((lower.size() + kGroup - 1) / kGroup);
    for (std::size_t i = 0; i < lower.size(); ++i) upper[i / kGroup].Union(lower[i]);
    levels_.push_back(std::move(upper));
  }
}

void BoxIndex::find(const WKSEnvelope& area, std::vector<std::uint32_t>& found) const {
  found.clear();
  visit(area, [&](std::uint32_t i) { return found.push_back(i), true; });
  std::ranges::sort(found);
}

}  // namespace qiro
