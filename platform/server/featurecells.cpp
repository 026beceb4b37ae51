/*
 * Turns numbers and texts of JSON into cells by the type of the field. The overloads feed one
 * another: a double without a fraction goes on as an integer, and a number for a field of another
 * kind is written as text and goes on as that. Texts and blobs lie in the caller's bytes, which
 * must stay unchanged for as long as the cell is used.
 */
#include "platform/server/featurecells.h"

#include <cmath>
#include <limits>

#include "platform/com/answer.h"
#include "platform/geodatabase/store/celldate.h"
#include "platform/geodatabase/store/cellvalue.h"
#include "platform/os/utf8.h"
#include "platform/text/base64.h"

namespace qiro {
namespace {

using store::Cell;
using store::FieldInfo;

// From 30 December 1899 to 1 January 1970 there are 25569 days, which makes 2,209,161,600,000
// milliseconds.
constexpr std::int64_t kMillisecondsTo1970 = 25569LL * 86'400'000;
constexpr std::int64_t kMostMilliseconds = 253'402'300'800'000;  // to the year 10000
constexpr double kMostWhole = 9e15;                              // that a double has to the last one

// The comparison is made in 64 bits before the cell exists, so nothing wraps: 40000 for a small
// integer is above 32767 and throws.
template <class Number>
Cell whole(std::int64_t value) {
  if (value < std::numeric_limits<Number>::min() || value > std::numeric_limits<Number>::max())
    throw Failure{DISP_E_OVERFLOW, L"the number is too large."};
  return Cell::of(value);
}

bool isWhole(const FieldInfo& field) {
  return field.type == qiroFieldTypeSmallInteger || field.type == qiroFieldTypeInteger ||
         field.type == qiroFieldTypeOID;
}

}  // namespace

Cell cellOfJson(const FieldInfo& field, std::int64_t value, std::string& bytes) {
  switch (field.type) {
    case qiroFieldTypeSmallInteger:
      return whole<std::int16_t>(value);
    case qiroFieldTypeInteger:
      return whole<std::int32_t>(value);
    case qiroFieldTypeOID:  // services count further than ours do
      return Cell::of(value);
    case qiroFieldTypeSingle:
    case qiroFieldTypeDouble:
      return Cell::of(static_cast<double>(value));
    case qiroFieldTypeDate:
      if (value > kMostMilliseconds || value < -kMostMilliseconds / 4)
        throw Failure{E_INVALIDARG, L"the date lies outside of the calendar."};
      return Cell::text(bytes = store::formatMoment(value + kMillisecondsTo1970));
    default:
      bytes = std::to_string(value);
      // One string serves as both text and storage here; the overload for texts allows for that.
      return cellOfJson(field, bytes, bytes);
  }
}

Cell cellOfJson(const FieldInfo& field, double value, std::string& bytes) {
  if (field.type == qiroFieldTypeDouble) return Cell::of(value);
  // Rounded to what a float can hold: 0.1 becomes about 0.10000000149.
  if (field.type == qiroFieldTypeSingle) return Cell::of(static_cast<double>(static_cast<float>(value)));
  // Databases have parts of milliseconds, and services may send them.
  if (field.type == qiroFieldTypeDate) value = std::floor(value);
  // 5.0 goes on as the integer 5, which an integer field accepts. The bound keeps the cast in
  // range, and NaN fails the comparison.
  if (std::fabs(value) < kMostWhole && value == std::floor(value))
    return cellOfJson(field, static_cast<std::int64_t>(value), bytes);
  bytes = toUtf8(Variant(value).text().view());
  if (isWhole(field)) throw Failure{E_INVALIDARG, L"'" + fromUtf8(bytes) + L"' is no whole number."};
  return cellOfJson(field, bytes, bytes);
}

Cell cellOfJson(const FieldInfo& field, std::string& text, std::string& bytes) {
  switch (field.type) {
    case qiroFieldTypeString:
    case qiroFieldTypeXML:
      if (&text != &bytes) bytes.swap(text);
      return Cell::text(bytes);
    case qiroFieldTypeBlob: {
      // Decoded apart, because text and bytes may be the same string.
      std::vector<std::uint8_t> decoded;
      if (!fromBase64(text, decoded)) throw Failure{E_INVALIDARG, L"it holds no bytes."};
      bytes.assign(decoded.begin(), decoded.end());
      return Cell::bytes(bytes);
    }
    case qiroFieldTypeRaster:
      // The cell stays empty whatever the text says, and nothing is thrown.
      return {};
    case qiroFieldTypeSingle:
    case qiroFieldTypeDouble:
      if (text == "NaN") return {};  // JSON has no such number, and services write this
      [[fallthrough]];
    default: {  // identifiers, and texts that mean numbers or dates
      const Variant value(std::wstring_view(fromUtf8(text)));
      return store::encodeCell(value, field, {}, 0, bytes);
    }
  }
}

}  // namespace qiro
