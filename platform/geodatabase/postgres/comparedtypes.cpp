/*
 * Rewrites conditions and orders so that a server with strict types finds what files find, where
 * numbers, texts and truths meet freely. Comparisons works from the parts to the whole: fit
 * settles the parts, works out the type of the whole and hands it to the function for its kind,
 * which counts on operands that fit already. Where a choice gives different types, the operation
 * around it moves into each result. The types of columns come from the dialect and from around_,
 * the tables of the queries being walked, which within keeps up to date.
 */
#include "platform/geodatabase/postgres/comparedtypes.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <sstream>

#include "platform/geodatabase/postgres/choices.h"
#include "platform/geodatabase/postgres/comparedmoments.h"
#include "platform/text/numbers.h"

namespace qiro::store::postgres {
namespace {

using Kind = Expression::Kind;

using Type = ValueType;

constexpr Form formsOfWholes[] = {Form::boolean, Form::int2, Form::int4, Form::int8};

template <class List, class T>
bool isOneOf(const List& list, const T& wanted) {
  return std::ranges::find(list, wanted) != std::end(list);
}

Expression call(const wchar_t* function, Expression argument, Type type = Type::number) {
  Expression result;
  result.kind = Kind::call;
  result.valueType = type;
  result.text = function;
  result.parts.push_back(std::move(argument));
  return result;
}

// A truth is a number in files, so comparing the two mixes nothing.
bool isNumber(Type type) { return type == Type::number || type == Type::truth; }
bool isKnown(Type type) { return type != Type::open && type != Type::mixed; }
bool areMixed(const Expression& one, const Expression& other) {
  const Type a = one.valueType, b = other.valueType;
  // Where the type is open nothing can be decided here, and a mixed one is handled by
  // isMixedChoice. Of the known types a number mixes with all that are none, and among those only
  // a date and a text mix.
  if (!isKnown(a) || !isKnown(b)) return false;
  return isNumber(a) != isNumber(b) || (a == Type::date && b == Type::text) ||
         (a == Type::text && b == Type::date);
}

// A column turns what it is compared with into its own type.
bool hasOwnType(const Expression& value) {
  if (value.kind == Kind::query) {
    const std::vector<Expression>& columns = value.query.front().columns;
    return !columns.empty() && hasOwnType(columns.front());
  }
  // Operators from noCase on are looked through to the value that they stand on. This leans on
  // their place in Operator, as do the other tests by range in this code.
  const bool isOrdered = value.kind == Kind::operation && value.operation >= Operator::noCase;
  return value.kind == Kind::column || value.kind == Kind::cast || (isOrdered && hasOwnType(value.parts[0]));
}

bool isCondition(const Expression& value) {
  return value.kind == Kind::operation && value.operation <= Operator::exists;
}
// Whether a part stands where conditions belong, and not their numbers.
bool asksCondition(const Expression& whole, std::size_t part) {
  // Conditions stand at even places, but the last part may be the ELSE: of 5 parts 0 and 2 are
  // conditions, and 4 is a result.
  if (whole.kind == Kind::choice) return part % 2 == 0 && part + 1 < whole.parts.size();
  return whole.kind == Kind::operation && whole.operation <= Operator::no;
}
void makeNumber(Expression& value) {
  if (isCondition(value)) value = call(ServerDialect::kNumberOfTruth, std::move(value));
}

// Written out where it can be: then an index of the column helps.
Expression numberOf(Expression text) {
  if (text.kind != Kind::text) return call(ServerDialect::kNumberIn, std::move(text));
  std::istringstream words(toUtf8(text.text));
  std::string digits, more;
  words >> digits;
  // from_chars takes no plus sign, so it is skipped.
  const char* const first = digits.data() + digits.starts_with('+');
  const char* const end = digits.data() + digits.size();
  double value = 0;
  // The whole text has to be one number: " +5 " gives 5, while "5 km" has a second word and
  // "12abc" ends too early. Words such as "inf" are read as numbers too, and isfinite turns them
  // away.
  const bool isNumber =
      !(words >> more) && std::from_chars(first, end, value).ptr == end && std::isfinite(value);
  // For an empty text from_chars also stops at the end, so it takes the second test to refuse it.
  if (!isNumber || first == end) return call(ServerDialect::kBeyondNumbers, std::move(text));
  Expression number;
  number.kind = Kind::number;
  number.text = fromUtf8(std::string_view(first, end));
  return typed(std::move(number));
}

Expression castOf(Expression value, CastType type) {
  Expression result;
  result.kind = Kind::cast;
  result.type = type;
  result.parts.push_back(std::move(value));
  return typed(std::move(result));
}

// What is chosen stands in a choice several times: nested ones would grow without end.
void refuseLarge(const Expression& choice) {
  constexpr int most = 10'000;
  int parts = 0;
  // Counts nested parts too, since it is the nesting that multiplies them.
  forEachPart(choice, [&](const Expression&) { ++parts; });
  if (parts > most) throw Failure{E_INVALIDARG, L"The condition chooses among too many values for a server."};
}

class Comparisons {
 public:
  explicit Comparisons(const ServerDialect& dialect) : dialect_(dialect) {}

  // Also for the outermost condition: a bare value there has to become a truth, just as below AND
  // or NOT.
  void fitCondition(Expression& condition) {
    fit(condition);
    makeTruth(condition);
  }

  void fit(Expression& expression, bool asksRows = false) {
    if (expression.kind == Kind::column) return fitColumn(expression);
    // Has to come before the parts are fitted: that turns TRUE into the number 1, and IS TRUE
    // could no longer be told from a comparison with 1.
    fitTrue(expression);
    for (std::size_t i = 0; i < expression.parts.size(); ++i) {
      fit(expression.parts[i], asksRowsOf(expression, i));
      // Asked after each part and not once at the end, so that growth is stopped before the next
      // level multiplies it.
      if (expression.parts[i].kind == Kind::choice) refuseLarge(expression.parts[i]);
      asksCondition(expression, i) ? makeTruth(expression.parts[i]) : makeNumber(expression.parts[i]);
    }
    for (Query& query : expression.query) fit(query, asksRows);
    // Fitting may have given the parts other types, so that of the whole is worked out anew.
    // Columns have left already and keep what fitColumn gave them.
    expression.valueType = valueTypeOf(expression);
    if (expression.kind == Kind::cast) return fitCast(expression);
    // Where types meet, the server would bring numbers to the precision of a column.
    const bool meetsOthers = expression.kind == Kind::call || expression.kind == Kind::choice ||
                             (expression.kind == Kind::operation && expression.operation == Operator::inList);
    for (std::size_t i = 0; meetsOthers && i < expression.parts.size(); ++i) {
      if (isSingle(expression.parts[i]))
        expression.parts[i] = castOf(std::move(expression.parts[i]), CastType::real);
    }
    // From here on a mixed choice is plain, which compareApart and textOf count on.
    if (isMixedChoice(expression))
      expression = typed(plainChoice(std::move(expression), [&](Expression& each) { fitOperation(each); }));
    if (isUnevenExtreme(expression)) {
      // The comparisons in the result have been fitted while it was built, so nothing below may
      // touch it again.
      expression = plainExtreme(std::move(expression));
      return;
    }
    if (expression.kind == Kind::call) fitCall(expression);
    // fitCall may have put a column or a choice in place of the call, so the kind is asked again
    // before functionOf sees it.
    if (expression.kind == Kind::call && functionOf(expression).gives == Gives::extremeArgument)
      return inOrderOfLetters(expression.parts);
    if (expression.kind == Kind::operation) fitOperation(expression);
  }

  void fit(std::vector<OrderTerm>& order) {
    for (OrderTerm& term : order) {
      fit(term.value);
      makeNumber(term.value);
      // A server sorts by one type for all rows, so a value that is a number in one row and a text
      // in another is sorted by its text.
      if (isMixedChoice(term.value)) term.value = textOf(std::move(term.value));
      inOrderOfLetters({&term.value, 1});
    }
  }

 private:
  // In files TRUE is the number 1, and "5 IS TRUE" asks whether 5 counts as true.
  static void fitTrue(Expression& expression) {
    const auto isTrue = [](const Expression& value) { return equalNoCase(value.text, L"TRUE"); };
    if (expression.kind == Kind::truth) {
      expression.text = isTrue(expression) ? L"1" : L"0";
      expression.kind = Kind::number;
    }
    std::vector<Expression>& parts = expression.parts;
    if (expression.operation != Operator::same || parts.size() != 2 || parts[1].kind != Kind::truth) return;
    // 5 IS TRUE becomes (NOT 5) IS FALSE. Below NOT the 5 is taken as a truth, NOT gives 0, and
    // the two sides agree. For NULL the left side stays null, so the answer is no, as it should be
    // for IS TRUE.
    parts[0] = typed(operationOn({std::move(parts[0])}, Operator::no));
    parts[1].text = isTrue(parts[1]) ? L"FALSE" : L"TRUE";
  }
  // Where a condition belongs, a value counts by its number.
  void makeTruth(Expression& value) {
    // Kind::none is a clause that is not there, such as a missing WHERE, and has to stay so.
    if (value.kind != Kind::none && !isCondition(value)) value = taken(std::move(value), Takes::beginning);
  }

  // Its operands fit already.
  void fitOperation(Expression& expression) {
    // Comes first, because the ranges that it makes need no further fitting, while fitPair would
    // turn the column into a text beside a text.
    if (fitMoments(expression)) return;
    std::vector<Expression>& parts = expression.parts;
    const auto mixed =
        std::ranges::find_if(parts, [&](const Expression& part) { return isMixedChoice(part); });
    // One mixed operand is taken apart at a time. The copies come back to this function, which
    // finds the next one.
    if (mixed != parts.end() && compares(expression.operation)) return compareApart(expression, *mixed);
    if (mixed != parts.end() && computes(expression.operation)) return computeApart(expression, *mixed);
    const auto partlyWhole =
        std::ranges::find_if(parts, [&](const Expression& part) { return isWholeInSomeRows(part); });
    // Only division depends on whether its operands are whole: 3 / 2 is 1, and 3.0 / 2 is 1.5. So
    // it has to be done for each result by itself.
    if (partlyWhole != parts.end() && expression.operation == Operator::divide)
      return computeApart(expression, *partlyWhole);
    switch (expression.operation) {
      case Operator::equal:
      case Operator::unequal:
      case Operator::same:
      case Operator::inQuery:
        return fitPair(parts[0], parts[1]);
      case Operator::less:
      case Operator::atMost:
      case Operator::more:
      case Operator::atLeast:
        // First the types, then the order of letters: fitPair may make a text of a number, and
        // only texts get that order.
        fitPair(parts[0], parts[1]);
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
        // These casts are new and have not been through fit, so fitCast is called here. It has a
        // text read by the number at its beginning, where a bare cast would fail on '12abc'.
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
    return operation >= Operator::equal && operation <= Operator::inQuery && operation != Operator::like &&
           operation != Operator::glob;
  }
  void compareApart(Expression& comparison, Expression& mixed) {
    // Takes the choice out and leaves an empty part in its place, so that the copies below do not
    // carry the whole choice along. Its position is kept as a number, since the reference points
    // into the comparison and not into the copies.
    Expression choice = std::exchange(mixed, {});
    const std::ptrdiff_t at = &mixed - comparison.parts.data();
    changeResults(choice, [&](Expression& result) {
      Expression own = comparison;
      own.parts[static_cast<std::size_t>(at)] = withoutOwnType(std::move(result));
      fitOperation(own);
      // The results of a CASE are values here, so each truth becomes a number. Where a condition
      // is wanted, makeTruth turns the whole back.
      result = call(ServerDialect::kNumberOfTruth, std::move(own));
    });
    comparison = std::move(choice);
  }

  static bool computes(Operator operation) {
    return operation >= Operator::add && operation <= Operator::bitNot && operation != Operator::joined;
  }
  void computeApart(Expression& operation, Expression& chosen) {
    const std::ptrdiff_t at = &chosen - operation.parts.data();
    // Unlike in compareApart the choice need not be mixed, and so may not be plain yet.
    // coalesce(N, 1.5) / 2 becomes CASE WHEN NOT N IS NULL THEN N / 2 ELSE 1.5 / 2 END: with N = 3
    // that is 1, and without N it is 0.75.
    Expression choice = plain(std::exchange(chosen, {}));
    changeResults(choice, [&](Expression& result) {
      Expression own = operation;
      own.parts[static_cast<std::size_t>(at)] = std::move(result);
      own.valueType = Type::number;
      fitOperation(own);
      result = std::move(own);
    });
    operation = typed(std::move(choice));
  }
  Expression plain(Expression choice) {
    return plainChoice(std::move(choice), [&](Expression& each) { fitOperation(each); });
  }

  // In files the least of a number and a text is the number, and that of 1 and 1.5 is whole. On a server all of them have
  // one type.
  bool isUnevenExtreme(const Expression& value) {
    constexpr std::size_t most = 4;  // each makes three times as much of those before it
    const std::vector<Expression>& parts = value.parts;
    if (value.kind != Kind::call || functionOf(value).gives != Gives::extremeArgument) return false;
    // With one argument it is the extreme of all rows and not of its arguments. Longer lists are
    // left to the server: with 4 the first argument already stands in the result 27 times.
    if (parts.size() < 2 || parts.size() > most) return false;
    const auto isOther = [&](const Expression& part) {
      return areMixed(parts[0], part) || isMixedChoice(part) ||
             (isNumber(part.valueType) && isWhole(part) != isWhole(parts[0]));
    };
    return std::ranges::any_of(parts, isOther);
  }
  Expression plainExtreme(Expression extreme) {
    // On a tie min takes the later value and max keeps the earlier one, which shows where 1 and
    // 1.0 meet.
    const Operator isBetter = extreme.text == L"min" ? Operator::atMost : Operator::more;
    const auto fitted = [&](std::vector<Expression> parts, Operator operation) {
      Expression result = operationOn(std::move(parts), operation);
      fitOperation(result);
      return result;
    };
    Expression best = std::move(extreme.parts[0]);
    for (std::size_t i = 1; i < extreme.parts.size(); ++i) {
      const Expression& next = extreme.parts[i];
      Expression choice, nothing;
      choice.kind = Kind::choice, nothing.kind = Kind::null;
      // min(a, b) becomes CASE WHEN a IS NULL OR b IS NULL THEN NULL WHEN b <= a THEN b ELSE a
      // END, and this is the `a` of the next turn. The test for NULL is needed because the
      // server's own functions for this pass over NULL.
      choice.parts = {
          operationOn({fitted({best}, Operator::isNull), fitted({next}, Operator::isNull)}, Operator::anyOf),
          nothing, fitted({withoutOwnType(next), withoutOwnType(best)}, isBetter), next, best};
      best = typed(std::move(choice));
    }
    return best;
  }

  // Whether it is a number in one row and a text or a date in another.
  static bool isMixedChoice(const Expression& value) {
    if (!isChoice(value)) return false;
    const std::vector<Expression>& parts = value.parts;
    const auto results = resultsOf(value);
    if (value.kind == Kind::call && functionOf(value).gives == Gives::firstArgument)
      return areMixed(parts[0], parts[1]) || isMixedChoice(parts[0]) || isMixedChoice(parts[1]);
    for (std::size_t i = 1; value.kind == Kind::match && i + 1 < parts.size(); i += 2)
      if (areMixed(parts[0], parts[i])) return true;
    // With no result but NULL the list is empty, and its first member is not touched.
    return std::ranges::any_of(results, [&](const Expression* each) {
      return areMixed(*results[0], *each) || isMixedChoice(*each);
    });
  }

  // Indexes have the database's order: for equality these columns are left as they are.
  static void inOrderOfLetters(std::span<Expression> values) {
    for (const Expression& value : values) {
      if (value.valueType != Type::text) return;
    }
    // One operand is enough: an order that is stated for one side holds for the whole comparison.
    values[0] = typed(operationOn({std::move(values[0])}, Operator::binary));
  }

  Expression numberAtBeginning(Expression value) {
    // Open and mixed types pass unchanged, as nothing is known yet about how to read them.
    const bool isOther = isKnown(value.valueType) && !isNumber(value.valueType);
    return isOther ? call(ServerDialect::kBeginning, textOf(std::move(value))) : value;
  }
  // As files write it. Numbers with a point show it, also where nothing stands behind.
  Expression textOf(Expression value) {
    if (value.kind == Kind::query) {
      change(value, [&](Expression found) { return textOf(std::move(found)); });
      return value;
    }
    // coalesce(2, 1.5) has to give '2' in one row and '1.5' in another. As one number the server
    // would write both with decimals, so each result is turned into text by itself, and the casts
    // give all of them the same type.
    if (isWholeInSomeRows(value))
      value = plainChoice(std::move(value), [&](Expression& each) { fitOperation(each); });
    else if (!isMixedChoice(value))
      return textOfOne(std::move(value));
    changeResults(value, [&](Expression& each) { each = castOf(textOf(std::move(each)), CastType::text); });
    return typed(std::move(value));
  }
  Expression textOfOne(Expression value) {
    const auto as = [&](const wchar_t* function) { return call(function, std::move(value), Type::text); };
    if (value.valueType == Type::guid) return as(kGuidIn);
    const bool isDay = value.kind == Kind::column && dialect_.formOf(value.name, around_) == Form::day;
    if (value.valueType == Type::date) return as(isDay ? ServerDialect::kTextOfDay : kTextOfMoment);
    if (!isNumber(value.valueType) || isWhole(value)) return value;
    // Whole numbers were left to the server's own writing above. Of a number read from a text only
    // the row can tell whether it is whole, so that has a function of its own.
    return as(isWhole(value, true) ? ServerDialect::kTextOfNumeral : ServerDialect::kTextOfReal);
  }

  void fitCall(Expression& expression) {
    std::vector<Expression>& parts = expression.parts;
    // Before the arguments are taken, since that may change the very type that is asked for.
    if (expression.text == L"typeof" && parts.size() == 1) return fitTypeOf(expression);
    if (parts.empty()) return;
    if (expression.text == kMoment) {
      const Form form = dialect_.formOf(parts[0].name, around_);
      // A copy, since the part lives in the expression that is about to be overwritten.
      Expression field = parts[0];
      if (form == Form::day) expression = std::move(field);  // has no milliseconds
      if (form == Form::moment && parts.size() == 2)
        parts.pop_back();  // nor a zone that a written one could meet
      return;
    }
    if (expression.text == kClockIn && parts[0].valueType == Type::date) {
      expression = Expression(parts[0]);
      return;
    }
    const ConditionFunction& function = functionOf(expression);
    // A function over rows has to see all of them together, so it cannot move into the results of
    // a choice.
    const bool isWholeOfWhole = function.gives == Gives::wholeOfWhole && !function.isOverRows;
    if (isWholeOfWhole && (isMixedChoice(parts[0]) || isWholeInSomeRows(parts[0])))
      return applyApart(expression);
    for (std::size_t i = 0; i < parts.size(); ++i) parts[i] = taken(std::move(parts[i]), function.taken(i));
    // floor('5') is a whole number, and floor('5.5') is 5.0.
    if (isWholeOfWhole && parts[0].kind == Kind::call && parts[0].text == ServerDialect::kNumeral) {
      // The numeral is kept beside the result, because only its text in each row shows whether the
      // result is to be whole.
      Expression numeral = parts[0];
      expression = call(ServerDialect::kAsWholeAs, std::move(expression));
      expression.parts.push_back(std::move(numeral));
    }
  }
  // A function or a cast of one value, for each that may be chosen.
  void applyApart(Expression& expression) {
    // floor(coalesce(N, 1.5)) becomes CASE WHEN NOT N IS NULL THEN floor(N) ELSE floor(1.5) END.
    // The argument is taken out first, so that each copy of the call is small, and then gets one
    // result.
    Expression choice = plain(std::exchange(expression.parts[0], {}));
    changeResults(choice, [&](Expression& result) {
      Expression own = expression;
      own.parts[0] = std::move(result);
      own.kind == Kind::cast ? fitCast(own) : fitCall(own);
      result = std::move(own);
    });
    expression = typed(std::move(choice));
  }
  Expression taken(Expression value, Takes as) {
    if (as == Takes::letters) return textOf(std::move(value));
    // Such an argument needs no certain type, but it does need a single one: only a mixed choice
    // is changed, into text.
    if (as == Takes::anything || as == Takes::clock)
      return isMixedChoice(value) ? textOf(std::move(value)) : value;
    if (isMixedChoice(value)) {
      // Each result is read as the function wants it, after which all of them are numbers and the
      // choice is no longer mixed.
      Expression choice = plain(std::move(value));
      changeResults(choice, [&](Expression& each) { each = taken(std::move(each), as); });
      return typed(std::move(choice));
    }
    // A bare NULL has no type, and the server could not tell which of several functions of one
    // name is meant.
    if (value.kind == Kind::null) return castOf(std::move(value), CastType::real);
    if (as == Takes::numeral && isKnown(value.valueType) && !isNumber(value.valueType))
      return call(ServerDialect::kNumeral, textOf(std::move(value)));
    value = numberAtBeginning(std::move(value));
    // A whole number needs no cast, so a column of whole numbers stays as it is.
    const bool isCut = as == Takes::cutNumber && !isWhole(value);
    return isCut ? castOf(std::move(value), CastType::integer) : value;
  }

  // As files keep the value.
  void fitTypeOf(Expression& expression) {
    // Kept as a copy, since the list of parts that holds it is replaced below.
    const Expression value = expression.parts[0];
    const auto word = [](const wchar_t* text) {
      Expression result;
      result.kind = Kind::text;
      result.text = text;
      return typed(std::move(result));
    };
    const Type type = value.valueType;
    if (!isKnown(type)) return;
    expression.kind = Kind::choice;
    // The type is known by now and only NULL depends on the row, so typeof(N) for a whole column
    // becomes CASE WHEN N IS NULL THEN 'null' ELSE 'integer' END.
    expression.parts = {operationOn({value}, Operator::isNull), word(L"null"),
                        word(isNumber(type)        ? isWhole(value) ? L"integer" : L"real"
                             : type == Type::other ? L"blob"
                                                   : L"text")};
  }

  // The number that a text begins with.
  void fitCast(Expression& cast) {
    if (isMixedChoice(cast.parts[0])) return applyApart(cast);
    Expression& value = cast.parts[0];
    // Has to stand before the next step: a date becomes a text here, and a cast to a number then
    // reads the beginning of that text.
    if (cast.type == CastType::text || value.valueType == Type::date) value = textOf(std::move(value));
    if (cast.type != CastType::text && value.valueType == Type::text)
      value =
          call(cast.type == CastType::integer ? ServerDialect::kWholeBeginning : ServerDialect::kBeginning,
               std::move(value));
  }

  void fitArithmetic(Expression& expression) {
    std::vector<Expression>& parts = expression.parts;
    for (Expression& part : parts) part = numberAtBeginning(std::move(part));
    // Once an operand is surely not whole the server computes with doubles, and what matters is
    // their range and no longer how a division is cut.
    if (!isWhole(parts[0], true) || !isWhole(parts[1], true)) return fitRange(expression);
    if (expression.operation == Operator::divide) {
      const bool areWhole = isWhole(parts[0]) && isWhole(parts[1]);
      Expression quotient = call(areWhole ? ServerDialect::kWholeQuotient : ServerDialect::kNumeralQuotient,
                                 std::move(parts[0]));
      quotient.parts.push_back(std::move(parts[1]));
      expression = std::move(quotient);
    } else if (parts[0].kind != Kind::number || parts[1].kind != Kind::number) {
      // Two int4 columns would fail beyond 2147483647, where files go on counting. numeric has
      // room, and a cast of one operand brings the other along. Two written numbers are left as
      // they are.
      parts[0] = castOf(std::move(parts[0]), CastType::numeric);
    }
  }

  void fitRange(Expression& expression) {
    const std::vector<Expression>& parts = expression.parts;
    const bool isProduct = expression.operation == Operator::multiply;
    // For a product one modest factor is enough, so PRICE * 2 stays as it is. Of a quotient only
    // the divisor counts: a tiny one makes the result huge.
    const bool mayBeEndless = isProduct ? !isModest(parts[0]) && !isModest(parts[1]) : !isModest(parts[1]);
    if (!mayBeEndless || (!isProduct && expression.operation != Operator::divide)) return;
    // The operands stay where they are and become the arguments of the function.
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
  bool isWhole(const Expression& value, bool orNumeral = false) {
    const auto areAll = [&](std::size_t first, std::size_t step) {
      for (std::size_t i = first; i < value.parts.size(); i += step) {
        // NULL says nothing about being whole and is passed over.
        if (value.parts[i].kind != Kind::null && !isWhole(value.parts[i], orNumeral)) return false;
      }
      return true;
    };
    switch (value.kind) {
      case Kind::number:
        // Decided by how it is written: 5 is whole, 5.0 and 5e0 are not.
        return value.text.find_first_of(L".eE") == std::wstring::npos;
      case Kind::truth:
        return true;
      case Kind::column:
        return isOneOf(formsOfWholes, dialect_.formOf(value.name, around_));
      case Kind::cast:
        // fitArithmetic puts a cast to numeric around whole operands. They have to count as whole
        // afterwards, or (A + B) / 2 would no longer be cut.
        return value.type == CastType::integer || (value.type == CastType::numeric && areAll(0, 1));
      case Kind::operation:
        // A condition is not whole by itself, but its number is, once makeNumber has wrapped it.
        return value.operation > Operator::exists && value.operation != Operator::joined && areAll(0, 1);
      case Kind::call:
        return givesWhole(value, orNumeral);
      case Kind::choice:
      case Kind::match:
        return std::ranges::all_of(resultsOf(value),
                                   [&](const Expression* each) { return isWhole(*each, orNumeral); });
      case Kind::query: {
        const Query& query = value.query.front();
        bool are = false;
        // The column belongs to the tables of that query, so it can only be looked up while they
        // are in around_.
        within(query, [&] { are = !query.columns.empty() && isWhole(query.columns.front(), orNumeral); });
        return are;
      }
      default:
        return false;
    }
  }

  bool givesWhole(const Expression& call, bool orNumeral) {
    const auto isAny = [&](std::initializer_list<std::wstring_view> own) { return isOneOf(own, call.text); };
    if (isAny({ServerDialect::kWholeQuotient, ServerDialect::kNumberOfTruth})) return true;
    // Whole where the texts that they were made of are.
    if (isAny({ServerDialect::kBeginning, ServerDialect::kNumeral, ServerDialect::kAsWholeAs,
               ServerDialect::kNumeralQuotient}))
      return orNumeral;
    const ConditionFunction& function = functionOf(call);
    // For a function of one value doubt about a numeral ends here, as fitCall has wrapped it in
    // kAsWholeAs, which is answered above. One over rows has no such wrapper and passes the
    // question on.
    if (function.gives == Gives::wholeOfWhole)
      return isWhole(call.parts[0], orNumeral && function.isOverRows);
    return function.gives == Gives::whole ||
           (function.givesArgument() && std::ranges::all_of(resultsOf(call), [&](const Expression* each) {
              return isWhole(*each, orNumeral);
            }));
  }

  // An enumeration or a time of day is a text to callers alone.
  void fitColumn(Expression& column) {
    if (column.valueType != Type::text) return;
    const Form form = dialect_.formOf(column.name, around_);
    if (form == Form::other || form == Form::json) column.valueType = Type::other;
  }

  // As a value, a query is what its first row has: the server refuses more rows there.
  void fit(Query& query, bool asksRows) {
    // Without a limit, or with 5, it becomes 1, while LIMIT 0 stays 0 and gives NULL. EXISTS and
    // IN look at all rows and keep their limit.
    if (!asksRows) query.limit = std::min<std::int64_t>(query.limit.value_or(1), 1);
    // All clauses are fitted while the tables of the query are known. The outer ones stay known
    // too, since an inner query may name their columns.
    within(query, [&] {
      fitCondition(query.where), fitCondition(query.having);
      for (std::vector<Expression>* list : {&query.columns, &query.groups})
        for (Expression& each : *list) fit(each), makeNumber(each);
      fit(query.order);
    });
    for (Expression& column : query.columns) {
      countOwnRows(column, query);
      // For SELECT DISTINCT the server wants each term of ORDER BY among the columns as well, and
      // fit has given texts in the order an order of letters.
      if (query.distinct && !query.order.empty())
        inOrderOfLetters({&column, 1});  // has to be that of the order
    }
    countOwnRows(query.having, query);
  }
  static bool asksRowsOf(const Expression& whole, std::size_t part) {
    // The query is the last part of both; what stands before it in IN is a value, and a query
    // there gives one row.
    const bool isOfRows = whole.operation == Operator::exists || whole.operation == Operator::inQuery;
    return whole.kind == Kind::operation && isOfRows && part + 1 == whole.parts.size();
  }
  // Functions that are written as queries would count their own row by count(*).
  void countOwnRows(Expression& value, const Query& query) const {
    for (Expression& part : value.parts) {
      const bool isCount = part.kind == Kind::call && part.text == L"count" && part.parts.empty();
      // Goes through the parts but not into inner queries, which have counted their own rows when
      // they were fitted.
      if (!isCount) countOwnRows(part, query);
      if (!isCount || query.from.empty()) continue;
      const TableUse& use = query.from.front();
      const auto table = dialect_.tables()(use.name);
      const std::size_t field = table->oid == 0 && table->fields.size() > 1 ? 1 : 0;
      Expression column;
      column.kind = Kind::column;
      column.name = {use.alias.empty() ? use.name.back() : use.alias, table->fields[field].name};
      // count() becomes count(T.F IS NULL). The test is true or false but never null, so each row
      // counts as with count(*), while the named column ties the count to this query and not to
      // one inside.
      part.parts.push_back(operationOn({std::move(column)}, Operator::isNull));
    }
  }

  template <class Steps>
  void within(const Query& query, const Steps& steps) {
    // The inner tables go in front of the outer ones. The same number is taken from the front
    // afterwards, so the steps have to leave around_ as they found it.
    around_.insert(around_.begin(), query.from.begin(), query.from.end());
    steps();
    around_.erase(around_.begin(), around_.begin() + static_cast<std::ptrdiff_t>(query.from.size()));
  }

  // Of a query each value that it finds.
  template <class How>
  void change(Expression& value, const How& how) {
    if (value.kind == Kind::query) {
      Query& query = value.query.front();
      within(query, [&] { change(query.columns.front(), how); });
      // The changed column may have another type, and the query as a value has that of its column.
      value.valueType = valueTypeOf(value);
    } else {
      value = how(std::move(value));
    }
  }

  // coalesce(2, 1.5)
  bool isWholeInSomeRows(const Expression& value) {
    // True only where whole results stand beside others: mixed choices are handled apart, and
    // where all are whole nothing needs to be told apart. A nested choice counts when this holds
    // for it.
    return isChoice(value) && !isMixedChoice(value) && !isWhole(value) &&
           std::ranges::any_of(resultsOf(value), [&](const Expression* each) {
             return isNumber(each->valueType) && (isWhole(*each) || isWholeInSomeRows(*each));
           });
  }

  bool isSingle(const Expression& value) {
    return value.kind == Kind::column && dialect_.formOf(value.name, around_) == Form::float4;
  }

  // Members of a list do not change the value.
  void fitPair(Expression& a, Expression& b, bool isMember = false) {
    if (!areMixed(a, b)) return;
    const auto toText = [&](Expression value) { return castOf(textOf(std::move(value)), CastType::text); };
    // What is a date in one row and another text in the next.
    if (a.valueType == Type::date && b.valueType == Type::text) return change(a, toText);
    if (b.valueType == Type::date && a.valueType == Type::text) return change(b, toText);
    const bool isFirst = isNumber(a.valueType);
    Expression &number = isFirst ? a : b, &other = isFirst ? b : a;
    const auto hasType = [&](const Expression& value) {
      // Compares addresses, so `value` has to be a or b itself and not a copy. In 5 IN (NAME) the
      // type of NAME does not count, while in NAME IN (5) it does.
      return hasOwnType(value) && !(isMember && &value == &b);
    };
    // For a column N, N = '5' reads the text as 5, and NAME = 5 compares with the text '5'. In 5 =
    // '5' neither side has a type to give, so the text is put beyond the numbers and the two are
    // not equal. If both sides are columns, that of numbers wins.
    if (other.valueType == Type::text && hasType(number))
      change(other, numberOf);
    else if (other.valueType == Type::text && hasType(other))
      change(number, toText);
    else
      change(other, [](Expression value) { return call(ServerDialect::kBeyondNumbers, std::move(value)); });
  }

  // One value and several others: where they mix, each comparison stands for itself.
  void fitList(Expression& expression) {
    std::vector<Expression>& parts = expression.parts;
    const auto isOther = [&](const Expression& part) { return areMixed(parts[0], part); };
    const bool isRange = expression.operation == Operator::between;
    // A list of one kind stays a list, which keeps the condition short.
    if (std::none_of(parts.begin() + 1, parts.end(), isOther)) {
      if (isRange) inOrderOfLetters(parts);
      return;
    }
    std::vector<Expression> comparisons;
    for (std::size_t i = 1; i < parts.size(); ++i) {
      // Copies, since fitPair may change both sides and the next member needs the value as it was.
      // NAME IN (5, 'x') becomes NAME = '5' OR NAME = 'x', and NAME BETWEEN 1 AND 'x' becomes NAME
      // >= '1' AND NAME <= 'x'.
      Expression value = parts[0], other = parts[i];
      fitPair(value, other, !isRange);
      const Operator compares = !isRange ? Operator::equal : i == 1 ? Operator::atLeast : Operator::atMost;
      comparisons.push_back(operationOn({std::move(value), std::move(other)}, compares));
      if (isRange) inOrderOfLetters(comparisons.back().parts);
    }
    expression = operationOn(std::move(comparisons), isRange ? Operator::allOf : Operator::anyOf);
  }

  // Only referred to, so the dialect has to outlive this object.
  const ServerDialect& dialect_;
  std::vector<TableUse> around_;  // of the queries that a part stands in
};

}  // namespace

// Works on its own copy and gives that back. Throws Failure when a choice grows beyond what
// refuseLarge allows.
Expression withMeaningOfFiles(Expression condition, const ServerDialect& dialect) {
  Comparisons(dialect).fitCondition(condition);
  return condition;
}
// No query stands around these terms, so around_ is empty and their columns are looked up by the
// dialect alone.
std::vector<OrderTerm> withMeaningOfFiles(std::vector<OrderTerm> order, const ServerDialect& dialect) {
  Comparisons(dialect).fit(order);
  return order;
}

}  // namespace qiro::store::postgres
