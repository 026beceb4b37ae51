// Shapes as shape records: the plain binary form that tools hand around and read in place.
//
//   int32 kind (a qiroGeometryType and the marks below); a point: x, y. All others: xMin, yMin,
//   xMax, yMax; a multipoint: int32 count, the points; lines and polygons: int32 parts, int32 points,
//   one int32 start a part, the points. Then z, where marked: smallest, largest, one a point (a point
//   has the value alone); m: the same; int32 ids: one a point.
//
// All little-endian. Exterior rings run clockwise, holes the other way: the record has no other mark
// for them.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/geometry/shape.h"

namespace qiro {

enum ShapeBufferMark : std::uint32_t {
  shapeBufferZ = 0x80000000U,
  shapeBufferM = 0x40000000U,
  shapeBufferIds = 0x10000000U,
};

// What goes into a record beside x and y, as far as the shape has it. Other bits mean nothing here.
enum ShapeExport : std::int32_t {
  shapeExportXY = 0x70,
  shapeExportAll = 0x75,
};

std::string toShapeBuffer(const Shape& shape, std::int32_t flags = shapeExportXY);
// False for damaged records and for kinds that are no shape.
bool readShapeBuffer(std::string_view bytes, Shape& shape);

}  // namespace qiro
