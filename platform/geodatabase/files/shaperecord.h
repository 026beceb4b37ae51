// Shapes as the records of shapefiles.
#pragma once

#include <string>
#include <string_view>

#include "platform/geodatabase/store/rowstore.h"
#include "platform/geometry/shape.h"

namespace qiro::store {

// The number by which files name their kind of shape: 1 points, 3 lines, 5 polygons, 8 multipoints,
// 10 more with z, 20 more with m.
std::int32_t shapeCode(qiroGeometryType type, bool z, bool m);
qiroGeometryType shapeTypeOf(std::int32_t code);  // null for what is no kind of ours
inline bool hasZ(std::int32_t code) { return code > 10 && code < 20; }
inline bool hasM(std::int32_t code) { return code > 20 && code < 30; }

// An empty shape for a null record. Throws for a damaged one.
Shape readShapeRecord(std::string_view record);
Box boxOfRecord(std::string_view record);  // without reading the coordinates

struct Range {
  double low = 0, high = -1;
  bool isEmpty() const { return !(high >= low); }
};
struct Extent {
  Box box;
  Range z, m;
};
Extent joined(const Extent& a, const Extent& b);
Extent extentOfRecord(std::string_view record);

std::string writeShapeRecord(Shape shape, std::int32_t code);

}  // namespace qiro::store
