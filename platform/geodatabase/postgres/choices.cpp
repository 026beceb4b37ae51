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
  const bool isCall = value.kind == Kind::call && (value.text == L"coalesce" || value.text == L"nullif");
  return isCall || value.kind == Kind::choice || value.kind == Kind::match;
}

std::vector<const Expression*> resultsOf(const Expression& choice) {
  std::vector<const Expression*> results;
  const auto add = [&](const Expression& result) {
    if (result.kind != Kind::null) results.push_back(&result);
  };
  const std::size_t count = choice.parts.size();
  if (choice.kind == Kind::call) {
    for (std::size_t i = 0; i < (choice.text == L"nullif" ? 1 : count); ++i) add(choice.parts[i]);
  } else {
    for (std::size_t i = choice.kind == Kind::match ? 1 : 0; i < count; i += 2)
      add(choice.parts[std::min(i + 1, count - 1)]);
  }
  return results;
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
    for (; i + 1 < parts.size(); i += 2) when(same(parts[0], parts[i]), parts[i + 1]);
    if (i < parts.size()) plain.parts.push_back(parts[i]);
  } else if (choice.text == L"nullif") {
    when(same(parts[0], parts[1]), nothing());
    plain.parts.push_back(parts[0]);
  } else {
    for (std::size_t i = 0; i + 1 < parts.size(); ++i) {
      Expression isNull = operationOn({parts[i]}, Operator::isNull);
      fit(isNull);
      when(operationOn({std::move(isNull)}, Operator::no), parts[i]);
    }
    plain.parts.push_back(parts.back());
  }
  if (plain.parts.size() % 2 == 0) plain.parts.push_back(nothing());
  return plain;
}

void changeResults(Expression& choice, const std::function<void(Expression&)>& change) {
  for (std::size_t i = 1; i < choice.parts.size(); i += 2) change(choice.parts[i]);
  change(choice.parts.back());
}

}  // namespace qiro::store::postgres
