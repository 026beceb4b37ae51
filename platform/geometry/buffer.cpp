// What lies within a distance of a shape. The engine compares all that it draws around one shape with each
// other, which has no end where thousands of corners lie within the distance. So small pieces get zones of
// their own, and those of neighbours are united.
#include <geos_c.h>

#include <algorithm>
#include <cmath>
#include <iterator>
#include <span>

#include "platform/geometry/geosshapes.h"
#include "platform/geometry/operations.h"

namespace qiro {

using namespace geos;

namespace {

using Areas = std::vector<Geometry>;  // polygons that share no more than points

WKSEnvelope extentOf(const GEOSGeometry* geometry) {
  WKSEnvelope extent;
  if (answer(GEOSisEmpty_r(engine(), geometry))) return extent;
  if (!GEOSGeom_getExtent_r(engine(), geometry, &extent.XMin, &extent.YMin, &extent.XMax, &extent.YMax))
    fail();
  return extent;
}

template <class Visit>
void eachMember(const Geometry& geometry, Visit visit) {
  const int count = GEOSGetNumGeometries_r(engine(), geometry.get());
  for (int i = 0; i < count; ++i) visit(GEOSGetGeometryN_r(engine(), geometry.get(), i));
}

Geometry copyOf(const GEOSGeometry* geometry) { return made(GEOSGeom_clone_r(engine(), geometry)); }

Areas areasOf(const Geometry& geometry) {
  Areas areas;
  eachMember(geometry, [&](const GEOSGeometry* member) {
    if (!answer(GEOSisEmpty_r(engine(), member))) areas.push_back(copyOf(member));
  });
  return areas;
}

void append(Areas& areas, Areas more) { std::ranges::move(more, std::back_inserter(areas)); }

// Takes those out that lie where others may.
Areas takeWithin(const WKSEnvelope& extent, Areas& areas) {
  const auto apart = std::ranges::partition(
      areas, [&](const Geometry& area) { return extentOf(area.get()).Disjoint(extent); });
  Areas within(std::make_move_iterator(apart.begin()), std::make_move_iterator(apart.end()));
  areas.erase(apart.begin(), apart.end());
  return within;
}

WKSEnvelope extentOf(const Areas& areas) {
  WKSEnvelope all;
  for (const Geometry& area : areas) all.Union(extentOf(area.get()));
  return all;
}

// Only what may meet is laid over each other.
Areas united(Areas a, Areas b) {
  Areas first = takeWithin(extentOf(b), a), second = takeWithin(extentOf(first), b);
  append(a, std::move(b));
  if (first.empty() || second.empty()) {
    append(a, std::move(first));
    append(a, std::move(second));
    return a;
  }
  const Geometry one = collected(GEOS_MULTIPOLYGON, first), other = collected(GEOS_MULTIPOLYGON, second);
  append(a, areasOf(made(GEOSUnion_r(engine(), one.get(), other.get()))));
  return a;
}

Geometry zoneByEngine(const Geometry& geometry, double distance) {
  return made(GEOSBuffer_r(engine(), geometry.get(), distance, 16));
}

struct Piece {
  explicit Piece(Geometry its) : geometry(std::move(its)) {
    const WKSEnvelope extent = extentOf(geometry.get());
    if (!extent.IsEmpty()) middle = {(extent.XMin + extent.XMax) / 2, (extent.YMin + extent.YMax) / 2};
  }
  Geometry geometry;
  WKSPoint middle;
};

Areas zoneOf(std::span<Piece> pieces, double distance) {
  if (pieces.empty()) return {};
  if (pieces.size() == 1) return areasOf(zoneByEngine(pieces.front().geometry, distance));
  WKSEnvelope extent;
  for (const Piece& piece : pieces) extent.Union(piece.middle.X, piece.middle.Y);
  const std::size_t half = pieces.size() / 2;
  std::ranges::nth_element(pieces, pieces.begin() + static_cast<std::ptrdiff_t>(half), {},
                           [isWide = extent.Width() > extent.Height()](const Piece& piece) {
                             return isWide ? piece.middle.X : piece.middle.Y;
                           });
  Areas first = zoneOf(pieces.first(half), distance);
  return united(std::move(first), zoneOf(pieces.subspan(half), distance));
}

void cut(const GEOSGeometry* line, std::size_t segments, std::vector<Piece>& pieces) {
  const GEOSCoordSequence* const run = GEOSGeom_getCoordSeq_r(engine(), line);
  unsigned points = 0;
  if (!run || !GEOSCoordSeq_getSize_r(engine(), run, &points)) fail();
  std::vector<WKSPoint> xy(points);
  if (points) GEOSCoordSeq_copyToBuffer_r(engine(), run, &xy[0].X, 0, 0);
  for (std::size_t i = 0; i + 1 < points; i += segments) {
    const auto count = static_cast<unsigned>(std::min(segments + 1, points - i));
    pieces.emplace_back(made(GEOSGeom_createLineString_r(
        engine(), GEOSCoordSeq_copyFromBuffer_r(engine(), &xy[i].X, count, 0, 0))));
  }
}

// The pieces of an outline that has too much within the distance for the engine; none where it has not.
std::vector<Piece> piecesOf(const Geometry& outline, double distance) {
  constexpr double most = 1000, least = 10;  // segments of a piece, measured
  constexpr double passedOver = 0.01;        // of the distance: what the engine straightens first
  std::vector<Piece> runs, pieces;
  eachMember(outline, [&](const GEOSGeometry* line) { cut(line, most, runs); });
  std::vector<double> crowds;  // how many segments of a run lie within the distance
  double wholeLength = 0;
  for (const Piece& run : runs) {
    const Geometry seen = made(GEOSSimplify_r(engine(), run.geometry.get(), passedOver * distance));
    double length = 0;
    if (!GEOSLength_r(engine(), seen.get(), &length)) fail();
    wholeLength += length;
    const WKSEnvelope extent = extentOf(run.geometry.get());
    const double across = std::min(length, extent.Width() + extent.Height());  // jagged lines lead nowhere
    crowds.push_back(across > 0 ? distance * GEOSGetNumCoordinates_r(engine(), seen.get()) / across : 0);
  }
  WKSEnvelope around = extentOf(outline.get());
  around.Expand(distance, distance, false);
  const double strands = 2 * distance * wholeLength / around.Area();
  if (strands <= 1 && std::ranges::all_of(crowds, [](double crowd) { return crowd <= 1; })) return pieces;
  for (std::size_t i = 0; i < runs.size(); ++i) {
    const double segments = std::clamp(most / (crowds[i] * crowds[i]), least, most);
    cut(runs[i].geometry.get(), static_cast<std::size_t>(segments), pieces);
  }
  return pieces;
}

// Of a member of a shape, from the zone along its outline.
Areas zoneAlong(const GEOSGeometry* member, std::span<Piece> outline, double distance) {
  Areas zone = zoneOf(outline, std::abs(distance));
  if (GEOSGeomTypeId_r(engine(), member) != GEOS_POLYGON) return zone;
  if (distance > 0) {
    Areas inside;
    inside.push_back(copyOf(member));
    return united(std::move(zone), std::move(inside));
  }
  const Geometry border = collected(GEOS_MULTIPOLYGON, zone);
  return areasOf(made(GEOSDifference_r(engine(), member, border.get())));
}

}  // namespace

Shape buffered(const Shape& shape, double distance) {
  constexpr int small = 200;  // corners that the engine takes in any order
  const Geometry whole = toGeos(shape);
  const bool isArea = shape.dimension() == 2;
  if (shape.size() <= small || !std::isfinite(distance) || distance == 0 || (distance < 0 && !isArea))
    return fromGeos(zoneByEngine(whole, distance), 2, false);

  std::vector<Piece> members;  // that the engine takes as they are
  Areas zone;
  eachMember(whole, [&](const GEOSGeometry* member) {
    std::vector<Piece> pieces;
    if (GEOSGetNumCoordinates_r(engine(), member) > small && answer(GEOSisValid_r(engine(), member))) {
      const Geometry outline = isArea ? made(GEOSBoundary_r(engine(), member)) : copyOf(member);
      pieces = piecesOf(outline, std::abs(distance));
    }
    if (pieces.empty()) {
      members.emplace_back(copyOf(member));
    } else {
      zone = united(std::move(zone), zoneAlong(member, pieces, distance));
    }
  });
  zone = united(std::move(zone), zoneOf(members, distance));
  return fromGeos(collected(GEOS_MULTIPOLYGON, zone), 2, false);
}

}  // namespace qiro
