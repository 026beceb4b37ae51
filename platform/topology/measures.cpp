#include "platform/topology/measures.h"

#include <memory>
#include <utility>

namespace qiro::topology {
namespace {

struct Edge {
  std::uint32_t from, to;  // vertices
};

std::vector<Edge> edgesOf(const Shape& polygon) {
  std::vector<Edge> edges;
  for (std::size_t part = 0; part < polygon.parts.size(); ++part) {
    const auto from = polygon.parts[part].start, to = static_cast<std::uint32_t>(polygon.partEnd(part));
    for (std::uint32_t i = from; i < to; ++i) edges.push_back({i, i + 1 < to ? i + 1 : from});
  }
  return edges;
}

// What a feature has at a place between two others of its own.
struct Between {
  Origin left, right;
  double share = 0;  // of the right one
};

// Inside of a polygon: the edges to the left and to the right.
class Crossings {
 public:
  explicit Crossings(const Shape& polygon)
      : polygon_(polygon), edges_(edgesOf(polygon)), bands_(edges_.size(), [this](std::uint32_t i) {
          return std::minmax(polygon_.xy[edges_[i].from].Y, polygon_.xy[edges_[i].to].Y);
        }) {}

  Between at(WKSPoint place) const {
    Between found;
    double left = kNoValue, right = kNoValue;
    for (const std::uint32_t i : bands_.at(place.Y)) {
      const WKSPoint from = polygon_.xy[edges_[i].from], to = polygon_.xy[edges_[i].to];
      if ((from.Y <= place.Y) == (to.Y <= place.Y)) continue;
      const double along = (place.Y - from.Y) / (to.Y - from.Y), x = std::lerp(from.X, to.X, along);
      const Origin origin{edges_[i].from, edges_[i].to, along};
      if (x <= place.X && !(left >= x)) left = x, found.left = origin;
      if (x >= place.X && !(right <= x)) right = x, found.right = origin;
    }
    if (std::isnan(left)) found.left = found.right;
    if (std::isnan(right)) found.right = found.left;
    if (right > left) found.share = (place.X - left) / (right - left);
    return found;
  }

 private:
  const Shape& polygon_;
  std::vector<Edge> edges_;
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

}  // namespace

void giveMeasures(const Shape& feature, Picked& piece) {
  Shape& shape = piece.shape;
  shape.setAware(feature.hasZ, feature.hasM, feature.hasIds);
  if (!feature.hasZ && !feature.hasM && !feature.hasIds) return;
  std::unique_ptr<const Crossings> crossings;
  for (std::size_t i = 0; i < shape.size(); ++i) {
    Between place{piece.origins[i], {}};
    if (place.left.from == Origin::none && feature.isRing()) {
      if (!crossings) crossings = std::make_unique<const Crossings>(feature);
      place = crossings->at(shape.xy[i]);
    }
    if (feature.hasZ) shape.z[i] = valueAt(feature.z, place);
    if (feature.hasM) shape.m[i] = valueAt(feature.m, place);
    if (feature.hasIds && place.share == 0 && place.left.from != Origin::none) {
      if (place.left.along == 0) shape.ids[i] = feature.ids[place.left.from];
      if (place.left.along == 1) shape.ids[i] = feature.ids[place.left.to];
    }
  }
}

}  // namespace qiro::topology
