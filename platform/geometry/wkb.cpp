/*
 * Turns shapes into well-known binary and back. appendWkb picks the outer form and has Writer
 * append headers, counts and coordinates to the caller's string. Reader takes bytes from the front
 * of its view: geometry reads a header, body goes on by kind, and the vertices land in the shape
 * being filled. Each header sets the byte order anew for what follows it. readWkb fills a shape of
 * its own and hands it over once every byte is used up, so a failure leaves the caller's shape as
 * it was.
 */
#include "platform/geometry/wkb.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "platform/geometry/wkbbytes.h"
#include "platform/geometry/wkbtype.h"

namespace qiro {
namespace {

// The numbers are the format's own. typeOf uses them as an index, and geometryOf counts on 4, 5
// and 6 being their member's kind plus 3.
enum Kind : std::uint32_t {
  point = 1,
  lineString = 2,
  polygon = 3,
  multiPoint = 4,
  multiLineString = 5,
  multiPolygon = 6,
  compoundCurve = 9,
  curvePolygon = 10,
  multiCurve = 11,
  multiSurface = 12,
};

class Writer {
 public:
  Writer(const Shape& shape, std::string& bytes) : shape_(shape), bytes_(bytes) {}

  void header(std::uint32_t kind) {
    bytes_ += '\1';  // little-endian
    // Z adds 1000 and m adds 2000: a polygon with both is written as 3003.
    word(kind + (shape_.hasZ ? 1000U : 0U) + (shape_.hasM ? 2000U : 0U));
  }
  void word(std::uint32_t value) { raw(&value, sizeof value); }
  void coordinate(std::size_t i) {
    raw(&shape_.xy[i], sizeof(WKSPoint));
    if (shape_.hasZ) raw(&shape_.z[i], sizeof(double));
    if (shape_.hasM) raw(&shape_.m[i], sizeof(double));
  }
  void emptyPoint() {
    // A point has no count that could be 0, so not-a-number in every ordinate stands for an empty
    // one.
    const double nothing = kNoValue;
    for (int i = 0; i < 2 + shape_.hasZ + shape_.hasM; ++i) raw(&nothing, sizeof nothing);
  }
  void run(std::size_t from, std::size_t to, bool close = false) {
    // A ring has to end where it began: four different corners get a copy of the first as a fifth,
    // and the count written is 5. The size test comes first so that xy[to - 1] is not read for an
    // empty run.
    const bool open = close && to - from > 1 && !(shape_.xy[from] == shape_.xy[to - 1]);
    word(static_cast<std::uint32_t>(to - from + open));
    if (!shape_.hasZ && !shape_.hasM) {
      // With x and y alone the vertices already lie in memory as the format wants them, so one
      // append does for all.
      raw(shape_.xy.data() + from, (to - from) * sizeof(WKSPoint));
    } else {
      for (std::size_t i = from; i < to; ++i) coordinate(i);
    }
    if (open) coordinate(from);
  }

 private:
  // Values are copied as they lie in memory while the header says little-endian, so this must not
  // build for another byte order.
  static_assert(std::endian::native == std::endian::little);
  void raw(const void* data, std::size_t size) { bytes_.append(static_cast<const char*>(data), size); }

  const Shape& shape_;
  std::string& bytes_;
};

// The parts of a polygon from `part` on that make one exterior ring with its holes.
std::size_t groupEnd(const Shape& shape, std::size_t part) {
  // Starting after `part` moves the result on even when that part is itself marked as a hole, so
  // loops over groups end. An exterior, two holes and an exterior give 3, then 4.
  std::size_t end = part + 1;
  while (end < shape.parts.size() && shape.parts[end].hole) ++end;
  return end;
}

void writePolygon(const Shape& shape, Writer& writer, std::size_t from, std::size_t to) {
  writer.header(polygon);
  writer.word(static_cast<std::uint32_t>(to - from));
  for (std::size_t part = from; part < to; ++part)
    writer.run(shape.parts[part].start, shape.partEnd(part), true);
}

class Reader : WkbBytes {
 public:
  Reader(std::string_view bytes, Shape& shape) : WkbBytes(bytes), shape_(shape) {}

  bool all() { return geometry(0) && bytes_.empty(); }

 private:
  bool geometry(int depth) {
    std::uint32_t code = 0;
    if (depth > 2 || !head(code)) return false;
    const auto [kind, z, m] = wkbTypeOf(code);
    // The outermost header decides the type and whether there are z and m. Nested ones must agree,
    // as the shape has one setting for all its vertices.
    if (depth == 0) {
      shape_ = Shape(typeOf(kind));
      shape_.setAware(z, m, false);
      if (shape_.type == qiroGeometryNull) return false;
    } else if (z != shape_.hasZ || m != shape_.hasM) {
      return false;
    }
    return body(kind, depth);
  }

  static qiroGeometryType typeOf(std::uint32_t kind) {
    constexpr qiroGeometryType types[] = {qiroGeometryNull,     qiroGeometryPoint,      qiroGeometryPolyline,
                                          qiroGeometryPolygon,  qiroGeometryMultipoint, qiroGeometryPolyline,
                                          qiroGeometryPolygon,  qiroGeometryNull,       qiroGeometryNull,
                                          qiroGeometryPolyline, qiroGeometryPolygon,    qiroGeometryPolyline,
                                          qiroGeometryPolygon};
    return kind < std::size(types) ? types[kind] : qiroGeometryNull;
  }

  bool body(std::uint32_t kind, int depth) {
    std::uint32_t count = 0;
    switch (kind) {
      case point:
        return coordinate(true);
      case lineString:
      case compoundCurve:
        shape_.beginPart();
        return line(kind);
      case polygon:
      case curvePolygon:
        if (!word(count)) return false;
        for (std::uint32_t i = 0; i < count; ++i) {
          std::uint32_t ring = lineString;
          shape_.beginPart(i > 0);
          // Rings of a curve polygon have a header of their own; those of a plain polygon have
          // none and are read as line strings.
          if ((kind == curvePolygon && !member(ring)) || !line(ring)) return false;
        }
        return true;
      default:
        if (depth > 0 || !word(count)) return false;
        for (std::uint32_t i = 0; i < count; ++i) {
          // The members' own kind is fixed by that of the whole.
          if (bytes_.size() < 5 || !geometryOf(kind)) return false;
        }
        return true;
    }
  }

  bool geometryOf(std::uint32_t whole) {
    // The header is read ahead to check the kind, then the view goes back so that geometry can
    // read it again.
    const std::string_view before = bytes_;
    std::uint32_t code = 0;
    if (!head(code)) return false;
    const std::uint32_t kind = wkbTypeOf(code).kind;
    const bool isMember = whole == multiCurve     ? kind == lineString || kind == compoundCurve
                          : whole == multiSurface ? kind == polygon || kind == curvePolygon
                                                  : kind == whole - 3;
    if (!isMember) return false;
    bytes_ = before;
    return geometry(1);
  }

  // The kind of a line within a curve.
  bool member(std::uint32_t& kind) {
    if (!head(kind)) return false;
    const WkbType type = wkbTypeOf(kind);
    kind = type.kind;
    return type.z == shape_.hasZ && type.m == shape_.hasM;
  }

  // The pieces of a compound curve begin where the last one ended. Those that are arcs are refused.
  bool line(std::uint32_t kind) {
    std::uint32_t count = 0;
    if (kind == lineString) return run();
    if (kind != compoundCurve || !word(count)) return false;
    for (std::uint32_t i = 0; i < count; ++i) {
      std::uint32_t piece = 0;
      const std::size_t from = shape_.size();
      if (!member(piece) || piece != lineString || !run()) return false;
      if (i > 0 && from < shape_.size() && shape_.xy[from] == shape_.xy[from - 1]) leaveOut(from);
    }
    return true;
  }
  // The arrays share one index for each vertex, so it has to go from all of them that are in use.
  void leaveOut(std::size_t vertex) {
    const auto erase = [&](auto& values) {
      if (!values.empty()) values.erase(values.begin() + static_cast<std::ptrdiff_t>(vertex));
    };
    erase(shape_.xy), erase(shape_.z), erase(shape_.m);
  }

  bool run() {
    std::uint32_t count = 0;
    if (!word(count)) return false;
    const std::size_t size = sizeof(double) * (2 + shape_.hasZ + shape_.hasM);
    // The count is checked against the bytes that are left before memory is asked for: 40 bytes
    // hold two vertices of 16, so a count of 3 fails here.
    if (count > bytes_.size() / size) return false;
    if (!swap_ && size == sizeof(WKSPoint)) {
      const std::size_t at = shape_.xy.size();
      shape_.xy.resize(at + count);
      if (!take(shape_.xy.data() + at, count * size)) return false;
      return std::all_of(shape_.xy.begin() + static_cast<std::ptrdiff_t>(at), shape_.xy.end(), isPlace);
    }
    for (std::uint32_t i = 0; i < count; ++i) {
      if (!coordinate()) return false;
    }
    return true;
  }

  static bool isPlace(const WKSPoint& at) { return std::isfinite(at.X) && std::isfinite(at.Y); }

  bool coordinate(bool mayBeEmpty = false) {
    double values[4] = {};
    const int count = 2 + shape_.hasZ + shape_.hasM;
    for (int i = 0; i < count; ++i) {
      if (!number(values[i])) return false;
    }
    // An empty point adds no vertex and passes where one is allowed, also within a multipoint.
    // Otherwise x and y must be finite.
    if (!isPlace({values[0], values[1]})) return mayBeEmpty && std::isnan(values[0]);
    // M is the last value read: at index 2 without z, at 3 with it.
    shape_.add({values[0], values[1]}, shape_.hasZ ? values[2] : kNoValue,
               shape_.hasM ? values[count - 1] : kNoValue);
    return true;
  }

  Shape& shape_;
};

}  // namespace

void appendWkb(const Shape& shape, std::string& bytes, bool multi) {
  Writer writer(shape, bytes);
  switch (shape.type) {
    case qiroGeometryPoint:
      writer.header(point);
      shape.isEmpty() ? writer.emptyPoint() : writer.coordinate(0);
      return;
    case qiroGeometryMultipoint:
      writer.header(multiPoint);
      writer.word(static_cast<std::uint32_t>(shape.size()));
      for (std::size_t i = 0; i < shape.size(); ++i) {
        writer.header(point);
        writer.coordinate(i);
      }
      return;
    case qiroGeometryPolyline:
      // A line without parts takes the multi form too, with a count of 0, since the plain form
      // stands for exactly one part.
      if (multi || shape.parts.size() != 1) {
        writer.header(multiLineString);
        writer.word(static_cast<std::uint32_t>(shape.parts.size()));
      }
      for (std::size_t part = 0; part < shape.parts.size(); ++part) {
        writer.header(lineString);
        writer.run(shape.parts[part].start, shape.partEnd(part));
      }
      return;
    case qiroGeometryPolygon: {
      std::uint32_t groups = 0;
      // The number of polygons comes before them in the bytes, so the groups are counted first and
      // found again below.
      for (std::size_t part = 0; part < shape.parts.size(); part = groupEnd(shape, part)) ++groups;
      if (multi || groups != 1) {
        writer.header(multiPolygon);
        writer.word(groups);
      }
      for (std::size_t part = 0, end = 0; part < shape.parts.size(); part = end) {
        end = groupEnd(shape, part);
        writePolygon(shape, writer, part, end);
      }
      return;
    }
    default: {
      // Anything else has no form of its own: an empty collection.
      bytes += '\1';
      writer.word(7);
      writer.word(0);
    }
  }
}

bool readWkb(std::string_view bytes, Shape& shape) {
  Shape read;
  if (!Reader(bytes, read).all()) return false;
  if (read.type == qiroGeometryPoint && read.size() > 1) return false;
  shape = std::move(read);
  return true;
}

}  // namespace qiro
