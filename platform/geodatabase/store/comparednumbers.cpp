/*
 * Brings numbers and texts that meet in a condition to a common form before a store works it out.
 * compareNumbers handles pairs whose types are known and rewrites one side in place or refuses the
 * pair. Values that may be a number in one row and a text in the next stay as they are there, and
 * compareInBothForms compares them with both forms. The decisions rest on valueType, so
 * expressions must have their types by then.
 */
#include "platform/geodatabase/store/comparednumbers.h"

#include <algorithm>
#include <cmath>

#include "platform/geodatabase/store/conditionfunctions.h"
#include "platform/geodatabase/store/typedcondition.h"
#include "platform/os/utf8.h"
#include "platform/text/numbers.h"

namespace qiro::store {
namespace {

using Kind = Expression::Kind;
using Type = ValueType;

// In some rows: a choice may give a number in one, and a text in the next.
bool gives(const Expression& value, std::initializer_list<Type> types) {
  // A mixed value gives a type if one of its choices does, so givesNumbers and givesTexts can both
  // hold for it.
  if (value.valueType != Type::mixed) return std::ranges::find(types, value.valueType) != types.end();
  return std::ranges::any_of(choicesOf(value), [&](const Expression* each) { return gives(*each, types); });
}
bool givesNumbers(const Expression& value) { return gives(value, {Type::number, Type::truth}); }
bool givesTexts(const Expression& value) { return gives(value, {Type::text, Type::date, Type::guid}); }

// Of a number that stands there; empty for others.
std::wstring digitsOf(const Expression& number) {
  if (number.kind == Kind::number) return number.text;
  // -5 is no number of its own but a minus with the number 5 as its part.
  const bool isNegative = number.kind == Kind::operation && number.operation == Operator::minus;
  return isNegative && number.parts[0].kind == Kind::number ? L"-" + number.parts[0].text : L"";
}
// Empty for a text that is no number.
std::wstring digitsIn(std::wstring_view text) {
  const std::string digits = toUtf8(text);
  const auto number = numberIn(digits);
  if (!number || !std::isfinite(*number)) return {};
  // Cuts the spaces around the number and a plus before it: ' +567 ' becomes '567'.
  const std::size_t start = digits.find_first_not_of(" +");
  return fromUtf8(digits.substr(start, digits.find_last_not_of(' ') + 1 - start));
}

// A written number keeps its digits, so 01067 becomes '01067' with its zero. Calculated ones are
// cast to text for each row.
void makeText(Expression& number) {
  if (const std::wstring digits = digitsOf(number); !digits.empty()) {
    number = leaf(Kind::text, digits);
    return;
  }
  // Beside a field it is the text that becomes a number.
  if (number.kind != Kind::operation && number.kind != Kind::call) return;
  Expression text;
  text.kind = Kind::cast, text.type = CastType::text;
  text.parts.push_back(std::move(number));
  number = typed(std::move(text));
}

void makeNumber(Expression& text, const Expression& beside, By by, const ConditionWords& words) {
  const bool isBlank = text.text.find_first_not_of(L' ') == std::wstring::npos;
  // A blank stays a text when tested for equality, instead of being refused as no number.
  if (isBlank && by == By::equality) return;  // POP <> '' is all that has a number
  std::wstring digits = digitsIn(text.text);
  if (digits.empty())
    words.refuse(L"'" + text.text + L"' is no number, and " + words.written(beside) + L" is one.");
  text = leaf(Kind::number, std::move(digits));
}

// The advice to write the number in quotes is given where the other side is surely a text and the
// digits are known: PLZ > 50000 suggests '50000'.
[[noreturn]] void refuseOrder(const Expression& number, const Expression& text, const ConditionWords& words) {
  const bool isNumber = !givesTexts(number), isText = !givesNumbers(text);
  const std::wstring digits = isText ? digitsOf(number) : L"";
  words.refuse(words.written(text) + (isText ? L" is a text, and " : L" may be a text, and ") +
               words.written(number) + (isNumber ? L" is a number." : L" may be a number.") +
               (digits.empty() ? L"" : L" To compare letter by letter, write '" + digits + L"'."));
}

}  // namespace

bool isConstant(const Expression& value) {
  // Relies on the order of Kind: what stands before column is written out. An operation is
  // constant if its parts are, as in -5.
  return value.kind < Kind::column ||
         (value.kind == Kind::operation && std::ranges::all_of(value.parts, isConstant));
}

void refuseBytes(const Expression& one, const Expression& other, const ConditionWords& words) {
  const bool isTurned = one.valueType != Type::other;
  const Expression &bytes = isTurned ? other : one, &value = isTurned ? one : other;
  // Also relies on order: types from other onward pass, and so do values whose type is still open.
  if (bytes.valueType != Type::other || value.valueType == Type::open || value.valueType >= Type::other)
    return;
  words.refuse(words.written(bytes) + L" has bytes or shapes, and " + words.written(value) + L" is " +
               (givesNumbers(value) ? L"a number." : L"a text."));
}

void compareNumbers(Expression& one, Expression& other, By by, const ConditionWords& words) {
  // Swaps the sides unless they already are number and text. If they fit neither way, the test
  // below returns and leaves both unchanged.
  const bool isTurned = !givesNumbers(one) || !givesTexts(other);
  Expression &number = isTurned ? other : one, &text = isTurned ? one : other;
  const bool areWritten = isConstant(number) && isConstant(text);
  if (!givesNumbers(number) || !givesTexts(text) || areWritten) return;
  const bool isNumber = !givesTexts(number), isText = !givesNumbers(text);
  if (isNumber && text.kind == Kind::text) return makeNumber(text, number, by, words);
  if (by == By::order) refuseOrder(number, text, words);
  // With PLZ = 01067 the number becomes '01067'. If one side is mixed, neither form would suit
  // each row, so nothing is rewritten.
  if (isNumber && isText) makeText(number);
}

void compareInBothForms(Expression& operation) {
  std::vector<Expression>& parts = operation.parts;
  // Puts the value that varies first, as 5 = coalesce(ZONE, 0) may be written too. With IN it
  // already stands there.
  if (operation.operation != Operator::inList && isConstant(parts[0])) std::swap(parts[0], parts[1]);
  if (!givesNumbers(parts[0]) || !givesTexts(parts[0])) return;
  // The count is taken before the loop adds parts, so that added forms are not converted again.
  const std::size_t count = parts.size();
  for (std::size_t i = 1; i < count; ++i) {
    const bool isText = parts[i].kind == Kind::text;
    const std::wstring digits = isText ? digitsIn(parts[i].text) : digitsOf(parts[i]);
    // coalesce(ZONE, 0) = 5 gets '5' beside 5 and becomes an IN with both. Fields and texts that
    // are no numbers add nothing.
    if (!digits.empty()) parts.push_back(leaf(isText ? Kind::number : Kind::text, digits));
  }
  if (parts.size() == count) return;
  const bool isNegated = operation.operation == Operator::unequal;
  operation.operation = Operator::inList;
  // A <> has to differ from both forms, so it becomes the negation of the whole IN.
  if (isNegated) operation = typed(operationOn({std::move(operation)}, Operator::no));
}

}  // namespace qiro::store
