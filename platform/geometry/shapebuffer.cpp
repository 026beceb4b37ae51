/*
 * Turns shapes into shape records and back. Writing orients a copy of the rings, then puts out the
 * kind with its marks, the extent, the counts and the arrays in the order of the record. Reading
 * takes them off the front in the same order through Reader, which refuses whatever the bytes left
 * cannot hold. Since the record tells holes by direction alone, arrangeOrientedRings restores the
 * hole marks of polygons at the end.
 */
#include "platform/geometry/shapebuffer.h"

#include <bit>
#include <cstring>

namespace qiro {
namespace {

// Numbers are copied as they lie in memory, which is the order of the record only on such
// machines.
static_assert(std::endian::native == std::endian::little);

template <class Value>
void put(std::string& bytes, const Value* values, std::size_t count) {
  bytes.append(reinterpret_cast<const char*>(values), count * sizeof(Value));
}
template <class Value>
void put(std::string& bytes, Value value) {
  put(bytes, &value, 1);
}

// Where the parts say so, the rings run as the record wants them.
Shape turned(const Shape& shape) {
  Shape result = shape;
  orientRings(result);
  return result;
}

// Holds the bytes not yet read. A take that succeeds moves past what it copied; one that fails
// leaves them as they were.
class Reader {
 public:
  explicit Reader(std::string_view bytes) : bytes_(bytes) {}

  template <class Value>
  bool take(Value* values, std::size_t count) {
    // Dividing cannot overflow, as multiplying a count from the record could. 20 bytes have room
    // for 2 doubles, so 3 are refused.
    if (count > bytes_.size() / sizeof(Value)) return false;
    if (count) std::memcpy(values, bytes_.data(), count * sizeof(Value));
    bytes_.remove_prefix(count * sizeof(Value));
    return true;
  }
  template <class Value>
  bool takeList(std::vector<Value>& values, std::size_t count) {
    // Checked before the list grows, so a damaged count cannot ask for more memory than the record
    // has bytes.
    if (count > bytes_.size() / sizeof(Value)) return false;
    values.resize(count);
    return take(values.data(), count);
  }
  // Smallest and largest of the values stand before them, for records of many points.
  bool takeValues(std::vector<double>& values, std::size_t count, bool ranged) {
    // The range is stepped over and not compared with the values.
    double range[2];
    return (!ranged || take(range, 2)) && takeList(values, count);
  }

 private:
  std::string_view bytes_;
};

bool readParts(Reader& reader, std::uint32_t count, std::size_t points, Shape& shape) {
  std::vector<std::uint32_t> starts;
  // Points need a part to belong to, but no parts and no points make an empty line.
  if (!reader.takeList(starts, count) || (points > 0 && count == 0)) return false;
  for (std::size_t i = 0; i < starts.size(); ++i) {
    // Parts follow one another and begin inside the points.
    if (starts[i] > points || (i == 0 ? starts[i] != 0 : starts[i] < starts[i - 1])) return false;
    shape.parts.push_back({starts[i], false});
  }
  return true;
}

bool isFinite(const Shape& shape) {
  for (const WKSPoint& at : shape.xy) {
    if (!std::isfinite(at.X) || !std::isfinite(at.Y)) return false;
  }
  return true;
}

}  // namespace

std::string toShapeBuffer(const Shape& source, std::int32_t flags) {
  // Any bit outside shapeExportXY brings z, m and ids together, each only where the shape has it.
  const bool all = (flags & ~shapeExportXY) != 0;
  const bool z = all && source.hasZ, m = all && source.hasM, ids = all && source.hasIds;
  const Shape shape = source.isRing() ? turned(source) : source;
  const std::uint32_t marks = (z ? shapeBufferZ : 0U) | (m ? shapeBufferM : 0U) | (ids ? shapeBufferIds : 0U);
  const bool single = shape.type == qiroGeometryPoint;
  std::string bytes;
  put(bytes, static_cast<std::uint32_t>(shape.type) | marks);
  if (single) {
    // An empty point is written as not a number, by which readShapeBuffer knows it again.
    put(bytes, shape.isEmpty() ? WKSPoint{kNoValue, kNoValue} : shape.xy[0]);
  } else {
    put(bytes, shape.extent());
    if (shape.hasParts()) put(bytes, static_cast<std::uint32_t>(shape.parts.size()));
    put(bytes, static_cast<std::uint32_t>(shape.size()));
    for (const Shape::Part& part : shape.parts) put(bytes, part.start);
    put(bytes, shape.xy.data(), shape.size());
  }
  const auto values = [&](const std::vector<double>& list) {
    double range[2];
    Shape::range(list, range[0], range[1]);
    if (!single) put(bytes, range, 2);
    put(bytes, list.data(), list.size());
  };
  if (z) values(shape.z);
  if (m) values(shape.m);
  if (ids) put(bytes, shape.ids.data(), shape.ids.size());
  return bytes;
}

bool readShapeBuffer(std::string_view bytes, Shape& shape) {
  Reader reader(bytes);
  // The one point is for a record of kind point, which has no count.
  std::uint32_t word = 0, parts = 0, points = 1;
  if (!reader.take(&word, 1)) return false;
  // The kind is in the lowest byte, the marks in the highest bits: 0x80000003 is a polyline with
  // z.
  Shape read(static_cast<qiroGeometryType>(word & 0xFF));
  const bool single = read.type == qiroGeometryPoint;
  // The second test turns down kinds that have a dimension but no such record, such as envelopes
  // and single lines.
  if (read.dimension() < 0 || (!single && !read.hasParts() && read.type != qiroGeometryMultipoint))
    return false;
  if (!single) {
    WKSEnvelope box;
    if (!reader.take(&box, 1) || (read.hasParts() && !reader.take(&parts, 1)) || !reader.take(&points, 1) ||
        (read.hasParts() && !readParts(reader, parts, points, read))) {
      return false;
    }
  }
  if (!reader.takeList(read.xy, points)) return false;
  // Comes before the finite test, which would refuse the empty point. With size 0 no z, m or id is
  // asked for either.
  if (single && std::isnan(read.xy[0].X)) read.xy.clear();
  if (!isFinite(read)) return false;
  read.hasZ = word & shapeBufferZ, read.hasM = word & shapeBufferM, read.hasIds = word & shapeBufferIds;
  if ((read.hasZ && !reader.takeValues(read.z, read.size(), !single)) ||
      (read.hasM && !reader.takeValues(read.m, read.size(), !single)) ||
      (read.hasIds && !reader.takeList(read.ids, read.size()))) {
    return false;
  }
  if (read.type == qiroGeometryPolygon) arrangeOrientedRings(read);
  // Handed over only when all has been read, so a damaged record leaves the caller's shape as it
  // was.
  shape = std::move(read);
  return true;
}

}  // namespace qiro
