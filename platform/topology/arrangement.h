// Arrangement: the pieces into which shapes divide each other. They are picked by what covers them, all from
// the same nodes, so that what is covered and what is left add up to the whole.
//
//   Picked covered, rest;
//   arrangement.arrange({feature, other, …}, box, tolerance, {{{.least = 1}, &covered}, {{.most = 0},
//   &rest}});
//
// Each edge knows how many of the others lie to its left and to its right. The border of what is wanted of a
// polygon runs where only one side is wanted; of a line whole edges are wanted.
#pragma once

#include <initializer_list>
#include <limits>
#include <memory>
#include <optional>

#include "platform/topology/bands.h"
#include "platform/topology/noding.h"

namespace qiro::topology {

// How many of the others have to cover a piece.
struct Wanted {
  std::int32_t least = 0;
  std::int32_t most = std::numeric_limits<std::int32_t>::max();
  bool holds(std::int32_t others) const { return others >= least && others <= most; }
};

// Which place of a shape a corner of its piece is: on the edge between two vertices. None inside of a
// polygon.
struct Origin {
  static constexpr std::uint32_t none = ~std::uint32_t{0};
  std::uint32_t from = none, to = none;
  double along = 0;  // from 0 to 1
};

struct Picked {
  enum { nothing, whole, part } of = nothing;  // of the first shape
  Shape shape;                                 // of a part; which hole lies in which ring is not settled yet
  std::vector<Origin> origins;                 // of its corners
};

class Arrangement {
 public:
  // Where the tolerance leads to nothing, larger ones are tried: in given ones, the largest.
  static constexpr double kLargestTolerance = 16;

  // The first shape is the one that is divided. The others have its dimension or a higher one. Pieces are
  // right within the area. False when no order can be found in the shapes.
  bool arrange(std::span<const std::shared_ptr<const Outline>> outlines, const WKSEnvelope& area,
               double tolerance, std::initializer_list<std::pair<Wanted, Picked*>> picks);

 private:
  void begin(double tolerance, const WKSEnvelope& area, std::size_t corners);
  void add(const Outline& outline);
  bool run();
  bool pick(const Wanted& wanted, Picked& picked);

  using Edge = Noding::Edge;
  struct Sides {  // by how many shapes a side is covered
    std::int32_t first = 0, others = 0;
    friend Sides operator+(Sides a, Sides b) { return {a.first + b.first, a.others + b.others}; }
    friend Sides operator-(Sides a, Sides b) { return {a.first - b.first, a.others - b.others}; }
  };
  struct Border {            // an edge, or all that have the same ends
    Sides step;              // what the right side has more than the left one
    Sides left;              // once it is counted
    std::int32_t lines = 0;  // of the others that run here
    bool touches = false;    // an edge of the others runs here
    bool counted = false;
    enum { unwanted, forward, backward } direction = unwanted;  // of a result's ring
  };
  struct End {  // of an edge at a node
    std::uint32_t edge;
    bool leaves;  // the edge begins here
  };

  void connect();
  Border borderOf(std::uint32_t edge) const;
  void sortAround(std::span<End> ends) const;
  void mergeAround(std::uint32_t node);
  std::span<End> around(std::uint32_t node) { return {ends_.data() + starts_[node], counts_[node]}; }
  WKSPoint wayOf(const End& end) const;
  bool isFar(const End& end) const { return noding_.edges()[end.edge].far; }
  std::uint32_t otherNode(const End& end) const {
    const Edge& edge = noding_.edges()[end.edge];
    return end.leaves ? edge.to : edge.from;
  }

  void countFrom(std::uint32_t node);
  void countAround(std::uint32_t node, std::size_t first, Sides sides);
  Sides sidesAbove(std::uint32_t node);

  void pickLines(const Wanted& wanted, Picked& picked);
  void takePath(Picked& picked);
  bool pickRings(const Wanted& wanted, Picked& picked);
  bool follow(std::uint32_t edge, Picked& picked);
  std::optional<std::uint32_t> nextOf(std::uint32_t edge, std::uint32_t node);
  void takeRing(std::span<const std::uint32_t> ring, Picked& picked) const;
  bool isNeedless(std::uint32_t node, std::uint32_t before, std::uint32_t after) const;
  Origin originOf(std::uint32_t node, std::uint32_t edge) const;

  Noding noding_;
  double tolerance_ = 0;
  std::vector<int> dimensions_;        // of the shapes
  bool hasAllOfFirst_ = true;          // else a result is never the whole first shape
  std::vector<Border> borders_;        // of every edge; those of merged ones say nothing
  std::vector<std::uint32_t> merged_;  // into which edge each one went
  std::vector<std::uint32_t> starts_, counts_;
  std::vector<End> ends_;  // of every node, counterclockwise from the right
  std::vector<char> visited_;
  std::vector<std::uint32_t> waiting_, path_;
  std::vector<std::uint32_t> places_, uses_;  // of the nodes: in the path, by a result's rings
  std::optional<Bands> bands_;                // of many edges
};

}  // namespace qiro::topology
