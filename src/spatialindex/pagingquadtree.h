// Paging_quad_tree: pieces of features in the order of the cells they lie in, and a tree of boxes above.
//
//   Paging_quad_tree<PlanarMetric::Point, PointPiece> tree;
//   tree.add(place, piece);   …
//   tree.build(tracker);
//   tree.nearestFirst(query, limit, [&](const auto& entry, double gapSquared) { …; return true; });
//
// A cell is a quarter of the one above it (an eighth in three dimensions), down to 2^-32 (2^-21) of the
// extent, and splits until it holds a leaf's worth. Cells are not stored: in the order of cell numbers what
// lies in a cell stands side by side. Each leaf has the box of what it holds; a stray point far away costs
// nothing. Pieces and boxes lie in scratch files, so that memory does not grow with them.
#pragma once

#include <cstdint>
#include <numeric>
#include <tuple>

#include "platform/geometry/boxtree.h"
#include "platform/os/sortedruns.h"
#include "src/spatialindex/canceltracker.h"

namespace qiro::Geometry_index {

// Deals the bits of a number out to every second place.
constexpr std::uint64_t spreadToSecond(std::uint64_t bits) {
  bits = (bits | bits << 16) & 0x0000FFFF0000FFFF;
  bits = (bits | bits << 8) & 0x00FF00FF00FF00FF;
  bits = (bits | bits << 4) & 0x0F0F0F0F0F0F0F0F;
  bits = (bits | bits << 2) & 0x3333333333333333;
  return (bits | bits << 1) & 0x5555555555555555;
}
// The same to every third place, for 21 bits.
constexpr std::uint64_t spreadToThird(std::uint64_t bits) {
  bits = (bits | bits << 32) & 0x001F00000000FFFF;
  bits = (bits | bits << 16) & 0x001F0000FF0000FF;
  bits = (bits | bits << 8) & 0x100F00F00F00F00F;
  bits = (bits | bits << 4) & 0x10C30C30C30C30C3;
  return (bits | bits << 2) & 0x1249249249249249;
}

template <int D>
class CellKeys {
 public:
  explicit CellKeys(const Box<D>& whole) : whole_(whole) {
    for (int i = 0; i < D; ++i) {
      const double size = whole.high(i) - whole.low(i);
      scale_[i] = size > 0 ? kCells / size : 0;
    }
  }
  // Of the cell that the middle of a piece lies in.
  template <class Extent>
  std::uint64_t of(const Extent& extent) const {
    std::uint64_t key = 0;
    for (int i = 0; i < D; ++i) {
      const double place = ((extent.low(i) - whole_.low(i)) + (extent.high(i) - whole_.low(i))) / 2;
      const auto cell = static_cast<std::uint64_t>(place * scale_[i]);
      key |= (D == 2 ? spreadToSecond(cell) : spreadToThird(cell)) << i;
    }
    return key;
  }

  static constexpr int kLevels = D == 2 ? 32 : 21;
  // Which of the cells within one of a level holds a key.
  static std::uint64_t childAt(std::uint64_t key, int level) {
    return key >> (kLevels - 1 - level) * D & ((1 << D) - 1);
  }

 private:
  static constexpr double kCells = (1ULL << kLevels) - 1;
  Box<D> whole_;
  std::array<double, D> scale_;
};

// A piece has `isFirst`: whether it is the first of its feature, by which features are counted.
template <class Extent, class Piece>
class Paging_quad_tree {
 public:
  static constexpr int D = Extent::kDimensions;
  struct Entry {
    Extent extent;
    Piece piece;
  };

  std::uint64_t size() const { return added_.size() + sorted_.size(); }

  void add(const Extent& extent, const Piece& piece) {
    whole_.add(extent);
    added_.push_back({extent, piece});
  }

  // Brings the pieces into order, once.
  void build(Cancel_tracker& tracker) {
    if (added_.empty()) return;
    std::uint64_t begun = 0;
    for (const Entry& entry : added_.read()) {
      if (entry.piece.isFirst && ++begun % kPoll == 0) tracker.addFeatures(kPoll);
    }
    tracker.addFeatures(begun % kPoll);
    arrange(std::move(added_), whole_, 0, tracker);
    added_ = {};
    entries_ = sorted_.read();
    boxes_.finish(boxes_.above(nodesOf(0, entries_.size(), 0, CellKeys<D>(whole_), tracker)));
  }

  // Visits the entries whose gap to the query is not above the limit, the nearest leaves first. The visitor
  // may lower the limit (a squared length), and ends the search by answering false.
  template <class Query, class Visit>
  void nearestFirst(const Query& query, const double& limit, Visit visit) {
    boxes_.nearestFirst(entries_, query, limit, visit);
  }
  template <class Query, class Visit, class IsLost>
  void nearestFirst(const Query& query, const double& limit, Visit visit, IsLost isLost) {
    boxes_.nearestFirst(entries_, query, limit, visit, isLost);
  }

 private:
  using Nodes = typename BoxTree<D>::Nodes;
  struct Placed {
    std::uint64_t key;
    Entry entry;
  };
  // Of pieces in one place the first leaf has those that win against the others.
  struct ByKey {
    bool operator()(const Placed& a, const Placed& b) const {
      if constexpr (requires { a.entry.piece.rank; })
        return std::tie(a.key, a.entry.piece.rank) < std::tie(b.key, b.entry.piece.rank);
      return a.key < b.key;
    }
  };
  static constexpr std::size_t kLeaf = 32;
  static constexpr std::uint64_t kPoll = 256;
  static constexpr std::size_t kBudget = 16U << 20;  // bytes of entries in memory while they are sorted

  // By the places that the keys go by.
  static Box<D> middlesOf(std::span<const Entry> entries) {
    Box<D> box;
    for (const Entry& entry : entries) {
      Box<D> middle;
      for (int i = 0; i < D; ++i)
        middle.lows[i] = middle.highs[i] = std::midpoint(entry.extent.low(i), entry.extent.high(i));
      box.add(middle);
    }
    return box;
  }
  static bool isOnePlace(const Box<D>& box) {
    constexpr double kLeast = 1e-280;  // what cells can divide
    for (int i = 0; i < D; ++i) {
      if (box.high(i) - box.low(i) > kLeast) return false;
    }
    return true;
  }

  // Sorts entries by their cells, from a position on. When something lies very far away the others share the
  // smallest cell: they are sorted again, by cells of their own.
  void arrange(ScratchArray<Entry> entries, const Box<D>& whole, std::uint64_t place,
               Cancel_tracker& tracker) {
    SortedRuns<Placed, ByKey, kBudget / sizeof(Placed)> placed(entries.size());
    const CellKeys<D> cells(whole);
    for (const Entry& entry : entries.read()) {
      if (placed.size() % kPoll == 0) tracker.check();
      placed.add({cells.of(entry.extent), entry});
    }
    entries = {};
    struct Cell {
      std::uint64_t key, from, to;
    };
    std::vector<Cell> crowded;
    Cell cell{0, place, place};
    placed.inOrder([&](const Placed& next) {
      const auto& [key, entry] = next;
      if (cell.to % kPoll == 0) tracker.check();
      if (key != cell.key) cell = {key, cell.to, cell.to};
      cell.to == sorted_.size() ? sorted_.push_back(entry) : sorted_.replace(cell.to, entry);
      if (++cell.to - cell.from == kLeaf + 1) crowded.push_back(cell);
      if (!crowded.empty() && crowded.back().from == cell.from) crowded.back().to = cell.to;
    });
    for (const Cell& each : crowded) {
      const auto inside = std::span<const Entry>(sorted_.read()).subspan(each.from, each.to - each.from);
      const Box<D> middles = middlesOf(inside);
      if (isOnePlace(middles)) continue;
      ScratchArray<Entry> again;
      again.append(inside);
      arrange(std::move(again), middles, each.from, tracker);
    }
  }

  // Of entries in one place, which no cells can tell apart.
  Nodes halvesOf(std::uint64_t from, std::uint64_t to) {
    if (to - from <= kLeaf) return {boxes_.leaf(entries_, from, to)};
    Nodes nodes;
    const std::uint64_t step =
        std::max<std::uint64_t>(kLeaf, (to - from + BoxTree<D>::kChildren - 1) / BoxTree<D>::kChildren);
    for (std::uint64_t at = from; at < to; at += step)
      nodes.push_back(boxes_.above(halvesOf(at, std::min(at + step, to))));
    return nodes;
  }

  // The nodes over a cell, which holds the entries from..to: its leaf, or those of the cells within it. As
  // many levels of cells as a node has room for become one level of boxes.
  Nodes nodesOf(std::uint64_t from, std::uint64_t to, int level, const CellKeys<D>& cells,
                Cancel_tracker& tracker) {
    if (from == to) return {};
    if (to - from <= kLeaf) {
      tracker.check();
      return {boxes_.leaf(entries_, from, to)};
    }
    if (level == CellKeys<D>::kLevels) {
      const Box<D> middles = middlesOf(entries_.subspan(from, to - from));
      if (isOnePlace(middles)) return halvesOf(from, to);
      return {boxes_.above(nodesOf(from, to, 0, CellKeys<D>(middles), tracker))};
    }
    std::array<Nodes, 1 << D> inner;
    std::size_t count = 0;
    for (std::uint64_t i = 0; i < inner.size(); ++i) {
      const auto rest = entries_.subspan(from, to - from);
      const auto isInside = [&](const Entry& entry) {
        return CellKeys<D>::childAt(cells.of(entry.extent), level) <= i;
      };
      const auto inside = std::partition_point(rest.begin(), rest.end(), isInside) - rest.begin();
      inner[i] = nodesOf(from, from + static_cast<std::uint64_t>(inside), level + 1, cells, tracker);
      count += inner[i].size();
      from += static_cast<std::uint64_t>(inside);
    }
    Nodes result;
    for (const Nodes& nodes : inner) {
      if (count <= BoxTree<D>::kChildren) {
        result.insert(result.end(), nodes.begin(), nodes.end());
      } else if (!nodes.empty()) {
        result.push_back(boxes_.above(nodes));
      }
    }
    return result;
  }

  Box<D> whole_;
  ScratchArray<Entry> added_;  // until it is built
  ScratchArray<Entry> sorted_;
  std::span<const Entry> entries_;  // the sorted ones
  BoxTree<D> boxes_;
};

}  // namespace qiro::Geometry_index
