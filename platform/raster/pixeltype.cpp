/*
 * One table, indexed by pixel type, holds the keyword, the variant type and the range of the types
 * from PixelU1 to PixelF64, and the lookups, checks and conversions here rest on it. Unknown and
 * complex types have no row, so they have no range and ChangeType refuses them.
 */
#include "platform/raster/pixeltype.h"

#include <cmath>
#include <limits>

#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

struct PixelKind {
  const wchar_t* keyword;
  VARTYPE variant;
  double smallest, largest;
};
constexpr double kFloat = std::numeric_limits<float>::max();
constexpr double kDouble = std::numeric_limits<double>::max();
// The rows must stand in the order of rstPixelType, because its numbers are the indexes.
constexpr PixelKind kKinds[] = {
    {L"1_BIT", VT_UI1, 0, 1},
    {L"2_BIT", VT_UI1, 0, 3},
    {L"4_BIT", VT_UI1, 0, 15},
    {L"8_BIT_UNSIGNED", VT_UI1, 0, 255},
    {L"8_BIT_SIGNED", VT_I1, -128, 127},
    {L"16_BIT_UNSIGNED", VT_UI2, 0, 65535},
    {L"16_BIT_SIGNED", VT_I2, -32768, 32767},
    {L"32_BIT_UNSIGNED", VT_UI4, 0, 4294967295.0},
    {L"32_BIT_SIGNED", VT_I4, -2147483648.0, 2147483647.0},
    {L"32_BIT_FLOAT", VT_R4, -kFloat, kFloat},
    {L"64_BIT", VT_R8, -kDouble, kDouble},
};
const PixelKind* kindOf(rstPixelType type) {
  return type >= PixelU1 && type <= PixelF64 ? &kKinds[type] : nullptr;
}

}  // namespace

std::optional<PixelRange> rangeOf(rstPixelType type) {
  const PixelKind* kind = kindOf(type);
  return kind ? std::optional(PixelRange{kind->smallest, kind->largest}) : std::nullopt;
}

bool isInteger(rstPixelType type) { return type >= PixelU1 && type <= PixelS32; }

VARTYPE variantTypeOf(rstPixelType type) {
  // Answered before the table is asked, which would make these types VT_EMPTY.
  if (type == PixelComplexInteger || type == PixelComplexFloat) return VT_USERDEFINED;
  const PixelKind* kind = kindOf(type);
  return kind ? kind->variant : static_cast<VARTYPE>(VT_EMPTY);
}

// Casting a number outside the type is undefined, hence the precondition. Types without a variant
// of their own, unknown and complex ones, come out as VT_R8.
VARIANT pixelValue(double value, rstPixelType type) {
  VARIANT result;
  result.vt = variantTypeOf(type);
  switch (result.vt) {
    case VT_UI1:
      result.bVal = static_cast<std::uint8_t>(value);
      break;
    case VT_I1:
      result.cVal = static_cast<std::int8_t>(value);
      break;
    case VT_UI2:
      result.uiVal = static_cast<std::uint16_t>(value);
      break;
    case VT_I2:
      result.iVal = static_cast<std::int16_t>(value);
      break;
    case VT_UI4:
      result.ulVal = static_cast<std::uint32_t>(value);
      break;
    case VT_I4:
      result.lVal = static_cast<std::int32_t>(value);
      break;
    case VT_R4:
      result.fltVal = static_cast<float>(value);
      break;
    default:
      result.vt = VT_R8, result.dblVal = value;
  }
  return result;
}

std::optional<double> freeValue(rstPixelType type, double smallest, double largest) {
  const auto range = rangeOf(type);
  if (!range || smallest < range->smallest || largest > range->largest) return std::nullopt;
  const bool highestFree = largest<range->largest, lowestFree = smallest> range->smallest;
  // PixelU8 with 0 to 200 gives 255, with 10 to 255 it gives 0. PixelS16 with -5 to 10 gives
  // -32768, but 32767 once -32768 is taken.
  if (highestFree && (range->smallest == 0 || !lowestFree)) return range->largest;
  return lowestFree ? std::optional(range->smallest) : std::nullopt;
}

rstPixelType roomierType(rstPixelType type) {
  // PixelU8 becomes PixelS16, PixelU16 becomes PixelS32 and PixelU32 becomes PixelF64. The
  // comparisons depend on the order of the enum.
  return type < PixelU16 ? PixelS16 : type < PixelU32 ? PixelS32 : type == PixelF32 ? PixelF32 : PixelF64;
}

std::int32_t ChangeType(VARIANT* value, rstPixelType type) {
  const PixelKind* kind = kindOf(type);
  Variant number;
  // The conversion works on a copy, so a value that does not fit stays as the caller gave it.
  if (!value || !kind || FAILED(VariantCopy(&number, value)) || FAILED(number.ChangeType(VT_R8))) return -1;
  const double given = number.dblVal;
  const bool inRange = given >= kind->smallest && given <= kind->largest;
  // A whole type refuses 254.5 even within its range. Floating-point types also take NaN and the
  // infinities, which no range contains.
  const bool fits =
      isInteger(type) ? inRange && std::trunc(given) == given : inRange || !std::isfinite(given);
  if (!fits) return -1;
  // The number is already taken out, so what the old value holds, such as a string, can be
  // released before it is overwritten.
  VariantClear(value);
  *value = pixelValue(given, type);
  return 0;
}

rstPixelType pixelTypeOf(const wchar_t* keyword) {
  if (!keyword) return PixelUnknown;
  for (std::int32_t type = PixelU1; type <= PixelF64; ++type) {
    if (equalNoCase(kKinds[type].keyword, keyword)) return static_cast<rstPixelType>(type);
  }
  return PixelUnknown;
}

}  // namespace qiro
