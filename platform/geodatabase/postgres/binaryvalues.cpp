/*
 * Turns cells into the bytes that PostgreSQL takes as values, and its answers back into cells.
 * appendValue and cellOf are the two directions; both choose by the column's Form and leave the
 * harder forms to the helpers above them. Numbers go with their highest byte first, and each value
 * written has its length in front. A shape may be changed on its way out to fit the column's
 * dimensions, its curved type, and whether it holds single parts or lists. Nothing is kept between
 * calls: the bytes go into a row or buffer of the caller's. Values that cannot be converted throw
 * on the way out, while dates without a place in a cell come back as null.
 */
#include "platform/geodatabase/postgres/binaryvalues.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include <limits>

#include "platform/geodatabase/shapeforcopy.h"
#include "platform/geodatabase/store/celldate.h"
#include "platform/geodatabase/store/cellvalue.h"
#include "platform/geodatabase/store/raisedshape.h"
#include "platform/geodatabase/store/shapeblob.h"
#include "platform/geometry/wkb.h"
#include "platform/geometry/wkbtype.h"
#include "platform/os/utf8.h"
#include "platform/text/numbers.h"

namespace qiro::store::postgres {
namespace {

// The server counts from 2000, cells from the end of 1899.
constexpr std::int64_t daysToServer = 36526;
// In 64 bits, so that any day number of 32 bits can be multiplied by it without overflow.
constexpr std::int64_t millisecondsADay = 86'400'000;

[[noreturn]] void refuse(const Cell& cell, const wchar_t* what) {
  throw Failure{DISP_E_TYPEMISMATCH, L"'" + fromUtf8(cell.data) + L"' is no " + what + L"."};
}

// Reads the highest byte first and needs at least sizeof(T) bytes. The last cast brings back the
// sign: FF FE is 65534 at first, and -2 as std::int16_t.
template <class T>
T numberIn(std::string_view bytes) {
  std::uint64_t value = 0;
  for (std::size_t i = 0; i < sizeof(T); ++i) value = value << 8 | static_cast<unsigned char>(bytes[i]);
  return static_cast<T>(value);
}

// Text has to be a number to its very end: "12 m" is refused. Empty text needs a check of its own,
// since from_chars then stops at the end as well, as if all had been read.
double realOf(const Cell& cell) {
  if (cell.kind == Cell::Kind::integer) return static_cast<double>(cell.integer);
  if (cell.kind == Cell::Kind::real) return cell.real;
  double value = 0;
  const char* const end = cell.data.data() + cell.data.size();
  if (std::from_chars(cell.data.data(), end, value).ptr != end || cell.data.empty()) refuse(cell, L"number");
  return value;
}

// Only for cells that hold a number: whatever is no integer is written as a real. The digits are
// the fewest that read back as the same value, and 32 characters are enough for them.
std::string textOf(const Cell& cell) {
  char digits[32];
  const auto end = cell.kind == Cell::Kind::integer ? std::to_chars(digits, std::end(digits), cell.integer)
                                                    : std::to_chars(digits, std::end(digits), cell.real);
  return {digits, end.ptr};
}

// A cell that came as text is quoted as it was written; one that holds a number has no text and
// gets its digits made.
[[noreturn]] void refuseSize(const Cell& cell) {
  const std::string number = cell.data.empty() ? textOf(cell) : std::string(cell.data);
  throw Failure{DISP_E_OVERFLOW, L"The number " + fromUtf8(number) + L" is too large for its field."};
}

std::int64_t wholeOf(const Cell& cell, std::int64_t least, std::int64_t most) {
  std::int64_t value = cell.integer;
  if (cell.kind != Cell::Kind::integer) {
    // This is 2 to the power of 63, the first double too large for the cast below, whose result
    // would be undefined from there on.
    constexpr double beyond = 9223372036854775808.0;
    const double real = std::round(realOf(cell));
    // Asked as "not within", so that NaN, for which every comparison is false, is refused too.
    if (!(real >= -beyond && real < beyond)) refuseSize(cell);
    value = static_cast<std::int64_t>(real);
  }
  if (value < least || value > most) refuseSize(cell);
  return value;
}

float singleOf(const Cell& cell) {
  const double real = realOf(cell);
  const auto single = static_cast<float>(real);
  // Only a finite number that became infinite is too large, such as 1e39. A cell that was infinite
  // before stays so.
  if (std::isinf(single) && !std::isinf(real)) refuseSize(cell);
  return single;
}
template <class T>
T wholeAs(const Cell& cell) {
  return static_cast<T>(wholeOf(cell, std::numeric_limits<T>::min(), std::numeric_limits<T>::max()));
}

// Groups of four decimal digits, the point between two groups.
std::string decimalOf(const Cell& cell) {
  // Without an exponent a double can have over 300 digits before the point or behind it; 400
  // characters hold either.
  char digits[400];
  const char* end = cell.kind == Cell::Kind::integer
                        ? std::to_chars(digits, std::end(digits), cell.integer).ptr
                        : std::to_chars(digits, std::end(digits), realOf(cell), std::chars_format::fixed).ptr;
  std::string_view text(digits, end);
  constexpr std::uint16_t negative = 0x4000, notANumber = 0xC000, endless = 0xD000, endlessBelow = 0xF000;
  std::string result;
  // The head of a numeric: how many groups follow, the power of 10000 that the first stands for,
  // the sign, and how many decimals to show. 12345.678 has the groups 1, 2345 and 6780, so its
  // head is 3, 1, 0, 3.
  const auto head = [&](std::size_t groups, std::int64_t weight, std::uint16_t sign, std::size_t scale) {
    appendNumber(result, static_cast<std::uint16_t>(groups));
    appendNumber(result, static_cast<std::uint16_t>(weight));
    appendNumber(result, sign);
    appendNumber(result, static_cast<std::uint16_t>(scale));
  };
  const bool below = text.starts_with('-');
  if (below) text.remove_prefix(1);
  // Infinity and NaN are a head without groups. The sign is already cut off here, so one test
  // finds both infinities.
  if (text.starts_with("inf")) return head(0, 0, below ? endlessBelow : endless, 0), result;
  if (text.find_first_not_of("0123456789.") != std::string_view::npos)
    return head(0, 0, notANumber, 0), result;
  // Without a point its place is the end of the text, and the decimals are empty; the second min
  // keeps substr from starting behind the end.
  const std::size_t point = std::min(text.find('.'), text.size());
  std::string whole(text.substr(0, point)), part(text.substr(std::min(point + 1, text.size())));
  // Taken before the zeros are added, or 0.5 would be shown as 0.5000.
  const std::size_t scale = part.size();
  // Whole digits are filled up in front and decimals behind, so that the point falls between two
  // groups: "12345" becomes "00012345", "678" becomes "6780".
  whole.insert(0, (4 - whole.size() % 4) % 4, '0');
  part.append((4 - part.size() % 4) % 4, '0');
  head((whole.size() + part.size()) / 4, static_cast<std::int64_t>(whole.size() / 4) - 1,
       below ? negative : 0, scale);
  const std::string all = whole + part;
  for (std::size_t i = 0; i < all.size(); i += 4) {
    std::uint16_t group = 0;
    std::from_chars(&all[i], &all[i] + 4, group);
    appendNumber(result, group);
  }
  return result;
}

// Milliseconds since the start of 2000, negative before it.
std::int64_t momentOf(const Cell& cell) {
  const auto moment = parseClock(cell.data);
  if (!moment) refuse(cell, L"date");
  return *moment - daysToServer * millisecondsADay;
}

// Whatever is no hexadecimal digit is passed over, so braces and hyphens may be there or not; the
// 32 digits alone count. The bytes keep the order in which they are written, with none of the
// swapping that a GUID has in memory.
void appendUuid(std::string& row, const Cell& cell) {
  std::string bytes;
  int digits = 0, value = 0;
  for (const char c : cell.data) {
    const int digit = c >= '0' && c <= '9'   ? c - '0'
                      : c >= 'a' && c <= 'f' ? c - 'a' + 10
                      : c >= 'A' && c <= 'F' ? c - 'A' + 10
                                             : -1;
    if (digit < 0) continue;
    value = value << 4 | digit;
    if (++digits % 2 == 0) bytes += static_cast<char>(value & 0xFF);
  }
  if (digits != 32) refuse(cell, L"identifier");
  row += bytes;
}

// The hyphens stand before bytes 4, 6, 8 and 10, which gives groups of 8, 4, 4, 4 and 12 digits.
Cell uuidCell(std::string_view bytes, std::string& buffer) {
  constexpr char digits[] = "0123456789ABCDEF";
  buffer = "{";
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    if (i == 4 || i == 6 || i == 8 || i == 10) buffer += '-';
    const auto byte = static_cast<unsigned char>(bytes[i]);
    buffer += {digits[byte >> 4], digits[byte & 15]};
  }
  buffer += '}';
  return Cell::text(buffer);
}

Cell momentCell(std::int64_t milliseconds, std::string& buffer) {
  // Dates before year 0 and "infinity" have no place in a cell.
  constexpr std::int64_t least = -730'485 * millisecondsADay, most = 2'921'940 * millisecondsADay;
  // The limits are the first days of the years 0 and 10000, counted from 2000. The server's
  // infinities are the ends of its integers and fall outside them, so the sum below cannot
  // overflow either.
  if (milliseconds < least || milliseconds >= most) return {};
  buffer.assign(std::string_view(formatMoment(milliseconds + daysToServer * millisecondsADay)));
  return Cell::text(buffer);
}

// "2024-07-01T10:00:00.123456+02:00", in quotes. Dates before year 0 and behind 9999 have no place in a cell.
Cell zonedCell(std::string_view text, std::string& buffer) {
  constexpr std::string_view whole = "2024-07-01T10:00:00", cell = "2024-07-01T10:00:00.000";
  text = text.substr(1, text.size() - 2);
  const std::string_view zone = zoneIn(text), clock = text.substr(0, text.size() - zone.size());
  // A fifth digit in the year moves the hyphen, which is how years behind 9999 are found.
  // "infinity" is too short to be a clock.
  if (clock.size() < whole.size() || clock[whole.find('-')] != '-' || zone.ends_with("BC")) return {};
  // Brings the fraction to three digits by filling up or cutting, never by rounding: ".5" becomes
  // ".500", and ".123456" becomes ".123".
  buffer.assign(clock).append(clock.size() == whole.size() ? "." : "").resize(cell.size(), '0');
  return Cell::text(buffer.append(zone));
}
// Without a zone the server takes it for a clock of the session's.
void appendZoned(std::string& row, const Cell& cell) {
  // Parsed only to refuse what is no date; the text itself is sent. The line below drops one
  // character for a Z at the end, as true counts as 1, and keeps any other zone.
  if (!parseMoment(cell.data)) refuse(cell, L"date");
  row += cell.data.substr(0, cell.data.size() - cell.data.ends_with('Z'));
}

// Well-known binary: byte order, kind, and what the kind has; many-part kinds a number of parts first.
constexpr std::size_t headBytes = 5, countBytes = 4;
constexpr std::uint32_t hasReference = 0x20000000, hasZ = 0x80000000, hasM = 0x40000000;

// The first byte tells the order of the others, not zero for lowest first. Four bytes must be
// there from `at` on; callers check the size before.
std::uint32_t wordAt(std::string_view wkb, std::size_t at) {
  std::uint32_t word = 0;
  for (std::size_t i = 0; i < 4; ++i)
    word |= static_cast<std::uint32_t>(static_cast<unsigned char>(wkb[at + i])) << 8 * (wkb[0] ? i : 3 - i);
  return word;
}
void appendWord(std::string& row, std::uint32_t word, bool littleEndian) {
  for (std::size_t i = 0; i < 4; ++i) row += static_cast<char>(word >> 8 * (littleEndian ? i : 3 - i) & 0xFF);
}

// A column of single parts takes the only one, a column of many takes one as a list of its own.
bool isPartOf(std::uint32_t part, std::uint32_t whole) {
  // Points, lines and areas are 1 to 3, and their lists 4 to 6: a line, 2, is part of 5.
  return part > 0 && part <= 3 && whole == part + 3;  // a column of any shapes has none of them
}

// What a column that is declared for plain shapes refuses: curves, and others with or without z and m.
// Nothing for what fits, and for what cannot be made to.
std::string fittedTo(const ShapeForm& column, WkbType type, std::string_view wkb) {
  constexpr std::uint32_t lastPlain = 6;
  const bool isPlain = type.kind <= lastPlain || column.kind == 0;
  const bool hasDimensions = !column.hasDimensions || (type.z == column.z && type.m == column.m);
  Shape shape;
  std::string fitted;
  if (isPlain && hasDimensions) return fitted;
  // What cannot be read as a shape still gets the right dimensions by way of its bytes. If these
  // fit already, it goes on as it is, and the server decides.
  if (!readShapeForCopy(wkb, shape)) return hasDimensions ? fitted : raisedShape(wkb, column.z, column.m);
  if (column.hasDimensions) {
    // Counted before the change, as the values to be lost are gone after it.
    countLostValues(shape, column.z, column.m);
    shape.setAware(column.z, column.m, false);
  }
  appendWkb(shape, fitted);
  return fitted;
}

// A column that is declared for a curved type refuses plain shapes, and takes the same lines as curves without arcs.
// Empty for what is none of its kind, and for what is already.
std::string asCurve(std::uint32_t type, std::string_view wkb) {
  enum : std::uint32_t { compoundCurve = 9, curvePolygon = 10, multiCurve = 11 };
  const bool areLines = type == compoundCurve || type == multiCurve;
  Shape shape;
  // The type is compared first, so a shape that is a curve of this type already is not read at
  // all.
  if (wkbTypeOf(wordAt(wkb, 1)).kind == type || !readWkb(wkb, shape)) return {};
  if (shape.type != (areLines ? qiroGeometryPolyline : qiroGeometryPolygon)) return {};
  // Holes belong to the area around them and do not count. Two areas need a list type, so they are
  // not made into one curvePolygon, 10.
  const bool isList = std::ranges::count(shape.parts, false, &Shape::Part::hole) > 1;
  if (isList && type < multiCurve) return {};
  // In plain binary a ring has no head of its own, but as a member of a curvePolygon it needs that
  // of a line.
  if (type == curvePolygon) shape.type = qiroGeometryPolyline;  // its rings are lines
  std::string lines, curve;
  appendWkb(shape, lines, true);
  // All of these are lists of plain members; the word for the type alone differs.
  curve = lines[0];
  // Here z adds 1000 and m 2000 to the type: a compoundCurve with both is 3009.
  appendWord(curve, type + 1000U * shape.hasZ + 2000U * shape.hasM, lines[0] != 0);
  return curve.append(lines, headBytes);
}

// Writes the shape with a new head that has the reference in it, which plain well-known binary has
// no room for. The column's reference goes before the shape's own, and a negative one becomes 0.
// `wkb` is only a view, so `fitted` and `curve` must live until the last line.
void appendShape(std::string& row, const Cell& cell, const ShapeForm& shape) {
  const ShapeBlob given = readShapeBlob(cell.data);
  const std::int32_t reference = shape.reference > 0 ? shape.reference : std::max(given.reference, 0);
  std::string_view wkb = given.wkb;
  if (wkb.size() < headBytes) throw Failure{E_INVALIDARG, L"The shape is damaged."};
  WkbType type = wkbTypeOf(wordAt(wkb, 1));
  const std::string fitted = fittedTo(shape, type, wkb);
  if (!fitted.empty()) wkb = fitted, type = wkbTypeOf(wordAt(wkb, 1));
  const std::string curve = shape.curve > 0 ? asCurve(shape.curve, wkb) : "";
  if (!curve.empty()) wkb = curve, type = wkbTypeOf(wordAt(wkb, 1));
  // A list of one for a column of single parts loses its head and count, 9 bytes. The member
  // behind them has a head of its own, from which type and byte order are then read.
  if (isPartOf(shape.kind, type.kind) && wkb.size() >= 2 * headBytes + countBytes &&
      wordAt(wkb, headBytes) == 1) {
    wkb.remove_prefix(headBytes + countBytes);
    type = wkbTypeOf(wordAt(wkb, 1));
  }
  // An empty list of lines or areas is an empty one, too.
  const bool isEmptyList = type.kind > 4 && wkb.size() == headBytes + countBytes;
  if (isEmptyList && isPartOf(shape.kind, type.kind)) type.kind = shape.kind;
  const bool littleEndian = wkb[0] != 0;
  const bool wrap = isPartOf(type.kind, shape.kind);
  const std::uint32_t dimensions = (type.z ? hasZ : 0) | (type.m ? hasM : 0);
  row += wkb[0];
  // Dimensions are flags in this head, not thousands. An area for a column of lists gives 6 with
  // its flags, the reference, a count of 1, and then the whole area with its own head.
  appendWord(row, (wrap ? shape.kind : type.kind) | dimensions | hasReference, littleEndian);
  appendWord(row, static_cast<std::uint32_t>(reference), littleEndian);
  if (wrap) appendWord(row, 1, littleEndian);
  row += wkb.substr(wrap ? 0 : headBytes);
}

Cell shapeCell(std::string_view wkb, const ShapeForm& shape, std::string& buffer) {
  if (wkb.size() < headBytes) return {};
  // Only those without any coordinates are as short; an empty point has no numbers for coordinates.
  const bool isPoint = wkbTypeOf(wordAt(wkb, 1)).kind == 1;
  // An empty point is as long as any other, so its box is asked. Of other kinds, 9 bytes are a
  // head and a count of none.
  const bool isEmpty = isPoint ? boxOfWkb(wkb).IsEmpty() : wkb.size() <= headBytes + countBytes;
  const Box some{0, 0, 0, 0};
  buffer.clear();
  // The header gets no real box: zeros only say that the shape is not empty.
  appendShapeHeader(buffer, shape.reference, isEmpty ? Box{} : some, false);
  buffer += wkb;
  return Cell::bytes(buffer);
}

}  // namespace

// In front: dimensions, whether some are null, the type, the length, where it begins.
std::string arrayOf(std::uint32_t type, std::size_t count, std::string_view members) {
  std::string array;
  // Each is four bytes, so 20 stand before the members. These must have their lengths in front
  // already, as appendValue writes them. The second 1 allows for nulls.
  for (const std::uint32_t word : {1U, 1U, type, static_cast<std::uint32_t>(count), 1U})
    appendNumber(array, word);
  return array.append(members);
}

std::string unnested(std::size_t parameter, const std::string& type) {
  return "pg_catalog.unnest($" + std::to_string(parameter) + "::" + type + "[])";
}

// Compares kinds as appendShape does, which can wrap a single part or unwrap a list of one. Null
// and damaged shapes count as taken, so it is not this question that refuses them.
bool takes(const ShapeForm& column, const Cell& shape) {
  const std::string_view wkb = readShapeBlob(shape.data).wkb;
  if (column.kind == 0 || shape.isNull() || wkb.size() < headBytes) return true;
  const std::uint32_t kind = wkbTypeOf(wordAt(wkb, 1)).kind;
  return kind == column.kind || isPartOf(kind, column.kind) || isPartOf(column.kind, kind);
}

// Null is a length of -1 with nothing behind it. If a value is refused, the exception leaves its
// unfinished bytes in the row, which is then of no use.
void appendValue(std::string& row, const Cell& cell, Form form, const ShapeForm& shape) {
  if (cell.isNull()) return appendNumber(row, std::int32_t{-1});
  const std::size_t start = row.size();
  row.append(4, '\0');  // the length, known at the end
  switch (form) {
    case Form::boolean:
      row += realOf(cell) != 0 ? '\1' : '\0';
      break;
    case Form::int2:
      appendNumber(row, wholeAs<std::int16_t>(cell));
      break;
    case Form::int4:
      appendNumber(row, wholeAs<std::int32_t>(cell));
      break;
    case Form::int8:
      appendNumber(row, wholeAs<std::int64_t>(cell));
      break;
    case Form::float4:
      appendNumber(row, std::bit_cast<std::uint32_t>(singleOf(cell)));
      break;
    case Form::float8:
      appendNumber(row, std::bit_cast<std::uint64_t>(realOf(cell)));
      break;
    case Form::decimal:
      row += decimalOf(cell);
      break;
    case Form::json:
      row += '\1';  // the version of what follows
      [[fallthrough]];
    case Form::text:
    case Form::other:  // the statement turns it into its type
    case Form::bytes:
      // A number for a column of text goes as its digits, since such a cell has no text.
      if (cell.kind == Cell::Kind::integer || cell.kind == Cell::Kind::real)
        row += textOf(cell);
      else
        row += cell.data;
      break;
    case Form::day: {
      const std::int64_t moment = momentOf(cell);
      // Division cuts towards zero, so moments before 2000 are moved first: one millisecond before
      // it is day -1, not day 0.
      appendNumber(row, static_cast<std::int32_t>((moment - (moment < 0 ? millisecondsADay - 1 : 0)) /
                                                  millisecondsADay));
      break;
    }
    case Form::moment:
      appendNumber(row, momentOf(cell) * 1000);
      break;
    case Form::zoned:
      appendZoned(row, cell);
      break;
    case Form::uuid:
      appendUuid(row, cell);
      break;
    case Form::shape:
      appendShape(row, cell, shape);
      break;
  }
  std::string length;
  // The length does not count its own four bytes.
  appendNumber(length, static_cast<std::int32_t>(row.size() - start - 4));
  row.replace(start, 4, length);
}

Cell cellOf(std::string_view bytes, Form form, const ShapeForm& shape, std::string& buffer) {
  switch (form) {
    case Form::boolean:
      return Cell::of(std::int64_t{bytes[0]});
    case Form::int2:
      return Cell::of(std::int64_t{numberIn<std::int16_t>(bytes)});
    case Form::int4:
      return Cell::of(std::int64_t{numberIn<std::int32_t>(bytes)});
    case Form::int8:
      return Cell::of(numberIn<std::int64_t>(bytes));
    case Form::float4:
      return Cell::of(static_cast<double>(std::bit_cast<float>(numberIn<std::uint32_t>(bytes))));
    case Form::float8:
      return Cell::of(std::bit_cast<double>(numberIn<std::uint64_t>(bytes)));
    case Form::decimal: {  // comes as its digits
      // Whole numbers stay integers, so that long ones keep digits that a double would lose.
      if (const auto whole = longWholeIn(bytes)) return Cell::of(*whole);
      double number = 0;
      const auto read = std::from_chars(bytes.data(), bytes.data() + bytes.size(), number);
      // from_chars leaves the number at 0 when it is out of range, so the digits are read in
      // another way.
      if (read.ec == std::errc::result_out_of_range) number = leadingNumber(fromUtf8(bytes).c_str());
      return Cell::of(number);
    }
    case Form::day:
      if (const Cell cell = momentCell(numberIn<std::int32_t>(bytes) * millisecondsADay, buffer);
          !cell.isNull())
        return Cell::text(cell.data.substr(0, 10));
      return {};
    case Form::moment: {
      const std::int64_t microseconds = numberIn<std::int64_t>(bytes);
      // Rounds down before 2000, too: -1 microsecond becomes -1 millisecond, where division alone
      // would give 0.
      return momentCell(microseconds / 1000 - (microseconds % 1000 < 0), buffer);
    }
    case Form::zoned:
      return zonedCell(bytes, buffer);
    case Form::uuid:
      return uuidCell(bytes, buffer);
    case Form::bytes:
      return Cell::bytes(bytes);
    case Form::shape:
      return shapeCell(bytes, shape, buffer);
    default:
      return Cell::text(bytes);
  }
}

// Tells whether cellOf would lose part of the time, as cells end at milliseconds. Only the two
// forms with a clock can have more.
bool hasMicroseconds(std::string_view bytes, Form form) {
  constexpr std::string_view toMilliseconds = "'2024-07-01T10:00:00.000";
  if (form == Form::moment) return numberIn<std::int64_t>(bytes) % 1000 != 0;
  if (form != Form::zoned) return false;
  const std::string_view text = bytes.substr(1, bytes.size() - 2);
  // The 1 makes up for the quote in the pattern: a clock with three decimals gives 24 and is no
  // longer than it, one with four gives 25.
  return 1 + text.size() - zoneIn(text).size() >
         toMilliseconds.size();  // the server writes no zeros at the end
}

}  // namespace qiro::store::postgres
