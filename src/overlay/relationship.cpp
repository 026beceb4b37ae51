/*
 * Decides whether an input shape stands in a spatial relationship to a selecting shape that was
 * prepared beforehand. A question may first be handed to a part of a large selecting shape;
 * otherwise it goes through quick refusals, then an exact test, then a second test on snapped
 * copies where the tolerance could change the answer. A Failure on the way leads to one more test
 * on repaired shapes. Parts, outline, repaired shape and the count of questions are filled in by
 * const calls without a lock, so questions to one object must not overlap.
 */
#include "src/overlay/relationship.h"

#include <algorithm>
#include <array>

#include "platform/geometry/snapping.h"

namespace qiro {
namespace {

bool isNear(WKSPoint a, WKSPoint b, double tolerance) { return a == b || a.Distance(b) <= tolerance; }

bool hasNear(const Shape& points, WKSPoint at, double tolerance) {
  return std::ranges::any_of(points.xy, [&](const WKSPoint& each) { return isNear(each, at, tolerance); });
}
bool meet(const Shape& a, const Shape& b, double tolerance) {
  return std::ranges::any_of(a.xy, [&](const WKSPoint& at) { return hasNear(b, at, tolerance); });
}
bool covers(const Shape& points, const Shape& others, double tolerance) {
  return std::ranges::all_of(others.xy, [&](const WKSPoint& at) { return hasNear(points, at, tolerance); });
}

// Of polygons the rings; lines are their own outline here.
Shape outlineOf(const Shape& shape) { return shape.dimension() == 2 ? boundaryOf(shape) : shape; }

bool comparesOutlines(LocationMethod method) {
  return method == LocationMethod::shareALineSegment || method == LocationMethod::crossedByTheOutline;
}

// Corner by corner. A line that crosses itself on a segment is cut there for other tests, and the place of the cut is
// rounded: the halves lie beside the segment.
bool shareASegment(const Shape& a, const Shape& b) {
  using Segment = std::array<double, 4>;
  // A segment is kept in the smaller of its two directions, so that neighbours running opposite
  // ways still agree: (1,0) to (0,0) and (0,0) to (1,0) both become {0, 0, 1, 0}.
  const auto segmentsOf = [](const Shape& shape) {
    std::vector<Segment> segments;
    for (std::size_t part = 0; part < shape.parts.size(); ++part) {
      for (std::size_t i = shape.parts[part].start + 1; i < shape.partEnd(part); ++i) {
        const WKSPoint &from = shape.xy[i - 1], &to = shape.xy[i];
        const Segment there{from.X, from.Y, to.X, to.Y}, back{to.X, to.Y, from.X, from.Y};
        // A corner given twice has no length and reads the same both ways; kept, it would pass for
        // a shared segment wherever both shapes repeat the same corner.
        if (there != back) segments.push_back(std::min(there, back));
      }
    }
    std::ranges::sort(segments);
    return segments;
  };
  // Coordinates have to be exactly equal, and segments that overlap in part are not found. Hence
  // only a yes is final in selects(); a no goes on to test().
  const std::vector<Segment> ofA = segmentsOf(a);
  return std::ranges::any_of(segmentsOf(b),
                             [&](const Segment& each) { return std::ranges::binary_search(ofA, each); });
}

// Rings without three corners are no areas; no relation can be asked of a polygon with them.
bool hasThinRings(const Shape& shape) {
  for (std::size_t part = 0; shape.isRing() && part < shape.parts.size(); ++part) {
    const std::size_t from = shape.parts[part].start, to = shape.partEnd(part);
    // The closing corner is not counted again: A B A has 3 - 1 = 2 corners and is thin, A B C A
    // has 4 - 1 = 3 and is not. The check for from < to keeps an empty part from reading xy[to -
    // 1].
    if (from < to && to - from - (shape.xy[from] == shape.xy[to - 1]) < 3) return true;
  }
  return false;
}

Shape selectingPart(const Shape& given, const Relationship& relationship) {
  const Shape shape = hasThinRings(given) ? simplified(given) : given;
  if (shape.isEmpty()) return shape;
  // A negative distance is used up here. Whoever builds another SelectingShape from shape_ has to
  // pass at least 0, or it would be shrunk twice. If nothing remains, selects() answers false to
  // every input.
  if (relationship.distance < 0) return buffered(shape, relationship.distance);
  return comparesOutlines(relationship.method) ? outlineOf(shape) : shape;
}

}  // namespace

Surroundings surroundingsOf(const Relationship& relationship) {
  // An empty answer has tell false: after shrinking, or in space, lying inside or apart in the
  // plane settles nothing, so the shapes themselves must be compared.
  if (relationship.distance < 0 || relationship.heightUnit > 0) return {};
  switch (relationship.method) {
    case LocationMethod::intersect:
      return {true, true, true};
    case LocationMethod::contains:
    case LocationMethod::completelyContains:
    case LocationMethod::containsClementini:
      return {true, false, true};
    case LocationMethod::within:
    case LocationMethod::completelyWithin:
    case LocationMethod::withinClementini:
      return {true, true, false};
    case LocationMethod::identical:
    case LocationMethod::boundaryTouches:
    case LocationMethod::shareALineSegment:
    case LocationMethod::crossedByTheOutline:
      return {true, false, false};
    default:
      return {};
  }
}

std::optional<Relationship> converseOf(Relationship relationship) {
  const bool isDistance = relationship.method == LocationMethod::intersect;
  // A distance belongs to the selecting side here: contains with 5 asks for 5 units around the
  // selecting shape, and swapping the roles would lose that. For intersect the distance between
  // two shapes is the same from either side.
  if (relationship.heightUnit > 0 || relationship.distance < 0 || (relationship.distance > 0 && !isDistance))
    return std::nullopt;
  constexpr std::pair<LocationMethod, LocationMethod> pairs[] = {
      {LocationMethod::contains, LocationMethod::within},
      {LocationMethod::completelyContains, LocationMethod::completelyWithin},
      {LocationMethod::containsClementini, LocationMethod::withinClementini}};
  for (const auto& [one, other] : pairs) {
    if (relationship.method == one || relationship.method == other) {
      relationship.method = relationship.method == one ? other : one;
      break;
    }
  }
  return relationship;  // all others hold both ways
}

Shape centreOf(const Shape& shape) {
  const WKSPoint centre = shape.dimension() == 1 ? pointAlong(shape, 0.5) : centroidOf(shape);
  return Shape::point(centre.X, centre.Y);
}

SelectingShape::SelectingShape(const Shape& shape, const Relationship& relationship)
    : relationship_(relationship), shape_(selectingPart(shape, relationship)), prepared_(shape_) {
  // Without heights on this side inSpace_ stays empty, and meets() falls back to the plane.
  if (relationship.heightUnit > 0 && hasHeights(shape_)) inSpace_.emplace(shape_, relationship.heightUnit);
}

// Of a large shape the part around the input says as much, as long as some of it lies outside of the input:
// most tests go through all corners.
const SelectingShape& SelectingShape::around(const Shape& input) const {
  constexpr std::uint32_t kWorthCutting = 4;                      // inputs
  const double distance = std::max(relationship_.distance, 0.0);  // of others the shape is shrunk already
  const bool isPossible =
      relationship_.heightUnit == 0 && (distance == 0 || relationship_.method == LocationMethod::intersect);
  // The first three inputs are answered by the whole shape, the fourth is the first to look for a
  // part. Questions that cannot be cut are not counted.
  if (!isPossible || ++asked_ < kWorthCutting) return *this;
  WKSEnvelope box = input.extent();
  box.Expand(distance + relationship_.tolerance, distance + relationship_.tolerance, false);
  const Shape& part = cuts_.around(shape_, box);
  // A part wholly inside the box would hide that the shape goes on beyond the input, and contains
  // could come out true for a shape that sticks out. The whole shape answers then.
  if (&part == &shape_ || box.Contains(part.extent())) return *this;
  // The address of a part is its key, so cuts_ has to keep each part in place as long as this map
  // lives. The part counts its own inputs and may be cut further.
  auto& ready = parts_[&part];
  if (!ready) {
    Relationship ofPart = relationship_;
    ofPart.distance = distance;
    ready = std::make_unique<const SelectingShape>(part, ofPart);
  }
  return *ready;
}

// Polygons that cross themselves make some tests fail: they are repaired then.
bool SelectingShape::selects(const Shape& input) const {
  if (shape_.isEmpty() || input.isEmpty()) return false;
  if (const SelectingShape& near = around(input); &near != this) return near.selects(input);
  if (isOfVertices(input) && !meetInVertices(shape_, input, relationship_.tolerance)) return false;
  if (relationship_.method == LocationMethod::shareALineSegment && shareASegment(shape_, outlineOf(input)))
    return true;
  try {
    // The exact answer comes first because the second test copies, snaps and prepares anew. Where
    // mayTolerate() lets it run, its answer replaces the exact one, in either direction.
    const bool exactly = test(input);
    return mayTolerate(exactly, input) ? testTogether(input) : exactly;
  } catch (const Failure&) {
    Relationship again = relationship_;
    again.distance = std::max(again.distance, 0.0);  // the shape is shrunk already
    // The repaired shape is kept for later inputs, while the input is repaired each time. test()
    // is called directly, so a Failure there reaches the caller instead of starting another
    // repair.
    if (!repaired_) repaired_ = std::make_unique<const SelectingShape>(simplified(shape_), again);
    const Shape other = simplified(input);
    return !repaired_->shape_.isEmpty() && !other.isEmpty() && repaired_->test(other);
  }
}

// Whether only shapes that meet in a vertex of theirs can stand in this relationship.
bool SelectingShape::isOfVertices(const Shape& input) const {
  return (relationship_.method == LocationMethod::boundaryTouches ||
          relationship_.method == LocationMethod::shareALineSegment) &&
         shape_.hasParts() && input.hasParts();
}

// Whether the answer may be another one where places count as the same that nearly are.
bool SelectingShape::mayTolerate(bool exactly, const Shape& input) const {
  const double tolerance = relationship_.tolerance;
  if (!(tolerance > 0) || isPoints(input)) return false;
  const auto holds = [&](const Shape& outer, const Shape& inner) {
    WKSEnvelope box = outer.extent();
    box.Expand(tolerance, tolerance, false);
    return box.Contains(inner.extent());
  };
  switch (relationship_.method) {
    case LocationMethod::containsClementini:
      // A yes can turn into a no: a point 0.001 inside the outline is contained exactly, but with
      // a tolerance of 0.002 it lies on the outline, which alone does not count.
      if (exactly) return shape_.dimension() == 0 && distanceBetween(boundaryOf(input), shape_) <= tolerance;
      [[fallthrough]];
    case LocationMethod::contains:
      return !exactly && holds(input, shape_) && prepared_.isWithin(input, tolerance);
    case LocationMethod::withinClementini:
      if (exactly) return input.dimension() == 0 && isNearOutline(input);
      [[fallthrough]];
    case LocationMethod::within:
      return !exactly && holds(shape_, input) && mayNearlyCover(input);
    case LocationMethod::identical:
      return !exactly && holds(shape_, input) && holds(input, shape_) && mayNearlyCover(input);
    case LocationMethod::completelyContains:
      // What lies on a line hardly ever does so exactly.
      return exactly ? distanceBetween(boundaryOf(input), shape_) <= tolerance
                     : input.dimension() == 1 && holds(input, shape_) && prepared_.isWithin(input, tolerance);
    case LocationMethod::completelyWithin:
      if (!exactly) return shape_.dimension() == 1 && holds(shape_, input) && mayNearlyCover(input);
      return isNearOutline(input);
    case LocationMethod::boundaryTouches:
    case LocationMethod::shareALineSegment:
    case LocationMethod::crossedByTheOutline:
      return prepared_.isWithin(input, tolerance);
    default:
      return false;
  }
}

bool SelectingShape::isNearOutline(const Shape& input) const {
  if (!outline_) outline_.emplace(boundaryOf(shape_));
  return outline_->isWithin(input, relationship_.tolerance);
}

// As far as some of its vertices tell: most that are not covered have one outside.
bool SelectingShape::mayNearlyCover(const Shape& input) const {
  constexpr std::size_t kLooks = 16;
  // For 100 vertices the step is 6 and 17 of them are looked at, from 0 to 96; below 32 every
  // vertex is. One vertex too far away ends it, while a yes only means that testTogether() is
  // worth its cost.
  const std::size_t step = std::max<std::size_t>(input.size() / kLooks, 1);
  for (std::size_t i = 0; i < input.size(); i += step) {
    if (!prepared_.isWithin(Shape::point(input.xy[i].X, input.xy[i].Y), relationship_.tolerance))
      return false;
  }
  return true;
}

// A polygon that crosses itself is not even equal to itself, so it is repaired here.
bool SelectingShape::testTogether(const Shape& input) const {
  const auto sound = [](const Shape& shape) { return isValidShape(shape) ? shape : simplified(shape); };
  Shape own = sound(shape_), other = sound(input);
  snapTogether(other, own, relationship_.tolerance);
  Relationship exact = relationship_;
  // Without a tolerance mayTolerate() refuses at once, so the selects() below cannot come back
  // here for another round of snapping.
  exact.tolerance = 0;
  exact.distance = std::max(exact.distance, 0.0);
  return SelectingShape(own, exact).selects(other);
}

// The patterns name what this shape's inside, outline and outside share with the input's.
bool SelectingShape::test(const Shape& input) const {
  // Methods are named from the input and relations from this shape, so contains asks for within. A
  // pattern has nine places, three each for the inside, outline and outside of this shape:
  // *FF*FF*** forbids its inside and outline to meet the outline or outside of the input. Between
  // two lines, the inside of one may pass the ends of the other, but ends may not meet ends.
  const double tolerance = relationship_.tolerance;
  switch (relationship_.method) {
    case LocationMethod::intersect:
      return meets(input);
    case LocationMethod::contains:
      return isWithin(input);
    case LocationMethod::completelyContains:
      return prepared_.relatedByPattern(input, isLines(input) ? "**F*FF***" : "*FF*FF***");
    case LocationMethod::containsClementini:
      return isPoints(input) ? covers(input, shape_, tolerance) : prepared_.related(input, Relation::within);
    case LocationMethod::within:
      return isPoints(input) ? covers(shape_, input, tolerance) : prepared_.related(input, Relation::covers);
    case LocationMethod::completelyWithin:
      return prepared_.relatedByPattern(input, isLines(input) ? "****F*FF*" : "***FF*FF*");
    case LocationMethod::withinClementini:
      return isPoints(input) ? covers(shape_, input, tolerance)
                             : prepared_.related(input, Relation::contains);
    case LocationMethod::identical:
      return isPoints(input) ? covers(shape_, input, tolerance) && covers(input, shape_, tolerance)
                             : prepared_.related(input, Relation::equals);
    case LocationMethod::boundaryTouches:
      return touches(input);
    case LocationMethod::shareALineSegment:
      // The 1 asks for a common stretch with a length; outlines that share nothing but points do
      // not pass.
      return prepared_.relatedByPattern(outlineOf(input), "1********");
    case LocationMethod::crossedByTheOutline:
      return prepared_.related(outlineOf(input), Relation::crosses);
    default:
      return false;  // no matter of two shapes
  }
}

bool SelectingShape::meets(const Shape& input) const {
  if (inSpace_ && hasHeights(input)) {
    ShapeInSpace other(input, relationship_.heightUnit);
    return inSpace_->isWithin(other, std::max(relationship_.distance, relationship_.tolerance));
  }
  if (relationship_.distance > 0) return prepared_.isWithin(input, relationship_.distance);
  const double tolerance = relationship_.tolerance;
  if (isPoints(input)) return meet(shape_, input, tolerance);
  if (tolerance > 0 && input.size() == 1) return prepared_.isWithin(input, tolerance);  // asks for both
  return prepared_.related(input, Relation::intersects) ||
         (tolerance > 0 && prepared_.isWithin(input, tolerance));
}

// With a distance, everything around this shape has to lie in the input too.
bool SelectingShape::isWithin(const Shape& input) const {
  if (isPoints(input)) return covers(input, shape_, relationship_.tolerance);
  // coveredBy also admits a shape that lies on the outline of the input. With a distance of 5, a
  // shape inside but 3 from the outline is refused; exactly 5 is enough.
  return prepared_.related(input, Relation::coveredBy) &&
         (relationship_.distance <= 0 ||
          distanceBetween(boundaryOf(input), shape_) >= relationship_.distance);
}

// The outlines meet, and the shapes do nothing more than that.
bool SelectingShape::touches(const Shape& input) const {
  if (isLines(input)) return prepared_.related(input, Relation::touches);
  const bool lower = shape_.dimension() < input.dimension();
  const Shape &small = lower ? shape_ : input, &large = lower ? input : shape_;
  if (small.dimension() == 0) {
    const Shape outline = boundaryOf(large);  // a line's are its ends
    return outline.dimension() == 0 ? meet(outline, small, relationship_.tolerance)
                                    : related(outline, small, Relation::intersects);
  }
  // Both are polygons here. Their outlines have to meet without an overlap, so one that lies
  // inside of the other and touches its outline from within counts too.
  if (small.dimension() == 2)
    return prepared_.relatedByPattern(input, "****T****") && !prepared_.related(input, Relation::overlaps);
  // A line may run inside the polygon up to its outline or along it, but not through it.
  return related(boundaryOf(large), small, Relation::intersects) && !related(small, large, Relation::crosses);
}

}  // namespace qiro
