#include "platform/geodatabase/postgres/comparedtypes.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <sstream>

namespace qiro::store::postgres {
namespace {

using Kind = Expression::Kind;

enum class Type : std::uint8_t { unknown, number, text, other };

// What a value is. A column turns what it is compared with into its own type.
struct Nature {
  Type type = Type::unknown;
  bool isColumn = false;
};

constexpr std::wstring_view functionsOfTexts[] = {
    L"upper", L"lower", L"substr",  L"trim",   L"ltrim",    L"rtrim",    L"hex",         L"char",
    L"date",  L"time",  L"replace", L"typeof", L"datetime", L"strftime", L"group_concat"};
constexpr std::wstring_view functionsOfTheirArguments[] = {L"coalesce", L"nullif", L"min", L"max"};

bool isOneOf(std::span<const std::wstring_view> names, std::wstring_view name) {
  return std::ranges::find(names, name) != names.end();
}

Expression call(const wchar_t* function, Expression argument) {
  Expression result;
  result.kind = Kind::call;
  result.text = function;
  result.parts.push_back(std::move(argument));
  return result;
}

// Written out where it can be: then an index of the column helps.
Expression numberOf(Expression text) {
  if (text.kind != Kind::text) return call(ServerDialect::kNumberIn, std::move(text));
  std::istringstream words(toUtf8(text.text));
  std::string digits, more;
  words >> digits;
  const char* const first = digits.data() + digits.starts_with('+');
  const char* const end = digits.data() + digits.size();
  double value = 0;
  const bool isNumber =
      !(words >> more) && std::from_chars(first, end, value).ptr == end && std::isfinite(value);
  if (!isNumber || first == end) return call(ServerDialect::kBeyondNumbers, std::move(text));
  Expression number;
  number.kind = Kind::number;
  number.text = fromUtf8(std::string_view(first, end));
  return number;
}

Expression textOf(Expression number) {
  Expression result;
  result.kind = Kind::cast;
  result.type = CastType::text;
  result.parts.push_back(std::move(number));
  return result;
}

class Comparisons {
 public:
  explicit Comparisons(const ServerDialect& dialect) : dialect_(dialect) {}

  void fit(Expression& expression) {
    for (Expression& part : expression.parts) fit(part);
    for (Query& query : expression.query) fit(query);
    if (expression.kind != Kind::operation) return;
    std::vector<Expression>& parts = expression.parts;
    switch (expression.operation) {
      case Operator::equal:
      case Operator::unequal:
      case Operator::less:
      case Operator::atMost:
      case Operator::more:
      case Operator::atLeast:
      case Operator::same:
        return fitPair(parts[0], natureOf(parts[0]), parts[1], natureOf(parts[1]));
      case Operator::between:
      case Operator::inList:
        return fitList(expression);
      default:
        return;
    }
  }

 private:
  void fit(Query& query) {
    around_.insert(around_.begin(), query.from.begin(), query.from.end());
    fit(query.where), fit(query.having);
    for (std::vector<Expression>* list : {&query.columns, &query.groups})
      for (Expression& each : *list) fit(each);
    around_.erase(around_.begin(), around_.begin() + static_cast<std::ptrdiff_t>(query.from.size()));
  }

  static bool isMixed(Nature a, Nature b) {
    return (a.type == Type::number && b.type > Type::number) ||
           (b.type == Type::number && a.type > Type::number);
  }

  static void fitPair(Expression& a, Nature ofA, Expression& b, Nature ofB) {
    if (!isMixed(ofA, ofB)) return;
    if (ofB.type == Type::number) return fitPair(b, ofB, a, ofA);
    if (ofB.type == Type::text && ofA.isColumn)
      b = numberOf(std::move(b));
    else if (ofB.type == Type::text && ofB.isColumn)
      a = textOf(std::move(a));
    else
      b = call(ServerDialect::kBeyondNumbers, std::move(b));
  }

  // One value and several others: where they mix, each comparison stands for itself.
  void fitList(Expression& expression) {
    std::vector<Expression>& parts = expression.parts;
    const Nature nature = natureOf(parts[0]);
    const auto isOther = [&](const Expression& part) { return isMixed(nature, natureOf(part)); };
    if (std::none_of(parts.begin() + 1, parts.end(), isOther)) return;
    const bool isRange = expression.operation == Operator::between;
    std::vector<Expression> comparisons;
    for (std::size_t i = 1; i < parts.size(); ++i) {
      Expression value = parts[0], other = parts[i];
      Nature ofOther = natureOf(other);
      ofOther.isColumn = ofOther.isColumn && isRange;  // members of a list do not change the value
      fitPair(value, nature, other, ofOther);
      const Operator compares = !isRange ? Operator::equal : i == 1 ? Operator::atLeast : Operator::atMost;
      comparisons.push_back(operationOn({std::move(value), std::move(other)}, compares));
    }
    expression = operationOn(std::move(comparisons), isRange ? Operator::allOf : Operator::anyOf);
  }

  Nature natureOf(const Expression& expression) const {
    switch (expression.kind) {
      case Kind::number:
      case Kind::truth:
        return {Type::number};
      case Kind::text:
        return {Type::text};
      case Kind::date:
      case Kind::now:
        return {Type::other};
      case Kind::column:
        return natureOf(dialect_.formOf(expression.name, around_));
      case Kind::cast:
        return {expression.type == CastType::text ? Type::text : Type::number, true};
      case Kind::call:
        return {typeOfCall(expression)};
      case Kind::operation:
        return natureOfOperation(expression);
      default:
        return {};
    }
  }

  static Nature natureOf(Form form) {
    switch (form) {
      case Form::boolean:
      case Form::int2:
      case Form::int4:
      case Form::int8:
      case Form::float4:
      case Form::float8:
      case Form::decimal:
        return {Type::number, true};
      case Form::text:
        return {Type::text, true};
      default:
        return {Type::other, true};
    }
  }

  Nature natureOfOperation(const Expression& expression) const {
    switch (expression.operation) {
      case Operator::noCase:
      case Operator::binary:
        return natureOf(expression.parts[0]);
      case Operator::joined:
        return {Type::text};
      default:
        return {expression.operation > Operator::exists ? Type::number : Type::unknown};
    }
  }

  Type typeOfCall(const Expression& expression) const {
    if (isOneOf(functionsOfTexts, expression.text)) return Type::text;
    if (expression.text.starts_with(L"st_")) return Type::unknown;
    if (!isOneOf(functionsOfTheirArguments, expression.text)) return Type::number;
    Type common = natureOf(expression.parts[0]).type;
    for (const Expression& part : expression.parts) {
      if (natureOf(part).type != common) common = Type::unknown;
    }
    return common;
  }

  const ServerDialect& dialect_;
  std::vector<TableUse> around_;  // of the queries that a part stands in
};

}  // namespace

Expression withComparableTypes(Expression condition, const ServerDialect& dialect) {
  Comparisons(dialect).fit(condition);
  return condition;
}

}  // namespace qiro::store::postgres
