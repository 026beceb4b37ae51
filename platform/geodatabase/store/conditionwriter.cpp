// Writes trees of conditions. Operands get parentheses wherever databases disagree about what holds tighter.
#include <algorithm>
#include <array>
#include <span>

#include "platform/base/characters.h"
#include "platform/geodatabase/condition.h"
#include "platform/geodatabase/store/sqltext.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

using Kind = Expression::Kind;

// How tightly an operator holds its operands, in every database.
enum Level {
  // From loose to tight: needsParentheses() compares these with <, so their order counts.
  loosest,
  orLevel,
  andLevel,
  notLevel,
  compareLevel,
  // Of joining, bit operations and shifts. Arithmetic gets parentheses within them, and they get
  // some within arithmetic: (a + b) || c, a + (b || c). Comparisons take them bare: a = b || c.
  oddLevel,
  addLevel,
  multiplyLevel,
  unaryLevel,
  valueLevel
};

enum class Place : std::uint8_t { between, before, behind };

// How an operator is written, and how tightly its operands must hold. The level for the first
// operand differs from the others' where grouping from the left is the rule: subtract takes
// addLevel on its left but wants multiplyLevel on its right, so a - b - c stays bare and a - (b -
// c) keeps its parentheses.
struct Form {
  Operator operation;
  std::string_view words;
  Place place;
  Level level;
  Level first, others;  // operands that are looser need parentheses
};
// In the order of Operator, whose value is the index in formOf(); a new operator needs its line at
// the same place. Members of an IN list may be loosest, since the list has parentheses around it
// and commas between.
constexpr Form forms[] = {
    {Operator::anyOf, " OR ", Place::between, orLevel, andLevel, andLevel},
    {Operator::allOf, " AND ", Place::between, andLevel, notLevel, notLevel},
    {Operator::no, "NOT ", Place::before, notLevel, compareLevel, compareLevel},
    {Operator::equal, " = ", Place::between, compareLevel, oddLevel, oddLevel},
    {Operator::unequal, " <> ", Place::between, compareLevel, oddLevel, oddLevel},
    {Operator::less, " < ", Place::between, compareLevel, oddLevel, oddLevel},
    {Operator::atMost, " <= ", Place::between, compareLevel, oddLevel, oddLevel},
    {Operator::more, " > ", Place::between, compareLevel, oddLevel, oddLevel},
    {Operator::atLeast, " >= ", Place::between, compareLevel, oddLevel, oddLevel},
    {Operator::same, " IS ", Place::between, compareLevel, oddLevel, oddLevel},
    {Operator::isNull, " IS NULL", Place::behind, compareLevel, oddLevel, oddLevel},
    {Operator::like, " LIKE ", Place::between, compareLevel, oddLevel, oddLevel},
    {Operator::glob, " GLOB ", Place::between, compareLevel, oddLevel, oddLevel},
    {Operator::between, " BETWEEN ", Place::between, compareLevel, oddLevel, oddLevel},
    {Operator::inList, " IN ", Place::between, compareLevel, oddLevel, loosest},
    {Operator::inQuery, " IN ", Place::between, compareLevel, oddLevel, valueLevel},
    {Operator::exists, "EXISTS ", Place::before, valueLevel, valueLevel, valueLevel},
    {Operator::add, " + ", Place::between, addLevel, addLevel, multiplyLevel},
    {Operator::subtract, " - ", Place::between, addLevel, addLevel, multiplyLevel},
    {Operator::multiply, " * ", Place::between, multiplyLevel, multiplyLevel, unaryLevel},
    {Operator::divide, " / ", Place::between, multiplyLevel, multiplyLevel, unaryLevel},
    {Operator::remainder, " % ", Place::between, multiplyLevel, multiplyLevel, unaryLevel},
    {Operator::joined, " || ", Place::between, oddLevel, valueLevel, valueLevel},
    {Operator::bitAnd, " & ", Place::between, oddLevel, valueLevel, valueLevel},
    {Operator::bitOr, " | ", Place::between, oddLevel, valueLevel, valueLevel},
    {Operator::shiftLeft, " << ", Place::between, oddLevel, valueLevel, valueLevel},
    {Operator::shiftRight, " >> ", Place::between, oddLevel, valueLevel, valueLevel},
    {Operator::minus, "-", Place::before, unaryLevel, valueLevel, valueLevel},
    {Operator::bitNot, "~", Place::before, unaryLevel, valueLevel, valueLevel},
    {Operator::noCase, " COLLATE NOCASE", Place::behind, unaryLevel, valueLevel, valueLevel},
    {Operator::binary, " COLLATE BINARY", Place::behind, unaryLevel, valueLevel, valueLevel},
    {Operator::distinct, "DISTINCT ", Place::before, loosest, loosest, loosest},
};
constexpr const Form& formOf(Operator operation) { return forms[static_cast<std::size_t>(operation)]; }
static_assert(std::ranges::all_of(forms, [](const Form& form) { return &formOf(form.operation) == &form; }));

std::string list(std::span<const std::string> texts, std::string_view between) {
  std::string result;
  for (const std::string& text : texts) {
    // The first text is told by its address, so even an empty one gets the sign behind it.
    if (&text != texts.data()) result += between;
    result += text;
  }
  return result;
}

// Walks a tree from its top and puts the SQL together from the bottom, asking the dialect for
// whatever databases write differently. The only state that changes on the way is around_, the
// tables of the queries that are being written, those of the innermost first.
class Writer {
 public:
  explicit Writer(const Dialect& dialect) : dialect_(dialect) {}

  std::string write(const Expression& expression) {
    switch (expression.kind) {
      case Kind::none:
        return {};
      case Kind::null:
        return "NULL";
      // These go out as they stand, without quotes, so their text must be SQL already.
      case Kind::truth:
      case Kind::number:
      case Kind::now:
        return toUtf8(expression.text);
      case Kind::text:
        return dialect_.text(expression.text);
      case Kind::date:
        return dialect_.date(expression.text);
      case Kind::column:
        return dialect_.column(expression.name, around_);
      case Kind::operation:
        return operation(expression);
      case Kind::call:
        return dialect_.call(toUtf8(expression.text), all(expression.parts));
      case Kind::cast:
        return dialect_.cast(write(expression.parts.front()), expression.type);
      case Kind::choice:
      case Kind::match:
        return choice(expression);
      case Kind::query:
        // IN and EXISTS rely on these parentheses, as their own words bring none.
        return "(" + query(expression.query.front()) + ")";
    }
    return {};
  }

  // For places that want true or false: other values go through the dialect's truth(). An empty
  // expression counts as a condition and stays empty.
  std::string condition(const Expression& expression) {
    const std::string written = write(expression);
    return isCondition(expression) ? written : dialect_.truth(written);
  }

  std::string order(std::span<const OrderTerm> terms) {
    std::string result;
    for (const OrderTerm& term : terms) {
      result += (result.empty() ? "ORDER BY " : ", ") + write(term.value);
      if (term.descending) result += " DESC";
      // Said for each term, because databases differ in where they put nulls by default.
      result += term.nullsFirst ? " NULLS FIRST" : " NULLS LAST";
    }
    return result;
  }

 private:
  static bool isCondition(const Expression& expression) {
    // Relies on the order of Operator: those up to exists give true or false, those behind it give
    // values. A new comparison has to come before exists, or it would be wrapped by truth().
    if (expression.kind == Kind::operation) return expression.operation <= Operator::exists;
    return expression.kind == Kind::none || expression.kind == Kind::truth;
  }

  std::vector<std::string> all(std::span<const Expression> expressions) {
    std::vector<std::string> result;
    for (const Expression& expression : expressions) result.push_back(write(expression));
    return result;
  }

  std::string operation(const Expression& expression) {
    const Form& form = formOf(expression.operation);
    std::vector<std::string> operands;
    operands.reserve(expression.parts.size());
    for (const Expression& part : expression.parts) {
      const bool apart = needsParentheses(part, operands.empty() ? form.first : form.others, expression);
      // OR, AND and NOT, the first three operators, need conditions as operands; the others take
      // plain values.
      const std::string written = expression.operation <= Operator::no ? condition(part) : write(part);
      operands.push_back(apart ? "(" + written + ")" : written);
    }
    return dialect_.operation(expression.operation, operands);
  }
  static bool needsParentheses(const Expression& part, Level least, const Expression& whole) {
    if (part.kind != Kind::operation) return false;
    // Only the left operand may go bare, as databases join from the left anyway: a || (b || c)
    // keeps its parentheses.
    const bool inARow = whole.operation == Operator::joined && part.operation == Operator::joined &&
                        &part == &whole.parts.front();  // a || b || c
    return formOf(part.operation).level < least && !inARow;
  }

  // The parts are pairs of WHEN and THEN, with one more at the end if there is an ELSE. A match
  // has the value to compare before them: x, 1, 2, 3 gives CASE x WHEN 1 THEN 2 ELSE 3 END.
  std::string choice(const Expression& expression) {
    std::string result = "CASE";
    std::span<const Expression> parts = expression.parts;
    const bool isMatch = expression.kind == Kind::match;
    if (isMatch) {
      result += " " + write(parts.front());
      parts = parts.subspan(1);
    }
    for (; parts.size() > 1; parts = parts.subspan(2))
      result += " WHEN " + (isMatch ? write(parts[0]) : condition(parts[0])) + " THEN " + write(parts[1]);
    if (!parts.empty()) result += " ELSE " + write(parts.front());
    return result + " END";
  }

  std::string query(const Query& query) {
    // Must come before the first column is written, even though FROM stands behind the columns:
    // the dialect gets these tables with each column name. Those of outer queries stay behind
    // them, so that a subquery can name their columns, too.
    around_.insert(around_.begin(), query.from.begin(), query.from.end());
    std::string result = query.distinct ? "SELECT DISTINCT " : "SELECT ";
    result += query.columns.empty() ? "*" : list(all(query.columns), ", ");
    for (const TableUse& table : query.from) {
      result += (&table == query.from.data() ? " FROM " : ", ") + dialect_.table(table.name);
      if (!table.alias.empty()) result += " AS " + identifier(table.alias);
    }
    if (!query.where.isEmpty()) result += " WHERE " + condition(query.where);
    if (!query.groups.empty()) result += " GROUP BY " + list(all(query.groups), ", ");
    if (!query.having.isEmpty()) result += " HAVING " + condition(query.having);
    if (!query.order.empty()) result += " " + order(query.order);
    if (query.limit) result += " LIMIT " + std::to_string(*query.limit);
    if (query.offset) result += " OFFSET " + std::to_string(*query.offset);
    // Subqueries have taken out their own tables by now, so the first ones are again those put in
    // above.
    around_.erase(around_.begin(), around_.begin() + static_cast<std::ptrdiff_t>(query.from.size()));
    return result;
  }

  const Dialect& dialect_;
  std::vector<TableUse> around_;
};

std::string dotted(const std::vector<std::wstring>& name) {
  std::string result;
  for (const std::wstring& part : name) result += (result.empty() ? "" : ".") + identifier(part);
  return result;
}

}  // namespace

bool TableUse::isCalled(std::span<const std::wstring> table) const {
  // An alias hides the table's own name. No name at all fits any table, here as below.
  if (!alias.empty()) return table.empty() || (table.size() == 1 && equalNoCase(table[0], alias));
  // Names are compared from their end, as far as the shorter one goes: roads fits main.roads, but
  // other.roads does not.
  const std::size_t common = std::min(table.size(), name.size());
  return std::ranges::equal(table.last(common), std::span(name).last(common), equalNoCase);
}

// Joins the bare parts without identifier(), so a dot within a part looks like one between two.
std::wstring dotted(std::span<const std::wstring> name) {
  std::wstring whole;
  for (const std::wstring& part : name) whole += (whole.empty() ? L"" : L".") + part;
  return whole;
}

// Leaves out start and end: the same condition from two places of a text is equal.
bool operator==(const Expression& a, const Expression& b) {
  return a.kind == b.kind && a.operation == b.operation && a.type == b.type && a.text == b.text &&
         a.name == b.name && a.parts == b.parts && a.query == b.query;
}

std::string Dialect::column(const std::vector<std::wstring>& name, std::span<const TableUse>) const {
  return dotted(name);
}
std::string Dialect::table(const std::vector<std::wstring>& name) const { return dotted(name); }
std::string Dialect::text(const std::wstring& text) const { return literal(text); }
std::string Dialect::date(const std::wstring& moment) const { return "timestamp " + literal(moment); }

std::string Dialect::call(std::string_view function, const std::vector<std::string>& arguments) const {
  // A count without arguments is one of rows, count(*); other functions get empty parentheses.
  const bool allRows = function == "count" && arguments.empty();
  return std::string(function) + "(" + (allRows ? "*" : list(arguments, ", ")) + ")";
}

std::string Dialect::cast(const std::string& value, CastType type) const {
  // In the order of CastType, whose value is the index.
  static constexpr std::string_view names[] = {"INTEGER", "REAL", "NUMERIC", "TEXT"};
  return "CAST(" + value + " AS " + std::string(names[static_cast<std::size_t>(type)]) + ")";
}

// The operands come with the parentheses they need. IN lists, BETWEEN and LIKE with an escape
// character have words that no Place describes, so they are written first; the default below puts
// the words between any number of operands, as in a AND b AND c.
std::string Dialect::operation(Operator operation, const std::vector<std::string>& operands) const {
  const std::string words(formOf(operation).words);
  const std::span<const std::string> all(operands);
  if (operation == Operator::inList) return all[0] + words + "(" + list(all.subspan(1), ", ") + ")";
  if (operation == Operator::between) return all[0] + words + all[1] + " AND " + all[2];
  if (operation == Operator::like && all.size() > 2) return all[0] + words + all[1] + " ESCAPE " + all[2];
  switch (formOf(operation).place) {
    case Place::before:
      return words + all[0];
    case Place::behind:
      return all[0] + words;
    default:
      return list(all, words);
  }
}

std::string sqlOf(const Expression& condition, const Dialect& dialect) {
  return Writer(dialect).condition(condition);
}
std::string sqlOf(std::span<const OrderTerm> order, const Dialect& dialect) {
  return Writer(dialect).order(order);
}

// Visits an expression before its parts, and goes into subqueries as well. Their WHERE and HAVING
// are visited even when they are empty, so visit must cope with an expression of Kind::none.
// Tables in FROM are not expressions and are passed over.
void forEachPart(const Expression& expression, const std::function<void(const Expression&)>& visit) {
  visit(expression);
  for (const Expression& part : expression.parts) forEachPart(part, visit);
  const auto all = [&](const std::vector<Expression>& parts) {
    for (const Expression& part : parts) forEachPart(part, visit);
  };
  for (const Query& query : expression.query) {
    all(query.columns), all(query.groups);
    forEachPart(query.where, visit), forEachPart(query.having, visit);
    for (const OrderTerm& term : query.order) forEachPart(term.value, visit);
  }
}

}  // namespace qiro::store
