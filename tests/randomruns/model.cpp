/*
 * Draws random values, rows and conditions from one seeded generator. A condition is made twice
 * over, as text for a search and as a function that decides the same for a row of the model, and
 * both halves must be changed together. condition joins what simple makes, and simple takes its
 * operands from value and writes them with textOf. Since every draw moves the generator on, adding
 * or reordering draws changes what a seed stands for.
 */
#include "tests/randomruns/model.h"

#include <array>
#include <chrono>

namespace qiro::test {
namespace {

// Apostrophes within a text are left as they are here. simple doubles them before the text goes
// into a condition.
std::wstring textOf(const Value& value) {
  if (const int* const whole = std::get_if<int>(&value)) return std::to_wstring(*whole);
  if (const double* const real = std::get_if<double>(&value)) return std::to_wstring(*real);
  if (const Day* const day = std::get_if<Day>(&value)) {
    using namespace std::chrono;
    // Day 0 is 30 December 1899, so 25500 becomes DATE '1969-10-24'.
    const year_month_day date(sys_days(1899y / December / 30) + days(day->number));
    const auto digits = [](unsigned number) { return (number < 10 ? L"0" : L"") + std::to_wstring(number); };
    return L"DATE '" + std::to_wstring(static_cast<int>(date.year())) + L"-" +
           digits(static_cast<unsigned>(date.month())) + L"-" + digits(static_cast<unsigned>(date.day())) +
           L"'";
  }
  return L"'" + std::get<std::wstring>(value) + L"'";
}

}  // namespace

std::optional<Value> Chance::value(FieldKind kind) {
  if (once(6)) return {};
  if (kind == FieldKind::whole) return Value(below(2000) - 500);
  // Quarters from -20 to 79.75 are exact in binary, and the six decimals of to_wstring write them
  // without loss, so equality means the same in text and model.
  if (kind == FieldKind::real) return Value(below(400) / 4.0 - 20);
  if (kind == FieldKind::day) return Value(Day{25500 + below(20000)});
  static constexpr std::array words{L"ash", L"beech", L"it's oak", L"Käfer", L"ash tree", L"x"};
  return Value(std::wstring(words[static_cast<std::size_t>(below(words.size()))]));
}

ModelRow Chance::row(const ModelFields& fields) {
  ModelRow row;
  // A field that draws no value gets no entry, which is how the model says null.
  for (const auto& [name, kind] : fields)
    if (auto chosen = value(kind)) row.values[name] = std::move(*chosen);
  row.x = below(400) / 4.0, row.y = below(400) / 4.0;
  return row;
}

Condition Chance::simple(const ModelFields& fields, int greatest) {
  const int bound = below(greatest + 1);
  // Empty fields must be caught before any is called, which would ask for a number below 0.
  if (fields.empty() || once(4)) {
    const bool isBelow = once(2);
    // One function serves both texts: for bound 5 and number 7 the comparison is false, which fits
    // NUM > 5, where isBelow is false too.
    return {(isBelow ? L"NUM <= " : L"NUM > ") + std::to_wstring(bound),
            [=](int number, const ModelRow&) { return (number <= bound) == isBelow; }};
  }
  const auto [name, kind] = *any(fields);
  if (once(5)) {
    const bool isNull = once(2);
    return {name + (isNull ? L" IS NULL" : L" IS NOT NULL"),
            [=, field = name](int, const ModelRow& row) { return row.values.contains(field) != isNull; }};
  }
  std::optional<Value> other;
  while (!other) other = value(kind);
  // A row without the field fails every comparison, <> included, as a null does in SQL.
  const auto compare = [field = name](auto test) {
    return [=](int, const ModelRow& row) {
      const auto own = row.values.find(field);
      return own != row.values.end() && test(own->second);
    };
  };
  std::wstring quoted = textOf(*other);
  if (kind == FieldKind::text) {
    // Doubles the apostrophes between the outer two: 'it's oak' becomes 'it''s oak'. The step of 2
    // passes over the pair just made.
    for (std::size_t at = 1; (at = quoted.find(L'\'', at)) != std::wstring::npos && at + 1 < quoted.size();
         at += 2)
      quoted.insert(at, 1, L'\'');
    const std::wstring text = std::get<std::wstring>(*other);
    if (once(3))
      return {name + L" LIKE " + quoted.substr(0, quoted.size() - 1) + L"%'",
              compare([=](const Value& own) { return std::get<std::wstring>(own).starts_with(text); })};
    if (once(3))
      return {name + L" IN ('x', " + quoted + L")",
              compare([=](const Value& own) { return own == *other || own == Value(std::wstring(L"x")); })};
    if (once(3)) return {name + L" <> " + quoted, compare([=](const Value& own) { return own != *other; })};
    return {name + L" = " + quoted, compare([=](const Value& own) { return own == *other; })};
  }
  if (once(2)) return {name + L" < " + quoted, compare([=](const Value& own) { return own < *other; })};
  return {name + L" >= " + quoted, compare([=](const Value& own) { return own >= *other; })};
}

Condition Chance::condition(const ModelFields& fields, int greatest, int depth) {
  // The depth bounds the nesting: 2 allows at most four simple conditions.
  if (depth == 0 || once(2)) return simple(fields, greatest);
  const Condition a = condition(fields, greatest, depth - 1), b = condition(fields, greatest, depth - 1);
  if (once(2))
    return {L"(" + a.text + L" AND " + b.text + L")",
            [=](int number, const ModelRow& row) { return a.holds(number, row) && b.holds(number, row); }};
  return {L"(" + a.text + L" OR " + b.text + L")",
          [=](int number, const ModelRow& row) { return a.holds(number, row) || b.holds(number, row); }};
}

std::wstring describe(const ModelRow& row) {
  std::wstring text = L"at " + std::to_wstring(row.x) + L" " + std::to_wstring(row.y);
  for (const auto& [name, value] : row.values) text += L", " + name + L" " + textOf(value);
  return text;
}

}  // namespace qiro::test
