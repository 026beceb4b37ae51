/*
 * Fills in heights, measures and ids for the vertices of a piece, from its own feature or from
 * another shape over the same places. A vertex with a known origin takes the value of a corner or
 * of a place along an edge; one without is looked up between the polygon edges to its left and
 * right. Either way leads to one or two origins, which valueAt turns into a number, or into
 * kNoValue where nothing was found.
 */
#include "platform/topology/measures.h"

#include <memory>
#include <optional>
#include <utility>

namespace qiro::topology {
namespace {

struct Edge {
  std::uint32_t from, to;  // vertices
};

// A ring does not repeat its first vertex, so its last edge leads back to it: 4 vertices make 4
// edges in a ring and 3 in a line.
std::vector<Edge> edgesOf(const Shape& shape) {
  std::vector<Edge> edges;
  for (std::size_t part = 0; part < shape.parts.size(); ++part) {
    const auto from = shape.parts[part].start, to = static_cast<std::uint32_t>(shape.partEnd(part));
    for (std::uint32_t i = from; i < to; ++i) {
      if (i + 1 < to || shape.isRing()) edges.push_back({i, i + 1 < to ? i + 1 : from});
    }
  }
  return edges;
}

// What a feature has at a place between two others of its own.
struct Between {
  Origin left, right;
  double share = 0;  // of the right one
};

// Edges of a line or polygon, found by places. `room` is how far beside them a place may lie.
class Crossings {
 public:
  explicit Crossings(const Shape& shape, double room = 0)
      : polygon_(shape), edges_(edgesOf(shape)), room_(room), bands_(edges_.size(), [this](std::uint32_t i) {
          const auto [low, high] = std::minmax(polygon_.xy[edges_[i].from].Y, polygon_.xy[edges_[i].to].Y);
          return std::pair(low - room_, high + room_);
        }) {}

  // On the nearest edge; none where all are farther away than there is room.
  Origin on(WKSPoint place) const {
    Origin found;
    // Squares are compared, which saves the root. A place exactly as far away as there is room
    // still counts, and of edges equally near the last one wins.
    double least = room_ * room_;
    for (const std::uint32_t i : bands_.at(place.Y)) {
      const WKSPoint from = polygon_.xy[edges_[i].from], to = polygon_.xy[edges_[i].to];
      const double dx = to.X - from.X, dy = to.Y - from.Y, length2 = dx * dx + dy * dy;
      const double along =
          length2 > 0 ? std::clamp(((place.X - from.X) * dx + (place.Y - from.Y) * dy) / length2, 0.0, 1.0)
                      : 0;
      const double x = from.X + along * dx - place.X, y = from.Y + along * dy - place.Y;
      if (const double distance = x * x + y * y; distance <= least)
        least = distance, found = {edges_[i].from, edges_[i].to, along};
    }
    return found;
  }

  // Inside of a polygon: between the edges to the left and to the right.

  Between at(WKSPoint place) const {
    Between found;
    double left = kNoValue, right = kNoValue;
    for (const std::uint32_t i : bands_.at(place.Y)) {
      const WKSPoint from = polygon_.xy[edges_[i].from], to = polygon_.xy[edges_[i].to];
      // An end at the very height counts as below, so where the outline passes through a corner
      // only one of its two edges is taken. Level edges drop out too, which keeps the division
      // below from zero.
      if ((from.Y <= place.Y) == (to.Y <= place.Y)) continue;
      const double along = (place.Y - from.Y) / (to.Y - from.Y), x = std::lerp(from.X, to.X, along);
      const Origin origin{edges_[i].from, edges_[i].to, along};
      // The negated comparison also holds while left is still NaN, so the first edge found is
      // taken.
      if (x <= place.X && !(left >= x)) left = x, found.left = origin;
      if (x >= place.X && !(right <= x)) right = x, found.right = origin;
    }
    if (std::isnan(left)) found.left = found.right;
    if (std::isnan(right)) found.right = found.left;
    // Edges at x 2 and 10 around a place at 4 give 2 / 8 = 0.25, so values of 100 and 200 there
    // make 125. With an edge on one side only, the comparison with NaN is false and share stays 0.
    if (right > left) found.share = (place.X - left) / (right - left);
    return found;
  }

 private:
  // The shape is not copied and has to outlive this object. The bands are built from these
  // members, so they must stay declared after them.
  const Shape& polygon_;
  std::vector<Edge> edges_;
  const double room_;
  Bands bands_;
};

double valueAt(const std::vector<double>& values, const Origin& origin) {
  if (origin.from == Origin::none) return kNoValue;
  if (origin.along == 0) return values[origin.from];  // the other end may have no value
  if (origin.along == 1) return values[origin.to];
  return std::lerp(values[origin.from], values[origin.to], origin.along);
}

double valueAt(const std::vector<double>& values, const Between& place) {
  const double left = valueAt(values, place.left);
  return place.share == 0 ? left : std::lerp(left, valueAt(values, place.right), place.share);
}

// Of several points the last one.
Origin pointAt(const Shape& points, WKSPoint place, double room) {
  Origin found;
  for (std::uint32_t i = 0; i < points.size(); ++i) {
    if (std::hypot(points.xy[i].X - place.X, points.xy[i].Y - place.Y) <= room) found = {i, i, 0};
  }
  return found;
}

}  // namespace

void giveMeasures(const Shape& feature, Picked& piece) {
  Shape& shape = piece.shape;
  shape.setAware(feature.hasZ, feature.hasM, feature.hasIds);
  if (!feature.hasZ && !feature.hasM && !feature.hasIds) return;
  std::unique_ptr<const Crossings> crossings;
  for (std::size_t i = 0; i < shape.size(); ++i) {
    Between place{piece.origins[i], {}};
    if (place.left.from == Origin::none && feature.isRing()) {
      // Edges are put into bands only once a vertex without an origin turns up.
      if (!crossings) crossings = std::make_unique<const Crossings>(feature);
      place = crossings->at(shape.xy[i]);
    }
    if (feature.hasZ) shape.z[i] = valueAt(feature.z, place);
    if (feature.hasM) shape.m[i] = valueAt(feature.m, place);
    // Ids cannot be blended: only a vertex at a corner of the feature gets one.
    if (feature.hasIds && place.share == 0 && place.left.from != Origin::none) {
      if (place.left.along == 0) shape.ids[i] = feature.ids[place.left.from];
      if (place.left.along == 1) shape.ids[i] = feature.ids[place.left.to];
    }
  }
}

void takeMissing(const Shape& other, double tolerance, Shape& piece) {
  const bool takesZ = other.hasZ && !piece.hasZ, takesM = other.hasM && !piece.hasM;
  if (other.isEmpty() || !(takesZ || takesM)) return;
  piece.setAware(piece.hasZ || takesZ, piece.hasM || takesM, piece.hasIds);
  const double room = 2 * tolerance;
  std::optional<const Crossings> edges;
  if (other.hasParts()) edges.emplace(other, room);
  for (std::size_t i = 0; i < piece.size(); ++i) {
    Between place{edges ? edges->on(piece.xy[i]) : pointAt(other, piece.xy[i], room), {}};
    // The nearest edge was tried first, so that a vertex on the border or slightly beside it takes
    // the border's value; only those deeper inside are placed between two edges.
    if (place.left.from == Origin::none && other.isRing()) place = edges->at(piece.xy[i]);
    if (takesZ) piece.z[i] = valueAt(other.z, place);
    if (takesM) piece.m[i] = valueAt(other.m, place);
  }
}

}  // namespace qiro::topology
