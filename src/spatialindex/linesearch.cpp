#include "src/spatialindex/linesearch.h"

#include "platform/geometry/operations.h"

namespace qiro::Geometry_index {
namespace {

// What the query and a feature share: areas if there are any, else lines, else points.
Shape sharedBy(const Shape& query, const Shape& feature) {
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

MeasuredOutline<PlanarMetric>& LineQuery::outline() {
  if (!outline_) outline_.emplace(PlanarMetric(), shape_);
  return *outline_;
}

Separation LineQuery::to(const Segment& segment, double limit) {
  if (isPoint()) return PlanarMetric().between({shape_.xy[0], shape_.xy[0]}, segment, limit);
  return outline().nearest(segment, limit);
}

Separation LineQuery::to(PreparedPiece& piece, double limit) {
  if (isPoint()) return piece.outline.nearest({shape_.xy[0], shape_.xy[0]}, limit).turned();
  // One inside the other.
  for (const auto& start : piece.outline.starts()) {
    if (outline().contains(start.at)) return {0, start.at, start.at};
  }
  for (const auto& start : outline().starts()) {
    if (piece.outline.contains(start.at)) return {0, start.at, start.at};
  }
  // The pieces of the smaller one are measured against the outline of the larger one.
  Separation best;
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

bool LineSearch::isBetter(const Match& match) const {
  return !found_ || match.distance < best_.distance ||
         (match.distance == best_.distance && match.id < best_.id);
}

// When only the best counts, what is farther needs no exact measure.
double LineSearch::limit() const {
  const bool onlyBest = !wanted_.rows && !wanted_.ids;
  return onlyBest && found_ ? std::min(wanted_.distance, best_.distance) : wanted_.distance;
}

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
  if (limit < 0 || gap > metric.reachOf(limit) || isLost(gap, piece->featureId)) return true;
  if (wanted_.ids && piece->isSegment) return true;

  const std::optional<Match> match = matchOf(key, *piece, limit);
  if (!match) return true;
  if (wanted_.ids) {
    check(wanted_.ids->Add(match->id));
    return true;
  }
  if (wanted_.rows && !wanted_.isBoxPass) {
    wanted_.rows->offer(wanted_.inputId, {match->distance, match->id, match->onFeature, match->onQuery});
  }
  if (isBetter(*match)) best_ = *match, found_ = true;
  return !wanted_.isBoxPass;
}

std::optional<LineSearch::Match> LineSearch::matchOf(std::int32_t key, const StoredPieces::Piece& piece,
                                                     double limit) {
  if (piece.isSegment) {
    const Separation found = query_.to(piece.segment, limit);
    if (!(found.distance < wanted_.distance)) return std::nullopt;
    return Match{found.distance, piece.featureId, found.onA, found.onB, piece.box()};
  }
  PreparedPiece& prepared = pieces_.prepared(key);
  if (wanted_.snapType != 0) {
    auto match = snapped(prepared.shape);
    if (match) match->id = piece.featureId;
    return match;
  }
  const Separation found = query_.to(prepared, limit);
  if (!(found.distance <= limit)) return std::nullopt;
  Match match{found.distance, piece.featureId, found.onA, found.onB, piece.box()};
  const bool counts = !wanted_.ids && (wanted_.rows || isBetter(match));
  if (counts && match.distance == 0 && prepared.shape.dimension() > 0) placeInShared(prepared, match);
  return match;
}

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
std::optional<LineSearch::Match> LineSearch::snapped(const Shape& shape) const {
  const WKSPoint from = query_.shape().xy[0];
  Hit hit;
  if (!hitTest(shape, from, wanted_.distance, hit)) return std::nullopt;
  const Match onEdge{hit.distance, -1, from, hit.at, {}};
  const auto nearestVertex = [&](bool endsOnly) -> std::optional<Match> {
    Match best{wanted_.distance, -1, from, {}, {}};
    bool found = false;
    for (std::size_t part = 0; part < shape.parts.size(); ++part) {
      const std::size_t first = shape.parts[part].start, end = shape.partEnd(part);
      const std::size_t step = endsOnly && end - first > 1 ? end - first - 1 : 1;
      for (std::size_t i = first; i < end; i += step) {
        const double distance = from.Distance(shape.xy[i]);
        if (distance < best.distance) best.distance = distance, best.onFeature = shape.xy[i], found = true;
      }
    }
    return found ? std::optional(best) : std::nullopt;
  };
  for (const std::int32_t digit :
       {wanted_.snapType / 100, wanted_.snapType / 10 % 10, wanted_.snapType % 10}) {
    if (digit == 3) return onEdge;
    if (digit != 1 && digit != 2) continue;
    if (const auto vertex = nearestVertex(digit == 1)) return vertex;
  }
  return std::nullopt;
}

}  // namespace qiro::Geometry_index
