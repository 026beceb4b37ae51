#include "platform/geodatabase/files/tablesigns.h"

#include <algorithm>
#include <map>
#include <ranges>
#include <utility>

#include "platform/geodatabase/files/texttableline.h"
#include "platform/text/numbers.h"

namespace qiro::store {
namespace {

using enum DecimalSign;

constexpr std::size_t kLines = 100;  // that tell the separator
constexpr char kSeparators[] = {'\t', ';', ','};

bool isDigit(char c) { return c >= '0' && c <= '9'; }
bool areDigits(std::string_view text) { return !text.empty() && std::ranges::all_of(text, isDigit); }

bool isNumber(std::string_view text) {
  TextColumn column;
  column.add(text);
  return column.fits(point) || column.fits(comma);
}

// How a sign would divide the beginning of a table.
struct Division {
  std::size_t lines = 0;  // that have equally many values
  std::size_t torn = 0;   // values with another separator in them, that are no numbers

  bool isBetterThan(const Division& other) const {
    return lines != other.lines ? lines > other.lines : torn < other.torn;
  }
};

// Before a blank a sign belongs to a text: "Meyer, Anna".
bool mayDivide(char sign, std::string_view text) {
  for (std::size_t at = text.find(sign); at != text.npos; at = text.find(sign, at + 1))
    if (at + 1 == text.size() || text[at + 1] != ' ') return true;
  return false;
}

Division divisionBy(char separator, std::string_view text) {
  // Nobody has tabs within his texts, so they leave nothing open.
  const auto isTorn = [&](const TextTableLine::Value& value) {
    const auto isOther = [&](char sign) { return sign != separator && mayDivide(sign, value.text); };
    return separator != '\t' && !value.isQuoted && std::ranges::any_of(kSeparators, isOther) &&
           !isNumber(value.text);
  };
  Division division;
  TextTableLine line(separator);
  std::map<std::size_t, std::size_t> linesOf;  // so many values
  std::size_t lines = 0, names = 0;
  bool isBeforeBlanks = separator != '\t';  // wherever it stands
  for (std::size_t length; lines < kLines && (length = line.cut(text, true)) > 0;
       text.remove_prefix(length)) {
    const auto& values = line.values();
    if (values.empty()) continue;
    if (lines++ == 0) names = values.size();
    const bool isOne = names == 1 && isNumber(text.substr(0, text.find_first_of("\r\n")));  // 1,234,567
    ++linesOf[isOne ? 1 : values.size()];
    division.torn += static_cast<std::size_t>(std::ranges::count_if(values, isTorn));
    isBeforeBlanks =
        isBeforeBlanks && std::ranges::all_of(values | std::views::drop(1), [](const auto& value) {
          return !value.isQuoted && value.text.data()[-1] == ' ';
        });
  }
  // Below a name without it the sign stands in texts, and a comma in numbers: two values may be one.
  const std::size_t fewest = separator == ',' || isBeforeBlanks ? 3 : 2;
  for (const auto& [values, count] : linesOf) {
    const bool isDivided = names > 1 ? values > 1 : values >= fewest && 2 * count > lines;
    if (isDivided) division.lines = std::max(division.lines, count);
  }
  return division;
}

}  // namespace

char separatorIn(std::string_view beginning) {
  char separator = '\0';
  Division best;
  for (const char candidate : kSeparators) {
    const Division division = divisionBy(candidate, beginning);
    if (division.lines > 0 && division.isBetterThan(best)) best = division, separator = candidate;
  }
  return separator;
}

std::optional<std::string> withPoint(std::string_view number, DecimalSign decimal) {
  constexpr std::size_t group = 3;
  const char sign = decimal == comma ? ',' : '.', between = decimal == comma ? '.' : ',';
  std::string result;
  if (number.starts_with('-')) result = "-", number.remove_prefix(1);
  const std::size_t end = std::min(number.find(sign), number.size());
  std::string_view whole = number.substr(0, end), decimals = number.substr(end);
  if (const std::size_t first = whole.find(between); first != whole.npos) {
    if (first > group || whole.starts_with('0') || !areDigits(whole.substr(0, first))) return {};
    result += whole.substr(0, first);
    for (whole.remove_prefix(first); !whole.empty(); whole.remove_prefix(group + 1)) {
      if (whole.size() <= group || whole[0] != between || !areDigits(whole.substr(1, group))) return {};
      result += whole.substr(1, group);
    }
  }
  result += whole;
  if (decimals.empty()) return result;
  decimals.remove_prefix(1);
  if (decimals.empty() || !isDigit(decimals[0]) || decimals.find_first_of(".,") != decimals.npos) return {};
  return result.append(".").append(decimals);
}

void TextColumn::add(std::string_view value) {
  if (value.empty()) return;
  if (value.size() > length_) {
    const auto beginsLetter = [](char c) { return (c & 0xC0) != 0x80; };
    length_ = std::max(length_, static_cast<std::size_t>(std::ranges::count_if(value, beginsLetter)));
  }
  if (!fits(point) && !fits(comma)) return;
  const bool hasComma = value.find(',') != value.npos;
  if (!hasComma && value.find('.') == value.npos) {
    const unsigned found = foundIn(value);
    found_[0] |= found, found_[1] |= found;
    hasWholes_ = hasWholes_ || (found & kClear);
    return;
  }
  hasSigns_ = true;
  hasCommas_ = hasCommas_ || hasComma;
  for (const DecimalSign decimal : {point, comma})
    if (fits(decimal)) found(decimal) |= foundIn(value, decimal);
}

unsigned TextColumn::foundIn(std::string_view number) {
  const std::string_view unsignedNumber = number.substr(number[0] == '-');
  const bool isPadded = number[0] == '+' || number[0] == ' ' || number.back() == ' ' ||
                        (unsignedNumber.size() > 1 && unsignedNumber[0] == '0' && unsignedNumber[1] != '.');
  if (isPadded) return kText;
  if (const auto whole = numberIn<std::int64_t>(number)) {
    const bool isLong = !keepsDigits(number, static_cast<double>(*whole));
    return kClear | (std::in_range<std::int32_t>(*whole) ? 0 : kLarge) | (isLong ? kLong : 0);
  }
  const auto real = numberIn(number);
  if (!real) return kText;
  const bool isWhole = areDigits(unsignedNumber);
  const bool isName = std::ranges::none_of(number, isDigit);  // NAN, INF
  return kDecimals | (isName ? 0 : kClear) | (isWhole && !keepsDigits(number, *real) ? kLong : 0);
}

unsigned TextColumn::foundIn(std::string_view value, DecimalSign decimal) {
  const bool isInGroups = value.find(decimal == point ? ',' : '.') != value.npos;
  if (decimal == point && !isInGroups) return foundIn(value);
  const auto number = withPoint(value, decimal);
  if (!number) return kText;
  const bool hasDecimals = value.find(decimal == point ? '.' : ',') != value.npos;
  return foundIn(*number) & ~(isInGroups && !hasDecimals ? kClear : 0);
}

qiroFieldType TextColumn::type(DecimalSign decimal) const {
  if (!has(decimal, kDecimals)) return has(decimal, kLarge) ? qiroFieldTypeDouble : qiroFieldTypeInteger;
  return has(decimal, kLong) ? qiroFieldTypeString : qiroFieldTypeDouble;
}
ColumnKind TextColumn::kind(DecimalSign decimal) const {
  const bool isBig = has(decimal, kLarge) && !has(decimal, kDecimals);
  return isBig ? ColumnKind::bigInteger : ColumnKind::plain;
}

std::vector<std::optional<DecimalSign>> decimalSigns(std::span<const TextColumn> columns, char separator) {
  const auto tells = [&](DecimalSign decimal, DecimalSign other) {
    return std::ranges::any_of(columns, [&](const TextColumn& column) {
      return column.hasSigns() && column.isNumber(decimal) && !column.fits(other);
    });
  };
  const bool hasPoints = tells(point, comma), hasCommas = tells(comma, point);
  const auto signOf = [&](const TextColumn& column) -> std::optional<DecimalSign> {
    if (!column.fits(comma) || !column.hasSigns()) return point;
    if (!column.fits(point)) return comma;
    // Both fit. Between commas 1.234 is a number as it stands, unless there are clear ones with commas alone.
    if (separator == ',') return hasCommas && !hasPoints ? std::nullopt : std::optional(point);
    if (hasPoints == hasCommas) return {};
    // 567 beside 1.234: decimals would be 567.000, or others would have fewer.
    const bool areThousands = hasPoints && column.hasWholes() && !column.hasCommas();
    return areThousands ? std::nullopt : std::optional(hasPoints ? point : comma);
  };
  std::vector<std::optional<DecimalSign>> signs;
  for (const TextColumn& column : columns) {
    std::optional<DecimalSign> sign = signOf(column);
    // Where commas separate, 3,5 is a list or a pair as often as a number.
    const bool isTorn = separator == ',' && (column.hasCommas() || sign == comma);
    if (sign && (isTorn || !column.isNumber(*sign) || column.type(*sign) == qiroFieldTypeString))
      sign.reset();
    signs.push_back(sign);
  }
  return signs;
}

}  // namespace qiro::store
