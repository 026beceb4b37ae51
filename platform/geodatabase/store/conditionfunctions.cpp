/*
 * Keeps the constant table of functions that conditions can call, and finds entries in it in two
 * ways. functionNamed takes a name as someone wrote it, turns another name into the table's own
 * and ignores letter case; null tells that there is none. The parser then puts the entry's own
 * name into the call, so functionOf can find it again by exact comparison. A call whose name is
 * not in the table gets an entry of defaults there instead of null.
 */
#include "platform/geodatabase/store/conditionfunctions.h"

#include <algorithm>

#include "platform/text/string.h"

namespace qiro::store {
namespace {

using enum Gives;
using enum Takes;

// The greatest number of arguments where a function has no limit of its own: char with 101 values
// is refused by the parser.
constexpr std::size_t any = 100;
// The values follow the order of the fields of ConditionFunction, and what is left out keeps its
// default: substr takes 2 or 3 arguments, the first as letters, the others as cut numbers. min and
// max are not marked as over rows, since that depends on how many arguments a call has.
constexpr ConditionFunction functions[] = {
    // numbers
    {L"abs", 1, 1, wholeOfWhole, beginning},
    {L"sign", 1, 1, whole, numeral},
    {L"round", 1, 2, number, beginning, cutNumber},
    {L"floor", 1, 1, wholeOfWhole, numeral},
    {L"ceil", 1, 1, wholeOfWhole, numeral},
    {L"trunc", 1, 1, wholeOfWhole, numeral},
    {L"mod", 2, 2, number, numeral, numeral},
    {L"sqrt", 1, 1, number, numeral},
    {L"power", 2, 2, number, numeral, numeral},
    {L"exp", 1, 1, number, numeral},
    {L"ln", 1, 1, number, numeral},
    {L"log", 1, 1, number, numeral},
    {L"pi", 0, 0, number},
    {L"sin", 1, 1, number, numeral},
    {L"cos", 1, 1, number, numeral},
    {L"tan", 1, 1, number, numeral},
    {L"asin", 1, 1, number, numeral},
    {L"acos", 1, 1, number, numeral},
    {L"atan", 1, 1, number, numeral},
    {L"atan2", 2, 2, number, numeral, numeral},
    {L"degrees", 1, 1, number, numeral},
    {L"radians", 1, 1, number, numeral},
    // texts
    {L"upper", 1, 1, text, letters, letters, 1},
    {L"lower", 1, 1, text, letters, letters, 1},
    {L"length", 1, 1, whole, letters},
    {L"substr", 2, 3, text, letters, cutNumber, 1},
    {L"trim", 1, 2, text, letters, letters, 1, true},
    {L"ltrim", 1, 2, text, letters, letters, 1, true},
    {L"rtrim", 1, 2, text, letters, letters, 1, true},
    {L"replace", 3, 3, text, letters, letters, 1, true},
    {L"instr", 2, 2, whole, letters, letters},
    {L"hex", 1, 1, text, letters, letters, 2},
    {L"char", 1, any, text, cutNumber, cutNumber},
    {L"unicode", 1, 1, whole, letters},
    // dates
    {L"date", 0, any, text, clock, letters},
    {L"time", 0, any, text, clock, letters},
    {L"datetime", 0, any, text, clock, letters},
    {L"julianday", 0, any, number, clock, letters},
    {L"strftime", 1, any, text, letters, clock, 12},  // a date for two letters
    // any values
    {L"coalesce", 2, any, oneArgument, anything, anything, 1},
    {L"nullif", 2, 2, firstArgument, anything, anything, 1},
    {L"min", 1, any, extremeArgument, anything, anything, 1},
    {L"max", 1, any, extremeArgument, anything, anything, 1},
    {L"typeof", 1, 1, text},
    // over the rows of a query
    {.name = L"count", .most = 1, .gives = whole, .isOverRows = true},
    {L"sum", 1, 1, wholeOfWhole, beginning, anything, 0, false, true},
    {L"avg", 1, 1, number, beginning, anything, 0, false, true},
    {L"total", 1, 1, number, beginning, anything, 0, false, true},
    {L"group_concat", 1, 2, text, letters, letters, 1, false, true},
    // shapes
    {L"st_isempty", 1, 1, number},
    {L"st_minx", 1, 1, number},
    {L"st_maxx", 1, 1, number},
    {L"st_miny", 1, 1, number},
    {L"st_maxy", 1, 1, number},
    // that no caller can write
    {kMoment, 1, 3, date},
    {kMomentIn, 1, 2, date},
    {kDaysLater, 2, 2, date},
    {kDaysBetween, 2, 2, number},
    {kTextOfMoment, 1, 1, text},
    {kClockIn, 1, 1, text},
    {kGuidIn, 1, 1, text},
};

struct OtherName {
  std::wstring_view name, meaning;
};
// Each meaning has to be a name in the table above, as it is looked up there only once. The other
// name shares that entry's counts and kinds.
constexpr OtherName otherNames[] = {
    {L"ceiling", L"ceil"},       {L"pow", L"power"},        {L"log10", L"log"},
    {L"char_length", L"length"}, {L"substring", L"substr"}, {L"character_length", L"length"},
    {L"ifnull", L"coalesce"},
};

}  // namespace

std::span<const ConditionFunction> conditionFunctions() { return functions; }

const ConditionFunction* functionNamed(std::wstring_view name) {
  const auto isSame = [&](const auto& known) { return equalNoCase(known.name, name); };
  const auto other = std::ranges::find_if(otherNames, isSame);
  if (other != std::end(otherNames)) name = other->meaning;
  const auto found = std::ranges::find_if(functions, isSame);
  return found == std::end(functions) ? nullptr : found;
}

const ConditionFunction& functionOf(const Expression& call) {
  // Has an empty name, no arguments and gives a number; as it is static, the returned reference
  // stays valid.
  static constexpr ConditionFunction ofStores;
  const auto found = std::ranges::find(functions, call.text, &ConditionFunction::name);
  return found == std::end(functions) ? ofStores : *found;
}

}  // namespace qiro::store
