#include "platform/topology/crossing.h"

#include <geos_c.h>

#include <algorithm>

#include "platform/geometry/boxindex.h"

namespace qiro::topology {
namespace {

using namespace geos;

constexpr std::uint32_t kPairsOfAStep = 256;
constexpr std::size_t kLarge = 256;     // points from which it pays to look at a part of a geometry alone
constexpr std::size_t kWorthACut = 16;  // pairs for which one more cut costs little beside their operations

const WKSEnvelope& boxOf(const Piece& piece) { return piece.whole ? piece.whole->box : piece.operand->box(); }

std::vector<WKSEnvelope> boxesOf(const std::vector<Piece>& pieces) {
  std::vector<WKSEnvelope> boxes;
  boxes.reserve(pieces.size());
  for (const Piece& piece : pieces) boxes.push_back(boxOf(piece));
  return boxes;
}

// Runs of neighbours for which `key` gives the same.
template <class T, class Key, class Work>
void forEachRun(std::span<T> items, Key key, Work work) {
  for (std::size_t from = 0, to = 0; from < items.size(); from = to) {
    while (to < items.size() && key(items[to]) == key(items[from])) ++to;
    work(items.subspan(from, to - from));
  }
}

}  // namespace

Crossing::Crossing(Features& features, const SetOperations& sets, std::size_t room, std::int32_t inputs,
                   int keep, TE_Client& client, std::function<void()> proceed)
    : features_(features),
      sets_(sets),
      room_(room),
      inputs_(inputs),
      keep_(keep),
      client_(client),
      proceed_(std::move(proceed)) {}

void Crossing::cross(std::vector<Piece>& pieces, std::int32_t input) {
  if (pieces.empty()) return;
  const BoxIndex tree(boxesOf(pieces));
  std::vector<std::unique_ptr<Feature>> others;
  std::vector<Pair> pairs;
  std::vector<std::uint32_t> met;
  std::size_t points = 0;
  features_.find(input, tree.all());
  while (features_.next(input)) {
    tree.find(features_.box(), met);
    if (met.empty()) continue;
    others.push_back(features_.load(input));
    for (const std::uint32_t piece : met)
      pairs.push_back({&pieces[piece], others.back().get(), nullptr, nullptr});
    points += others.back()->shape.size();
    if (points < room_) continue;
    lay(pairs, input);
    pairs.clear(), others.clear();
    points = 0;
  }
  lay(pairs, input);
  if (keep_ == te_pieces) return;
  checkClient(client_.Stage(te_assembling, 0, 0));
  for (Piece& piece : pieces) writeRemains(piece);
}

bool Crossing::isReady(Piece& piece) {
  if (!piece.operand && features_.ready(*piece.from[0])) piece.operand = piece.from[0]->operand;
  return piece.operand != nullptr;
}

// All pairs of one load of features.
void Crossing::lay(std::vector<Pair>& pairs, std::int32_t input) {
  std::erase_if(pairs, [&](Pair& pair) { return !isReady(*pair.piece) || !features_.ready(*pair.other); });
  narrow(pairs);
  std::ranges::stable_sort(pairs, {}, &Pair::piece);
  std::vector<Piece> shared;
  checkClient(client_.Stage(te_assembling, 0, 0));
  forEachRun(
      std::span(pairs), [](const Pair& pair) { return pair.piece; },
      [&](std::span<Pair> run) {
        for (Pair& pair : run) {
          meet(pair);
          if (keep_ & te_pieces) share(pair, shared);
          if (++steps_ % kPairsOfAStep == 0) proceed_();
        }
        if (keep_ & (te_rest | te_covered)) subtract(run);
        if (input + 1 < inputs_) return;
        for (const Piece& piece : shared) write(te_pieces, piece);
        shared.clear();
      });
  if (!shared.empty()) cross(shared, input + 1);
}

// Of a large geometry every pair gets what lies around the other one alone, or each operation would go
// through the whole of it.
void Crossing::narrow(std::vector<Pair>& pairs) const {
  for (Pair& pair : pairs) pair.a = pair.piece->operand, pair.b = pair.other->operand;
  for (const Side side : {&Pair::a, &Pair::b}) {
    const auto owner = [&](const Pair* pair) { return (pair->*side).get(); };
    std::vector<Pair*> order;
    for (Pair& pair : pairs) {
      if (owner(&pair)->points() >= kLarge) order.push_back(&pair);
    }
    std::ranges::stable_sort(order, {}, owner);
    forEachRun(std::span(order), owner, [&](std::span<Pair*> run) { narrow(run[0]->*side, run, side); });
  }
}

void Crossing::narrow(std::shared_ptr<const Operand> large, std::span<Pair*> pairs, Side side) const {
  for (Pair* pair : pairs) pair->*side = large;
  if (large->points() < kLarge || pairs.size() < 2) return;
  const auto partner = [&](const Pair* pair) -> const WKSEnvelope& {
    return side == &Pair::a ? pair->other->box : boxOf(*pair->piece);
  };
  WKSEnvelope all;
  for (const Pair* pair : pairs) all.Union(partner(pair));
  const bool wide = all.Width() > all.Height();
  const auto place = [&](const Pair* pair) {
    const WKSEnvelope& box = partner(pair);
    return wide ? box.XMin + box.XMax : box.YMin + box.YMax;
  };
  const std::size_t half = pairs.size() / 2;
  std::ranges::nth_element(pairs, pairs.begin() + static_cast<std::ptrdiff_t>(half), {}, place);
  for (const std::span<Pair*> some : {pairs.first(half), pairs.subspan(half)}) {
    WKSEnvelope box;
    for (const Pair* pair : some) box.Union(partner(pair));
    Geometry part = sets_.near(large->geometry(), box);
    if (!part) part = made(GEOSGeom_createEmptyPolygon_r(engine()));
    const auto smaller = std::make_shared<const Operand>(std::move(part));
    if (smaller->points() < large->points() * 3 / 4)
      narrow(smaller, some, side);
    else if (some.size() >= kWorthACut)  // all corners may lie in this half: a later cut finds them
      narrow(large, some, side);
  }
}

void Crossing::meet(Pair& pair) {
  pair.meeting = pair.a->isApartFrom(*pair.b)          ? Pair::apart
                 : pair.b->holds(*pair.piece->operand) ? Pair::inside
                 : pair.a->holds(*pair.other->operand) ? Pair::around
                                                       : Pair::across;
}

template <class Work>
Geometry Crossing::attempt(const Pair& pair, Work work) {
  try {
    return work();
  } catch (const Failure& failure) {
    const Feature& first = *pair.piece->from[0];
    client_.Complain(first.input, first.id, failure.words.c_str());
    client_.Complain(pair.other->input, pair.other->id, failure.words.c_str());
    throw;
  }
}

void Crossing::share(const Pair& pair, std::vector<Piece>& shared) {
  if (pair.meeting == Pair::apart) return;
  Piece piece(*pair.other);
  if (pair.meeting == Pair::inside) {
    piece.operand = pair.piece->operand, piece.whole = pair.piece->whole;
  } else if (pair.meeting == Pair::around) {
    piece.operand = pair.other->operand;
  } else {
    Geometry result = attempt(pair, [&] {
      const int dimension = std::min(GEOSGeom_getDimensions_r(engine(), pair.a->geometry().get()),
                                     GEOSGeom_getDimensions_r(engine(), pair.b->geometry().get()));
      return sets_.shared(pair.a->geometry(), pair.b->geometry(), dimension);
    });
    if (!result) return;
    piece.operand = std::make_shared<const Operand>(std::move(result));
    piece.whole = nullptr;
  }
  piece.from = pair.piece->from;
  piece.from.push_back(pair.other);
  shared.push_back(std::move(piece));
}

// Takes the others away from a feature of input 0.
void Crossing::subtract(std::span<const Pair> pairs) {
  Piece& piece = *pairs[0].piece;
  const int dimension = piece.whole->shape.dimension();
  std::vector<const Geometry*> others;
  std::size_t points = 0;
  for (const Pair& pair : pairs) {
    if (piece.left == Piece::gone) return;
    if (pair.meeting == Pair::apart || pair.other->shape.dimension() < dimension) continue;
    if (pair.meeting == Pair::inside) piece.left = Piece::gone;
    others.push_back(&pair.b->geometry());
    points += pair.b->points();
    if (dimension == 1) piece.covers.push_back(pair.b);
  }
  if (piece.left == Piece::gone || others.empty()) return;
  // Many small ones are put together first: each operation goes through the whole piece.
  Geometry joined;
  if (points < (others.size() - 1) * piece.operand->points()) {
    joined = attempt(pairs[0], [&] { return sets_.united(others); });
    others = {&joined};
  }
  for (const Geometry* other : others) {
    const Geometry& left = piece.left == Piece::cut ? piece.rest : piece.operand->geometry();
    piece.rest = attempt(pairs[0], [&] { return sets_.without(left, *other, dimension); });
    piece.left = piece.rest ? Piece::cut : Piece::gone;
    if (!piece.rest) return;
  }
}

void Crossing::writeRemains(Piece& piece) {
  if (!isReady(piece)) return;
  if (piece.left == Piece::untouched && keep_ & te_rest) write(te_rest, piece);
  if (piece.left == Piece::gone && keep_ & te_covered) write(te_covered, piece);
  if (piece.left != Piece::cut) return;
  if (keep_ & te_rest) write(te_rest, piece, piece.rest);
  if (!(keep_ & te_covered)) return;
  if (const Geometry covered = coveredPart(piece)) write(te_covered, piece, covered);
}

// What the rest leaves. The cuts of a line lie beside it by a rounding, so that its rest covers nothing of
// it exactly: lines are cut with all that lies over them together.
Geometry Crossing::coveredPart(const Piece& piece) const {
  const int dimension = piece.whole->shape.dimension();
  const Geometry& whole = piece.operand->geometry();
  if (dimension != 1) return sets_.without(whole, piece.rest, dimension);
  std::vector<Geometry> covers;
  std::vector<const Geometry*> near;
  for (const auto& cover : piece.covers) {
    if (Geometry part = sets_.near(cover->geometry(), piece.operand->box()))
      covers.push_back(std::move(part));
  }
  for (const Geometry& cover : covers) near.push_back(&cover);
  return sets_.shared(whole, sets_.united(near), dimension);
}

// With the shape of the feature itself where nothing was cut.
void Crossing::write(TE_Keep kind, const Piece& piece, const Geometry& geometry) {
  Shape shape;
  if (!geometry && piece.whole) {
    shape = piece.whole->shape;
    if (piece.whole->input != 0) shape.setAware(shape.hasZ, false, false);  // the vertices are not input 0's
  } else {
    const Geometry& own = geometry ? geometry : piece.operand->geometry();
    shape = fromGeos(own, GEOSGeom_getDimensions_r(engine(), own.get()), true);
    // Points are what the first input of points holds: single ones or many.
    const auto points =
        std::ranges::find(piece.from, 0, [](const Feature* each) { return each->shape.dimension(); });
    if (shape.type == qiroGeometryMultipoint) shape.type = (*points)->shape.type;
  }
  const std::vector<const TE_Feature*> from(piece.from.begin(), piece.from.end());
  checkClient(client_.Write(kind, std::move(shape), from.data(), static_cast<std::int32_t>(from.size())));
}

}  // namespace qiro::topology
