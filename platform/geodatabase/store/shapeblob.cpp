/*
 * Reads and writes the header of geometry blobs and walks the well-known binary behind it without
 * building a shape. One recursive scan serves two ends: with bounds it gathers the envelope,
 * without them it only checks that the announced coordinates are there. readShapeBlob takes the
 * box from the header and falls back on that scan when the header has none. The wkb that it
 * returns is a view into the caller's blob and must not outlive it.
 */
#include "platform/geodatabase/store/shapeblob.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>

#include "platform/geometry/wkb.h"
#include "platform/geometry/wkbtype.h"

namespace qiro::store {
namespace {

constexpr std::size_t fixedHeader = 8;
constexpr std::size_t envelopeBytes[] = {0, 32, 48, 48, 64};  // by the flags' envelope kind
enum : std::uint8_t { littleEndianFlag = 1, emptyFlag = 0x10 };

// Reads numbers in either byte order; stays inside the bytes.
class ByteReader {
 public:
  explicit ByteReader(std::string_view bytes) : bytes_(bytes) {}
  // The reads below do not check for themselves: callers ask has() or left() first. That keeps at_
  // within the size, so the subtraction cannot wrap.
  bool has(std::size_t count) const { return bytes_.size() - at_ >= count; }
  std::size_t left() const { return bytes_.size() - at_; }
  void order(bool little) { swap_ = little != (std::endian::native == std::endian::little); }
  void skip(std::size_t count) { at_ += count; }
  std::uint8_t byte() { return static_cast<std::uint8_t>(bytes_[at_++]); }
  std::uint32_t word() { return read<std::uint32_t>(); }
  double real() { return std::bit_cast<double>(read<std::uint64_t>()); }

 private:
  template <class T>
  T read() {
    T value;
    // Numbers lie at any offset in a blob, so they are copied out rather than read through a cast
    // pointer.
    std::memcpy(&value, bytes_.data() + at_, sizeof value);
    at_ += sizeof value;
    if (!swap_) return value;
    if constexpr (sizeof value == 4)
      return __builtin_bswap32(value);
    else
      return __builtin_bswap64(value);
  }
  std::string_view bytes_;
  std::size_t at_ = 0;
  bool swap_ = false;
};

enum : std::uint32_t {
  wkbPoint = 1,
  wkbLine = 2,
  wkbPolygon = 3,
  wkbMultiPolygon = 6,
  wkbCircular = 8,
  wkbTriangle = 17
};
// Collections may nest; the limit keeps damaged bytes from exhausting the stack.
constexpr int deepest = 32;

struct Bounds {
  double minX = std::numeric_limits<double>::infinity();
  double minY = minX, maxX = -minX, maxY = -minX;

  void add(WKSPoint at) {  // a NaN coordinate (an empty point) changes nothing
    // The order of arguments matters: std::min and std::max return the first when a comparison
    // with NaN fails.
    minX = std::min(minX, at.X);
    maxX = std::max(maxX, at.X);
    minY = std::min(minY, at.Y);
    maxY = std::max(maxY, at.Y);
  }
};

// Without bounds to widen, coordinates are passed over.
bool scanPoints(ByteReader& in, std::size_t count, std::size_t more, Bounds* bounds) {
  // Dividing what is left keeps a huge count from overflowing a product. With 100 bytes left and
  // no Z or M, 6 points fit and a count of 7 fails.
  if (in.left() / (16 + more) < count) return false;
  if (!bounds) return in.skip(count * (16 + more)), true;
  for (; count > 0; --count) {
    const double x = in.real();
    bounds->add({x, in.real()});
    in.skip(more);
  }
  return true;
}

// An arc over three places leaves their box where its circle is farthest to a side; one that ends where it begins is
// the whole circle.
void addArc(WKSPoint from, WKSPoint over, WKSPoint to, Bounds& bounds) {
  // Worked from the start as origin. For (1,0), (0,1), (-1,0) middle is (-1,1), end (-2,0) and
  // side -2, which gives the centre (-1,0) and radius 1. Of the four extremes only (-1,1) lies on
  // middle's side of the chord, so (0,1) is added.
  const auto cross = [](WKSPoint a, WKSPoint b) { return a.X * b.Y - a.Y * b.X; };
  const WKSPoint middle = over - from, end = to - from;
  const double side = cross(end, middle);
  const bool isCircle = from == to;
  // Three places on one line have no centre, and side would divide by zero; their own places are
  // in the bounds already.
  if (side == 0 && !isCircle) return;
  const double ofMiddle = middle.X * middle.X + middle.Y * middle.Y, ofEnd = end.X * end.X + end.Y * end.Y;
  const WKSPoint centre = isCircle ? 0.5 * middle
                                   : WKSPoint{(middle.Y * ofEnd - end.Y * ofMiddle) / (2 * side),
                                              (end.X * ofMiddle - middle.X * ofEnd) / (2 * side)};
  const double radius = centre.Norm();
  for (const WKSPoint way : {WKSPoint{1, 0}, {-1, 0}, {0, 1}, {0, -1}}) {
    const WKSPoint farthest = centre + radius * way;
    if (isCircle || cross(end, farthest) * side > 0) bounds.add(from + farthest);
  }
}

bool scanArcs(ByteReader& in, std::size_t count, std::size_t more, Bounds* bounds) {
  // The first pass checks the length and adds the vertices; the copy then reads the same
  // coordinates again for the arcs.
  ByteReader again = in;
  if (!scanPoints(in, count, more, bounds)) return false;
  WKSPoint before[2];
  for (std::size_t i = 0; bounds && i < count; ++i) {
    const double x = again.real();
    const WKSPoint at{x, again.real()};
    again.skip(more);
    // Arcs share their ends: five points make 0-1-2 and 2-3-4. The end of one goes to before[0]
    // and so starts the next.
    if (i > 0 && i % 2 == 0) addArc(before[0], before[1], at, *bounds);
    before[i % 2] = at;
  }
  return true;
}

bool scan(ByteReader& in, Bounds* bounds, int depth) {
  if (depth > deepest || !in.has(5)) return false;
  // Each nested geometry sets its own byte order. A parent reads its count before its members and
  // nothing after them, so its order need not be restored.
  in.order(in.byte() == 1);
  const WkbType type = wkbTypeOf(in.word());
  const std::size_t more = (type.z ? 8 : 0) + (type.m ? 8 : 0);
  if (type.kind == wkbPoint) return scanPoints(in, 1, more, bounds);
  if (!in.has(4)) return false;
  std::uint32_t count = in.word();
  if (type.kind == wkbLine) return scanPoints(in, count, more, bounds);
  if (type.kind == wkbCircular) return scanArcs(in, count, more, bounds);
  const bool rings = type.kind == wkbPolygon || type.kind == wkbTriangle;
  for (; count > 0; --count) {
    // Rings are bare counts with points; the members of other kinds are whole geometries with a
    // byte order and type of their own.
    if (rings) {
      if (!in.has(4) || !scanPoints(in, in.word(), more, bounds)) return false;
    } else if (!scan(in, bounds, depth + 1)) {
      return false;
    }
  }
  return true;
}

}  // namespace

Box boxOfWkb(std::string_view wkb) {
  Bounds bounds;
  ByteReader in(wkb);
  return scan(in, &bounds, 0) ? boxOfSides(bounds.minX, bounds.minY, bounds.maxX, bounds.maxY) : Box();
}

bool isWholeWkb(std::string_view wkb) {
  ByteReader in(wkb);
  return scan(in, nullptr, 0);
}

bool lacksPlaces(std::string_view wkb) {
  ByteReader in(wkb);
  if (!isWholeWkb(wkb)) return false;
  // isWholeWkb has passed, so the five bytes read here exist.
  in.order(in.byte() == 1);
  const std::uint32_t kind = wkbTypeOf(in.word()).kind;
  Shape shape;
  return kind >= wkbPoint && kind <= wkbMultiPolygon && !readWkb(wkb, shape);
}

ShapeBlob readShapeBlob(std::string_view blob) {
  ShapeBlob result;
  if (blob.size() < fixedHeader || blob[0] != 'G' || blob[1] != 'P') return result;
  ByteReader in(blob);
  in.skip(3);
  const std::uint8_t flags = in.byte();
  // Flags of 3 mean little-endian and envelope kind 1: 32 bytes follow the fixed 8, and the binary
  // starts at 40. Kinds 5 to 7 have no size in the table and leave the result invalid.
  const std::size_t envelope = (flags >> 1) & 7;
  if (envelope >= std::size(envelopeBytes) || blob.size() < fixedHeader + envelopeBytes[envelope])
    return result;
  in.order(flags & littleEndianFlag);
  result.valid = true;
  result.reference = static_cast<std::int32_t>(in.word());
  result.wkb = blob.substr(fixedHeader + envelopeBytes[envelope]);
  // Such a blob is valid, with its reference and binary set, but keeps the default empty box.
  if (flags & emptyFlag) return result;
  if (envelope > 0) {
    // Both X sides come before the Y sides. Separate declarators are read from left to right,
    // which arguments of one call would not promise.
    const double minX = in.real(), maxX = in.real(), minY = in.real(), maxY = in.real();
    result.box = boxOfSides(minX, minY, maxX, maxY);
  } else {
    result.box = boxOfWkb(result.wkb);
  }
  result.empty = result.box.IsEmpty();
  return result;
}

void appendShapeHeader(std::string& blob, std::int32_t reference, const Box& box, bool withBox) {
  const bool envelope = withBox && !box.IsEmpty();
  const auto flags =
      static_cast<char>(littleEndianFlag | (envelope ? 2 : 0) | (box.IsEmpty() ? emptyFlag : 0));
  const auto append = [&](const auto& value) {
    blob.append(reinterpret_cast<const char*>(&value), sizeof value);
  };
  // Numbers are appended as they lie in memory while the flags announce little-endian, so both
  // must agree.
  static_assert(std::endian::native == std::endian::little);
  blob += {'G', 'P', '\0', flags};
  append(reference);
  if (!envelope) return;
  append(box.XMin);
  append(box.XMax);
  append(box.YMin);
  append(box.YMax);
}

}  // namespace qiro::store
