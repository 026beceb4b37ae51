// Crossing: features of input 0 laid over those of the other inputs, which stream past in loads that fit into
// memory. All results are written from here.
//
//   std::vector<Piece> pieces;
//   pieces.emplace_back(feature);
//   crossing.cross(pieces, 1);
#pragma once

#include <functional>
#include <span>

#include "platform/topology/features.h"

namespace qiro::topology {

// What features of the inputs so far share: at first a feature of input 0.
struct Piece {
  explicit Piece(Feature& feature) : from{&feature}, whole(&feature) {}

  std::vector<Feature*> from;
  std::shared_ptr<const Operand> operand;  // null while nobody has asked for it
  const Feature* whole;                    // the feature whose shape it has; null for a shape of its own

  // What the features of the other input leave of it.
  enum { untouched, cut, gone } left = untouched;
  geos::Geometry rest;                                 // when it is cut
  std::vector<std::shared_ptr<const Operand>> covers;  // what lies over a line
};

class Crossing {
 public:
  // `room`: the points of the features that are held of one input. `proceed` is called now and then.
  Crossing(Features& features, const SetOperations& sets, std::size_t room, std::int32_t inputs, int keep,
           TE_Client& client, std::function<void()> proceed);

  void cross(std::vector<Piece>& pieces, std::int32_t input);

 private:
  struct Pair {
    Piece* piece;
    Feature* other;
    std::shared_ptr<const Operand> a, b;                     // what of both lies near the other one
    enum { apart, inside, around, across } meeting = apart;  // `inside`: the piece in the other one
  };
  using Side = std::shared_ptr<const Operand> Pair::*;

  bool isReady(Piece& piece);
  void lay(std::vector<Pair>& pairs, std::int32_t input);
  void narrow(std::vector<Pair>& pairs) const;
  void narrow(std::shared_ptr<const Operand> large, std::span<Pair*> pairs, Side side) const;
  static void meet(Pair& pair);
  void share(const Pair& pair, std::vector<Piece>& shared);
  void subtract(std::span<const Pair> pairs);
  void writeRemains(Piece& piece);
  geos::Geometry coveredPart(const Piece& piece) const;
  void write(TE_Keep kind, const Piece& piece, const geos::Geometry& geometry = nullptr);
  // Runs an operation on a pair; where it cannot be done the run ends, naming both.
  template <class Work>
  geos::Geometry attempt(const Pair& pair, Work work);

  Features& features_;
  const SetOperations& sets_;
  std::size_t room_;
  std::int32_t inputs_;
  int keep_;
  TE_Client& client_;
  std::function<void()> proceed_;
  std::uint32_t steps_ = 0;
};

}  // namespace qiro::topology
