/*
 * Measures a query shape against one stored piece after another and keeps what was asked for.
 * consider() first drops a piece by its box and id, then has matchOf() measure or snap it, and
 * sends the match to the id set, to the snaps of its feature, or to the rows and the best match.
 * When only the best match counts, each better one narrows the limit for the pieces that follow.
 * Snapped matches reach the best match only through finish(), so a snapping search must call it
 * before its result is read.
 */
#include "src/spatialindex/linesearch.h"

#include "platform/geometry/operations.h"

namespace qiro::Geometry_index {
namespace {

// What the query and a feature share: areas if there are any, else lines, else points.
Shape sharedBy(const Shape& query, const Shape& feature) {
  // Starts at the lower of the two dimensions, as an area and a line can share at most a line. If
  // nothing is found down to points, the result is empty and the caller keeps the places it
  // measured.
  for (int dimension = std::min(query.dimension(), feature.dimension()); dimension >= 0; --dimension) {
    try {
      Shape shared = intersectionOf(query, feature, dimension);
      if (!shared.isEmpty()) return shared;
    } catch (const Failure&) {
      // Of an outline that crosses itself there may be no areas, but points.
    }
  }
  return {};
}

// The shape must not be empty, since the first point is read without a test. placeInShared()
// returns before this for an empty one.
WKSPoint placeIn(const Shape& shared) {
  if (shared.dimension() == 2) return labelPointOf(shared);
  return shared.dimension() == 1 ? pointAlong(shared, 0.5) : shared.xy[0];
}

}  // namespace

LineSearch::LineSearch(LineQuery& query, StoredPieces& pieces, const Wanted& wanted)
    : query_(query), pieces_(pieces), wanted_(wanted) {
  const WKSEnvelope extent = query.shape().extent();
  extent_ = PlanarMetric().boxOf({{extent.XMin, extent.YMin}, {extent.XMax, extent.YMax}});
}

// Built at first use, so a point query, which to() answers without an outline, does not pay for
// one. The shape is held by reference and must outlive the query.
MeasuredOutline<PlanarMetric>& LineQuery::outline() {
  if (!outline_) outline_.emplace(PlanarMetric(), shape_);
  return *outline_;
}

Separation LineQuery::to(const Segment& segment, double limit) {
  if (isPoint()) return PlanarMetric().between({shape_.xy[0], shape_.xy[0]}, segment, limit);
  return outline().nearest(segment, limit);
}

Separation LineQuery::to(PreparedPiece& piece, double limit) {
  // The outline of the piece is asked here, which makes the piece A. turned() swaps the sides so
  // that the query is A again, as callers expect.
  if (isPoint()) return piece.outline.nearest({shape_.xy[0], shape_.xy[0]}, limit).turned();
  // One inside the other.
  for (const auto& start : piece.outline.starts()) {
    // Edges alone would give a wrong distance here: a square of side 2 in the middle of one of
    // side 10 is 4 away from its outline, yet the distance is 0.
    if (outline().contains(start.at)) return {0, start.at, start.at};
  }
  for (const auto& start : outline().starts()) {
    if (piece.outline.contains(start.at)) return {0, start.at, start.at};
  }
  // The pieces of the smaller one are measured against the outline of the larger one.
  Separation best;
  // Lowers the limit that the calls below capture by reference, so each later piece is searched
  // for only as far as the best one so far. Of equal distances the first stays.
  const auto take = [&](const Separation& found) {
    if (found.distance >= best.distance) return;
    best = found;
    limit = found.distance;
  };
  if (shape_.size() < piece.shape.size()) {
    forEachPiece(shape_,
                 [&](const Segment& own, std::size_t) { take(piece.outline.nearest(own, limit).turned()); });
  } else {
    forEachPiece(piece.shape,
                 [&](const Segment& other, std::size_t) { take(outline().nearest(other, limit)); });
  }
  return best;
}

// The smaller id wins a tie, so the result does not depend on the order in which pieces arrive.
// The snapping rank is not compared between features.
bool LineSearch::isBetter(const Match& match) const {
  return !found_ || match.distance < best_.distance ||
         (match.distance == best_.distance && match.id < best_.id);
}

// When only the best counts, what is farther needs no exact measure.
double LineSearch::limit() const {
  // Rows and ids need the farther matches too, and while snapping the best match is not set before
  // finish(), so in these cases the limit must stay at the wanted distance.
  const bool onlyBest = !wanted_.rows && !wanted_.ids && wanted_.snapType == 0;
  return onlyBest && found_ ? std::min(wanted_.distance, best_.distance) : wanted_.distance;
}

// With a best match of id 7 at distance 3, a squared gap of 9 rules out id 8, which could only tie
// and lose. Id 5 must still be measured, as it would win the tie.
bool LineSearch::isLost(double gapSquared, std::int32_t id) const {
  constexpr double kRounding = 1e-14;
  const bool onlyBest = !wanted_.rows && !wanted_.ids && wanted_.snapType == 0;
  return onlyBest && found_ && id >= best_.id &&
         gapSquared >= best_.distance * best_.distance * (1 - kRounding);
}

bool LineSearch::consider(std::int32_t key) {
  const StoredPieces::Piece* const piece = pieces_.find(key);
  if (!piece || piece->featureId == wanted_.excludedId) return true;
  const double limit = this->limit();
  const PlanarMetric metric;
  const double gap = gapSquared(extent_, metric.boxOf(piece->segment));
  // The gap between the boxes is compared first because it is cheap, and what the boxes already
  // put out of reach needs no exact measure.
  if (limit < 0 || gap > metric.reachOf(limit) || isLost(gap, piece->featureId)) return true;
  if (wanted_.ids && piece->isSegment) return true;

  const std::optional<Match> match = matchOf(key, *piece, limit);
  if (!match) return true;
  if (wanted_.ids) {
    check(wanted_.ids->Add(match->id));
    return true;
  }
  if (wanted_.snapType != 0) {
    const auto isFirst = [](const Match& a, const Match& b) {
      return std::tie(a.rank, a.distance) < std::tie(b.rank, b.distance);
    };
    // The first match of a feature is stored as it is; a later one replaces it if its rank is
    // lower, or equal and nearer. With snap type 13 an end at distance 4 has rank 1 and beats a
    // place on an edge at distance 1, which has rank 2.
    Match& known = snaps_.try_emplace(match->id, *match).first->second;
    if (isFirst(*match, known)) known = *match;
    return true;
  }
  if (wanted_.rows && !wanted_.isBoxPass) {
    wanted_.rows->offer(wanted_.inputId, {match->distance, match->id, match->onFeature, match->onQuery});
  }
  if (isBetter(*match)) best_ = *match, found_ = true;
  return !wanted_.isBoxPass;
}

void LineSearch::finish() {
  for (const auto& [id, match] : snaps_) {
    if (isBetter(match)) best_ = match, found_ = true;
  }
  snaps_.clear();
}

std::optional<LineSearch::Match> LineSearch::matchOf(std::int32_t key, const StoredPieces::Piece& piece,
                                                     double limit) {
  if (piece.isSegment && wanted_.snapType != 0) return snapped(piece);
  if (piece.isSegment) {
    const Separation found = query_.to(piece.segment, limit);
    // The strict comparison also drops an infinite distance when the wanted distance is infinite;
    // whole features below need a separate test for that.
    if (!(found.distance < wanted_.distance)) return std::nullopt;
    return Match{found.distance, piece.featureId, found.onA, found.onB, piece.box()};
  }
  PreparedPiece& prepared = pieces_.prepared(key);
  if (wanted_.snapType != 0) {
    auto match = snapped(prepared.shape);
    // snapped() sees only the shape and leaves the id at -1, so it is filled in here, before
    // consider() files the match under it.
    if (match) match->id = piece.featureId;
    return match;
  }
  const Separation found = query_.to(prepared, limit);
  // Infinitely far is beyond a limit that is infinite, too.
  if (!(found.distance <= limit) || std::isinf(found.distance)) return std::nullopt;
  Match match{found.distance, piece.featureId, found.onA, found.onB, piece.box()};
  // Intersecting is costly, so a shared place is sought only for a match that goes to the rows or
  // becomes the best one. A collected id needs no place.
  const bool counts = !wanted_.ids && (wanted_.rows || isBetter(match));
  if (counts && match.distance == 0 && prepared.shape.dimension() > 0) placeInShared(prepared, match);
  return match;
}

// Each shape is first cut to the surroundings of the other's box, which keeps the intersection
// small. Both ends of the match then move to one shared place, and its box shrinks from the
// feature to the shared part.
void LineSearch::placeInShared(PreparedPiece& feature, Match& match) const {
  const WKSEnvelope box = query_.shape().extent();
  const Shape shared = query_.isPoint()
                           ? query_.shape()
                           : sharedBy(query_.around(match.box), feature.cuts.around(feature.shape, box));
  if (shared.isEmpty()) return;
  match.onQuery = match.onFeature = placeIn(shared);
  match.box = shared.extent();
}

// The nearest place on the outline, moved to an end or a vertex as the digits of the snap type say.
template <class FindVertex>
std::optional<LineSearch::Match> LineSearch::snapped(const Match& onEdge, FindVertex vertexNear) const {
  // Snap type 123 tries an end, then a vertex, then the edge. The rank counts skipped digits too,
  // so it stands for the position of the digit and can be compared between pieces of a feature.
  int rank = 0;
  for (const std::int32_t digit :
       {wanted_.snapType / 100, wanted_.snapType / 10 % 10, wanted_.snapType % 10}) {
    Match match = onEdge;
    match.rank = rank++;
    if (digit == 3) return match;
    const std::optional<WKSPoint> vertex =
        digit == 1 || digit == 2 ? vertexNear(digit == 1) : std::optional<WKSPoint>();
    if (!vertex) continue;
    match.onFeature = *vertex, match.distance = match.onQuery.Distance(*vertex);
    return match;
  }
  return std::nullopt;
}

namespace {

// Takes one vertex after the other, and keeps the nearest one within a distance.
class NearestVertex {
 public:
  // The distance allowed is the first one to beat, so a vertex exactly that far away is not found.
  NearestVertex(const WKSPoint& from, double within) : from_(from), distance_(within) {}
  void take(const WKSPoint& vertex) {
    const double distance = from_.Distance(vertex);
    if (distance < distance_) distance_ = distance, found_ = vertex;
  }
  std::optional<WKSPoint> found() const { return found_; }

 private:
  const WKSPoint from_;
  double distance_;
  std::optional<WKSPoint> found_;
};

}  // namespace

std::optional<LineSearch::Match> LineSearch::snapped(const Shape& shape) const {
  const WKSPoint from = query_.shape().xy[0];
  Hit hit;
  if (!hitTest(shape, from, wanted_.distance, hit)) return std::nullopt;
  return snapped(Match{hit.distance, -1, from, hit.at, {}}, [&](bool endsOnly) {
    NearestVertex nearest(from, wanted_.distance);
    for (std::size_t part = 0; part < shape.parts.size(); ++part) {
      const std::size_t first = shape.parts[part].start, end = shape.partEnd(part);
      // For the ends of a part at 10 up to 15 the step is 4, which visits 10 and 14. A part of one
      // point must keep step 1, as a step of 0 would loop forever.
      const std::size_t step = endsOnly && end - first > 1 ? end - first - 1 : 1;
      for (std::size_t i = first; i < end; i += step) nearest.take(shape.xy[i]);
    }
    return nearest.found();
  });
}

std::optional<LineSearch::Match> LineSearch::snapped(const StoredPieces::Piece& piece) {
  const Separation found = query_.to(piece.segment, wanted_.distance);
  if (!(found.distance < wanted_.distance)) return std::nullopt;
  return snapped(Match{found.distance, piece.featureId, found.onA, found.onB, {}}, [&](bool endsOnly) {
    NearestVertex nearest(found.onA, wanted_.distance);
    // An end of the segment counts as an end of the line only if the piece is marked so; otherwise
    // it is an inner vertex.
    if (!endsOnly || piece.beginsLine) nearest.take(piece.segment.from);
    if (!endsOnly || piece.endsLine) nearest.take(piece.segment.to);
    return nearest.found();
  });
}

}  // namespace qiro::Geometry_index
