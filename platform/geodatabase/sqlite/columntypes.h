// The types of columns: GeoPackage's names for them, and what they are as fields.
#pragma once

#include <string>

#include "platform/geodatabase/store/shapes.h"

namespace qiro::store {

std::string upper(std::wstring_view text);  // as UTF-8

// Type and length of a field from a column's declaration, such as "TEXT(40)"; and back.
void readColumnType(std::wstring_view declared, FieldInfo& field);
std::string declaredType(const FieldInfo& field, const ShapeColumn& shape);

// Other programs change columns. What a geodatabase remembers of a field and of its shapes says more than the column can, as
// that its texts are identifiers. It holds as long as the column is one that would have been made for it.
bool isColumnFor(const FieldInfo& remembered, const FieldInfo& column);
// A column that takes curves is for all kinds of shapes, as there is none for plain ones beside curves (ShapeFitter).
qiroGeometryType shapeTypeOf(qiroGeometryType remembered, qiroGeometryType column, bool takesCurves = false);
// Which entries of gpkg_extensions say so.
inline constexpr const char* kWhereCurves =
    " WHERE extension_name >= 'gpkg_geom_' AND extension_name < 'gpkg_geom`'";

qiroGeometryType shapeTypeNamed(const std::string& name);
std::string shapeTypeName(qiroGeometryType type);

}  // namespace qiro::store
