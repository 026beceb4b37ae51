// Crossing: features of input 0 laid over those of the other inputs, which stream past in loads that fit into
// memory. All results are written from here.
//
//   std::vector<Piece> pieces;
//   pieces.emplace_back(feature);
//   crossing.cross(pieces, 1);
//
// What features of all inputs share is found for each combination by itself, always from the features as they
// came. What the others leave of a feature, and what they cover, is found with all of them together.
#pragma once

#include <functional>
#include <span>

#include "platform/geometry/boxindex.h"
#include "platform/topology/arrangement.h"
#include "platform/topology/features.h"

namespace qiro::topology {

// What features of the inputs so far share: at first a feature of input 0.
struct Piece {
  explicit Piece(Feature& feature) : from{&feature}, box(feature.box) {}

  std::vector<Feature*> from;
  WKSEnvelope box;

  // Of a feature of input 0: what lies over it.
  std::vector<std::shared_ptr<const Outline>> covers;
  double depth = 0;                 // by how many of them it is covered, on average
  std::vector<bool> coveredPoints;  // of a feature of points
  bool isCovered = false;           // nothing is left of it
};

class Crossing {
 public:
  // `room`: the points of the features that are held of one input. `proceed` is called now and then.
  Crossing(Features& features, double tolerance, std::size_t room, std::int32_t inputs, int keep,
           TE_Client& client, std::function<void()> proceed);

  void cross(std::vector<Piece>& pieces, std::int32_t input);

 private:
  struct Pair {
    Piece* piece;
    Feature* other;
    std::shared_ptr<const Outline> a, b;  // what of both lies near the other one
  };
  using Side = std::shared_ptr<const Outline> Pair::*;

  // What is covered whole may still share pieces with others.
  static bool isDone(const Piece& piece, int keep) { return piece.isCovered && !(keep & te_pieces); }
  void lay(const std::vector<std::shared_ptr<Feature>>& others, std::vector<Piece>& pieces,
           const BoxIndex& places, std::int32_t input);
  // `keep`: what is wanted of these pairs.
  void lay(const std::vector<std::shared_ptr<Feature>>& others, std::vector<Piece>& pieces,
           const BoxIndex& places, std::int32_t input, int keep);
  void lay(std::vector<Pair>& pairs, std::int32_t input, int keep);
  // Whether there was one.
  bool joinCrowd(std::vector<std::shared_ptr<Feature>>& others, const std::vector<Piece>& pieces,
                 const BoxIndex& places);
  void narrow(std::vector<Pair>& pairs) const;
  void narrow(std::shared_ptr<const Outline> large, std::span<Pair*> pairs, Side side) const;

  // What features of several inputs share.
  void share(const Pair& pair, std::int32_t input, std::vector<Piece>& shared);
  Shape sharedPoints(std::span<Feature* const> from, Feature& points);
  Shape sharedPart(const Pair& pair, std::span<Feature* const> from, const WKSEnvelope& box);

  // What is left of a feature of input 0, and what is covered.
  void cover(Pair& pair);
  void putTogether(Piece& piece);
  void writeRemains(Piece& piece);
  void writePoints(Piece& piece);

  // Lays outlines over the first one and picks, with a larger tolerance where the given one leads to nothing.
  void arrange(std::span<const std::shared_ptr<const Outline>> outlines, const WKSEnvelope& area,
               std::initializer_list<std::pair<Wanted, Picked*>> picks, std::span<Feature* const> from);
  static Shape shapeOf(Picked& picked, const Feature& feature);
  void write(TE_Keep kind, std::span<Feature* const> from, Shape&& shape);

  Features& features_;
  Arrangement arrangement_;
  double tolerance_;
  std::size_t room_;
  std::int32_t inputs_;
  int keep_;
  TE_Client& client_;
  std::function<void()> proceed_;
  std::uint32_t steps_ = 0;
};

}  // namespace qiro::topology
