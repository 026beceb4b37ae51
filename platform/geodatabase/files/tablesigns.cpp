#include "platform/geodatabase/files/tablesigns.h"

#include <algorithm>
#include <map>
#include <ranges>
#include <utility>

#include "platform/geodatabase/files/texttableline.h"
#include "platform/geodatabase/store/daysoftables.h"
#include "platform/text/numbers.h"

namespace qiro::store {
namespace {

using enum DecimalSign;

constexpr std::size_t kLines = 100;  // that tell the separator
constexpr char kSeparators[] = {'\t', ';', ','};

bool isDigit(char c) { return c >= '0' && c <= '9'; }
std::size_t digitsIn(std::string_view beginning) {
  std::size_t count = 0;
  while (count < beginning.size() && isDigit(beginning[count])) ++count;
  return count;
}
bool areDigits(std::string_view text) { return !text.empty() && digitsIn(text) == text.size(); }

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

// What stands between the first two groups of thousands: nothing for any other sign.
std::string_view markIn(std::string_view whole, char other) {
  const std::size_t at = digitsIn(whole);
  if (at == whole.size()) return {};
  for (const std::string_view mark :
       {std::string_view(&other, 1), std::string_view(" "), std::string_view("'"),
        std::string_view("\xC2\xA0"), std::string_view("\xE2\x80\xAF"), std::string_view("\xE2\x80\x89"),
        std::string_view("\xE2\x80\x99")})
    if (whole.substr(at).starts_with(mark)) return whole.substr(at, mark.size());
  return {};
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

std::optional<char> namedSeparator(std::string_view beginning) {
  constexpr std::string_view words = "sep=";
  const std::size_t end = words.size() + 1;
  const bool isNamed = beginning.starts_with(words) && beginning.size() > end &&
                       (beginning[end] == '\r' || beginning[end] == '\n');
  return isNamed ? std::optional(beginning[words.size()]) : std::nullopt;
}

std::optional<std::string> withPoint(std::string_view number, DecimalSign decimal) {
  constexpr std::size_t group = 3;
  const char sign = decimal == comma ? ',' : '.';
  std::string result;
  if (number.starts_with('-')) result = "-", number.remove_prefix(1);
  const std::size_t end = std::min(number.find(sign), number.size());
  std::string_view whole = number.substr(0, end), decimals = number.substr(end);
  if (const std::string_view mark = markIn(whole, decimal == comma ? '.' : ','); !mark.empty()) {
    const auto first = static_cast<std::size_t>(mark.data() - whole.data());
    if (first == 0 || first > group || whole.starts_with('0')) return {};
    result += whole.substr(0, first);
    for (whole.remove_prefix(first); !whole.empty(); whole.remove_prefix(group)) {
      if (!whole.starts_with(mark)) return {};
      whole.remove_prefix(mark.size());
      if (whole.size() < group || !areDigits(whole.substr(0, group))) return {};
      result += whole.substr(0, group);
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
  constexpr std::size_t enough = 10'000;  // to know what most of a column of texts look like
  const bool isOpen = !has(point, kText) || !has(comma, kText);
  if (!isOpen && numbers_ + dates_ + others_ >= enough) return;
  if (!isOpen && !isDigit(value[0]) && value[0] != '-') return addText(value);
  const bool hasComma = value.find(',') != value.npos;
  const bool hasSign = hasComma || value.find('.') != value.npos;
  const unsigned byPoint = has(point, kText) && hasComma ? kText : foundIn(value, point);
  const bool isCommaOpen = !has(comma, kText) || byPoint == kText;
  const unsigned byComma = !hasSign ? byPoint : isCommaOpen ? foundIn(value, comma) : kText;
  if (byPoint & byComma & kText) {
    found(point) |= kText, found(comma) |= kText;
    return addText(value);
  }
  ++numbers_;
  if (!isOpen) return;
  if (sign_.empty() && (hasSign || (byPoint & (kMarks | kRoom | kLong)))) sign_ = value;
  hasSigns_ = hasSigns_ || hasSign;
  hasCommas_ = hasCommas_ || hasComma;
  hasWholes_ = hasWholes_ || (!hasSign && (byPoint & kClear));
  found(point) |= byPoint, found(comma) |= byComma;
  if (!(byPoint & kFraction)) return;
  ++fractions_, shortFractions_ += (byPoint & kShort) ? 1 : 0;
  if (!(byPoint & kPower)) noteDecimals(value);
}

void TextColumn::addText(std::string_view value) {
  const auto isLetter = [](char c) { return isDigit(c) || (c | 0x20) >= 'a' || (c & 0x80); };
  if (const auto day = dayFormOf(value)) {
    // One that tells whether a 0 is written before 7 tells more.
    if (!isDateClear_) date_ = value, isDateClear_ = day->zeros != DayForm::Zeros::open;
    ++dates_;
  } else if (std::ranges::any_of(value, isLetter) && value != "\xE2\x80\x93") {  // a long dash
    ++others_;
  }
  if (other_.empty()) other_ = value;
}

void TextColumn::noteDecimals(std::string_view value) {
  const std::size_t decimals = value.size() - value.rfind('.') - 1;
  if (decimals > 0 && decimals < fewest_.decimals) fewest_ = {decimals, std::string(value)};
  if (value.back() == '0' && decimals > longestWithZero_.decimals)
    longestWithZero_ = {decimals, std::string(value)};
}

unsigned TextColumn::foundIn(std::string_view number) {
  const std::string_view unsignedNumber = number.substr(number[0] == '-');
  const bool isPadded = number[0] == '+' || number[0] == ' ' || number.back() == ' ' ||
                        (unsignedNumber.size() > 1 && unsignedNumber[0] == '0' && unsignedNumber[1] != '.');
  if (isPadded) return kText;
  const std::size_t before = digitsIn(unsignedNumber);
  if (before == unsignedNumber.size()) {
    const auto whole = numberIn<std::int64_t>(number);
    const auto real = whole ? std::optional(static_cast<double>(*whole)) : numberIn(number);
    if (!real) return kText;
    const unsigned size = !whole ? kDecimals : std::in_range<std::int32_t>(*whole) ? 0 : kLarge;
    return kClear | size | (keepsDigits(number, *real) ? 0 : kLong);
  }
  constexpr std::size_t few = 3, longest = 300;
  const bool hasPoint = unsignedNumber[before] == '.';
  const std::string_view rest = unsignedNumber.substr(before + 1);
  const std::size_t behind = digitsIn(rest);
  const unsigned fraction = hasPoint ? kFraction | (behind > few ? 0 : kShort) : 0;
  if (hasPoint && behind == rest.size() && before + behind > 0 && behind < longest)
    return kDecimals | kClear | fraction;
  const bool isPower = before > 0 && (unsignedNumber[before] | 0x20) == 'e';
  if ((before > 0 && !hasPoint && !isPower) || !numberIn(number)) return kText;
  if (std::ranges::none_of(number, isDigit)) return kDecimals;  // NAN, INF
  return kDecimals | kClear | fraction | (isPower && behind > 0 ? kRoom : kPower);
}

unsigned TextColumn::foundIn(std::string_view value, DecimalSign decimal) {
  if (decimal == point && value.find(',') == value.npos)
    if (const unsigned found = foundIn(value); found != kText) return found;
  if (!isDigit(value.back())) return kText;
  const auto number = withPoint(value, decimal);
  if (!number) return kText;
  const unsigned found = foundIn(*number);
  if (found == kText || number->size() == value.size()) return found;
  constexpr std::size_t group = 3;
  const bool isOther = value.find(decimal == point ? ',' : '.') != value.npos;
  const bool hasFraction = found & kFraction;
  const bool isAmount = hasFraction || (number->size() - number->starts_with('-')) % group != 0;
  return (found & ~(hasFraction ? 0 : kClear)) | (isOther ? kGroups : kMarks) | (isAmount ? kAmount : 0);
}

qiroFieldType TextColumn::type(DecimalSign decimal) const {
  if (!has(decimal, kDecimals)) return has(decimal, kLarge) ? qiroFieldTypeDouble : qiroFieldTypeInteger;
  return has(decimal, kLong) ? qiroFieldTypeString : qiroFieldTypeDouble;
}
ColumnKind TextColumn::kind(DecimalSign decimal) const {
  const bool isBig = has(decimal, kLarge) && !has(decimal, kDecimals);
  return isBig ? ColumnKind::bigInteger : ColumnKind::plain;
}

std::string TextColumn::reason(bool isOfCommas) const {
  constexpr std::size_t nearly = 9, all = 10;
  if (!date().empty()) return date_ + " is not written like 2026-01-17";
  if (all * numbers_ < nearly * (numbers_ + dates_ + others_)) return {};
  if (!other_.empty()) return "'" + other_ + "' is no number";
  if (sign_.empty()) return {};
  if (isOfCommas && hasShortFractions() && !fits(comma))
    return sign_ + " has a point, and the table has commas before decimals";
  if (isCounted()) return fewest_.value + " and " + longestWithZero_.value + " may have been counted";
  return sign_ + " may be another number, or none";
}

std::vector<ColumnReading> readingsOf(std::span<const TextColumn> columns, char separator) {
  const auto tells = [&](DecimalSign decimal, DecimalSign other) {
    return std::ranges::any_of(columns, [&](const TextColumn& column) {
      return column.hasSigns() && column.isNumber(decimal) && !column.fits(other);
    });
  };
  const bool hasPoints = tells(point, comma), hasCommas = tells(comma, point);
  const bool isOfCommas =
      separator != ',' && std::ranges::any_of(columns, [](const TextColumn& column) {
        return column.hasFractions(comma) && column.isNumber(comma) && !column.fits(point);
      });
  const auto signOf = [&](const TextColumn& column) -> std::optional<DecimalSign> {
    if (!column.hasSigns()) return point;
    if (!column.fits(comma))
      return isOfCommas && column.hasShortFractions() ? std::nullopt : std::optional(point);
    if (!column.fits(point)) return comma;
    // Both fit. Between commas 1.234 is a number as it stands, unless there are clear ones with commas alone.
    if (separator == ',') return hasCommas && !hasPoints ? std::nullopt : std::optional(point);
    if (hasPoints == hasCommas) return {};
    // 567 beside 1.234: decimals would be 567.000, or others would have fewer.
    const bool areThousands = hasPoints && column.hasWholes() && !column.hasCommas();
    return areThousands ? std::nullopt : std::optional(hasPoints ? point : comma);
  };
  std::vector<ColumnReading> readings;
  for (const TextColumn& column : columns) {
    std::optional<DecimalSign> sign = signOf(column);
    // Where commas separate, 3,5 is a list or a pair as often as a number, and 1,234 only beside 56.7 one.
    const bool isTorn =
        separator == ',' &&
        (sign == comma || (column.hasCommas() && (column.fits(comma) || !column.hasFractions(point))));
    const bool isText =
        sign && (isTorn || !column.isNumber(*sign) || column.hasRooms(*sign) ||
                 (sign == point && column.isCounted()) || column.type(*sign) == qiroFieldTypeString);
    if (isText) sign.reset();
    readings.push_back({sign, sign ? std::string() : column.reason(isOfCommas)});
  }
  return readings;
}

}  // namespace qiro::store
