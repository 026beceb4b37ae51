// All that the geodatabase code asks of geometries and spatial references, in one place.
#pragma once

#include <string>

#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/store/rowstore.h"
#include "platform/geometry/spatialreference.h"

namespace qiro::store {

// What a shape column holds.
struct ShapeColumn {
  qiroGeometryType type = static_cast<qiroGeometryType>(0);
  bool z = false;
  bool m = false;
  ComPtr<ISpatialReference> reference;
  bool mayLackZ = false, mayLackM = false;  // where the column has them, single shapes may do without
};
ShapeColumn shapeColumnOf(IGeometryDef* definition);  // the general column for null
ComPtr<IGeometryDef> definitionOf(const ShapeColumn& column);

// Says of a shape that cannot be read whether it is damaged or a curve or collection, which can only be
// copied. `which` begins the sentence: "The shape of row 7".
[[noreturn]] void refuseShape(std::string_view blob, std::wstring_view which = L"A shape");

// Null for a blob that cannot be read.
ComPtr<IGeometry> decodeShape(std::string_view blob, ISpatialReference* reference);
// Appends the geometry as a blob for a column; `referenceId` goes into its header.
void encodeShape(IGeometry* geometry, std::int32_t referenceId, const ShapeColumn& column, std::string& blob);

// Appends the blob of a shape, projected into the column's system. Throws
// when it has no place there.
void projectShape(std::string_view blob, ISpatialReference* from, std::int32_t referenceId,
                  const ShapeColumn& column, std::string& bytes);

// A spatial reference as text: organization and number when it has them, and its definition.
struct ReferenceText {
  std::wstring name;
  std::wstring organization;
  std::int32_t code = 0;
  std::wstring definition;
};
ReferenceText describeReference(ISpatialReference* reference);
ComPtr<ISpatialReference> referenceOf(const ReferenceText& text);  // null for an unknown one
bool sameReference(ISpatialReference* a, ISpatialReference* b);

// Tests the shapes of rows against the geometry of a filter.
class ShapeTest {
 public:
  virtual ~ShapeTest() = default;
  virtual bool passes(std::string_view blob) = 0;
};
// What a filter's geometry asks of rows: their envelopes must meet `box`, and pass `test` if there is
// one. The geometry is brought into the rows' spatial reference.
struct ShapeProbe {
  Box box;
  std::unique_ptr<ShapeTest> test;
};
ShapeProbe shapeProbe(IGeometry* geometry, qiroSpatialRelEnum relation, const std::wstring& matrix,
                      ISpatialReference* rowReference);

}  // namespace qiro::store
