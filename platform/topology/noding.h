// Noding: edges of several shapes get common nodes, once, from the edges as they came.
//
//   noding.begin(tolerance, area, corners);      // how many there will be
//   noding.add(first), noding.add(second);       // the first one's corners stay where they are
//   noding.run();
//   for (const Noding::Edge& edge : noding.edges()) …
//
// Corners within the tolerance of each other become one node, and an edge that passes a node that near goes
// through it. Where edges cross they get a node that depends on these two edges alone, so that every shape
// that meets them gets the same. What nothing comes near keeps its coordinates.
#pragma once

#include <span>

#include "platform/topology/outline.h"

namespace qiro::topology {

// Lists that are not needed for now. Those of many edges are room for what comes; others are used again.
template <class... T>
void giveBackLarge(std::vector<T>&... lists) {
  constexpr std::size_t kLarge = 4 << 20;
  ((lists.capacity() * sizeof(T) > kLarge ? std::vector<T>().swap(lists) : void()), ...);
}

class Noding {
 public:
  // An edge as it came.
  struct Source {
    WKSPoint a, b;
    std::uint32_t shape;             // how many were added before its own
    std::uint32_t vertexA, vertexB;  // of that shape
    std::uint32_t run;               // the path or ring, counted through all shapes
  };
  struct Edge {
    std::uint32_t from, to;  // nodes
    std::uint32_t source;
    bool far;    // outside of the area: it was not noded
    bool bent;   // it goes through a node beside it
    bool fresh;  // still to be compared with the others
  };
  struct Node {
    WKSPoint at;
    bool crossing;  // of edges: no corner lies here
  };

  // Edges outside of the area only count for what lies inside of shapes.
  void begin(double tolerance, const WKSEnvelope& area, std::size_t corners);
  void add(const Outline& outline);
  // False when edges still cross in the end: too much lies too near to each other.
  bool run();

  // The edges of a source follow each other from its first end to the last one, in the order of sources.
  const std::vector<Edge>& edges() const { return edges_; }
  const std::vector<Node>& nodes() const { return nodes_; }
  const Source& source(const Edge& edge) const { return sources_[edge.source]; }
  bool isInArea(WKSPoint at) const {
    return at.X >= area_.XMin && at.X <= area_.XMax && at.Y >= area_.YMin && at.Y <= area_.YMax;
  }

 private:
  struct Corner {
    WKSPoint at;
    std::uint32_t shape;
    std::uint32_t node;
  };
  struct Cut {
    std::uint32_t edge;
    double along;
    std::uint32_t node;
    bool bends;
  };
  struct Meeting {
    std::uint32_t a, b;  // edges
    WKSPoint at;
  };
  struct Box {
    double xMin, yMin, xMax, yMax;
    std::uint32_t edge;
  };

  void settle(std::vector<Corner>& corners, std::span<std::uint32_t> near, bool byX, bool whole);
  void settleGroup(std::vector<Corner>& corners, std::span<std::uint32_t> near);
  void makeEdges();
  void compareEdges();
  void sweepEdges();
  template <class IsOurs>
  void sweep(std::span<const std::uint32_t> boxes, IsOurs isOurs);
  void compare(std::uint32_t a, std::uint32_t b);
  bool takeUp(std::uint32_t edge, std::uint32_t node);
  WKSPoint crossingOf(const Edge& a, const Edge& b) const;
  void cutCrossings();
  std::uint32_t endNear(const Meeting& meeting) const;
  void splitEdges();

  double tolerance_ = 0, reach_ = 0;
  WKSEnvelope area_;
  std::vector<Source> sources_;
  std::vector<Corner> corners_, crossings_;
  std::vector<Node> nodes_;
  std::vector<Edge> edges_, split_;
  std::vector<Cut> cuts_;
  std::vector<Meeting> meetings_;
  std::vector<Box> boxes_;
  std::vector<std::uint32_t> order_;
  std::vector<char> isCut_;
  std::uint32_t shapes_ = 0, runs_ = 0;
};

}  // namespace qiro::topology
