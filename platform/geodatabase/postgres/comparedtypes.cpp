#include "platform/geodatabase/postgres/comparedtypes.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <sstream>

#include "platform/geodatabase/postgres/choices.h"
#include "platform/geodatabase/store/celldate.h"
#include "platform/text/numbers.h"

namespace qiro::store::postgres {
namespace {

using Kind = Expression::Kind;

enum class Type : std::uint8_t { unknown, number, text, date, other };

// What a value is. A column turns what it is compared with into its own type.
struct Nature {
  Type type = Type::unknown;
  bool isColumn = false;
};

constexpr std::wstring_view functionsOfDates[] = {kMoment, kMomentIn, kDaysLater};
// Which turn a number into a text, and a text into a number.
constexpr std::wstring_view functionsOnTexts[] = {L"upper", L"lower", L"substr", L"trim",  L"ltrim",
                                                  L"rtrim", L"hex",   L"length", L"instr", L"replace"};
constexpr std::wstring_view functionsOnNumbers[] = {L"abs", L"round", L"sum", L"avg", L"total"};
constexpr std::wstring_view functionsOfTheirArguments[] = {L"coalesce", L"nullif", L"min", L"max"};

constexpr std::wstring_view functionsOfWholes[] = {
    L"length", L"instr", L"unicode", L"count", ServerDialect::kWholeQuotient, ServerDialect::kNumberOfTruth};
// Whole where the texts that they were made of are.
constexpr std::wstring_view functionsOfNumerals[] = {ServerDialect::kBeginning,
                                                     ServerDialect::kNumeralQuotient};
constexpr Form formsOfWholes[] = {Form::boolean, Form::int2, Form::int4, Form::int8};

template <class List, class T>
bool isOneOf(const List& list, const T& wanted) {
  return std::ranges::find(list, wanted) != std::end(list);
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

Expression castOf(Expression value, CastType type) {
  Expression result;
  result.kind = Kind::cast;
  result.type = type;
  result.parts.push_back(std::move(value));
  return result;
}

class Comparisons {
 public:
  explicit Comparisons(const ServerDialect& dialect) : dialect_(dialect) {}

  void fit(Expression& expression) {
    for (Expression& part : expression.parts) fit(part);
    for (Query& query : expression.query) fit(query);
    if (expression.kind == Kind::cast) return fitCast(expression);
    // Where types meet, the server would bring numbers to the precision of a column.
    const bool meetsOthers = expression.kind == Kind::call || expression.kind == Kind::choice ||
                             (expression.kind == Kind::operation && expression.operation == Operator::inList);
    for (std::size_t i = 0; meetsOthers && i < expression.parts.size(); ++i) {
      if (isSingle(expression.parts[i]))
        expression.parts[i] = castOf(std::move(expression.parts[i]), CastType::real);
    }
    if (isMixedChoice(expression))
      expression = plainChoice(std::move(expression), [&](Expression& each) { fitOperation(each); });
    if (expression.kind == Kind::call) fitCall(expression);
    if (expression.kind == Kind::call && (expression.text == L"min" || expression.text == L"max"))
      return inOrderOfLetters(expression.parts);
    if (expression.kind == Kind::operation) fitOperation(expression);
  }

  void fit(std::vector<OrderTerm>& order) {
    for (OrderTerm& term : order) {
      fit(term.value);
      if (isMixedChoice(term.value)) term.value = textOf(std::move(term.value));
      inOrderOfLetters({&term.value, 1});
    }
  }

 private:
  // Its operands fit already.
  void fitOperation(Expression& expression) {
    if (fitMoments(expression)) return;
    std::vector<Expression>& parts = expression.parts;
    const auto mixed =
        std::ranges::find_if(parts, [&](const Expression& part) { return isMixedChoice(part); });
    if (mixed != parts.end() && compares(expression.operation)) return compareApart(expression, *mixed);
    switch (expression.operation) {
      case Operator::equal:
      case Operator::unequal:
      case Operator::same:
        return fitPair(parts[0], natureOf(parts[0]), parts[1], natureOf(parts[1]));
      case Operator::less:
      case Operator::atMost:
      case Operator::more:
      case Operator::atLeast:
        fitPair(parts[0], natureOf(parts[0]), parts[1], natureOf(parts[1]));
        return inOrderOfLetters(parts);
      case Operator::add:
      case Operator::subtract:
      case Operator::multiply:
      case Operator::divide:
        return fitArithmetic(expression);
      case Operator::minus:
        parts[0] = numberAtBeginning(std::move(parts[0]));
        return;
      case Operator::joined:
        for (Expression& part : parts) part = textOf(std::move(part));
        return;
      case Operator::like:
      case Operator::glob:
        parts[0] = textOf(std::move(parts[0]));
        return;
      case Operator::remainder:
      case Operator::bitAnd:
      case Operator::bitOr:
      case Operator::shiftLeft:
      case Operator::shiftRight:
      case Operator::bitNot:
        for (Expression& part : parts) part = castOf(std::move(part), CastType::integer), fitCast(part);
        return;
      case Operator::between:
      case Operator::inList:
        return fitList(expression);
      default:
        return;
    }
  }

  static bool compares(Operator operation) {
    return operation >= Operator::equal && operation <= Operator::inList && operation != Operator::like &&
           operation != Operator::glob;
  }
  void compareApart(Expression& comparison, Expression& mixed) {
    Expression choice = std::exchange(mixed, {});
    const std::ptrdiff_t at = &mixed - comparison.parts.data();
    changeResults(choice, [&](Expression& result) {
      Expression own = comparison;
      own.parts[static_cast<std::size_t>(at)] = std::move(result);
      fitOperation(own);
      result = call(ServerDialect::kNumberOfTruth, std::move(own));
    });
    comparison = std::move(choice);
  }

  // Whether it is a number in one row and a text or a date in another.
  bool isMixedChoice(const Expression& value) const {
    if (!isChoice(value)) return false;
    const std::vector<Expression>& parts = value.parts;
    const auto results = resultsOf(value);
    const auto differs = [&](const Expression& a, const Expression& b) {
      return isMixed(natureOf(a), natureOf(b));
    };
    if (value.kind == Kind::call && value.text == L"nullif") return differs(parts[0], parts[1]);
    for (std::size_t i = 1; value.kind == Kind::match && i + 1 < parts.size(); i += 2)
      if (differs(parts[0], parts[i])) return true;
    return std::ranges::any_of(
        results, [&](const Expression* each) { return differs(*results[0], *each) || isMixedChoice(*each); });
  }

  // Indexes have the database's order: for equality these columns are left as they are.
  void inOrderOfLetters(std::span<Expression> values) const {
    for (const Expression& value : values) {
      if (natureOf(value).type != Type::text) return;
    }
    values[0] = operationOn({std::move(values[0])}, Operator::binary);
  }

  static bool isTruth(const Expression& value) {
    return value.kind == Kind::operation && value.operation <= Operator::exists;
  }
  Expression numberAtBeginning(Expression value) const {
    if (isTruth(value)) return call(ServerDialect::kNumberOfTruth, std::move(value));
    return natureOf(value).type == Type::text ? call(ServerDialect::kBeginning, std::move(value)) : value;
  }
  // As files write it. Numbers with a point show it, also where nothing stands behind.
  Expression textOf(Expression value) const {
    if (isMixedChoice(value)) {
      changeResults(value, [&](Expression& each) { each = castOf(textOf(std::move(each)), CastType::text); });
      return value;
    }
    const Type type = natureOf(value).type;
    const Form form = value.kind == Kind::column ? dialect_.formOf(value.name, around_) : Form::other;
    const bool isDay = form == Form::day;
    if (form == Form::uuid) return call(kGuidIn, std::move(value));
    if (type == Type::date) return call(isDay ? ServerDialect::kTextOfDay : kTextOfMoment, std::move(value));
    const bool isReal = type == Type::number && !isWhole(value);
    return isReal ? call(ServerDialect::kTextOfReal, std::move(value)) : value;
  }

  void fitCall(Expression& expression) const {
    std::vector<Expression>& parts = expression.parts;
    if (expression.text == L"typeof" && parts.size() == 1) return fitTypeOf(expression);
    if (parts.empty()) return;
    if (expression.text == kMoment) {
      const Form form = dialect_.formOf(parts[0].name, around_);
      Expression field = parts[0];
      if (form == Form::day) expression = std::move(field);  // has no milliseconds
      if (form == Form::moment && parts.size() == 2)
        parts.pop_back();  // nor a zone that a written one could meet
      return;
    }
    if (isOneOf(functionsOnTexts, expression.text)) parts[0] = textOf(std::move(parts[0]));
    if (isOneOf(functionsOnNumbers, expression.text)) parts[0] = numberAtBeginning(std::move(parts[0]));
  }

  // As files keep the value.
  void fitTypeOf(Expression& expression) const {
    const Expression value = expression.parts[0];
    const auto word = [](const wchar_t* text) {
      Expression result;
      result.kind = Kind::text;
      result.text = text;
      return result;
    };
    const Type type = natureOf(value).type;
    if (type == Type::unknown) return;
    expression.kind = Kind::choice;
    expression.parts = {operationOn({value}, Operator::isNull), word(L"null"),
                        word(type == Type::number  ? isWhole(value) ? L"integer" : L"real"
                             : type == Type::other ? L"blob"
                                                   : L"text")};
  }

  // The number that a text begins with.
  void fitCast(Expression& cast) const {
    Expression& value = cast.parts[0];
    if (cast.type == CastType::text || natureOf(value).type == Type::date) value = textOf(std::move(value));
    if (cast.type != CastType::text && natureOf(value).type == Type::text)
      value =
          call(cast.type == CastType::integer ? ServerDialect::kWholeBeginning : ServerDialect::kBeginning,
               std::move(value));
  }

  void fitArithmetic(Expression& expression) const {
    std::vector<Expression>& parts = expression.parts;
    for (Expression& part : parts) part = numberAtBeginning(std::move(part));
    if (!isWhole(parts[0], true) || !isWhole(parts[1], true)) return fitRange(expression);
    if (expression.operation == Operator::divide) {
      const bool areWhole = isWhole(parts[0]) && isWhole(parts[1]);
      Expression quotient = call(areWhole ? ServerDialect::kWholeQuotient : ServerDialect::kNumeralQuotient,
                                 std::move(parts[0]));
      quotient.parts.push_back(std::move(parts[1]));
      expression = std::move(quotient);
    } else if (parts[0].kind != Kind::number || parts[1].kind != Kind::number) {
      parts[0] = castOf(std::move(parts[0]), CastType::numeric);
    }
  }

  void fitRange(Expression& expression) const {
    const std::vector<Expression>& parts = expression.parts;
    const bool isProduct = expression.operation == Operator::multiply;
    const bool mayBeEndless = isProduct ? !isModest(parts[0]) && !isModest(parts[1]) : !isModest(parts[1]);
    if (!mayBeEndless || (!isProduct && expression.operation != Operator::divide)) return;
    expression.kind = Kind::call;
    expression.text = isProduct ? ServerDialect::kProduct : ServerDialect::kQuotient;
  }
  // A number that leads out of the range of numbers only where others stand at its end.
  static bool isModest(const Expression& value) {
    constexpr double small = 1e-9, large = 1e9;
    if (value.kind != Kind::number) return false;
    const double number = std::abs(leadingNumber(value.text.c_str()));
    return number == 0 || (number >= small && number <= large);
  }

  // Whether division cuts off what is behind the point. Of a text that only its row can tell: `orNumeral`
  // counts it.
  bool isWhole(const Expression& value, bool orNumeral = false) const {
    const auto areAll = [&](std::size_t first, std::size_t step) {
      for (std::size_t i = first; i < value.parts.size(); i += step) {
        if (value.parts[i].kind != Kind::null && !isWhole(value.parts[i], orNumeral)) return false;
      }
      return true;
    };
    switch (value.kind) {
      case Kind::number:
        return value.text.find_first_of(L".eE") == std::wstring::npos;
      case Kind::truth:
        return true;
      case Kind::column:
        return isOneOf(formsOfWholes, dialect_.formOf(value.name, around_));
      case Kind::cast:
        return value.type == CastType::integer || (value.type == CastType::numeric && areAll(0, 1));
      case Kind::operation:
        return value.operation > Operator::exists && value.operation != Operator::joined && areAll(0, 1);
      case Kind::call:
        if (value.text == L"abs") return isWhole(value.parts[0]);  // of a text it is never whole
        return isOneOf(functionsOfWholes, value.text) ||
               (orNumeral && isOneOf(functionsOfNumerals, value.text)) ||
               ((isOneOf(functionsOfTheirArguments, value.text) || value.text == L"sum") && areAll(0, 1));
      case Kind::choice:
      case Kind::match:
        return std::ranges::all_of(resultsOf(value),
                                   [&](const Expression* each) { return isWhole(*each, orNumeral); });
      default:
        return false;
    }
  }

  void fit(Query& query) {
    around_.insert(around_.begin(), query.from.begin(), query.from.end());
    fit(query.where), fit(query.having);
    for (std::vector<Expression>* list : {&query.columns, &query.groups})
      for (Expression& each : *list) fit(each);
    fit(query.order);
    around_.erase(around_.begin(), around_.begin() + static_cast<std::ptrdiff_t>(query.from.size()));
  }

  bool isSingle(const Expression& value) const {
    return value.kind == Kind::column && dialect_.formOf(value.name, around_) == Form::float4;
  }

  static bool isMixed(Nature a, Nature b) {
    const auto has = [&](Type one, auto isOther) {
      return (a.type == one && isOther(b.type)) || (b.type == one && isOther(a.type));
    };
    return has(Type::number, [](Type type) { return type > Type::number; }) ||
           has(Type::date, [](Type type) { return type == Type::text; });
  }

  // Servers keep microseconds, cells do not: a moment is all of its millisecond. Written so, an index serves.
  bool fitMoments(Expression& comparison) const {
    const std::vector<Expression>& parts = comparison.parts;
    const bool isTurned = parts.size() == 2 && parts[0].kind == Kind::date;
    const std::size_t value = isTurned ? 1 : 0;
    if (parts.size() < 2 || parts[value].kind != Kind::call || parts[value].text != kMoment) return false;
    if (std::ranges::count(parts, Kind::date, &Expression::kind) + 1 != std::ssize(parts)) return false;
    const Expression field = parts[value].parts[0], date = parts[1 - value];
    // With a zone it is a plain text: the server reads it by the type of the field. Now is a moment for all the
    // world, also beside a clock of the server.
    const auto asField = [](Expression moment) {
      const bool isNow = moment.source == DateSource::now;
      if (!zoneIn(toUtf8(moment.text)).empty()) moment.kind = Kind::text;
      return isNow ? call(ServerDialect::kWithZone, std::move(moment)) : moment;
    };
    const auto from = [&](const Expression& first) {
      return operationOn({field, asField(first)}, Operator::atLeast);
    };
    const auto until = [&](const Expression& end) {
      return operationOn({field, asField(end)}, Operator::less);
    };
    const auto behind = [&](Expression moment) {
      moment.text = fromUtf8(laterBy(toUtf8(moment.text), 1));
      return moment;
    };
    const auto within = [&](const Expression& first, const Expression& last) {
      return operationOn({from(first), until(behind(last))}, Operator::allOf);
    };
    switch (comparison.operation) {
      case Operator::equal:
        return comparison = within(date, date), true;
      case Operator::unequal:
        return comparison = operationOn({within(date, date)}, Operator::no), true;
      case Operator::less:
        return comparison = isTurned ? from(behind(date)) : until(date), true;
      case Operator::atMost:
        return comparison = isTurned ? from(date) : until(behind(date)), true;
      case Operator::more:
        return comparison = isTurned ? until(date) : from(behind(date)), true;
      case Operator::atLeast:
        return comparison = isTurned ? until(behind(date)) : from(date), true;
      case Operator::between:
        return comparison = within(date, parts[2]), true;
      case Operator::inList: {
        std::vector<Expression> members;
        for (std::size_t i = 1; i < parts.size(); ++i) members.push_back(within(parts[i], parts[i]));
        return comparison = operationOn(std::move(members), Operator::anyOf), true;
      }
      default:
        return false;
    }
  }

  void fitPair(Expression& a, Nature ofA, Expression& b, Nature ofB) const {
    if (isTruth(a) && ofB.type == Type::number) a = numberAtBeginning(std::move(a));
    if (isTruth(b) && ofA.type == Type::number) b = numberAtBeginning(std::move(b));
    if (!isMixed(ofA, ofB)) return;
    // What is a date in one row and another text in the next.
    if (ofA.type == Type::date && ofB.type == Type::text) return void(a = textOf(std::move(a)));
    if (ofB.type == Type::date && ofA.type == Type::text) return void(b = textOf(std::move(b)));
    if (ofB.type == Type::number) return fitPair(b, ofB, a, ofA);
    if (ofB.type == Type::text && ofA.isColumn)
      b = numberOf(std::move(b));
    else if (ofB.type == Type::text && ofB.isColumn)
      a = castOf(std::move(a), CastType::text);
    else
      b = call(ServerDialect::kBeyondNumbers, std::move(b));
  }

  // One value and several others: where they mix, each comparison stands for itself.
  void fitList(Expression& expression) {
    std::vector<Expression>& parts = expression.parts;
    const Nature nature = natureOf(parts[0]);
    const auto isOther = [&](const Expression& part) { return isMixed(nature, natureOf(part)); };
    const bool isRange = expression.operation == Operator::between;
    if (std::none_of(parts.begin() + 1, parts.end(), isOther)) {
      if (isRange) inOrderOfLetters(parts);
      return;
    }
    std::vector<Expression> comparisons;
    for (std::size_t i = 1; i < parts.size(); ++i) {
      Expression value = parts[0], other = parts[i];
      Nature ofOther = natureOf(other);
      ofOther.isColumn = ofOther.isColumn && isRange;  // members of a list do not change the value
      fitPair(value, nature, other, ofOther);
      const Operator compares = !isRange ? Operator::equal : i == 1 ? Operator::atLeast : Operator::atMost;
      comparisons.push_back(operationOn({std::move(value), std::move(other)}, compares));
      if (isRange) inOrderOfLetters(comparisons.back().parts);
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
        return {Type::date};
      case Kind::column:
        return natureOf(dialect_.formOf(expression.name, around_));
      case Kind::cast:
        return {expression.type == CastType::text ? Type::text : Type::number, true};
      case Kind::call:
        return {typeOfCall(expression)};
      case Kind::operation:
        return natureOfOperation(expression);
      case Kind::choice:
      case Kind::match:
        return {typeOfChoice(expression)};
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
      case Form::day:
      case Form::moment:
      case Form::zoned:
        return {Type::date, true};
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
    if (answersText(expression.text) || expression.text == ServerDialect::kTextOfReal ||
        expression.text == ServerDialect::kTextOfDay)
      return Type::text;
    if (isOneOf(functionsOfDates, expression.text)) return Type::date;
    if (expression.text.starts_with(L"st_")) return Type::unknown;
    if (!isOneOf(functionsOfTheirArguments, expression.text)) return Type::number;
    Type common = natureOf(expression.parts[0]).type;
    for (const Expression& part : expression.parts) {
      if (natureOf(part).type != common) common = Type::unknown;
    }
    return common;
  }

  // That of all its results, where they share one.
  Type typeOfChoice(const Expression& choice) const {
    const auto results = resultsOf(choice);
    const Type first = results.empty() ? Type::unknown : natureOf(*results[0]).type;
    const bool areAlike =
        std::ranges::all_of(results, [&](const Expression* each) { return natureOf(*each).type == first; });
    return areAlike ? first : Type::unknown;
  }

  const ServerDialect& dialect_;
  std::vector<TableUse> around_;  // of the queries that a part stands in
};

}  // namespace

Expression withMeaningOfFiles(Expression condition, const ServerDialect& dialect) {
  Comparisons(dialect).fit(condition);
  return condition;
}
std::vector<OrderTerm> withMeaningOfFiles(std::vector<OrderTerm> order, const ServerDialect& dialect) {
  Comparisons(dialect).fit(order);
  return order;
}

}  // namespace qiro::store::postgres
