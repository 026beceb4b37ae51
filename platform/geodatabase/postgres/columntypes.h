// The types of columns: the server's names for them, and what they are as fields.
#pragma once

#include <string>

#include "platform/geodatabase/postgres/binaryvalues.h"
#include "platform/geodatabase/store/anylength.h"
#include "platform/geodatabase/store/shapes.h"

namespace qiro::store::postgres {

constexpr std::int32_t kLongestDeclared = 10'485'760;  // the longest limit that the server knows

// The type behind that of a column `a`, through domains of domains, as `base`; `modifier` is what the server
// keeps of "varchar(40)". The domains may want a value, or have one for new rows.
inline constexpr const char* kBaseType = R"(
CROSS JOIN LATERAL (WITH RECURSIVE behind AS (
  SELECT t.*, a.atttypmod AS modifier, t.typnotnull AS needed, t.typdefault IS NOT NULL AS filled
    FROM pg_type t WHERE t.oid = a.atttypid
  UNION ALL SELECT t.*, d.typtypmod, d.needed OR t.typnotnull, d.filled OR t.typdefault IS NOT NULL
    FROM behind d JOIN pg_type t ON t.oid = d.typbasetype WHERE d.typtype = 'd')
  SELECT oid, typname, typnamespace, modifier, needed, filled FROM behind WHERE typtype <> 'd') AS base )";

// Some values travel as another type than their column's: its text or number would not be the caller's, or
// only the server can read them. It casts them on both ways.
struct SentType {
  std::string name;  // quoted; empty for the column's own
  std::uint32_t id = 0;
};
SentType sentTypeOf(std::string_view type);

// Fills in type and length of a field.
Form readColumnType(std::string_view type, std::int32_t modifier, FieldInfo& field);

// The type that a new column gets: "varchar(40)".
std::string declaredType(const FieldInfo& field, const ShapeColumn& shape, std::int32_t reference);

// A kind of shapes by the server's name for it, and what it is in well-known binary.
qiroGeometryType shapeTypeNamed(std::string_view name);
std::uint32_t shapeKindNamed(std::string_view name);

}  // namespace qiro::store::postgres
