// Makes trees of conditions: one method for each kind of phrase, which leaves the word behind it in token_.
#include <algorithm>

#include "platform/base/characters.h"
#include "platform/com/answer.h"
#include "platform/geodatabase/clientwords.h"
#include "platform/geodatabase/condition.h"
#include "platform/geodatabase/store/celldate.h"
#include "platform/geodatabase/store/conditioncost.h"
#include "platform/geodatabase/store/conditionfunctions.h"
#include "platform/geodatabase/store/conditionwords.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

using Kind = Expression::Kind;

// Limits both the calls of expression that are open at once and the height of the tree that they
// make.
constexpr int kDeepest = 400;  // a tree is gone down by recursion

// How tightly operators hold what stands beside them.
enum Level {
  // The order is the rule: levels are compared with >=, and tighterThan adds one, so they have to
  // stay consecutive. In a + b * c the right side of + is read from multiplyLevel on and takes b *
  // c; in a * b + c that of * is read from joinLevel on and leaves the + alone.
  loosest,
  orLevel,
  andLevel,
  notLevel,
  equalLevel,
  lessLevel,
  bitLevel,
  addLevel,
  multiplyLevel,
  joinLevel,
  collateLevel,
  tightest
};

struct Infix {
  std::wstring_view sign;
  Operator operation;
  Level level;
};
constexpr Infix signs[] = {
    {L"=", Operator::equal, equalLevel},
    {L"==", Operator::equal, equalLevel},
    {L"<>", Operator::unequal, equalLevel},
    {L"!=", Operator::unequal, equalLevel},
    {L"<", Operator::less, lessLevel},
    {L"<=", Operator::atMost, lessLevel},
    {L">", Operator::more, lessLevel},
    {L">=", Operator::atLeast, lessLevel},
    {L"+", Operator::add, addLevel},
    {L"-", Operator::subtract, addLevel},
    {L"*", Operator::multiply, multiplyLevel},
    {L"/", Operator::divide, multiplyLevel},
    {L"%", Operator::remainder, multiplyLevel},
    {L"||", Operator::joined, joinLevel},
    {L"&", Operator::bitAnd, bitLevel},
    {L"|", Operator::bitOr, bitLevel},
    {L"<<", Operator::shiftLeft, bitLevel},
    {L">>", Operator::shiftRight, bitLevel},
};
// NOT stands here only as in a NOT IN (1); the one before a value is read by operand. It shares
// its operation with NOTNULL, so withInfix tells them apart by the sign. For COLLATE the operation
// only picks the branch, and the name behind it decides.
constexpr Infix words[] = {
    {L"OR", Operator::anyOf, orLevel},
    {L"AND", Operator::allOf, andLevel},
    {L"IS", Operator::same, equalLevel},
    {L"IN", Operator::inList, equalLevel},
    {L"LIKE", Operator::like, equalLevel},
    {L"GLOB", Operator::glob, equalLevel},
    {L"BETWEEN", Operator::between, equalLevel},
    {L"ISNULL", Operator::isNull, equalLevel},
    {L"NOTNULL", Operator::no, equalLevel},
    {L"NOT", Operator::no, equalLevel},
    {L"COLLATE", Operator::noCase, collateLevel},
};

// Words that are no names unless they are quoted.
constexpr std::wstring_view reserved[] = {
    L"AND",  L"OR",   L"IN",    L"IS",     L"LIKE",   L"BETWEEN", L"ISNULL",   L"NOTNULL",   L"WHEN",
    L"THEN", L"ELSE", L"FROM",  L"WHERE",  L"GROUP",  L"ORDER",   L"HAVING",   L"LIMIT",     L"SELECT",
    L"JOIN", L"ON",   L"UNION", L"EXCEPT", L"ESCAPE", L"COLLATE", L"DISTINCT", L"INTERSECT",
};
// Words behind a table that are not its alias.
constexpr std::wstring_view behindTables[] = {L"INNER", L"LEFT",    L"RIGHT", L"FULL",
                                              L"CROSS", L"NATURAL", L"OFFSET"};

bool isOneOf(const Token& token, std::span<const std::wstring_view> list) {
  return std::ranges::any_of(list, [&](std::wstring_view word) { return token.isWord(word); });
}

Expression leaf(Kind kind, std::wstring text = {}) {
  Expression result;
  result.kind = kind;
  result.text = std::move(text);
  return result;
}
Expression operation(Operator which, std::vector<Expression> parts) {
  return operationOn(std::move(parts), which);
}
Expression operation(Operator which, Expression a) {
  std::vector<Expression> parts;
  parts.push_back(std::move(a));
  return operation(which, std::move(parts));
}
Expression operation(Operator which, Expression a, Expression b) {
  Expression result = operation(which, std::move(a));
  result.parts.push_back(std::move(b));
  return result;
}
Expression negated(Expression a) { return operation(Operator::no, std::move(a)); }

// Reads one text once: after the constructor, either condition or order is called, and both refuse
// what is left over. expression and operand call each other for what is nested, and leave token_
// on the first word that they did not use. The text is only viewed, so it has to outlive the
// parser.
class Parser {
 public:
  explicit Parser(std::wstring_view text) : text_(text), words_(text) { step(); }

  // An empty text is no error and gives an empty expression.
  Expression condition() {
    if (token_.kind == Token::Kind::end) return {};
    Expression result = expression(loosest);
    requireEnd();
    return result;
  }

  std::vector<OrderTerm> order() {
    if (token_.kind == Token::Kind::end) return {};
    if (!token_.isWord(L"ORDER")) words_.refuse(L"only ORDER BY can follow a condition.");
    std::vector<OrderTerm> result = orderTerms();
    requireEnd();
    return result;
  }

 private:
  // Tokens

  void step() {
    // Has to come before token_ is replaced: end_ is where the word just used ends, and expression
    // takes it as the end of a phrase, without the spaces behind it. A word that ahead has read
    // already comes next, so none is lost.
    end_ = token_.start + token_.source.size();
    token_ = ahead_ ? *ahead_ : words_.next();
    ahead_.reset();
  }
  const Token& ahead() {
    if (!ahead_) ahead_ = words_.next();
    return *ahead_;
  }
  bool take(const wchar_t* wordOrSign) {
    if (!token_.isWord(wordOrSign) && !token_.isSign(wordOrSign)) return false;
    step();
    return true;
  }
  void require(const wchar_t* wordOrSign) {
    if (!take(wordOrSign)) missing(wordOrSign);
  }
  [[noreturn]] void missing(const std::wstring& what) const {
    words_.refuse(token_.kind == Token::Kind::end ? what + L" is missing at its end."
                                                  : what + L" is missing before " + here() + L".");
  }
  std::wstring here() const {
    return L"'" + std::wstring(token_.source) + L"' at character " + std::to_wstring(token_.start + 1);
  }
  void requireEnd() const {
    if (token_.kind != Token::Kind::end) words_.refuse(here() + L" does not belong there.");
  }

  // Depth: that of the phrases that are being read, and that of the trees made from them.

  [[noreturn]] void tooDeep() const { words_.refuse(L"it is nested too deeply."); }

  // Tells who has written the operator or function that stands here, with what follows it.
  template <class Read>
  Expression marked(const Read& read) {
    // The text asked about runs from the operator or function to the word after the phrase, for a
    // + b from the + on. The least length passed along is one more than that of the first word,
    // here 2, so it is more than the sign alone.
    const std::size_t start = token_.start, least = token_.source.size() + 1;
    Expression result = read();
    if (client_ && result.kind >= Kind::operation)
      result.isOfClient = client_->have(text_.substr(start, token_.start - start), least);
    return result;
  }

  // Phrases

  // Up to an operator that holds less than `least`.
  Expression expression(Level least) {
    // depth_ counts the calls that are open, height_ measures the tree that is made. Both are
    // needed: 1 + 1 + 1 … stays shallow to read, but each + puts the tree so far under a new node.
    // One number has height 1 and each + adds 1, so the 400th + is refused.
    if (++depth_ > kDeepest) tooDeep();
    // Starts from zero for this phrase and is joined again below by max: neighbours stand beside
    // each other, so their heights do not add up.
    const int heightOfOthers = std::exchange(height_, 0);
    const std::size_t start = token_.start;
    const auto grow = [&](Expression whole) {
      if (++height_ > kDeepest) tooDeep();
      // A phrase in brackets gets their places too: for (a) the inner call sets 1 to 2, and the
      // outer one then sets 0 to 3.
      whole.start = static_cast<std::uint32_t>(start), whole.end = static_cast<std::uint32_t>(end_);
      return whole;
    };
    Expression result = grow(operand());
    // Operators of one level are taken from the left, as the right side is read one level tighter:
    // a - b - c is (a - b) - c.
    for (const Infix* infix; (infix = infixHere()) && infix->level >= least;)
      result = grow(marked([&] { return withInfix(std::move(result), *infix); }));
    height_ = std::max(height_, heightOfOthers);
    --depth_;
    return result;
  }

  // Only looks. The result points into the constant tables, so it stays valid when withInfix steps
  // on; null ends the phrase, as at a comma.
  const Infix* infixHere() const {
    if (token_.kind == Token::Kind::sign) {
      const auto found = std::ranges::find(signs, token_.source, &Infix::sign);
      return found == std::end(signs) ? nullptr : found;
    }
    if (token_.kind != Token::Kind::word) return nullptr;
    const auto found =
        std::ranges::find_if(words, [&](const Infix& word) { return token_.isWord(word.sign); });
    return found == std::end(words) ? nullptr : found;
  }

  Expression withInfix(Expression left, const Infix& infix) {
    const std::wstring_view sign = infix.sign;
    step();
    switch (infix.operation) {
      case Operator::anyOf:
      case Operator::allOf:
        // A chain of the same word becomes one node: a OR b OR c has three parts and adds one to
        // the height, not two. data() can serve as a terminated string because the signs are
        // literals.
        left = operation(infix.operation, std::move(left));
        do left.parts.push_back(tighterThan(infix.level));
        while (take(infix.sign.data()));
        return left;
      case Operator::same: {
        const bool negative = take(L"NOT");
        Expression right = tighterThan(infix.level);
        left = right.kind == Kind::null ? operation(Operator::isNull, std::move(left))
                                        : operation(Operator::same, std::move(left), std::move(right));
        return negative ? negated(std::move(left)) : std::move(left);
      }
      case Operator::isNull:
        return operation(Operator::isNull, std::move(left));
      case Operator::no:
        // a NOTNULL and a NOT NULL give the same tree; NULL is tried only behind NOT, as NOTNULL
        // is complete.
        if (sign == L"NOTNULL" || take(L"NULL")) return negated(operation(Operator::isNull, std::move(left)));
        return negated(withNegatedInfix(std::move(left)));
      case Operator::like:
        left = operation(Operator::like, std::move(left), tighterThan(infix.level));
        if (take(L"ESCAPE")) left.parts.push_back(tighterThan(lessLevel));
        return left;
      case Operator::between:
        // Both limits are read tighter than AND, which therefore stays for require: in a BETWEEN 1
        // AND 2 AND b the first AND parts the limits, and the second is left to the caller. The
        // parts are the value, the first limit and the second.
        left = operation(Operator::between, std::move(left), tighterThan(infix.level));
        require(L"AND");
        left.parts.push_back(tighterThan(infix.level));
        return left;
      case Operator::inList:
        return withList(std::move(left));
      case Operator::noCase:
        return operation(collation(), std::move(left));
      default:
        return operation(infix.operation, std::move(left), tighterThan(infix.level));
    }
  }
  Expression tighterThan(Level level) { return expression(static_cast<Level>(level + 1)); }

  // NOT is used up already, and only four operators can follow it: a NOT = b is refused. The
  // caller puts the negation around the result.
  Expression withNegatedInfix(Expression left) {
    const Infix* infix = infixHere();
    const bool known =
        infix && (infix->operation == Operator::like || infix->operation == Operator::glob ||
                  infix->operation == Operator::between || infix->operation == Operator::inList);
    if (!known) missing(L"LIKE, IN or BETWEEN");
    return marked([&] { return withInfix(std::move(left), *infix); });
  }

  Expression withList(Expression value) {
    require(L"(");
    if (token_.isWord(L"SELECT")) {
      value = operation(Operator::inQuery, std::move(value), queryValue());
      require(L")");
      return value;
    }
    value = operation(Operator::inList, std::move(value));
    // IN () is let through: then only the value is in the parts, with nothing to compare it with.
    if (!token_.isSign(L")")) takeList(value.parts);
    require(L")");
    return value;
  }
  void takeList(std::vector<Expression>& list) {
    do list.push_back(expression(loosest));
    while (take(L","));
  }

  Operator collation() {
    const std::wstring name = takeName(L"the name of a collation");
    if (equalNoCase(name, L"NOCASE")) return Operator::noCase;
    if (equalNoCase(name, L"BINARY")) return Operator::binary;
    words_.refuse(L"there is no collation '" + name + L"'.");
  }

  // A value, with what stands before it.
  Expression operand() {
    // NOT reaches over comparisons but not over AND: NOT a = 1 AND b is (NOT a = 1) AND b.
    if (take(L"NOT")) return negated(expression(notLevel));
    // No operator between values is as tight as tightest, so only one operand is read: -a * b is
    // (-a) * b.
    if (take(L"-")) return operation(Operator::minus, expression(tightest));
    if (take(L"~")) return operation(Operator::bitNot, expression(tightest));
    if (take(L"+")) return expression(tightest);
    if (take(L"(")) {
      Expression inside = token_.isWord(L"SELECT") ? queryValue() : expression(loosest);
      require(L")");
      return inside;
    }
    switch (token_.kind) {
      case Token::Kind::number:
        return taken(leaf(Kind::number, std::wstring(token_.source)));
      case Token::Kind::text:
        return taken(text());
      case Token::Kind::word:
        return marked([this] { return word(); });
      case Token::Kind::name:
        return column();
      default:
        missing(L"a value");
    }
  }
  // Short ones cost nothing, whoever wrote them. Tools put a % around what they look for.
  Expression text() const {
    // Counted with the signs around it: a text of 20 letters is not asked about, one of 21 is. One
    // that has nothing but % and _ gives npos, and that is tested before substr, which would throw
    // for it.
    constexpr std::size_t longest = 20;
    Expression result = leaf(Kind::text, token_.unquoted());
    const std::size_t start = result.text.find_first_not_of(L"%_");
    result.isOfClient = client_ && result.text.size() > longest && start != std::wstring::npos &&
                        client_->have(std::wstring_view(result.text).substr(start), longest / 2);
    return result;
  }
  Expression taken(Expression value) {
    step();
    return value;
  }

  Expression word() {
    // The order of these tests decides what a word is, from words with one meaning to those that
    // depend on the next: date before a text is a date, before a bracket a function, and else a
    // field. So length = 3 asks for a field, and length(a) = 3 calls.
    if (isOneOf(token_, reserved)) refuseReserved();
    if (token_.isWord(L"NULL")) return taken(leaf(Kind::null));
    for (const wchar_t* const constant : {L"TRUE", L"FALSE"})
      if (token_.isWord(constant)) return taken(leaf(Kind::truth, constant));
    for (const wchar_t* const constant : {L"CURRENT_DATE", L"CURRENT_TIME", L"CURRENT_TIMESTAMP"})
      if (token_.isWord(constant)) return taken(leaf(Kind::now, constant));
    if (token_.isWord(L"CASE")) return choice();
    if (ahead().kind == Token::Kind::text && (token_.isWord(L"date") || token_.isWord(L"timestamp")))
      return date();
    if (!ahead().isSign(L"(")) return column();
    if (token_.isWord(L"CAST")) return cast();
    if (token_.isWord(L"EXTRACT")) return partOfDate();
    if (token_.isWord(L"EXISTS")) return exists();
    return call();
  }

  [[noreturn]] void refuseReserved() const {
    if (infixHere()) missing(L"a value");
    words_.refuse(L"a value is missing before " + here() + L". A field of that name needs quotes: \"" +
                  std::wstring(token_.source) + L"\".");
  }

  Expression column() {
    Expression result = leaf(Kind::column);
    result.name = dottedName(L"the name of a field");
    return result;
  }
  // takeName does not look at the reserved words, so behind a dot they need no quotes: t.order
  // gives the parts t and order.
  std::vector<std::wstring> dottedName(const wchar_t* what) {
    std::vector<std::wstring> name;
    do name.push_back(takeName(what));
    while (take(L"."));
    return name;
  }
  std::wstring takeName(const wchar_t* what) {
    // Two quotes with nothing between them are no name.
    const bool isQuoted = token_.kind == Token::Kind::name && token_.source.size() > 2;
    if (!isQuoted && token_.kind != Token::Kind::word) missing(what);
    std::wstring name = token_.unquoted();
    step();
    return name;
  }

  // Behind DATE and TIMESTAMP a Z says nothing: so trees write a clock of no known zone.
  Expression date() {
    step();
    std::string text = toUtf8(token_.unquoted());
    if (text.ends_with('Z')) text.pop_back();
    const auto moment = writtenMoment(text);
    if (!moment) words_.refuse(L"the date " + here() + L" is not written as yyyy-mm-dd hh:mm:ss.");
    return taken(leaf(Kind::date, fromUtf8(*moment)));
  }

  Expression choice() {
    step();
    // The parts of a choice are condition and value in turn; a match has the compared value before
    // them. ELSE is one more part at the end, without a partner, and choicesOf relies on that:
    // CASE a WHEN 1 THEN 2 ELSE 3 END has a, 1, 2, 3, and its choices are 2 and 3.
    Expression result = leaf(token_.isWord(L"WHEN") ? Kind::choice : Kind::match);
    if (result.kind == Kind::match) result.parts.push_back(expression(loosest));
    if (!token_.isWord(L"WHEN")) missing(L"WHEN");
    while (take(L"WHEN")) {
      result.parts.push_back(expression(loosest));
      require(L"THEN");
      result.parts.push_back(expression(loosest));
    }
    if (take(L"ELSE")) result.parts.push_back(expression(loosest));
    require(L"END");
    return result;
  }

  Expression cast() {
    step(), step();
    Expression result = leaf(Kind::cast);
    result.parts.push_back(expression(loosest));
    require(L"AS");
    result.type = castType();
    if (take(L"(")) result = cutToLength(std::move(result));
    require(L")");
    return result;
  }
  // VARCHAR(2) has two letters, DECIMAL(10, 1) one digit behind the point.
  Expression cutToLength(Expression cast) {
    const std::int64_t length = wholeNumber(), digits = take(L",") ? wholeNumber() : 0;
    require(L")");
    if (cast.type == CastType::integer || cast.type == CastType::real) return cast;
    const bool isText = cast.type == CastType::text;
    // CAST(a AS VARCHAR(2)) becomes substr(CAST(a AS TEXT), 1, 2), and DECIMAL(10, 1) a round to 1
    // digit; the 10 has no effect, and DECIMAL(10) rounds to 0 digits. The names have to be those
    // of the function table, as functionOf compares them exactly.
    Expression cut = leaf(Kind::call, isText ? L"substr" : L"round");
    cut.parts.push_back(std::move(cast));
    if (isText) cut.parts.push_back(leaf(Kind::number, L"1"));
    cut.parts.push_back(leaf(Kind::number, std::to_wstring(isText ? length : digits)));
    return cut;
  }
  CastType castType() {
    struct Type {
      std::wstring_view name;
      CastType type;
    };
    static constexpr Type types[] = {
        {L"INTEGER", CastType::integer},  {L"INT", CastType::integer},     {L"BIGINT", CastType::integer},
        {L"SMALLINT", CastType::integer}, {L"REAL", CastType::real},       {L"FLOAT", CastType::real},
        {L"DOUBLE", CastType::real},      {L"NUMERIC", CastType::numeric}, {L"DECIMAL", CastType::numeric},
        {L"TEXT", CastType::text},        {L"VARCHAR", CastType::text},    {L"CHAR", CastType::text},
    };
    const auto found =
        std::ranges::find_if(types, [&](const Type& type) { return token_.isWord(type.name); });
    if (found == std::end(types)) missing(L"INTEGER, REAL, NUMERIC or TEXT");
    step();
    if (found->name == L"DOUBLE") take(L"PRECISION");
    return found->type;
  }

  // EXTRACT(YEAR FROM a) is what strftime tells, as a number.
  Expression partOfDate() {
    static constexpr std::pair<std::wstring_view, const wchar_t*> parts[] = {
        {L"YEAR", L"%Y"}, {L"MONTH", L"%m"},  {L"DAY", L"%d"},
        {L"HOUR", L"%H"}, {L"MINUTE", L"%M"}, {L"SECOND", L"%S"}};
    step(), step();
    const auto found =
        std::ranges::find_if(parts, [&](const auto& part) { return token_.isWord(part.first); });
    if (found == std::end(parts)) missing(L"YEAR, MONTH, DAY, HOUR, MINUTE or SECOND");
    step();
    require(L"FROM");
    // EXTRACT(YEAR FROM a) becomes CAST(strftime('%Y', a) AS INTEGER); the cast is needed because
    // strftime gives a text.
    Expression told = leaf(Kind::call, L"strftime"), result = leaf(Kind::cast);
    told.parts.push_back(leaf(Kind::text, found->second));
    told.parts.push_back(expression(loosest));
    require(L")");
    result.type = CastType::integer;
    result.parts.push_back(std::move(told));
    return result;
  }

  Expression exists() {
    step(), step();
    if (!token_.isWord(L"SELECT")) missing(L"SELECT");
    Expression result = operation(Operator::exists, queryValue());
    require(L")");
    return result;
  }

  Expression call() {
    const std::wstring name(token_.source);
    step(), step();
    Expression result = leaf(Kind::call);
    if (take(L"*")) {
      if (!equalNoCase(name, L"count")) words_.refuse(L"only count can have a *.");
    } else if (take(L"DISTINCT")) {
      result.parts.push_back(operation(Operator::distinct, expression(loosest)));
    } else if (!token_.isSign(L")")) {
      takeList(result.parts);
      // SUBSTRING(a FROM 2 FOR 3) gets the same parts as substring(a, 2, 3).
      if (equalNoCase(name, L"substring") && take(L"FROM")) {
        result.parts.push_back(expression(loosest));
        if (take(L"FOR")) result.parts.push_back(expression(loosest));
      }
    }
    require(L")");
    // iif(c, a, b) has its parts in the order of CASE WHEN c THEN a ELSE b END and becomes the
    // same kind of tree. With another count it goes on to the table, which has no iif, and is
    // refused.
    if (equalNoCase(name, L"iif") && result.parts.size() == 3) {
      result.kind = Kind::choice;
      return result;
    }
    const ConditionFunction* const function = functionNamed(name);
    if (!function) words_.refuse(L"there is no function '" + name + L"'.");
    if (result.parts.size() < function->fewest || result.parts.size() > function->most)
      words_.refuse(L"the function '" + name + L"' takes another number of values.");
    // min(a) is over rows, while min(a, b) compares two values.
    const bool isOverRows =
        function->isOverRows || (function->gives == Gives::extremeArgument && result.parts.size() == 1);
    if (queries_ == 0 && isOverRows)
      words_.refuse(L"'" + name + L"' is over the rows of a query: (SELECT " + name + L"(…) FROM …).");
    // The table's own name replaces what was written, as substr does Substring, because functionOf
    // compares exactly.
    result.text = function->name;
    return result;
  }

  // Queries

  Expression queryValue() {
    Expression result = leaf(Kind::query);
    // A count and not a flag, so that the end of an inner query does not end the outer one.
    ++queries_;
    result.query.push_back(query());
    --queries_;
    return result;
  }

  Query query() {
    // The clauses are tried in one fixed order; one that is out of place is left unread, and is
    // refused by the closing bracket that the callers require. A * leaves the columns empty.
    require(L"SELECT");
    Query result;
    result.distinct = take(L"DISTINCT");
    if (!take(L"*")) takeList(result.columns);
    if (take(L"FROM")) takeTables(result);
    if (take(L"WHERE")) addCondition(result.where, expression(loosest));
    if (take(L"GROUP")) {
      require(L"BY");
      takeList(result.groups);
    }
    if (take(L"HAVING")) result.having = expression(loosest);
    if (token_.isWord(L"ORDER")) result.order = orderTerms();
    if (take(L"LIMIT")) {
      result.limit = wholeNumber();
      if (take(L"OFFSET")) result.offset = wholeNumber();
    }
    return result;
  }

  void takeTables(Query& query) {
    for (bool more = true; more;) {
      if (token_.kind != Token::Kind::name && isOneOf(token_, reserved)) missing(L"the name of a table");
      TableUse table{dottedName(L"the name of a table"), {}};
      const bool named = take(L"AS");
      // LEFT and its like must not be taken for an alias: a LEFT JOIN b would then be read as a
      // plain join of a, called LEFT. So reading stops there, and the query is refused.
      const bool isWord =
          token_.kind == Token::Kind::word && !isOneOf(token_, reserved) && !isOneOf(token_, behindTables);
      if (named || isWord || token_.kind == Token::Kind::name)
        table.alias = takeName(L"another name of the table");
      query.from.push_back(std::move(table));
      // The conditions of joins go into where, which fits because only inner joins are read; a
      // comma and JOIN do the same.
      if (take(L"ON")) addCondition(query.where, expression(loosest));
      if (take(L"INNER") && !token_.isWord(L"JOIN")) missing(L"JOIN");
      more = take(L",") || take(L"JOIN");
    }
  }
  static void addCondition(Expression& all, Expression condition) {
    all = all.isEmpty() ? std::move(condition)
                        : operation(Operator::allOf, std::move(all), std::move(condition));
  }

  std::int64_t wholeNumber() {
    // Any 18 digits fit into 64 bits, so stoll cannot overflow. A minus sign or a point is not
    // among the digits allowed, so -1 and 1.5 are refused.
    constexpr std::size_t longest = 18;
    const std::wstring digits(token_.source);
    const bool isWhole = token_.kind == Token::Kind::number && digits.size() <= longest &&
                         digits.find_first_not_of(L"0123456789") == std::wstring::npos;
    if (!isWhole) missing(L"a whole number");
    step();
    return std::stoll(digits);
  }

  std::vector<OrderTerm> orderTerms() {
    step();
    require(L"BY");
    std::vector<OrderTerm> terms;
    do {
      OrderTerm term{expression(loosest)};
      term.descending = take(L"DESC");
      if (!term.descending) take(L"ASC");
      // Where NULLS is not written, nulls count as the least: first when ascending, last when
      // descending.
      term.nullsFirst = !term.descending;
      if (take(L"NULLS")) {
        term.nullsFirst = take(L"FIRST");
        if (!term.nullsFirst) require(L"LAST");
      }
      terms.push_back(std::move(term));
    } while (take(L","));
    return terms;
  }

  // Null when no client's words are current; then nothing is marked.
  const ClientWords* const client_ = ClientWords::current();
  const std::wstring_view text_;
  ConditionWords words_;
  Token token_;
  std::optional<Token> ahead_;
  std::size_t end_ = 0;  // of the token before
  int depth_ = 0;
  int height_ = 0;
  int queries_ = 0;  // that are being read
};

// By a query a client would ask tables that nobody has offered.
void refuseForClient(const Expression& expression) {
  // Without client words nothing is tested. With them the cost is tested first, and a query in the
  // tree is looked for only where haveQuery is true.
  const ClientWords* const client = ClientWords::current();
  if (client) refuseCostlyOfClient(expression);
  if (!client || !client->haveQuery()) return;
  forEachPart(expression, [](const Expression& part) {
    if (!part.query.empty())
      throw Failure{E_ACCESSDENIED, L"A condition of a client has no query of its own."};
  });
}

}  // namespace

Expression parsedCondition(std::wstring_view text) {
  Expression condition = Parser(text).condition();
  refuseForClient(condition);
  return condition;
}
std::vector<OrderTerm> parsedOrder(std::wstring_view text) {
  std::vector<OrderTerm> order = Parser(text).order();
  // Each term is tested by itself, so costs are not added up over them.
  for (const OrderTerm& term : order) refuseForClient(term.value);
  return order;
}

}  // namespace qiro::store
