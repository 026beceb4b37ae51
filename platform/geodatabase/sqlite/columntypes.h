// The types of columns: GeoPackage's names for them, and what they are as fields.
#pragma once

#include <string>

#include "platform/geodatabase/store/shapes.h"

namespace qiro::store {

std::string upper(std::wstring_view text);  // as UTF-8

// Type and length of a field from a column's declaration, such as "TEXT(40)"; and back.
void readColumnType(std::wstring_view declared, FieldInfo& field);
std::string declaredType(const FieldInfo& field, const ShapeColumn& shape);

qiroGeometryType shapeTypeNamed(const std::string& name);
std::string shapeTypeName(qiroGeometryType type);

}  // namespace qiro::store
