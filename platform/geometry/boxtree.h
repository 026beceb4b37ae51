// BoxTree: boxes over boxes over runs of things, to find the nearest of them.
//
//   struct Thing { Box<2> extent; … };                      // or a place; or three dimensions
//   BoxTree<2> tree;
//   tree.build(std::span(things));                          // puts them into an order of its own
//   tree.nearestFirst(things, place, limit, [&](const Thing& thing, double gapSquared) { …; return true; });
//
// The things stay with the caller. Who has them in a good order already makes leaves of them, puts up to
// `kChildren` nodes at a time under a new one with above(), and ends with finish(). Nodes lie in a scratch
// array, the children of one side by side.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "platform/geometry/boxes.h"
#include "platform/os/scratchfile.h"

namespace qiro {

template <int D>
class BoxTree {
 public:
  static constexpr std::size_t kChildren = 16;

  struct Node {
    Box<D> box;
    std::uint64_t first = 0;  // thing or node
    std::uint32_t count = 0;
    bool isLeaf = true;
    std::uint64_t lowestRank = UINT64_MAX;  // of the things below, where their pieces have ranks
  };
  using Nodes = std::vector<Node>;

  template <class Thing>
  static Node leaf(std::span<const Thing> things, std::uint64_t from, std::uint64_t to) {
    Node node;
    for (std::uint64_t i = from; i < to; ++i) {
      node.box.add(things[i].extent);
      if constexpr (requires { things[i].piece.rank; })
        node.lowestRank = std::min<std::uint64_t>(node.lowestRank, things[i].piece.rank);
    }
    node.first = from;
    node.count = static_cast<std::uint32_t>(to - from);
    return node;
  }

  // A node over the given ones; a single one stays as it is.
  Node above(const Nodes& children) {
    if (children.size() == 1) return children[0];
    Node node;
    node.first = nodes_.size();
    node.count = static_cast<std::uint32_t>(children.size());
    node.isLeaf = false;
    for (const Node& child : children) {
      node.box.add(child.box);
      node.lowestRank = std::min(node.lowestRank, child.lowestRank);
      nodes_.push_back(child);
    }
    return node;
  }

  void finish(const Node& root) {
    root_ = root;
    read_ = nodes_.read();
  }

  template <class Thing>
  void build(std::span<Thing> things) {
    finish(things.empty() ? Node() : halved(things, 0, things.size()));
  }

  // Visits the things whose gap to the query is not above the limit, nodes in order of their gaps. The
  // visitor may lower the limit (a squared length), and ends the search by answering false. `isLost(gap,
  // rank)` tells what cannot win any more, though it is as near: many things in one place are passed over
  // together.
  template <class Thing, class Query, class Visit, class IsLost>
  void nearestFirst(std::span<const Thing> things, const Query& query, const double& limit, Visit visit,
                    IsLost isLost) {
    if (root_.count == 0) return;
    // The nearest leaf comes first: with the limit that it leaves, few other nodes ever wait for their turn.
    const Node* nearest = &root_;
    while (!nearest->isLeaf) nearest = nearestChild(*nearest, query);
    if (!visitLeaf(*nearest, things, query, limit, visit)) return;

    pending_.clear();
    pending_.push_back({gapSquared(root_.box, query), &root_});
    while (!pending_.empty()) {
      std::pop_heap(pending_.begin(), pending_.end());
      const Pending next = pending_.back();
      pending_.pop_back();
      if (next.gap > limit) return;
      if (next.node == nearest || isLost(next.gap, next.node->lowestRank)) continue;
      if (next.node->isLeaf) {
        if (!visitLeaf(*next.node, things, query, limit, visit)) return;
        continue;
      }
      for (const Node& child : childrenOf(*next.node)) {
        const double gap = gapSquared(child.box, query);
        if (gap > limit || isLost(gap, child.lowestRank)) continue;
        pending_.push_back({gap, &child});
        std::push_heap(pending_.begin(), pending_.end());
      }
    }
  }
  template <class Thing, class Query, class Visit>
  void nearestFirst(std::span<const Thing> things, const Query& query, const double& limit, Visit visit) {
    nearestFirst(things, query, limit, visit, [](double, std::uint64_t) { return false; });
  }

 private:
  struct Pending {
    double gap;
    const Node* node;
    friend bool operator<(const Pending& a, const Pending& b) { return a.gap > b.gap; }  // nearest on top
  };

  std::span<const Node> childrenOf(const Node& node) const { return read_.subspan(node.first, node.count); }

  template <class Query>
  const Node* nearestChild(const Node& node, const Query& query) const {
    const Node* nearest = nullptr;
    double smallest = std::numeric_limits<double>::infinity();
    for (const Node& child : childrenOf(node)) {
      const double gap = gapSquared(child.box, query);
      if (!nearest || gap < smallest) smallest = gap, nearest = &child;
    }
    return nearest;
  }

  template <class Thing, class Query, class Visit>
  static bool visitLeaf(const Node& leaf, std::span<const Thing> things, const Query& query,
                        const double& limit, Visit& visit) {
    for (const Thing& thing : things.subspan(leaf.first, leaf.count)) {
      const double gap = gapSquared(thing.extent, query);
      if (gap <= limit && !visit(thing, gap)) return false;
    }
    return true;
  }

  // Halves the things across the longer side of their box until sixteen groups are left, and those again.
  template <class Thing>
  Node halved(std::span<Thing> things, std::size_t from, std::size_t to) {
    if (to - from <= kChildren) return leaf(std::span<const Thing>(things), from, to);
    Nodes children;
    const auto halve = [&](const auto& self, std::size_t begin, std::size_t end, int groups) -> void {
      if (groups == 1 || end - begin <= kChildren) {
        children.push_back(halved(things, begin, end));
        return;
      }
      const std::size_t middle = begin + (end - begin) / 2;
      splitAt(things.subspan(begin, end - begin), middle - begin);
      self(self, begin, middle, groups / 2);
      self(self, middle, end, groups / 2);
    };
    halve(halve, from, to, kChildren);
    return above(children);
  }

  template <class Thing>
  static void splitAt(std::span<Thing> things, std::size_t middle) {
    Box<D> box;
    for (const Thing& thing : things) box.add(thing.extent);
    int axis = 0;
    for (int i = 1; i < D; ++i) {
      if (box.high(i) - box.low(i) > box.high(axis) - box.low(axis)) axis = i;
    }
    const auto place = [axis](const Thing& thing) {
      return thing.extent.low(axis) + thing.extent.high(axis);
    };
    std::nth_element(things.begin(), things.begin() + static_cast<std::ptrdiff_t>(middle), things.end(),
                     [&](const Thing& a, const Thing& b) { return place(a) < place(b); });
  }

  ScratchArray<Node> nodes_;
  std::span<const Node> read_;
  Node root_;
  std::vector<Pending> pending_;  // of the running search; kept for its memory
};

}  // namespace qiro
