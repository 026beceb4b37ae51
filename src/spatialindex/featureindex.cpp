#include "src/spatialindex/featureindex.h"

#include "platform/geometry/geodesicmetric.h"
#include "platform/geometry/measuredoutline.h"
#include "platform/geometry/planarmetric.h"
#include "src/spatialindex/pagingquadtree.h"

namespace qiro::Geometry_index {
namespace {

struct PointPiece {
  Feature feature;
  std::int32_t number;  // in a multipoint, or -1
  bool isFirst;
};
struct EdgePiece {
  Segment edge;
  Feature feature;
  std::int32_t part;
  bool isFirst;
};
struct AreaPiece {
  Areas::Area area;
  Feature feature;
  bool isFirst = false;  // its edges are counted
};

// A single point as a query: what MeasuredOutline is for other shapes, without its trees.
template <class Metric>
class PointQuery {
 public:
  PointQuery(const Metric& metric, WKSPoint at) : metric_(metric), place_(metric.pointOf(at)) {}

  const typename Metric::Point& extent() const { return place_; }
  std::array<typename MeasuredOutline<Metric>::Start, 1> starts() const { return {{{place_.at, 0}}}; }
  Separation nearest(const Segment& other, double limit, std::int32_t*) const {
    return metric_.between({place_.at, place_.at}, other, limit);
  }
  Separation nearest(const typename Metric::Point& other, double, std::int32_t*) const {
    return {metric_.distance(place_, other), place_.at, other.at};
  }

 private:
  const Metric& metric_;
  typename Metric::Point place_;
};

template <class Metric>
class ShapeQuery : public MeasuredOutline<Metric> {
 public:
  using MeasuredOutline<Metric>::MeasuredOutline;
  using MeasuredOutline<Metric>::nearest;
  Separation nearest(const typename Metric::Point& other, double limit, std::int32_t* part) {
    return this->nearest(Segment{other.at, other.at}, limit, part);
  }
};

// One running search.
template <class Metric>
class Run {
 public:
  Run(const Metric& metric, const Question& question, Found_features& found, Cancel_tracker& tracker)
      : metric_(metric), question_(question), found_(found), tracker_(tracker) {
    shrinkTo(metric.reachOf(found.limit()));
  }

  // The square of the largest gap that is of interest.
  const double& reach() const { return reach_; }
  void shrinkTo(double reach) { reach_ = std::min(reach_, reach); }
  double limit() const { return found_.limit(); }
  double distanceOf(Feature feature) const { return found_.distanceOf(feature); }
  // Whether it is the nearest so many that are asked for.
  std::int32_t wantedNearest() const { return question_.anyWithin ? -1 : found_.wanted(); }
  // Nothing is nearer than features in the same place.
  bool isOver() const { return found_.isFull() && (question_.anyWithin || found_.limit() == 0); }

  // Whether to measure a piece of a feature at a gap.
  bool isWanted(Feature feature, double gapSquared) {
    if (++looks_ % 64 == 0) tracker_.check();
    if (gapSquared == 0 && !found_.mayTake(0, feature)) return false;
    return !question_.excludes || !question_.excludes(feature);
  }
  // False when the search is over.
  bool take(Feature feature, double distance, const Nearness& nearness) {
    if (!found_.mayTake(distance, feature)) return true;
    std::uint64_t detail = 0;
    if (question_.nearness) {
      detail = question_.nearness->size();
      question_.nearness->push_back(nearness);
    }
    found_.take({distance, feature, detail});
    shrinkTo(metric_.reachOf(found_.limit()));
    return !isOver();
  }

 private:
  const Metric& metric_;
  const Question& question_;
  Found_features& found_;
  Cancel_tracker& tracker_;
  double reach_ = std::numeric_limits<double>::infinity();
  std::uint32_t looks_ = 0;
};

// What lies at nearly one distance, as a town far away does, is told apart by what is measured to the boxes, in metres.
template <class Query>
struct MeasuredQuery {
  const GeodesicMetric& metric;
  Query& query;
  const Run<GeodesicMetric>& run;

  double gapTo(const GeodesicMetric::Point& place, double farthest) const {
    std::int32_t part = 0;
    const double least = query.nearest(place, run.limit() + farthest, &part).distance - farthest;
    return least > 0 ? least * least : 0;
  }
};
template <class Query>
double gapSquared(const Box<3>& box, const MeasuredQuery<Query>& from) {
  const auto [middle, farthest] = from.metric.around(box);
  return std::isinf(farthest) ? 0 : from.gapTo(middle, farthest);
}
template <class Query>
double gapSquared(const GeodesicMetric::Point& place, const MeasuredQuery<Query>& from) {
  return from.gapTo(place, 0);
}

template <class Metric>
class Features final : public Feature_index {
 public:
  explicit Features(Metric metric) : metric_(std::move(metric)) {}

  void add(Feature feature, const Shape& given) override {
    if (given.isEmpty() || !metric_.takes(given)) return;
    if (!given.hasParts()) {
      const bool isPoint = given.type == qiroGeometryPoint;
      for (std::size_t i = 0; i < given.size(); ++i) {
        const auto number = isPoint ? -1 : static_cast<std::int32_t>(i);
        points_.add(metric_.pointOf(given.xy[i]), {feature, number, i == 0});
      }
      return;
    }
    const Shape& shape = metric_.readied(given);
    bool isFirst = true;
    forEachPiece(shape, [&](const Segment& edge, std::size_t part) {
      edges_.add(metric_.boxOf(edge), {edge, feature, static_cast<std::int32_t>(part), isFirst});
      isFirst = false;
    });
    if (!shape.isRing()) return;
    Box<2> extent;
    for (const WKSPoint at : shape.xy) extent.add(PlanarMetric::Point{at});
    areas_.add(extent, {rings_.add(shape), feature});
  }

  void build(Cancel_tracker& tracker) override {
    areas_.build(tracker);
    points_.build(tracker);
    edges_.build(tracker);
  }

  void search(const Shape& query, const Question& question, Found_features& found,
              Cancel_tracker& tracker) override {
    if (query.isEmpty() || !metric_.takes(query)) return;
    Run<Metric> run(metric_, question, found, tracker);
    if (query.size() == 1) {
      PointQuery<Metric> point(metric_, query.xy[0]);
      search(point, run);
    } else {
      ShapeQuery<Metric> outline(metric_, metric_.readied(query));
      search(outline, run);
    }
  }

  double direction(WKSPoint from, WKSPoint to) const override { return metric_.direction(from, to); }

 private:
  using Points = Paging_quad_tree<typename Metric::Point, PointPiece>;
  using PointEntry = typename Points::Entry;
  using Edges = Paging_quad_tree<Box<Metric::kDimensions>, EdgePiece>;
  using EdgeEntry = typename Edges::Entry;

  template <class Query>
  void search(Query& query, Run<Metric>& run) {
    searchAreas(query, run);
    if (!run.isOver()) searchPoints(query, run);
    if (!run.isOver()) searchEdges(query, run);
  }

  // Areas that a part of the query lies in. Where one meets their outline, the edges will tell.
  template <class Query>
  void searchAreas(Query& query, Run<Metric>& run) {
    if (areas_.size() == 0) return;
    for (const auto& start : query.starts()) {
      for (const double turn : metric_.turns()) {
        const PlanarMetric::Point place{{start.at.X + turn, start.at.Y}};
        areas_.nearestFirst(place, 0, [&](const auto& entry, double) {
          const AreaPiece& piece = entry.piece;
          if (!run.isWanted(piece.feature, 0) || !rings_.contain(piece.area, place.at)) return true;
          return run.take(piece.feature, 0, {start.at, start.at, start.part, 0});
        });
        if (run.isOver()) return;
      }
    }
  }

  // Where measuring is dear, and more than a few pieces would have to be measured, their gaps do not tell the nearest.
  std::size_t mostRivals(const Run<Metric>& run) const {
    constexpr std::size_t kCrowd = 200;
    if (Metric::kMeasuresFast || run.wantedNearest() <= 0) return SIZE_MAX;
    return kCrowd + 4 * static_cast<std::size_t>(run.wantedNearest());
  }

  // Measures the pieces of a tree, the nearest first, as long as `mayCount(piece, gap)` says that one at such a gap
  // can still be the nearest of its feature.
  template <class Tree, class Query, class MayCount>
  void searchIn(Tree& tree, Query& query, Run<Metric>& run, MayCount mayCount) {
    std::size_t rivals = mostRivals(run);
    tree.nearestFirst(query.extent(), run.reach(), [&](const auto& entry, double gap) {
      if (!run.isWanted(entry.piece.feature, gap) || !mayCount(entry.piece, gap)) return true;
      return measure(query, entry, run) && --rivals > 0;
    });
    if (rivals == 0) searchCrowd(tree, query, run, mayCount);
  }

  // Begins anew, by what is measured to the boxes.
  template <class Tree, class Query, class MayCount>
  void searchCrowd(Tree& tree, Query& query, Run<Metric>& run, MayCount mayCount) {
    if constexpr (!Metric::kMeasuresFast) {
      const auto squaredLimit = [&] { return run.limit() * run.limit(); };
      double limit = squaredLimit();
      tree.nearestFirst(MeasuredQuery<Query>{metric_, query, run}, limit,
                        [&](const auto& entry, double least) {
                          if (!run.isWanted(entry.piece.feature, least) ||
                              !mayCount(entry.piece, metric_.reachOf(std::sqrt(least)))) {
                            return true;
                          }
                          const bool goesOn = measure(query, entry, run);
                          limit = squaredLimit();
                          return goesOn;
                        });
    }
  }

  static constexpr auto kAllCount = [](const PointPiece&, double) { return true; };

  template <class Query>
  void searchPoints(Query& query, Run<Metric>& run) {
    searchIn(points_, query, run, kAllCount);
  }

  // The gaps alone say, but for a few, which points are the nearest to a place: only those are measured.
  void searchPoints(PointQuery<Metric>& query, Run<Metric>& run) requires(!Metric::kMeasuresFast) {
    const std::size_t most = mostRivals(run);
    if (most == SIZE_MAX) return searchPoints<PointQuery<Metric>>(query, run);
    const auto gaps = Found_features::make(run.wantedNearest(), run.reach());
    double reach = run.reach();
    rivals_.clear();
    points_.nearestFirst(query.extent(), reach, [&](const auto& entry, double gap) {
      if (!run.isWanted(entry.piece.feature, gap)) return true;
      gaps->take({gap, entry.piece.feature});
      rivals_.push_back({gap, &entry});
      reach = std::min(reach, metric_.rivalGap(gaps->limit()));
      return !(gaps->isFull() && gaps->limit() == 0) && rivals_.size() < most;
    });
    if (rivals_.size() >= most) return searchCrowd(points_, query, run, kAllCount);
    for (const auto& [gap, entry] : rivals_) {
      if (gap <= reach) measure(query, *entry, run);
    }
  }

  template <class Query>
  bool measure(Query& query, const PointEntry& entry, Run<Metric>& run) {
    std::int32_t part = 0;
    const Separation near = query.nearest(entry.extent, run.limit(), &part);
    return run.take(entry.piece.feature, near.distance, {near.onA, near.onB, part, entry.piece.number});
  }

  template <class Query>
  bool measure(Query& query, const EdgeEntry& entry, Run<Metric>& run) {
    const EdgePiece& piece = entry.piece;
    std::int32_t part = 0;
    const Separation near = query.nearest(piece.edge, limitFor(piece, run), &part);
    return run.take(piece.feature, near.distance, {near.onA, near.onB, part, piece.part});
  }

  // Only what is nearer than the edges of the same feature before it.
  static double limitFor(const EdgePiece& piece, const Run<Metric>& run) {
    return std::min(run.limit(), run.distanceOf(piece.feature));
  }

  template <class Query>
  void searchEdges(Query& query, Run<Metric>& run) {
    searchIn(edges_, query, run, [&](const EdgePiece& piece, double gap) {
      return gap <= metric_.reachOf(limitFor(piece, run));
    });
  }

  Metric metric_;
  Points points_;
  Edges edges_;
  Paging_quad_tree<Box<2>, AreaPiece> areas_;  // by their extent in the coordinates themselves
  Areas rings_;
  std::vector<std::pair<double, const PointEntry*>> rivals_;  // of a running search, with their gaps
};

}  // namespace

std::unique_ptr<Feature_index> Feature_index::planar() {
  return std::make_unique<Features<PlanarMetric>>(PlanarMetric());
}

std::unique_ptr<Feature_index> Feature_index::geodesic(std::shared_ptr<const CoordinateSystem> system) {
  return std::make_unique<Features<GeodesicMetric>>(GeodesicMetric(std::move(system)));
}

}  // namespace qiro::Geometry_index
