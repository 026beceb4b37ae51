/*
 * Turns the VARIANTs of callers into cells and cells back into VARIANTs, by the type of the field.
 * encodeCell hands a value to the helper for its type; numbers go into the cell itself, while
 * texts, dates, identifiers, blobs and shapes are written to a string of the caller's, which must
 * outlive the cell. decodeCell goes the other way and also takes cells whose kind differs from the
 * column's, such as texts among numbers. What does not fit is thrown as a Failure, mostly through
 * refuse, which names the field. StoredValue brings its own string for encodeCell, and the
 * remaining functions check limits or convert single texts and numbers.
 */
#include "platform/geodatabase/store/cellvalue.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

#include "platform/com/losses.h"
#include "platform/com/stream.h"
#include "platform/com/varianttext.h"
#include "platform/geodatabase/store/celldate.h"
#include "platform/os/utf8.h"
#include "platform/text/numbers.h"

namespace qiro::store {
namespace {

// Does not return, so the code behind a call may rely on the check that led to it.
[[noreturn]] void refuse(const FieldInfo& field, HRESULT code, const wchar_t* reason) {
  throw Failure{code, L"The field '" + field.name + L"' cannot hold the value: " + reason};
}

// A text that cannot be read as a number throws; it does not count as 0.
double realOf(const Cell& cell) {
  if (cell.kind == Cell::Kind::integer) return static_cast<double>(cell.integer);
  if (cell.kind == Cell::Kind::real) return cell.real;
  if (const auto number = numberIn(cell.data)) return *number;  // SQLite allows texts in columns of numbers
  throw Failure{DISP_E_TYPEMISMATCH, L"'" + fromUtf8(cell.data) + L"' is no number."};
}

// 2^63 is exact as a double, while the largest int64, 2^63 - 1, would round up to it. Comparisons
// with this bound therefore have to be strict.
constexpr double kEndOfWholeNumbers = 0x1p63;

// Beyond 2^53 doubles know some whole numbers only.
bool isExactly(std::int64_t whole, double real) {
  // The range is tested first because casting a double beyond int64 is undefined. 9007199254740993
  // becomes the double 9007199254740992, comes back one smaller, and so is not exact.
  return std::fabs(real) < kEndOfWholeNumbers && static_cast<std::int64_t>(real) == whole;
}

// Whole cells skip the way through a double and keep all digits. Reals and texts are rounded with
// halves away from zero: 2.5 gives 3, and -2.5 gives -3.
template <class Number>
Number numberOf(const Cell& cell) {
  const double value = cell.kind == Cell::Kind::integer ? 0 : realOf(cell);
  // llround has no defined result beyond int64. Sizes from 9e18 on, of either sign, and NaN become
  // the largest int64, which the check below turns into an overflow for fields of 16 and 32 bits.
  const std::int64_t whole = cell.kind == Cell::Kind::integer ? cell.integer
                             : std::fabs(value) < 9e18        ? std::llround(value)
                                                              : std::numeric_limits<std::int64_t>::max();
  if (whole < std::numeric_limits<Number>::min() || whole > std::numeric_limits<Number>::max()) {
    throw Failure{DISP_E_OVERFLOW, L"The number " + std::to_wstring(whole) + L" is too large for its field."};
  }
  return static_cast<Number>(whole);
}

// The caller owns the BSTR and has to free it or hand it on.
BSTR textOf(const Cell& cell) {
  if (cell.kind == Cell::Kind::integer)
    return BString(std::wstring_view(std::to_wstring(cell.integer))).detach();
  if (cell.kind == Cell::Kind::real) return BString(Variant(cell.real).text()).detach();
  // Most texts are plain ASCII: they are widened in place.
  const std::string_view bytes = cell.data;
  // One wide character for each byte, which is the right length as long as the bytes are ASCII.
  // The content is not initialized until the loop fills it.
  BSTR text = SysAllocStringLen(nullptr, static_cast<std::uint32_t>(bytes.size()));
  if (!text) throw std::bad_alloc();
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    const auto c = static_cast<unsigned char>(bytes[i]);
    // From here on a letter takes several bytes, so the length allocated above is wrong. What was
    // widened is dropped and the text decoded from its start.
    if (c >= 0x80) {
      SysFreeString(text);
      return BString(std::wstring_view(fromUtf8(bytes))).detach();
    }
    text[i] = static_cast<wchar_t>(c);
  }
  return text;
}

// VARIANT_ALPHABOOL makes a boolean the word True or False in a text field, instead of -1 or 0.
Variant converted(const VARIANT& value, const FieldInfo& field, VARTYPE type) {
  Variant result;
  const HRESULT code = VariantChangeType(&result, &value, VARIANT_ALPHABOOL, type);
  if (FAILED(code)) refuse(field, code, L"it is of another type.");
  return result;
}

// Takes the common integer types as they are and sends the others, texts and doubles among them,
// through a double. The limits are checked at the end for both ways.
std::int64_t wholeNumber(const VARIANT& value, const FieldInfo& field, std::int64_t least,
                         std::int64_t most) {
  std::int64_t number = 0;
  switch (value.vt) {
    case VT_I2:
      number = value.iVal;
      break;
    case VT_I4:
    case VT_INT:
      number = value.lVal;
      break;
    case VT_UI1:
      number = value.bVal;
      break;
    case VT_I8:
      number = value.llVal;
      break;
    case VT_BOOL:
      // VARIANT_TRUE is -1; it is stored as 1.
      number = value.boolVal ? 1 : 0;
      break;
    default: {
      const double real = converted(value, field, VT_R8).dblVal;
      // Written as a negation so that NaN, for which each comparison is false, is refused too. It
      // has to come before llrint, whose result is not defined beyond int64.
      if (!(std::fabs(real) < kEndOfWholeNumbers)) refuse(field, DISP_E_OVERFLOW, L"it is too large.");
      // Follows the current rounding mode, by default halves to the even number: 2.5 gives 2 here,
      // unlike llround in numberOf.
      number = std::llrint(real);
    }
  }
  if (number < least || number > most) refuse(field, DISP_E_OVERFLOW, L"it is too large.");
  return number;
}

// Of 64 bits: a double would round what a text says.
std::int64_t largeNumber(const VARIANT& value, const FieldInfo& field) {
  // The text '9007199254740993' keeps its last digit this way. A text that does not read as an
  // int64 still gets its chance as a double in wholeNumber.
  if (value.vt == VT_BSTR)
    if (const auto number = numberIn<std::int64_t>(toUtf8(qiro::textOf(value.bstrVal)))) return *number;
  return wholeNumber(value, field, INT64_MIN, INT64_MAX);
}

double realNumber(const VARIANT& value, const FieldInfo& field) {
  switch (value.vt) {
    case VT_R8:
      return value.dblVal;
    case VT_R4:
      return static_cast<double>(value.fltVal);
    case VT_I4:
      return value.lVal;
    case VT_BOOL:
      // VariantChangeType would give -1 for a true value, so booleans are handled before the
      // general conversion.
      return value.boolVal ? 1 : 0;
    default:
      return converted(value, field, VT_R8).dblVal;
  }
}

// Rounds to the nearest float before storing, so that the cell holds just what a reader gets when
// decodeCell casts it back.
double singleNumber(const VARIANT& value, const FieldInfo& field) {
  const double real = realNumber(value, field);
  const auto single = static_cast<double>(static_cast<float>(real));
  // A finite number such as 1e39 exceeds the floats and turns infinite. An infinity that was given
  // as such passes.
  if (std::isinf(single) && !std::isinf(real)) refuse(field, DISP_E_OVERFLOW, L"it is too large.");
  return single;
}

Cell textCell(const VARIANT& value, const FieldInfo& field, std::string& bytes) {
  // Checks the length before it writes anything to bytes. A length of 0 means no limit, and other
  // types that encodeCell sends here are not limited.
  const auto append = [&](std::wstring_view text) {
    if (field.type == qiroFieldTypeString && field.length > 0 &&
        text.size() > static_cast<std::size_t>(field.length)) {
      refuse(field, E_INVALIDARG, L"the text is too long.");
    }
    appendUtf8(bytes, text);
  };
  if (value.vt == VT_BSTR)
    append(qiro::textOf(value.bstrVal));
  else
    append(qiro::textOf(converted(value, field, VT_BSTR).bstrVal));
  return Cell::text(bytes);
}

Cell guidCell(const VARIANT& value, const FieldInfo& field, std::string& bytes) {
  std::wstring text(qiro::textOf(converted(value, field, VT_BSTR).bstrVal));
  // CLSIDFromString expects braces, so an identifier written without them gets both.
  if (!text.empty() && text.front() != L'{') text = L'{' + text + L'}';
  GUID guid;
  wchar_t canonical[39];
  // Parsing and writing again gives equal identifiers the same text, however they were written.
  // The buffer of 39 takes 38 characters and the closing null.
  if (FAILED(CLSIDFromString(text.c_str(), &guid)) || !StringFromGUID2(guid, canonical, 39)) {
    refuse(field, CO_E_CLASSSTRING, L"it is no identifier.");
  }
  appendUtf8(bytes, canonical);
  return Cell::text(bytes);
}

Cell dateCell(const VARIANT& value, const FieldInfo& field, std::string& bytes) {
  // Values other than texts go through the date type of OLE, numbers included. Texts are parsed
  // below, because they may name a zone and each kind of column keeps something else of them.
  if (value.vt != VT_BSTR) {
    const bool isDate = value.vt == VT_DATE;
    bytes =
        formatDate(isDate ? value.date : static_cast<const VARIANT&>(converted(value, field, VT_DATE)).date);
    return Cell::text(bytes);
  }
  const std::wstring_view text = qiro::textOf(value.bstrVal);
  const auto date = dateIn(text);
  const bool isOfDays = field.column == ColumnKind::day;  // as they are written, whatever the zone
  // Moments are stored in Greenwich time, so it is the shifted date that has to fit. Columns of
  // days are not shifted and skip this test.
  if (!date || !(isOfDays || fitsInCells(date->inGreenwich()))) {
    const std::wstring reason = L"'" + std::wstring(text) +
                                L"' is no date. Dates are written as 2024-07-05 or " +
                                L"2024-07-05 12:30:00.";
    refuse(field, DISP_E_TYPEMISMATCH, reason.c_str());
  }
  if (isOfDays) {
    constexpr std::size_t dayLength = 10;
    // The first ten characters are the day, as in 2024-07-05. It is taken from the date as
    // written, since shifting a late evening to Greenwich could make it the next day.
    bytes = formatMoment(date->day).substr(0, dayLength);
  } else {
    // The moment is in Greenwich time either way; the two cases differ just in the zone that is
    // written behind it. This relies on the order of ColumnKind, where moment and the kinds after
    // it can keep a zone.
    const bool keepsZone = field.column >= ColumnKind::moment && date->zone;
    bytes = formatMoment(date->inGreenwich(), keepsZone ? kGreenwich : "Z");
  }
  return Cell::text(bytes);
}

// Yes is 1, or -1 as scripts have it. Other numbers become yes, as on servers.
Cell truthCell(const VARIANT& value, const FieldInfo& field) {
  Variant truth, number;
  if (FAILED(VariantChangeType(&truth, &value, 0, VT_BOOL)))
    refuse(field, DISP_E_TYPEMISMATCH,
           (L"'" + Variant(value).text().str() + L"' is neither true nor false.").c_str());
  // A text such as 'True' converts to a boolean but is no number. Its size then counts as 0, which
  // neither refuses it nor reports a loss.
  const bool isNumber = SUCCEEDED(VariantChangeType(&number, &value, 0, VT_R8));
  const double size = isNumber ? std::fabs(number.dblVal) : 0;
  if (size > INT16_MAX) refuse(field, DISP_E_OVERFLOW, L"it is too large.");
  // The absolute value lets the -1 of scripts pass silently as 1. A 5 is stored as 1 too, but is
  // counted as a loss under the field's name.
  if (size != 0 && size != 1) Losses::count(field.name, L"neither 0 nor 1, and became 1");
  return Cell::of(std::int64_t{truth.boolVal ? 1 : 0});
}

Cell blobCell(const VARIANT& value, const FieldInfo& field, std::string& bytes) {
  if (value.vt == (VT_ARRAY | VT_UI1) && value.parray) {
    std::int32_t lower = 0, upper = -1;
    void* data = nullptr;
    check(SafeArrayGetLBound(value.parray, 1, &lower));
    check(SafeArrayGetUBound(value.parray, 1, &upper));
    check(SafeArrayAccessData(value.parray, &data));
    // Both bounds are inclusive: 0 and 9 are ten bytes, and an empty array with 0 and -1 gives
    // none. The bytes are copied before access to the array ends.
    bytes.assign(static_cast<const char*>(data), static_cast<std::size_t>(upper - lower + 1));
    SafeArrayUnaccessData(value.parray);
    return Cell::bytes(bytes);
  }
  const Variant object(value);
  // What is no array of bytes has to be an object with IMemoryBlob. Its content is copied into
  // bytes, so the cell does not depend on the object.
  if (const auto blob = query<IMemoryBlob>(object.object())) {
    void* data = nullptr;
    ULONG size = 0;
    check(blob->ExportToMemory(&data, &size));
    bytes.assign(static_cast<const char*>(data), size);
    return Cell::bytes(bytes);
  }
  refuse(field, DISP_E_TYPEMISMATCH, L"it is no block of bytes.");
}

Cell shapeCell(const VARIANT& value, const FieldInfo& field, const ShapeColumn& shape,
               std::int32_t referenceId, std::string& bytes) {
  // An object variable that is set to nothing is stored as null instead of being refused. punkVal
  // and pdispVal share their place in the union, so one test serves both types.
  if ((value.vt == VT_UNKNOWN || value.vt == VT_DISPATCH) && !value.punkVal) return {};
  const auto geometry = query<IGeometry>(Variant(value).object());
  if (!geometry) refuse(field, DISP_E_TYPEMISMATCH, L"it is no geometry.");
  encodeShape(geometry.get(), referenceId, shape, bytes);
  return Cell::bytes(bytes);
}

}  // namespace

// '9007199254740993.00' gives the number with its last digit, '9007199254740993.5' gives none, and
// '12' gives none because it is below kRounded, where doubles are exact. Without a point, substr
// takes the whole text.
std::optional<std::int64_t> longWholeIn(std::string_view text) {
  const std::size_t point = text.find('.');
  if (point != text.npos && text.find_first_not_of('0', point + 1) != text.npos) return {};
  const auto whole = numberIn<std::int64_t>(text.substr(0, point));
  return whole && (*whole <= -kRounded || *whole >= kRounded) ? whole : std::nullopt;
}

// The nearest float to 0.1 is not equal to the double 0.1, but its text reads back as 0.1, so it
// fits. With 0.123456789 digits are lost and the text gives another number. Infinities and NaN
// lose nothing.
bool fitsSingle(double number) {
  const auto nearest = static_cast<float>(number);
  return !std::isfinite(number) || nearest == number ||
         numberIn(toUtf8(variant::realText(nearest))) == number;
}

bool isWithinLimits(const FieldInfo& field, const Cell& cell) {
  // Whether a null is allowed is decided by requireValue.
  if (cell.isNull()) return true;
  const auto isWhole = [&](std::int64_t least, std::int64_t most) {
    return cell.kind == Cell::Kind::integer && cell.integer >= least && cell.integer <= most;
  };
  switch (field.type) {
    case qiroFieldTypeSmallInteger:
      return field.column == ColumnKind::boolean ? isWhole(0, 1) : isWhole(INT16_MIN, INT16_MAX);
    case qiroFieldTypeInteger:
      return isWhole(INT32_MIN, INT32_MAX);
    case qiroFieldTypeDouble:
      // Reals are refused in a column of big integers, since they may have lost digits. Other
      // doubles share the test of singles below.
      if (field.column == ColumnKind::bigInteger) return cell.kind == Cell::Kind::integer;
      [[fallthrough]];
    case qiroFieldTypeSingle:
      return cell.kind == Cell::Kind::integer || cell.kind == Cell::Kind::real;
    case qiroFieldTypeString: {
      const auto longest = static_cast<std::size_t>(std::max(field.length, 0));
      // A letter takes at least one byte, so a text with no more bytes than letters allowed fits
      // without counting. A length of 0 or less sets no limit.
      if (longest == 0 || cell.kind != Cell::Kind::text || cell.data.size() <= longest) return true;
      // Bytes of the form 10xxxxxx continue a letter in UTF-8. Leaving them out counts letters:
      // the two bytes C3 A9 are one.
      const auto isLetter = [](char c) { return (c & 0xC0) != 0x80; };
      return static_cast<std::size_t>(std::ranges::count_if(cell.data, isLetter)) <= longest;
    }
    default:
      return true;
  }
}

void requireValue(const FieldInfo& field, const Cell& cell) {
  if (cell.isNull() && !field.nullable && field.type != qiroFieldTypeOID)
    throw Failure{GDB_E_FIELD_NOT_NULLABLE, L"The field '" + field.name + L"' needs a value."};
}

// The result is built aside and handed over at the end, so a Failure leaves the caller's value as
// it was.
void decodeCell(const Cell& cell, qiroFieldType type, ISpatialReference* reference, VARIANT* value) {
  VARIANT result;
  if (cell.isNull()) {
    result.vt = VT_NULL;
  } else {
    switch (type) {
      case qiroFieldTypeSmallInteger:
        result.iVal = numberOf<std::int16_t>(cell), result.vt = VT_I2;
        break;
      case qiroFieldTypeInteger:
      case qiroFieldTypeOID:
        result.lVal = numberOf<std::int32_t>(cell), result.vt = VT_I4;
        break;
      case qiroFieldTypeSingle:
        result.fltVal = static_cast<float>(realOf(cell)), result.vt = VT_R4;
        break;
      case qiroFieldTypeDouble:
        result.dblVal = realOf(cell), result.vt = VT_R8;
        // Whole numbers come as doubles while these are exact. 9007199254740993 would lose its
        // last digit and comes as VT_I8 instead, so callers have to expect both types.
        if (cell.kind == Cell::Kind::integer && !isExactly(cell.integer, result.dblVal))
          result.llVal = cell.integer, result.vt = VT_I8;
        break;
      case qiroFieldTypeDate: {
        const auto date = parseDate(cell.data);
        if (!date) {
          BString found;
          *found.out() = textOf(cell);
          throw Failure{DISP_E_TYPEMISMATCH, L"'" + std::wstring(found.view()) + L"' is no date."};
        }
        result.date = *date, result.vt = VT_DATE;
        break;
      }
      case qiroFieldTypeGeometry:
        result.punkVal = decodeShape(cell.data, reference).detach(), result.vt = VT_UNKNOWN;
        if (!result.punkVal) refuseShape(cell.data);
        break;
      case qiroFieldTypeBlob:
      case qiroFieldTypeRaster:
        result = Variant::bytes(cell.data).detach();
        break;
      default:
        result.bstrVal = textOf(cell), result.vt = VT_BSTR;
        break;
    }
  }
  // Frees what the value held before, so callers must pass an initialized VARIANT. Whatever the
  // new one owns passes to the caller.
  VariantClear(value);
  *value = result;
}

Cell encodeCell(const VARIANT& value, const FieldInfo& field, const ShapeColumn& shape,
                std::int32_t referenceId, std::string& bytes) {
  // Helpers such as textCell append, so what is left of an earlier value has to go first.
  bytes.clear();
  if (value.vt & VT_BYREF) {
    Variant plain;
    // Follows the reference and starts again with the plain value. The cell points into bytes and
    // not into plain, so it stays valid when plain is gone.
    check(VariantCopyInd(&plain, &value));
    return encodeCell(plain, field, shape, referenceId, bytes);
  }
  // A missing value is a null cell for each type of field; refusing it is left to requireValue.
  if (value.vt == VT_EMPTY || value.vt == VT_NULL) return {};
  switch (field.type) {
    case qiroFieldTypeSmallInteger:
      return field.column == ColumnKind::boolean ? truthCell(value, field)
                                                 : Cell::of(wholeNumber(value, field, INT16_MIN, INT16_MAX));
    case qiroFieldTypeInteger:
    case qiroFieldTypeOID:
      return Cell::of(wholeNumber(value, field, INT32_MIN, INT32_MAX));
    case qiroFieldTypeSingle:
      return Cell::of(singleNumber(value, field));
    case qiroFieldTypeDouble:
      return field.column == ColumnKind::bigInteger ? Cell::of(largeNumber(value, field))
                                                    : Cell::of(realNumber(value, field));
    case qiroFieldTypeDate:
      return dateCell(value, field, bytes);
    case qiroFieldTypeGeometry:
      return shapeCell(value, field, shape, referenceId, bytes);
    case qiroFieldTypeBlob:
    case qiroFieldTypeRaster:
      return blobCell(value, field, bytes);
    case qiroFieldTypeGUID:
    case qiroFieldTypeGlobalID:
      return guidCell(value, field, bytes);
    default:
      return textCell(value, field, bytes);
  }
}

StoredValue::StoredValue(const VARIANT& value, qiroFieldType type) {
  FieldInfo field;
  field.type = type;
  // As a plain double the value would go through VT_R8 and be rounded beyond 2^53.
  if (type == qiroFieldTypeDouble && value.vt == VT_I8)
    field.column = ColumnKind::bigInteger;  // with all digits
  // The cell points into bytes_ of this same object, which is why the class cannot be copied: a
  // copied cell would point into the other object's string.
  cell_ = encodeCell(value, field, {}, 0, bytes_);
}

Variant valueFromCell(const Cell& cell, qiroFieldType type) {
  Variant value;
  // A null cell leaves the Variant as it was constructed, where decodeCell would set VT_NULL.
  if (!cell.isNull()) decodeCell(cell, type, nullptr, &value);
  return value;
}

std::wstring guidText(const GUID& guid) {
  wchar_t buffer[39];
  // The null GUID counts as none and gives an empty text, matching what guidFromText returns for a
  // text it cannot read.
  return guid != GUID{} && StringFromGUID2(guid, buffer, 39) ? buffer : L"";
}
// Adds no braces, unlike guidCell: the text has to be in the form that guidText writes.
GUID guidFromText(const std::wstring& text) {
  GUID guid;
  return SUCCEEDED(CLSIDFromString(text.c_str(), &guid)) ? guid : GUID{};
}

}  // namespace qiro::store
