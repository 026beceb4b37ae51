/*
 * Brings CASE, coalesce and nullif to one shape, in which conditions and results take turns and
 * the ELSE stands last, so that callers can rework each result by itself. plainChoice builds this
 * shape, and changeResults relies on it. Comparisons that arise on the way are handed to the
 * caller's function, which fits their types.
 */
#include "platform/geodatabase/postgres/choices.h"

#include <algorithm>

namespace qiro::store::postgres {
namespace {

using Kind = Expression::Kind;

Expression nothing() {
  Expression null;
  null.kind = Kind::null;
  return null;
}

}  // namespace

bool isChoice(const Expression& value) {
  // Functions such as min and max also give one of their arguments, but plainChoice has no form
  // for them, so they are no choice here.
  if (value.kind != Kind::call) return value.kind == Kind::choice || value.kind == Kind::match;
  const ConditionFunction& function = functionOf(value);
  return function.givesArgument() && function.gives != Gives::extremeArgument;
}

std::vector<const Expression*> resultsOf(const Expression& choice) {
  std::vector<const Expression*> results = choicesOf(choice);
  std::erase_if(results, [](const Expression* result) { return result->kind == Kind::null; });
  return results;
}

Expression withoutOwnType(Expression value) {
  const bool hasOwn =
      (value.kind == Kind::column || value.kind == Kind::cast) && value.valueType != ValueType::date;
  if (!hasOwn) return value;
  Expression alone;
  alone.kind = Kind::call;
  alone.valueType = value.valueType;
  alone.text = L"coalesce";
  alone.parts.push_back(std::move(value));
  return alone;
}

Expression plainChoice(Expression choice, const std::function<void(Expression&)>& fit) {
  Expression plain;
  plain.kind = Kind::choice;
  const auto when = [&](Expression condition, Expression result) {
    plain.parts.push_back(std::move(condition));
    plain.parts.push_back(std::move(result));
  };
  const auto same = [&](const Expression& a, const Expression& b) {
    Expression comparison = operationOn({a, b}, Operator::equal);
    fit(comparison);
    return comparison;
  };
  std::vector<Expression>& parts = choice.parts;
  if (choice.kind == Kind::choice) {
    plain = std::move(choice);
  } else if (choice.kind == Kind::match) {
    std::size_t i = 1;
    // The value stands first, then pairs. CASE a WHEN 1 THEN x ELSE y has 4 parts: the loop takes
    // 1 and 2 and stops at 3, which is the ELSE.
    for (; i + 1 < parts.size(); i += 2) when(same(parts[0], parts[i]), parts[i + 1]);
    if (i < parts.size()) plain.parts.push_back(parts[i]);
  } else if (functionOf(choice).gives == Gives::firstArgument) {
    // nullif(a, b) becomes CASE WHEN a = b THEN NULL ELSE a END.
    when(same(withoutOwnType(parts[0]), withoutOwnType(parts[1])), nothing());
    plain.parts.push_back(parts[0]);
  } else {
    // coalesce(a, b) becomes CASE WHEN NOT a IS NULL THEN a ELSE b END; the last value needs no
    // test.
    for (std::size_t i = 0; i + 1 < parts.size(); ++i) {
      Expression isNull = operationOn({parts[i]}, Operator::isNull);
      fit(isNull);
      when(operationOn({std::move(isNull)}, Operator::no), parts[i]);
    }
    plain.parts.push_back(parts.back());
  }
  // An even count means that there is no ELSE. changeResults would then take the last result
  // twice.
  if (plain.parts.size() % 2 == 0) plain.parts.push_back(nothing());
  return plain;
}

void changeResults(Expression& choice, const std::function<void(Expression&)>& change) {
  for (std::size_t i = 1; i < choice.parts.size(); i += 2) change(choice.parts[i]);
  change(choice.parts.back());
}

}  // namespace qiro::store::postgres
