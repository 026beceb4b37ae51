// What the cells of a raster are: whole or floating-point numbers of a size.
//
//   ChangeType(&noData, PixelU8)         // 0 when the value fits; it is converted then
//   rangeOf(PixelS16)                    // -32768 to 32767
#pragma once

#include <optional>

#include "platform/com/variant.h"

namespace qiro {

enum rstPixelType : std::int32_t {
  PixelUnknown = -1,
  PixelU1 = 0,  // one bit, two, four
  PixelU2 = 1,
  PixelU4 = 2,
  PixelU8 = 3,
  PixelS8 = 4,
  PixelU16 = 5,
  PixelS16 = 6,
  PixelU32 = 7,
  PixelS32 = 8,
  PixelF32 = 9,
  PixelF64 = 10,
  PixelComplexInteger = 11,  // read from files, never written
  PixelComplexFloat = 12,
};

struct PixelRange {
  double smallest, largest;
};
// The finite values of a type; null for types without an order.
std::optional<PixelRange> rangeOf(rstPixelType type);
bool isInteger(rstPixelType type);  // PixelU1 to PixelS32
// How a NoData value of the type travels; VT_EMPTY for an unknown type.
VARTYPE variantTypeOf(rstPixelType type);
VARIANT pixelValue(double value, rstPixelType type);  // the value must fit

// A value of the type outside a range of others, for missing cells. Types without negative numbers give the
// highest one while they can, all others the lowest; null when every value is taken.
std::optional<double> freeValue(rstPixelType type, double smallest, double largest);

// A type with numbers below all those of the other: one of them can stand for missing cells.
rstPixelType roomierType(rstPixelType type);

// 0 when the number fits the type; it is converted in place then. Whole types take whole numbers only.
std::int32_t ChangeType(VARIANT* value, rstPixelType type);

// The type that a keyword names ("8_BIT_UNSIGNED", "32_BIT_FLOAT"); PixelUnknown for none.
rstPixelType pixelTypeOf(const wchar_t* keyword);

}  // namespace qiro
