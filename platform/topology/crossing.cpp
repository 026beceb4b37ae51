/*
 * Finds what features of input 0 share with the other inputs, what is left of them and what is
 * covered. cross streams one input past the pieces in loads; lay pairs pieces with features whose
 * boxes meet, narrows their outlines and passes each pair to share and cover as asked. With more
 * than two inputs, share's results go back into cross for the next input before the load is let
 * go, because pieces point to its features. Covers gather on a Piece until putTogether merges
 * them, and writeRemains has to wait for the last load.
 */
#include "platform/topology/crossing.h"

#include "platform/topology/joining.h"
#include "platform/topology/measures.h"

namespace qiro::topology {
namespace {

constexpr std::uint32_t kPairsOfAStep = 256;
constexpr std::size_t kLarge = 256;     // corners from which it pays to look at a part of an outline alone
constexpr std::size_t kWorthACut = 16;  // pairs for which one more cut costs little
constexpr std::size_t kPairsAtOnce = 500'000;
constexpr int kCrowd = 16;    //  features that lie over each of as many others
constexpr double kDeep = 16;  // covers over each other that are put together before more come
constexpr double kRoom =
    20 * Arrangement::kLargestTolerance;  // tolerances around a part in which it is right

WKSEnvelope grown(WKSEnvelope box, double distance) {
  box.Expand(distance, distance, false);
  return box;
}

// Runs of neighbours for which `key` gives the same.
template <class T, class Key, class Work>
void forEachRun(std::span<T> items, Key key, Work work) {
  // Equal keys must be neighbours already, as after a sort; otherwise one key gives several runs.
  for (std::size_t from = 0, to = 0; from < items.size(); from = to) {
    while (to < items.size() && key(items[to]) == key(items[from])) ++to;
    work(items.subspan(from, to - from));
  }
}

// The points of a shape for which a test holds.
template <class Test>
Shape pointsOf(const Shape& points, Test test) {
  Shape some(points.type);
  some.setAware(points.hasZ, points.hasM, points.hasIds);
  for (std::size_t i = 0; i < points.size(); ++i) {
    if (test(i)) some.append(points, i);
  }
  return some;
}

}  // namespace

// Keeps references to the features and the client, so both must outlive it.
Crossing::Crossing(Features& features, double tolerance, std::size_t room, std::int32_t inputs, int keep,
                   TE_Client& client, std::function<void()> proceed)
    : features_(features),
      tolerance_(tolerance),
      room_(room),
      inputs_(inputs),
      keep_(keep),
      client_(client),
      proceed_(std::move(proceed)) {}

// A load is laid once its points reach room_, which is checked before the next feature is added:
// it may exceed the room by its last feature.
void Crossing::cross(std::vector<Piece>& pieces, std::int32_t input) {
  if (pieces.empty()) return;
  std::vector<WKSEnvelope> boxes;
  for (const Piece& piece : pieces) boxes.push_back(grown(piece.box, tolerance_));
  const BoxIndex places(boxes);
  std::vector<std::shared_ptr<Feature>> others;  // of one load
  std::size_t points = 0;
  bool anyLeft = true;
  features_.find(input, places.all());
  while (anyLeft && features_.next(input)) {
    // The visit goes on while the pieces it meets are done. True means that no piece needs this
    // feature, and it is not even loaded.
    const bool meetsNone =
        places.visit(features_.box(), [&](std::uint32_t piece) { return isDone(pieces[piece], keep_); });
    if (meetsNone) continue;
    // Loaded before any lay below: with more inputs that leads to cross for the next one, which
    // moves on the id and box Features holds of the feature found last.
    auto other = features_.load(input);
    if (!features_.isReady(*other)) continue;
    if (points >= room_ && !(keep_ & te_pieces) && joinCrowd(others, pieces, places)) {
      points = 0;
      for (const auto& each : others) points += each->weight();
      // With a room of 1000, a joined load of 400 points goes on filling, while one of 600 counts
      // as full and is laid now.
      if (points >= room_ / 2) points = room_;  // joined again and again it would not get smaller
    }
    if (points >= room_) {
      lay(others, pieces, places, input);
      others.clear(), points = 0;
      // Merging lets go of this load's outlines and may show that a piece is covered whole. Once
      // all pieces are done, no more features are read.
      for (Piece& piece : pieces) putTogether(piece);
      anyLeft = !std::ranges::all_of(pieces, [&](const Piece& piece) { return isDone(piece, keep_); });
    }
    points += other->weight();
    others.push_back(std::move(other));
  }
  lay(others, pieces, places, input);
  // Shared pieces were written or passed on by lay already. Remains exist for two inputs alone, so
  // the pieces below are features of input 0.
  if (keep_ == te_pieces) return;
  checkClient(client_.Stage(te_assembling, 0, 0));
  for (Piece& piece : pieces) writeRemains(piece);
}

// One load of features.
void Crossing::lay(const std::vector<std::shared_ptr<Feature>>& others, std::vector<Piece>& pieces,
                   const BoxIndex& places, std::int32_t input) {
  // A copy, because joinCrowd replaces features by their union, while share must still see each
  // one by itself.
  std::vector<std::shared_ptr<Feature>> covers = others;
  if (keep_ == te_pieces || !joinCrowd(covers, pieces, places))
    return lay(others, pieces, places, input, keep_);
  if (keep_ & te_pieces) lay(others, pieces, places, input, te_pieces);
  lay(covers, pieces, places, input, keep_ & ~te_pieces);
}

void Crossing::lay(const std::vector<std::shared_ptr<Feature>>& others, std::vector<Piece>& pieces,
                   const BoxIndex& places, std::int32_t input, int keep) {
  std::vector<Pair> pairs;
  std::vector<std::uint32_t> met;
  for (const auto& other : others) {
    places.find(other->box, met);
    for (const std::uint32_t i : met) {
      Piece& piece = pieces[i];
      // Readiness is asked for only once a box is met, so features that nothing meets are spared
      // the check here.
      if (!isDone(piece, keep) &&
          std::ranges::all_of(piece.from, [&](Feature* each) { return features_.isReady(*each); }))
        pairs.push_back({&piece, other.get(), nullptr, nullptr});
    }
    // Keeps the list from growing without bound; laying it also empties it.
    if (pairs.size() >= kPairsAtOnce) lay(pairs, input, keep);
  }
  lay(pairs, input, keep);
}

void Crossing::lay(std::vector<Pair>& pairs, std::int32_t input, int keep) {
  narrow(pairs);
  // Brings the pairs of one piece together; being stable, it leaves its covers in their order.
  std::ranges::stable_sort(pairs, {}, &Pair::piece);
  std::vector<Piece> shared;
  checkClient(client_.Stage(te_assembling, 0, 0));
  for (Pair& pair : pairs) {
    // share has to come first, since cover moves the outline b out of the pair.
    if (keep & te_pieces) share(pair, input, shared);
    if (keep & (te_rest | te_covered)) cover(pair);
    if (++steps_ % kPairsOfAStep == 0) proceed_();
  }
  pairs.clear();
  if (!shared.empty()) cross(shared, input + 1);
}

// Where each of many lies over each of many, those that cover become one: its border is shorter than all that
// every feature would meet of them.
bool Crossing::joinCrowd(std::vector<std::shared_ptr<Feature>>& others, const std::vector<Piece>& pieces,
                         const BoxIndex& places) {
  // The visit is stopped at the 16th box, so true means 16 or more, without counting the rest.
  const auto meetsMany = [](const BoxIndex& boxes, const WKSEnvelope& box) {
    int missing = kCrowd;
    return !boxes.visit(box, [&](std::uint32_t) { return --missing > 0; });
  };
  std::vector<WKSEnvelope> wide, crowded;
  // Counts in two rounds: polygons that meet at least 16 pieces, then pieces that meet at least 16
  // of those polygons. One polygon over many pieces is no crowd yet.
  for (const auto& other : others) {
    if (other->dimension() == 2 && meetsMany(places, other->box)) wide.push_back(other->box);
  }
  const BoxIndex overMany(wide);
  for (const Piece& piece : pieces) {
    if (meetsMany(overMany, piece.box)) crowded.push_back(piece.box);
  }
  if (crowded.empty()) return false;
  const BoxIndex crowd(crowded);
  // What stays as it is moves to the front: points, lines, polygons over few pieces and those
  // clear of the crowd. The range returned holds the others, which are joined.
  const auto joins = std::ranges::partition(others, [&](const auto& other) {
    return other->dimension() < 2 || !meetsMany(places, other->box) ||
           crowd.visit(other->box, [](std::uint32_t) { return false; });
  });
  std::vector<std::shared_ptr<const Outline>> outlines;
  for (const auto& other : joins) outlines.push_back(other->outline);
  std::optional<Shape> area = joined(outlines, tolerance_, arrangement_, proceed_);
  if (!area) return false;
  others.erase(joins.begin(), joins.end());
  others.push_back(Features::made(std::move(*area)));
  return true;
}

// Of a large outline every pair gets what lies around the other one alone, or each would go through the whole
// of it.
void Crossing::narrow(std::vector<Pair>& pairs) const {
  for (Pair& pair : pairs) pair.a = pair.piece->from[0]->outline, pair.b = pair.other->outline;
  for (const Side side : {&Pair::a, &Pair::b}) {
    const auto owner = [&](const Pair* pair) { return (pair->*side).get(); };
    std::vector<Pair*> order;
    // Pairs with points lack an outline and stay out. The others are sorted by the outline they
    // have in common, so its cuts serve all of them.
    for (Pair& pair : pairs) {
      if (pair.a && pair.b && owner(&pair)->corners.size() >= kLarge) order.push_back(&pair);
    }
    std::ranges::stable_sort(order, {}, owner);
    forEachRun(std::span(order), owner, [&](std::span<Pair*> run) { narrow(run[0]->*side, run, side); });
  }
}

// Halves the pairs by place and cuts the outline for each half, so later cuts start from smaller
// parts. `large` comes by value: narrowing the first half writes over the pointer it was taken
// from, and the second half still needs it.
void Crossing::narrow(std::shared_ptr<const Outline> large, std::span<Pair*> pairs, Side side) const {
  for (Pair* pair : pairs) pair->*side = large;
  if (large->corners.size() < kLarge || pairs.size() < 2) return;
  const auto partner = [&](const Pair* pair) -> const WKSEnvelope& {
    return side == &Pair::a ? pair->other->box : pair->piece->box;
  };
  WKSEnvelope all;
  for (const Pair* pair : pairs) all.Union(partner(pair));
  const bool wide = all.Width() > all.Height();
  const auto place = [&](const Pair* pair) {
    const WKSEnvelope& box = partner(pair);
    // Twice the centre, which sorts just as the centre would.
    return wide ? box.XMin + box.XMax : box.YMin + box.YMax;
  };
  const std::size_t half = pairs.size() / 2;
  std::ranges::nth_element(pairs, pairs.begin() + static_cast<std::ptrdiff_t>(half), {}, place);
  for (const std::span<Pair*> some : {pairs.first(half), pairs.subspan(half)}) {
    WKSEnvelope box;
    for (const Pair* pair : some) box.Union(partner(pair));
    const auto part = std::make_shared<const Outline>(partNear(*large, grown(box, kRoom * tolerance_)));
    // Of 1000 corners, a part of 700 is used and cut further. A part of 800 is dropped as hardly
    // smaller, and the whole outline is tried again on these pairs if there are at least 16.
    if (part->corners.size() < large->corners.size() * 3 / 4)
      narrow(part, some, side);
    else if (some.size() >= kWorthACut)  // all corners may lie in this half: a later cut finds them
      narrow(large, some, side);
  }
}

// When no arrangement is found, each feature in `from` is complained of, but not the covers laid
// over them; then the failure is thrown.
void Crossing::arrange(std::span<const std::shared_ptr<const Outline>> outlines, const WKSEnvelope& area,
                       std::initializer_list<std::pair<Wanted, Picked*>> picks,
                       std::span<Feature* const> from) {
  if (arrangement_.arrange(outlines, area, tolerance_, picks)) return;
  const std::wstring why = L"Its edges and those of the features over it cannot be told apart.";
  for (const Feature* each : from) client_.Complain(each->input, each->id, why.c_str());
  throw Failure{E_FAIL, why};
}

// --- What features share ----------------------------------------------------------------------------------

void Crossing::share(const Pair& pair, std::int32_t input, std::vector<Piece>& shared) {
  Feature* both[] = {pair.piece->from[0], pair.other};
  std::vector<Feature*> many;
  std::span<Feature* const> from = both;
  // From input 2 on, a piece already stands for several features, and the combination is all of
  // those plus the new one.
  if (input > 1) {
    many = pair.piece->from;
    many.push_back(pair.other);
    from = many;
  }
  // What is shared has the lowest dimension: a line and a polygon give a line. Of equals the first
  // counts, as in sharedPart.
  Feature& lowest =
      **std::ranges::min_element(from, {}, [](const Feature* each) { return each->dimension(); });
  WKSEnvelope box = grown(pair.piece->box, tolerance_);
  box.Intersect(grown(pair.other->box, tolerance_));
  Shape shape = lowest.dimension() == 0 ? sharedPoints(from, lowest) : sharedPart(pair, from, box);
  if (shape.isEmpty()) return;
  // With three inputs, input 1 only makes pieces of two features, and input 2 writes those of
  // three.
  if (input + 1 == inputs_) {
    for (const Feature* each : from) takeMissing(each->shape, tolerance_, shape);
    return write(te_pieces, from, std::move(shape));
  }
  // Only the box of the shape goes on, to find features of the next input; the shape is made anew
  // there from all the features.
  Piece piece(lowest);
  piece.from.assign(from.begin(), from.end());
  piece.box = shape.extent();
  shared.push_back(std::move(piece));
}

Shape Crossing::sharedPoints(std::span<Feature* const> from, Feature& points) {
  return pointsOf(points.shape, [&](std::size_t i) {
    return std::ranges::all_of(from, [&](Feature* each) {
      return each == &points || features_.coverOf(*each).holds(points.shape.xy[i], tolerance_);
    });
  });
}

Shape Crossing::sharedPart(const Pair& pair, std::span<Feature* const> from, const WKSEnvelope& box) {
  std::vector<std::shared_ptr<const Outline>> outlines;
  const Feature* first = from[0];
  if (from.size() == 2) {
    outlines = {pair.a, pair.b};
    // The outline of lowest dimension has to stand first, because the others are laid over it and
    // the result is a part of it.
    if (from[1]->dimension() < from[0]->dimension()) std::swap(outlines[0], outlines[1]), first = from[1];
  } else {
    first = *std::ranges::min_element(from, {}, [](const Feature* each) { return each->dimension(); });
    outlines.push_back(first->outline);
    for (const Feature* each : from) {
      if (each != first) outlines.push_back(each->outline);
    }
  }
  Picked picked;
  // For three features `least` is 2: the parts of the first over which both others lie.
  arrange(outlines, box, {{{.least = static_cast<std::int32_t>(from.size()) - 1}, &picked}}, from);
  return shapeOf(picked, *first);
}

// --- What the others leave of a feature
// ---------------------------------------------------------------------

void Crossing::cover(Pair& pair) {
  Piece& piece = *pair.piece;
  Feature& feature = *piece.from[0];
  // A feature of lower dimension covers nothing: a line takes no area from a polygon.
  if (piece.isCovered || pair.other->dimension() < feature.dimension()) return;
  if (feature.dimension() == 0) {
    // Marks set by earlier features survive the resize, so a point once covered is not tested
    // again.
    piece.coveredPoints.resize(feature.shape.size());
    const Cover& cover = features_.coverOf(*pair.other);
    for (std::size_t i = 0; i < feature.shape.size(); ++i) {
      if (!piece.coveredPoints[i]) piece.coveredPoints[i] = cover.holds(feature.shape.xy[i], tolerance_);
    }
    piece.isCovered = std::ranges::find(piece.coveredPoints, false) == piece.coveredPoints.end();
    return;
  }
  WKSEnvelope box = pair.other->box;
  box.Intersect(piece.box);
  piece.covers.push_back(std::move(pair.b));
  // A feature over a quarter of the box adds 0.25, one over all of it 1. A box without area, as of
  // a level line, counts 1 for each.
  piece.depth += piece.box.Area() > 0 ? box.Area() / piece.box.Area() : 1;
  if (piece.depth > kDeep) putTogether(piece);
}

// All that lies over a feature so far becomes one cover.
void Crossing::putTogether(Piece& piece) {
  piece.depth = 0;
  if (piece.covers.empty()) return;
  Feature& feature = *piece.from[0];
  Picked covered;
  // The feature's own outline goes first, so the covers are laid over it and the merged cover
  // holds nothing outside of it.
  piece.covers.insert(piece.covers.begin(), feature.outline);
  arrange(piece.covers, piece.box, {{{.least = 1}, &covered}}, piece.from);
  piece.covers.clear();
  // Covered whole, the piece takes no more covers; a covered part becomes its only cover; if
  // nothing is covered, the list stays empty.
  if (covered.of == Picked::whole) piece.isCovered = true;
  if (covered.of == Picked::part)
    piece.covers.push_back(std::make_shared<const Outline>(outlineOf(shapeOf(covered, feature))));
}

void Crossing::writeRemains(Piece& piece) {
  Feature& feature = *piece.from[0];
  if (!features_.isReady(feature)) return;
  // Only points that met something have marks. Those that met nothing go on below and count whole
  // as the rest.
  if (!piece.coveredPoints.empty()) return writePoints(piece);
  // Without covers the feature goes whole to one side. With them arrange picks both: where no
  // cover lies, and where at least one does.
  Picked rest, covered;
  (piece.isCovered ? covered : rest).of = Picked::whole;
  if (!piece.covers.empty()) {
    piece.covers.insert(piece.covers.begin(), feature.outline);
    arrange(piece.covers, piece.box, {{{.most = 0}, &rest}, {{.least = 1}, &covered}}, piece.from);
    piece.covers.clear();
  }
  if (rest.of == Picked::nothing && covered.of == Picked::nothing)
    features_.leaveOut(feature, L"It is smaller than the tolerance and was left out.");
  if (keep_ & te_rest) write(te_rest, piece.from, shapeOf(rest, feature));
  if (keep_ & te_covered) write(te_covered, piece.from, shapeOf(covered, feature));
}

void Crossing::writePoints(Piece& piece) {
  const Shape& points = piece.from[0]->shape;
  for (const auto& [kind, covered] : {std::pair(te_rest, false), std::pair(te_covered, true)}) {
    if (keep_ & kind)
      write(kind, piece.from,
            pointsOf(points, [&](std::size_t i) { return piece.coveredPoints[i] == covered; }));
  }
}

// --- Results ----------------------------------------------------------------------------------------------

// A feature of which nothing was cut keeps its shape.
Shape Crossing::shapeOf(Picked& picked, const Feature& feature) {
  if (picked.of == Picked::whole) return feature.shape;
  if (picked.of == Picked::nothing) return Shape(feature.shape.type);
  // A cut part takes its measures from the feature. Its shape is then moved out, so such a pick is
  // good for one call.
  giveMeasures(feature.shape, picked);
  if (picked.shape.isRing() && picked.shape.parts.size() > 1) arrangeRings(picked.shape);
  return std::move(picked.shape);
}

void Crossing::write(TE_Keep kind, std::span<Feature* const> from, Shape&& shape) {
  // Callers pass empty results on freely; the client gets none of them.
  if (shape.isEmpty()) return;
  const std::vector<const TE_Feature*> features(from.begin(), from.end());
  checkClient(
      client_.Write(kind, std::move(shape), features.data(), static_cast<std::int32_t>(features.size())));
}

}  // namespace qiro::topology
