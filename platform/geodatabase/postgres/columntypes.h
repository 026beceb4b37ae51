// The types of columns: the server's names for them, and what they are as fields.
#pragma once

#include <string>

#include "platform/geodatabase/postgres/binaryvalues.h"
#include "platform/geodatabase/store/shapes.h"

namespace qiro::store::postgres {

constexpr std::int32_t kAnyLength = 0x7FFFFFFF;        // of texts without a limit
constexpr std::int32_t kLongestDeclared = 10'485'760;  // the longest limit that the server knows

// Fills in type and length of a field; `modifier` is what the server keeps of "varchar(40)".
Form readColumnType(std::string_view type, std::int32_t modifier, FieldInfo& field);

// The type that a new column gets: "varchar(40)".
std::string declaredType(const FieldInfo& field, const ShapeColumn& shape, std::int32_t reference);

// A kind of shapes by the server's name for it, and what it is in well-known binary.
qiroGeometryType shapeTypeNamed(std::string_view name);
std::uint32_t shapeKindNamed(std::string_view name);

}  // namespace qiro::store::postgres
