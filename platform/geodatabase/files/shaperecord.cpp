/*
 * Turns single shape records into Shape objects and back, and picks extents out of them without
 * building a shape. A record opens with a four-byte code, whose last digit tells the geometry and
 * whose tens tell whether z or measures follow the points. Full reading goes through RecordReader
 * and throws as soon as a length, count or part start does not fit. The extent functions take
 * numbers straight from their offsets instead, and answer a short record with empty boxes or
 * ranges. Writing follows the code it is given, not what the shape holds, and fills in values that
 * are missing. No state is kept between calls.
 */
#include "platform/geodatabase/files/shaperecord.h"

#include <algorithm>
#include <cmath>

#include "platform/geodatabase/files/bytes.h"

namespace qiro::store {
namespace {

constexpr double kNoMeasure = -1e38;  // smaller ones stand for "none"

[[noreturn]] void refuse() { throw Failure{E_FAIL, L"A shape of the shapefile is damaged."}; }

// Reads on, and never beyond the record.
class RecordReader {
 public:
  explicit RecordReader(std::string_view bytes) : bytes_(bytes) {}
  template <class T>
  T next() {
    // at_ never passes the end, because each step is checked first; the subtraction in left()
    // therefore cannot wrap round.
    if (left() < sizeof(T)) refuse();
    const T value = littleAt<T>(bytes_, at_);
    at_ += sizeof(T);
    return value;
  }
  void skip(std::size_t bytes) {
    if (left() < bytes) refuse();
    at_ += bytes;
  }
  std::size_t left() const { return bytes_.size() - at_; }
  // A count of things that are still to come, `size` bytes each.
  std::size_t count(std::size_t size) {
    const auto number = next<std::int32_t>();
    // Dividing what is left, rather than multiplying the number, cannot overflow. With 40 bytes
    // left and 16 per point, 2 passes and 3 is refused, so a damaged count never leads to a huge
    // allocation.
    if (number < 0 || static_cast<std::size_t>(number) > left() / size) refuse();
    return static_cast<std::size_t>(number);
  }

 private:
  std::string_view bytes_;
  std::size_t at_ = 0;
};

void readValues(RecordReader& reader, std::size_t count, std::vector<double>& values, bool measures) {
  reader.skip(16);  // their range
  values.resize(count);
  for (double& value : values) {
    value = reader.next<double>();
    if (measures && value < kNoMeasure) value = std::nan("");
  }
}

void appendBox(std::string& record, const Shape& shape) {
  const WKSEnvelope box = shape.extent();
  for (const double value : {box.XMin, box.YMin, box.XMax, box.YMax}) appendLittle(record, value);
}

// Writes the range and then exactly `count` values, however many there are: a short or empty
// vector is filled up with `missing`, which also replaces NaN.
void appendValues(std::string& record, std::size_t count, const std::vector<double>& values, double missing) {
  double low = 0, high = 0;
  Shape::range(values, low, high);
  for (const double value : {low, high}) appendLittle(record, std::isnan(value) ? missing : value);
  for (std::size_t i = 0; i < count; ++i) {
    const double value = i < values.size() ? values[i] : missing;
    appendLittle(record, std::isnan(value) ? missing : value);
  }
}

void appendPoint(std::string& record, const Shape& shape, std::int32_t code) {
  const double z = shape.z.empty() || std::isnan(shape.z[0]) ? 0 : shape.z[0];
  // -1e39 lies below kNoMeasure, so reading turns it back into "none".
  const double m = shape.m.empty() || std::isnan(shape.m[0]) ? -1e39 : shape.m[0];
  appendLittle(record, shape.xy[0].X);
  appendLittle(record, shape.xy[0].Y);
  if (hasZ(code)) appendLittle(record, z);
  if (hasZ(code) || hasM(code)) appendLittle(record, m);
}

}  // namespace

std::int32_t shapeCode(qiroGeometryType type, bool z, bool m) {
  const std::int32_t plain = type == qiroGeometryPoint        ? 1
                             : type == qiroGeometryMultipoint ? 8
                             : type == qiroGeometryPolyline   ? 3
                             : type == qiroGeometryPolygon    ? 5
                                                              : 0;
  // Z wins over m, since records with z have room for measures too: a polygon gives 15 with z,
  // with or without m, and 25 with m alone.
  return plain == 0 ? 0 : plain + (z ? 10 : m ? 20 : 0);
}

qiroGeometryType shapeTypeOf(std::int32_t code) {
  switch (code % 10) {
    case 1:
      // 1, 11 and 21 are points, but 31 is a multipatch, which is not supported here.
      return code < 30 ? qiroGeometryPoint : qiroGeometryNull;
    case 3:
      return qiroGeometryPolyline;
    case 5:
      return qiroGeometryPolygon;
    case 8:
      return qiroGeometryMultipoint;
    default:
      return qiroGeometryNull;
  }
}

Shape readShapeRecord(std::string_view record) {
  RecordReader reader(record);
  const auto code = reader.next<std::int32_t>();
  Shape shape(shapeTypeOf(code));
  if (code == 0) return shape;
  if (shape.type == qiroGeometryNull) refuse();
  shape.hasZ = hasZ(code);
  if (shape.type == qiroGeometryPoint) {
    const auto x = reader.next<double>(), y = reader.next<double>();
    shape.xy = {{x, y}};
    if (hasZ(code)) shape.z = {reader.next<double>()};
    // The measure may be left out of records with z.
    if (hasM(code) || (hasZ(code) && reader.left() >= 8)) {
      const auto m = reader.next<double>();
      if (hasM(code) || m >= kNoMeasure) shape.hasM = true, shape.m = {m < kNoMeasure ? std::nan("") : m};
    }
    return shape;
  }

  reader.skip(32);  // the envelope
  std::size_t parts = 0;
  if (shape.hasParts()) parts = reader.count(4);
  const std::size_t points = reader.count(16);
  for (std::size_t i = 0; i < parts; ++i) {
    const auto start = reader.next<std::int32_t>();
    // Starts may repeat or equal the number of points, which makes empty parts: with 10 points 0,
    // 4, 4, 10 passes, while 0, 6, 5 is refused.
    const bool ascending = i == 0 ? start == 0 : start >= static_cast<std::int32_t>(shape.parts.back().start);
    if (!ascending || static_cast<std::size_t>(start) > points) refuse();
    shape.parts.push_back({static_cast<std::uint32_t>(start), false});
  }
  shape.xy.resize(points);
  for (WKSPoint& point : shape.xy) point.X = reader.next<double>(), point.Y = reader.next<double>();
  if (hasZ(code)) readValues(reader, points, shape.z, false);
  if (hasM(code) || (hasZ(code) && reader.left() >= 16 + points * 8)) {
    std::vector<double> measures;
    readValues(reader, points, measures, true);
    // A record of an m type keeps its measures even if all are NaN; one with z has them only if at
    // least one is real.
    bool any = hasM(code);
    for (const double m : measures) any = any || !std::isnan(m);
    if (any) shape.hasM = true, shape.m = std::move(measures);
  }
  if (shape.type == qiroGeometryPolygon) arrangeOrientedRings(shape);
  return shape;
}

Box boxOfRecord(std::string_view record) {
  // 20 bytes hold the code and one point; other shapes need 36, for the code and four sides. The
  // head of a record is therefore enough.
  if (record.size() < 20) return {};
  const auto code = littleAt<std::int32_t>(record, 0);
  if (code == 0) return {};
  const auto x = littleAt<double>(record, 4), y = littleAt<double>(record, 12);
  if (shapeTypeOf(code) == qiroGeometryPoint) return boxOfSides(x, y, x, y);
  if (record.size() < 36) return {};
  return boxOfSides(x, y, littleAt<double>(record, 20), littleAt<double>(record, 28));
}

Extent joined(const Extent& a, const Extent& b) {
  // An empty range gives way to the other, so that its bounds never enter the minimum and maximum.
  const auto both = [](const Range& x, const Range& y) {
    return x.isEmpty() ? y : y.isEmpty() ? x : Range{std::min(x.low, y.low), std::max(x.high, y.high)};
  };
  Box box = a.box;
  box.Union(b.box);
  return {box, both(a.z, b.z), both(a.m, b.m)};
}

// Ranges stand before the values that they are about; a single point is its own range.
Extent extentOfRecord(std::string_view record) {
  Extent extent{boxOfRecord(record), {}, {}};
  if (extent.box.IsEmpty()) return extent;
  const auto code = littleAt<std::int32_t>(record, 0);
  const bool point = shapeTypeOf(code) == qiroGeometryPoint;
  std::size_t at = 20, points = 1;
  if (!point) {
    const bool parts = shapeTypeOf(code) != qiroGeometryMultipoint;
    const std::size_t head = parts ? 44 : 40;
    if (record.size() < head) return extent;
    points = littleAt<std::uint32_t>(record, head - 4);
    // Where the values after the points begin: a polygon with one part and 5 points has them at 44
    // + 80 + 4 = 128.
    at = head + points * 16 + (parts ? std::size_t{littleAt<std::uint32_t>(record, 36)} * 4 : 0);
  }
  const auto next = [&] {
    const std::size_t size = point ? 8 : 16;
    if (record.size() < at + size) return Range{};
    const Range range{littleAt<double>(record, at), littleAt<double>(record, at + size - 8)};
    at += point ? size : size + points * 8;
    return range;
  };
  // Z must be asked for first, as next() moves on past its values. In the example above its range
  // is at 128 and that of the measures at 128 + 16 + 40 = 184.
  if (hasZ(code)) extent.z = next();
  if (hasZ(code) || hasM(code)) extent.m = next();
  if (extent.m.low < kNoMeasure) extent.m = {};
  return extent;
}

// The shape is taken by value because its rings are turned before writing. An empty one becomes a
// bare code 0, whatever `code` says.
std::string writeShapeRecord(Shape shape, std::int32_t code) {
  std::string record;
  if (shape.isEmpty()) return appendLittle(record, std::int32_t{0}), record;
  appendLittle(record, code);
  if (shape.type == qiroGeometryPoint) return appendPoint(record, shape, code), record;

  if (shape.type == qiroGeometryPolygon) orientRings(shape);
  appendBox(record, shape);
  if (shape.hasParts()) appendLittle(record, static_cast<std::int32_t>(shape.parts.size()));
  appendLittle(record, static_cast<std::int32_t>(shape.size()));
  if (shape.hasParts()) {
    for (const Shape::Part& part : shape.parts) appendLittle(record, static_cast<std::int32_t>(part.start));
  }
  for (const WKSPoint& point : shape.xy) appendLittle(record, point.X), appendLittle(record, point.Y);
  if (hasZ(code)) appendValues(record, shape.size(), shape.z, 0);
  if (hasZ(code) || hasM(code)) appendValues(record, shape.size(), shape.m, -1e39);
  return record;
}

}  // namespace qiro::store
