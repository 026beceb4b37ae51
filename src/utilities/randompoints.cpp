/*
 * Scatters random points over a polygon, along a line or in an envelope, either a given number or
 * as many as a density asks for. For polygons and envelopes the setup comes first, since it leaves
 * the triangles, the extent and the record of taken places that the later calls use; a line is
 * passed with each call, and its setup only stores the distance. Positions along a polygon's area
 * or a line's length are drawn in rising order, so one walk places them all. Results are the
 * number of points written, or -1 when memory runs out.
 */
#include "qiro/utilities/randompoints.h"

#include <cstring>
#include <new>

#include "platform/geometry/operations.h"
#include "platform/geometry/shapebuffer.h"

namespace qiro {
namespace {

// Draws for one point before the envelope counts as full.
constexpr int kMostDraws = 1000;

std::int32_t numberAt(const unsigned char* bytes, std::size_t offset) {
  std::int32_t number = 0;
  std::memcpy(&number, bytes + offset, sizeof number);
  return number;
}

// The rings or paths of a record, without z and m.
Shape readParts(const unsigned char* record) {
  Shape shape;
  if (!record) return shape;
  const std::int32_t parts = numberAt(record, 36), points = numberAt(record, 40);
  if (parts < 1 || points < 1) return shape;
  // A header of 44 bytes, 4 for each part and 16 for each point: one part of 5 points takes 128.
  // What follows is left behind, and the record must be at least this long.
  std::string plain(reinterpret_cast<const char*>(record),
                    44 + std::size_t{4} * static_cast<std::uint32_t>(parts) +
                        std::size_t{16} * static_cast<std::uint32_t>(points));
  const std::int32_t kind = numberAt(record, 0) & 0xFF;
  std::memcpy(plain.data(), &kind, sizeof kind);
  if (!readShapeBuffer(plain, shape)) shape = Shape();
  return shape;
}

double areaOf(const WKSPoint* triangle) {
  const WKSPoint a = triangle[1] - triangle[0], b = triangle[2] - triangle[0];
  return std::abs(a.X * b.Y - a.Y * b.X) / 2;
}

// Goes along all parts as one line: `visit(from, to, length)` for each segment that has a length.
void walk(const Shape& line, const auto& visit) {
  for (std::size_t part = 0; part < line.parts.size(); ++part) {
    for (std::size_t i = line.parts[part].start + std::size_t{1}; i < line.partEnd(part); ++i) {
      const double length = line.xy[i].Distance(line.xy[i - 1]);
      // The visitor divides by the length, so it must not be zero.
      if (!(length > 0)) continue;
      visit(line.xy[i - 1], line.xy[i], length);
    }
  }
}

std::int32_t numberFor(double size, double density) {
  // Rounds to the nearest: a size of 10 at a density of 0.25 gives 2.5 and so 3. Clamping comes
  // before the cast, which is undefined for values that do not fit, and NaN ends as 0.
  const double number = size * density + 0.5;
  return number >= 1
             ? static_cast<std::int32_t>(std::min<double>(number, std::numeric_limits<std::int32_t>::max()))
             : 0;
}

template <class Place>
std::int32_t withMemory(const Place& place) {
  try {
    return place();
  } catch (const std::bad_alloc&) {
    return -1;
  }
}

template <class Create>
std::int32_t byDensity(double size, double density, std::int32_t most, std::int32_t* asked,
                       const Create& create) {
  const std::int32_t count = numberFor(size, density);
  // The caller learns the number before the limit: with 12 wanted and room for 10, this is 12
  // while 10 are tried.
  if (asked) *asked = count;
  return create(std::min(count, most));
}

}  // namespace

void RandomPoints::keepDistance(const WKSEnvelope& extent, double minDistance) {
  extent_ = extent;
  minDistance_ = std::abs(minDistance);
  if (minDistance_ > 0) taken_.emplace(extent, minDistance_);
}

// Also records the point it accepts, so a candidate is to be asked about once: a second question
// would find the point itself at distance zero.
bool RandomPoints::takes(WKSPoint at) {
  if (!(minDistance_ > 0)) return true;
  if (minDistance_ > taken_->distanceTo(at)) return false;
  taken_->add(at);
  return true;
}

void RandomPoints::PolygonSetup(const unsigned char* shape, double minDistance) {
  const Shape polygon = simplified(readParts(shape));
  triangles_ = triangulated(polygon).xy;
  area_ = 0;
  for (std::size_t i = 0; i < triangles_.size(); i += 3) area_ += areaOf(&triangles_[i]);
  keepDistance(polygon.extent(), minDistance);
}

// The positions rise, and so does the area of the triangles up to one: each gets its share in one walk.
std::int32_t RandomPoints::CreateRandomPolygonPoints(std::int32_t count, WKSPoint* out) {
  if (!(area_ > 0) || count < 1) return 0;
  return withMemory([&] {
    positions_.resize(static_cast<std::size_t>(count));
    // Brings areas to the range of the positions. With triangles of 2 and 8 and a range of 50 the
    // scale is 5, so positions below 10 fall into the first triangle and the others into the
    // second.
    const double scale = random_->AscendingUniform(count, positions_.data()) / area_;
    std::int32_t placed = 0;
    double covered = 0;
    for (std::size_t i = 0; i < triangles_.size() && placed < count; i += 3) {
      covered += areaOf(&triangles_[i]) * scale;
      // Rounding may leave the covered sum just short of the last position, so the last triangle
      // takes all that are left.
      const bool last = i + 3 == triangles_.size();
      while (placed < count && (last || covered > positions_[static_cast<std::size_t>(placed)])) {
        out[placed++] = random_->RandomPoint(&triangles_[i]);
      }
    }
    // Their order must not tell the triangle.
    random_->RandomizeSet(out, placed, sizeof *out);
    if (!(minDistance_ > 0)) return placed;
    // Points too near to accepted ones are dropped and not drawn again, so fewer than asked for
    // may come back. Points accepted in earlier calls since the setup count too.
    return static_cast<std::int32_t>(
        std::remove_if(out, out + placed, [&](const WKSPoint& at) { return !takes(at); }) - out);
  });
}

void RandomPoints::PolylineSetup(double minDistance) { minDistance_ = std::abs(minDistance); }

std::int32_t RandomPoints::CreateRandomPolylinePoints(const unsigned char* shape, std::int32_t count,
                                                      WKSPoint* out) {
  if (!shape || count < 1) return 0;
  return withMemory([&] {
    const Shape line = readParts(shape);
    const double length = lengthOf(line);
    if (!(length > 0)) return 0;
    positions_.resize(static_cast<std::size_t>(count));
    double scale = 1;
    if (minDistance_ > 0) {
      // These positions are lengths along the line already, so the scale stays 1, and the count
      // may change with the distance to keep.
      count = random_->AscendingUniform(length, false, minDistance_, count, positions_.data());
    } else {
      scale = length / random_->AscendingUniform(count, positions_.data());
    }
    std::int32_t placed = 0;
    double passed = 0;
    WKSPoint end;
    walk(line, [&](WKSPoint from, WKSPoint to, double segment) {
      passed += segment;
      end = to;
      for (; placed < count && passed > positions_[static_cast<std::size_t>(placed)] * scale; ++placed) {
        // When a segment covers the lengths from 6 to 10, a position of 7 lies 3 of its 4 units
        // back from the end, a quarter of the way along.
        const double back = passed - positions_[static_cast<std::size_t>(placed)] * scale;
        out[placed] = to - (back / segment) * (to - from);
      }
    });
    while (placed < count) out[placed++] = end;  // at the very end, within rounding
    return placed;
  });
}

void RandomPoints::EnvelopeSetup(const WKSEnvelope& envelope, double minDistance) {
  keepDistance(envelope, minDistance);
}

std::int32_t RandomPoints::CreateRandomEnvelopePoints(std::int32_t count, WKSPoint* out) {
  if (extent_.IsEmpty()) return 0;
  return withMemory([&] {
    for (std::int32_t placed = 0; placed < count; ++placed) {
      int draws = 0;
      do {
        // A full envelope would otherwise keep the loop going for ever; the points placed so far
        // are the result.
        if (++draws > kMostDraws) return placed;
        out[placed].X = random_->Uniform(extent_.XMin, extent_.XMax);
        out[placed].Y = random_->Uniform(extent_.YMin, extent_.YMax);
      } while (!takes(out[placed]));
    }
    return std::max(count, 0);
  });
}

std::int32_t RandomPoints::CreateRandomPolygonPoints(double density, std::int32_t most, WKSPoint* out,
                                                     std::int32_t* asked) {
  if (!(area_ > 0)) return 0;
  return byDensity(area_, density, most, asked,
                   [&](std::int32_t count) { return CreateRandomPolygonPoints(count, out); });
}

std::int32_t RandomPoints::CreateRandomPolylinePoints(const unsigned char* shape, double density,
                                                      std::int32_t most, WKSPoint* out, std::int32_t* asked) {
  // Reading the shape for its length takes memory too, before the inner call sets up its own
  // guard.
  return withMemory([&] {
    return byDensity(lengthOf(readParts(shape)), density, most, asked,
                     [&](std::int32_t count) { return CreateRandomPolylinePoints(shape, count, out); });
  });
}

std::int32_t RandomPoints::CreateRandomEnvelopePoints(double density, std::int32_t most, WKSPoint* out,
                                                      std::int32_t* asked) {
  return byDensity(extent_.Area(), density, most, asked,
                   [&](std::int32_t count) { return CreateRandomEnvelopePoints(count, out); });
}

}  // namespace qiro
