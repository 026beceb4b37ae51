#include "platform/geodatabase/files/texttableseparator.h"

#include <algorithm>
#include <map>
#include <ranges>

#include "platform/base/characters.h"
#include "platform/geodatabase/files/texttableline.h"
#include "platform/geodatabase/files/texttablenumber.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

constexpr std::size_t kLines = 100;  // that tell the separator
constexpr char kSeparators[] = {'\t', ';', ','};

bool isNumber(std::string_view text) {
  const auto isBy = [&](DecimalSign decimal) { return !numberBy(decimal, text).is(WrittenNumber::kText); };
  return text.empty() || isBy(DecimalSign::point) || isBy(DecimalSign::comma);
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

std::optional<NamedSeparator> namedSeparator(std::string_view beginning) {
  constexpr std::wstring_view words = L"sep=";
  const std::string_view line = beginning.substr(0, beginning.find_first_of("\r\n"));
  const bool isQuoted = line.size() > 1 && line.front() == '"' && line.back() == '"';
  const std::string_view said = isQuoted ? line.substr(1, line.size() - 2) : line;
  const bool isNamed = line.size() < beginning.size() && said.size() == words.size() + 1 &&
                       said.back() != '"' && equalNoCase(fromUtf8(said.substr(0, words.size())), words);
  return isNamed ? std::optional(NamedSeparator{said.back(), line.size()}) : std::nullopt;
}

}  // namespace qiro::store
