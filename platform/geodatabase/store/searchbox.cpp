/*
 * Gives the search for areas in geographic systems a second box, since the envelope of an area
 * across 180 degrees may miss the place looked for.
 */
#include "platform/geodatabase/store/searchbox.h"

#include <numbers>

#include "platform/geodatabase/store/shapes.h"
#include "platform/geometry/coordinatesystem.h"

namespace qiro::store {

SearchBox::SearchBox(const TableInfo& table, const Box& box) : Box(box) {
  if (table.shape < 0 || box.IsEmpty()) return;
  const ShapeColumn column =
      shapeColumnOf(table.fields[static_cast<std::size_t>(table.shape)].geometry.get());
  const auto system = coordinateSystemOf(column.reference.get());
  const bool hasAreas = column.type == qiroGeometryPolygon || column.type == qiroGeometryAny;
  if (!hasAreas || !system || system->kind() != CoordinateSystem::Kind::geographic) return;
  const double quarter = std::numbers::pi / 2 / system->unit();
  // In degrees quarter is 90. An envelope from -179 to 179 misses a box from 179.5 to 180, yet
  // meets around, as it reaches past both 90 and -90.
  if (box.XMin < -quarter || box.XMax > quarter) around = Box{quarter, box.YMin, -quarter, box.YMax};
}

}  // namespace qiro::store
