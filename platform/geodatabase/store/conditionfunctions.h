// What conditions can call, in one table for all who ask: the parser, types, costs, stores. A new function is a line in
// conditionfunctions.cpp, and one in each dialect whose SQL calls it otherwise.
#pragma once

#include <algorithm>

#include "platform/geodatabase/condition.h"

namespace qiro::store {

enum class Gives : std::uint8_t {
  number,
  whole,         // a number without a point
  wholeOfWhole,  // that only where its argument is one
  text,
  date,
  oneArgument,      // the first that is something
  firstArgument,    // or nothing, when it is the same as the other
  extremeArgument,  // the least or greatest; of one argument, over the rows of a query
};

// What a function makes of a value of another kind.
enum class Takes : std::uint8_t {
  anything,
  numeral,    // a text that is a number counts as it, and any other is nothing
  beginning,  // a text counts as the number that it begins with, or 0
  cutNumber,  // the same, without what stands behind the point
  letters,    // numbers as files write them
  clock,      // a date, as its clock is shown
};

struct ConditionFunction {
  std::wstring_view name;
  std::size_t fewest = 0, most = 0;  // arguments
  Gives gives = Gives::number;
  Takes first = Takes::anything, others = Takes::anything;
  int letters = 0;        // that it gives for each letter of its arguments; 0: no more than a number has
  bool searches = false;  // for the second argument in the first: each letter may be compared with all of it
  bool isOverRows = false;  // of a query

  bool givesArgument() const { return gives >= Gives::oneArgument; }
  bool comparesArguments() const { return gives > Gives::oneArgument; }
  Takes taken(std::size_t argument) const { return argument == 0 ? first : others; }
};

std::span<const ConditionFunction> conditionFunctions();
// The one that a writer means by a name, in any letter case; null for none.
const ConditionFunction* functionNamed(std::wstring_view name);
// The one that a tree calls. Stores have some of their own: of those it is not known here what they do.
const ConditionFunction& functionOf(const Expression& call);

// Calls that no caller can write. Moments are compared to the millisecond, and are what Kind::date has in these
// trees; where a date is a text it stands there as one.
// A field of dates, as its clock shows it; nothing for what is no date. Beside dates with a zone it has more parts, and
// cells that know theirs are shown by Greenwich's clock:
//   1 where a Z in the field means Greenwich, else 0
//   beside dates of the user's, how many seconds his clock is before Greenwich's: it is his that shows them then
inline constexpr const wchar_t* kMoment = L"moment of";
// A text: fails for one that is no date. Beside dates of the user's it has the last part, too.
inline constexpr const wchar_t* kMomentIn = L"moment in";
inline constexpr const wchar_t* kTextOfMoment = L"text of moment";  // as cells have it
inline constexpr const wchar_t* kClockIn = L"clock in";             // a text, as functions on dates read it
inline constexpr const wchar_t* kDaysLater = L"days later";         // a moment, and how many
inline constexpr const wchar_t* kDaysBetween = L"days between";     // the later moment, the earlier one
inline constexpr const wchar_t* kGuidIn = L"guid in";               // a text, in the form that cells have

// The values that one is chosen from, by CASE or by a function; none where it is computed.
template <class Value>  // Expression, const Expression
std::vector<Value*> choicesOf(Value& value) {
  using Kind = Expression::Kind;
  std::vector<Value*> choices;
  auto& parts = value.parts;
  const bool isMatch = value.kind == Kind::match;
  if (isMatch || value.kind == Kind::choice) {
    for (std::size_t i = isMatch ? 1 : 0; i < parts.size(); i += 2)
      choices.push_back(&parts[std::min(i + 1, parts.size() - 1)]);
  } else if (value.kind == Kind::call && functionOf(value).givesArgument()) {
    const std::size_t count = functionOf(value).gives == Gives::firstArgument ? 1 : parts.size();
    for (std::size_t i = 0; i < count; ++i) choices.push_back(&parts[i]);
  } else if (value.kind == Kind::operation && value.operation >= Operator::noCase) {
    choices.push_back(parts.data());
  }
  return choices;
}

}  // namespace qiro::store
