#include "platform/geodatabase/files/tablesigns.h"

#include <algorithm>
#include <map>
#include <utility>

#include "platform/geodatabase/files/textencoding.h"
#include "platform/geodatabase/store/celldate.h"
#include "platform/os/utf8.h"
#include "platform/text/numbers.h"

namespace qiro::store {
namespace {

constexpr std::size_t kLines = 100;
constexpr char kDigits[] = "0123456789";

bool areDigits(std::string_view text) {
  return !text.empty() && text.find_first_not_of(kDigits) == std::string_view::npos;
}

// How many values the first lines have that are not empty.
std::vector<std::size_t> valuesOfLines(std::string_view text, char separator) {
  std::vector<std::size_t> values;
  std::size_t count = 1;
  bool quoted = false, isBefore = true, content = false;
  for (const char c : text) {
    const bool isEnd = c == '\n' || c == '\r';
    content = content || !isEnd;
    if (c == '"' && (quoted || isBefore)) {
      isBefore = quoted;
      quoted = !quoted;
      continue;
    }
    if (quoted) continue;
    isBefore = isEnd || c == separator || (isBefore && c == ' ');
    if (c == separator) ++count;
    if (!isEnd || !content) continue;
    values.push_back(count);
    if (values.size() == kLines) return values;
    count = 1, content = false;
  }
  if (values.empty() || (content && !quoted)) values.push_back(count);
  return values;
}

}  // namespace

char separatorIn(std::string_view beginning) {
  char separator = '\0';
  std::pair<std::size_t, std::size_t> best;  // lines, and values in each
  for (const char candidate : {'\t', ';', ','}) {
    const std::vector<std::size_t> lines = valuesOfLines(beginning, candidate);
    std::map<std::size_t, std::size_t> counts;
    for (const std::size_t values : lines)
      if (values > 1) ++counts[values];
    for (const auto& [values, count] : counts) {
      // Below a name without one it stands in some texts, and a comma in numbers.
      const bool isNamed = lines.front() > 1, isDecimal = candidate == ',' && values == 2;
      if (!isNamed && (isDecimal || 2 * count <= lines.size())) continue;
      if (std::pair(count, values) > best) best = {count, values}, separator = candidate;
    }
  }
  return separator;
}

std::optional<std::string> withDecimalPoint(std::string_view number, char decimal) {
  const char between = decimal == ',' ? '.' : ',';
  const bool isNegative = number.starts_with('-');
  const std::size_t end = std::min(number.find(decimal), number.size());
  std::string_view whole = number.substr(isNegative, end - isNegative);
  std::string result = isNegative ? "-" : "";
  if (const std::size_t first = whole.find(between); first != std::string_view::npos) {
    constexpr std::size_t group = 3;
    if (first > group || whole.starts_with('0') || !areDigits(whole.substr(0, first))) return {};
    result += whole.substr(0, first);
    for (whole.remove_prefix(first); !whole.empty(); whole.remove_prefix(group + 1)) {
      if (whole.size() <= group || whole[0] != between || !areDigits(whole.substr(1, group))) return {};
      result += whole.substr(1, group);
    }
  } else {
    result += whole;
  }
  if (end == number.size()) return result;
  const std::string_view decimals = number.substr(end + 1);
  if (!areDigits(decimals.substr(0, 1)) || decimals.find_first_of(".,") != std::string_view::npos) return {};
  return result.append(".").append(decimals);
}

std::optional<std::string> withYearFirst(std::string_view date, DateOrder order) {
  constexpr std::size_t yearLength = 4;
  const std::size_t first = std::min(date.find_first_not_of(kDigits), date.size());
  if (first == 0 || first > 2 || first == date.size()) return {};
  const char between = date[first];
  const bool isMonthFirst = order == DateOrder::monthFirst;
  if (between != '/' && between != '-' && (between != '.' || isMonthFirst)) return {};
  const std::size_t second = date.find(between, first + 1);
  if (second == std::string_view::npos || !areDigits(date.substr(second + 1, yearLength))) return {};
  const std::string_view a = date.substr(0, first), b = date.substr(first + 1, second - first - 1);
  const std::string_view year = date.substr(second + 1, yearLength),
                         time = date.substr(second + 1 + year.size());
  if (year.size() != yearLength || (!time.empty() && time[0] != ' ')) return {};
  std::string result(year);
  for (const std::string_view part : {isMonthFirst ? a : b, isMonthFirst ? b : a})
    result.append("-").append(part);
  result.append(time);
  return dateInCondition(result) ? std::optional(result) : std::nullopt;
}

void TextColumn::addDate(std::string_view text) {
  for (const DateOrder order : {DateOrder::dayFirst, DateOrder::monthFirst}) {
    bool& isDate = isDate_[static_cast<std::size_t>(order)];
    isDate = isDate && withYearFirst(text, order);
  }
}

void TextColumn::Numbers::add(std::string_view text) {
  if (!real) return;
  const bool padded = text[0] == '+' || text[0] == ' ' || text.back() == ' ' ||
                      (text.size() > 1 && text[0] == '0' && text[1] != '.');
  if (padded) return refuse();
  if (const auto number = numberIn<std::int64_t>(text)) {
    integer = integer && std::in_range<std::int32_t>(*number);
    isLong = isLong || !keepsDigits(text, static_cast<double>(*number));
    return;
  }
  integer = whole = false;
  const auto number = numberIn(text);
  real = number.has_value();
  const bool hasDigitsAlone = text.find_first_not_of(kDigits, text[0] == '-') == std::string_view::npos;
  if (real && hasDigitsAlone && !keepsDigits(text, *number)) isLong = true;
}

TextColumn::Numbers TextColumn::Numbers::operator&(const Numbers& other) const {
  return {integer && other.integer, whole && other.whole, real && other.real, isLong || other.isLong};
}

TextColumn::Meaning TextColumn::Numbers::meaning() const {
  if (integer) return {qiroFieldTypeInteger};
  if (whole) return {qiroFieldTypeDouble, ColumnKind::bigInteger};
  return {real && !isLong ? qiroFieldTypeDouble : qiroFieldTypeString};
}

void TextColumn::add(std::string_view text) {
  if (text.empty()) return;
  isReadable_ = isReadable_ && isUtf8(text);
  const auto beginsLetter = [](char c) { return (c & 0xC0) != 0x80; };
  if (text.size() > length_)
    length_ = std::max(length_, static_cast<std::size_t>(std::ranges::count_if(text, beginsLetter)));
  hasDigits_ = hasDigits_ || text.find_first_of(kDigits) != std::string_view::npos;
  if (isDate_[0] || isDate_[1]) addDate(text);
  if (text.find_first_of(".,") == std::string_view::npos) return hasPlain_ = true, plain_.add(text);
  hasSigns_ = true;
  const bool isByPoint = byPoint_.real && (byPoint_.add(text), byPoint_.real);
  if (!byComma_.real) return;
  const auto number = withDecimalPoint(text, ',');
  number ? byComma_.add(*number) : byComma_.refuse();
  isOfCommas_ = isOfCommas_ || (!isByPoint && !withDecimalPoint(text, '.'));
}

TextColumn::Meaning TextColumn::byComma() const {
  if (!hasSigns_ || !hasDigits_) return {};
  Meaning meaning = (plain_ & byComma_).meaning();
  meaning.hasDecimalCommas = meaning.type != qiroFieldTypeString;
  return meaning;
}

// A column that can be read in one way only tells it for those that can be read in both.
std::vector<TextColumn::Meaning> TextColumn::meanings(std::span<const TextColumn> columns, char separator) {
  const auto isNumber = [](const Meaning& meaning) { return meaning.type != qiroFieldTypeString; };
  const auto isOpen = [&](const TextColumn& column) {
    return isNumber(column.byComma()) && !column.isOfCommas_;
  };
  bool hasPoints = false, hasCommas = false;
  for (const TextColumn& column : columns) {
    if (!column.hasSigns_ || isOpen(column)) continue;
    hasPoints = hasPoints || isNumber(column.byPoint());
    hasCommas = hasCommas || isNumber(column.byComma());
  }
  bool hasDays = false, hasMonths = false;
  for (const TextColumn& column : columns) {
    const bool isByDay = column.isDate(DateOrder::dayFirst), isByMonth = column.isDate(DateOrder::monthFirst);
    hasDays = hasDays || (isByDay && !isByMonth);
    hasMonths = hasMonths || (isByMonth && !isByDay);
  }
  // Between commas a value with one is a list or a pair of numbers as often as a number.
  const bool isBetweenCommas = separator == ',';
  std::vector<Meaning> meanings;
  for (const TextColumn& column : columns) {
    const bool isByDay = column.isDate(DateOrder::dayFirst), isByMonth = column.isDate(DateOrder::monthFirst);
    if (isByDay || isByMonth) {
      const bool isEither = isByDay && isByMonth;
      Meaning date{isEither && hasDays == hasMonths ? qiroFieldTypeString : qiroFieldTypeDate};
      date.order = (isEither ? hasDays : isByDay) ? DateOrder::dayFirst : DateOrder::monthFirst;
      meanings.push_back(date);
      continue;
    }
    const Meaning byPoint = column.byPoint(), byComma = isBetweenCommas ? Meaning() : column.byComma();
    if (!isOpen(column)) {
      meanings.push_back(isNumber(byPoint) ? byPoint : byComma);
      continue;
    }
    // 567 beside 1.234: if these were decimals it would be 567.000, or others would have fewer.
    const bool isByPoint =
        isBetweenCommas ? hasPoints || !hasCommas : hasPoints && !hasCommas && !column.hasPlain_;
    meanings.push_back(isByPoint ? byPoint : hasCommas && !hasPoints ? byComma : Meaning());
  }
  return meanings;
}

}  // namespace qiro::store
