// MeasuredOutline: a shape made ready to be measured against many others, in the plane or on the ellipsoid.
//
//   MeasuredOutline<GeodesicMetric> road(metric, metric.readied(shape));
//   const Separation near = road.nearest(segment, limit);      // infinitely far beyond the limit
//
// An area is more than its outline: what lies inside is at no distance.
#pragma once

#include <optional>

#include "platform/geometry/areas.h"
#include "platform/geometry/boxtree.h"
#include "platform/geometry/separation.h"

namespace qiro {

// The pieces of a shape: calls visit(segment, part) for every edge, or every point of shapes without parts.
template <class Visit>
void forEachPiece(const Shape& shape, Visit visit) {
  if (!shape.hasParts()) {
    for (std::size_t i = 0; i < shape.size(); ++i) visit(Segment{shape.xy[i], shape.xy[i]}, i);
    return;
  }
  for (std::size_t part = 0; part < shape.parts.size(); ++part) {
    const std::size_t from = shape.parts[part].start, to = shape.partEnd(part);
    // A path of one point has no edges, and is near things all the same.
    if (to == from + 1) visit(Segment{shape.xy[from], shape.xy[from]}, part);
    for (std::size_t i = from; i + 1 < to; ++i) visit(Segment{shape.xy[i], shape.xy[i + 1]}, part);
    const bool isOpen = shape.isRing() && to > from && !(shape.xy[from] == shape.xy[to - 1]);
    if (isOpen) visit(Segment{shape.xy[to - 1], shape.xy[from]}, part);
  }
}

template <class Metric>
class MeasuredOutline {
 public:
  static constexpr int kDimensions = Metric::kDimensions;

  // The shape is one that the metric has readied. Both may go away afterwards.
  MeasuredOutline(const Metric& metric, const Shape& shape) : metric_(metric) {
    if (shape.isRing()) area_ = areas_.add(shape);
    std::size_t partBefore = SIZE_MAX;
    forEachPiece(shape, [&](const Segment& segment, std::size_t part) {
      pieces_.push_back({metric_.boxOf(segment), segment, static_cast<std::int32_t>(part)});
      extent_.add(pieces_.back().extent);
      if (part != partBefore) firsts_.push_back({segment.from, static_cast<std::int32_t>(part)});
      partBefore = part;
    });
    tree_.build(std::span(pieces_));
  }

  struct Start {
    WKSPoint at;
    std::int32_t part;
  };
  // One place of every part: when a part meets no outline it lies inside an area as its place does.
  const std::vector<Start>& starts() const { return firsts_; }
  const Box<kDimensions>& extent() const { return extent_; }

  bool contains(WKSPoint at) {
    if (!area_) return false;
    for (const double turn : metric_.turns()) {
      if (areas_.contain(*area_, {at.X + turn, at.Y})) return true;
    }
    return false;
  }

  // This shape is A. The part that is nearest goes to `part`, if that is given.
  Separation nearest(const Segment& other, double limit, std::int32_t* part = nullptr) {
    if (contains(other.from)) return {0, other.from, other.from};
    Separation best;
    double reach = metric_.reachOf(limit);
    tree_.nearestFirst(std::span<const Piece>(pieces_), metric_.boxOf(other), reach,
                       [&](const Piece& piece, double) {
                         const Separation found = metric_.between(piece.segment, other, limit);
                         if (found.distance > limit || found.distance >= best.distance) return true;
                         best = found;
                         limit = found.distance;
                         reach = metric_.reachOf(limit);
                         if (part) *part = piece.part;
                         return limit > 0;
                       });
    return best;
  }

 private:
  struct Piece {
    Box<kDimensions> extent;
    Segment segment;
    std::int32_t part;
  };

  Metric metric_;
  std::vector<Piece> pieces_;
  std::vector<Start> firsts_;
  Box<kDimensions> extent_;
  BoxTree<kDimensions> tree_;
  Areas areas_;
  std::optional<Areas::Area> area_;
};

// Between two whole shapes, of any kind; infinitely far when one of them is empty.
template <class Metric>
Separation nearestBetween(const Metric& metric, const Shape& a, const Shape& b) {
  if (a.size() < b.size()) return nearestBetween(metric, b, a).turned();
  MeasuredOutline<Metric> larger(metric, metric.readied(a));
  const Shape& smaller = metric.readied(b);
  Separation best;
  if (smaller.isRing()) {
    MeasuredOutline<Metric> area(metric, smaller);
    for (const auto& start : larger.starts()) {
      if (area.contains(start.at)) return {0, start.at, start.at};
    }
  }
  forEachPiece(smaller, [&](const Segment& piece, std::size_t) {
    const Separation found = larger.nearest(piece, best.distance);
    if (found.distance < best.distance) best = found;
  });
  return best;
}

}  // namespace qiro
