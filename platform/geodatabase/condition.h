// Conditions and orders as callers write them, taken apart, and written again as a store's own SQL.
//
//   const Expression condition = parsedCondition(L"POP > 5 AND \"NAME\" LIKE 'A%'");
//   statement += " WHERE " + sqlOf(condition, dialect);
//
// This is the only way by which text from callers gets into a statement: whatever is not in the language
// below is refused with words, and what a Dialect writes is made from the tree alone.
//
// What a store gets comes from typedCondition (store/typedcondition.h), which also knows the fields.
//
// The language: fields, also as "NAME", [NAME] and table.NAME; texts, numbers, date '2024-05-31',
// timestamp '2024-05-31 10:20:30', NULL, TRUE, FALSE; arithmetic, ||, comparisons, LIKE with ESCAPE, GLOB,
// BETWEEN, IN, IS, AND, OR, NOT; CASE, CAST, EXTRACT, COLLATE NOCASE; the functions that conditionparser.cpp
// lists; and queries in parentheses (SELECT … FROM … WHERE … GROUP BY … HAVING … ORDER BY … LIMIT …).
#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace qiro::store {

struct Query;

// Negated forms are `no` around the plain one: a NOT LIKE b is NOT (a LIKE b).
enum class Operator : std::uint8_t {
  anyOf,  // a OR b OR …
  allOf,  // a AND b AND …
  no,     // NOT a
  equal,
  unequal,
  less,
  atMost,
  more,
  atLeast,
  same,     // a IS b: as equal, and nothing is the same as nothing
  isNull,   // a IS NULL
  like,     // value, pattern, and perhaps the escape character
  glob,     // value, pattern
  between,  // value, lowest, highest
  inList,   // value, members: perhaps none
  inQuery,  // value, query
  exists,   // query
  add,
  subtract,
  multiply,
  divide,
  remainder,
  joined,  // a || b
  bitAnd,
  bitOr,
  shiftLeft,
  shiftRight,
  minus,  // -a
  bitNot,
  noCase,    // a COLLATE NOCASE
  binary,    // a COLLATE BINARY
  distinct,  // DISTINCT a, in calls: count(DISTINCT a)
};

enum class CastType : std::uint8_t { integer, real, numeric, text };

// What a date was before it was worked out. Now and today are the user's.
enum class DateSource : std::uint8_t { written, now, today };

// What a value is. Trees have it from typedCondition on (store/typedcondition.h).
enum class ValueType : std::uint8_t {
  open,    // NULL, and what nobody knows
  number,  // conditions, too
  truth,   // a field that has nothing else
  text,
  date,
  guid,
  other,  // shapes, bytes
  mixed,  // one of these in one row, and another in the next
};

struct Expression {
  enum class Kind : std::uint8_t {
    none,       // no condition: all rows
    null,       // the value NULL
    truth,      // TRUE or FALSE, in `text`
    number,     // `text` as it was written: 1, 2.5, 1e-3
    text,       // `text`
    date,       // `text` as cells have it: 2024-05-31T10:20:30.000Z; made from `source`
    now,        // CURRENT_DATE, CURRENT_TIME or CURRENT_TIMESTAMP, in `text`
    column,     // `name`: the field's name, and before it perhaps the table's
    operation,  // `operation` on `parts`
    call,       // the function `text`, in small letters, with `parts`; count without parts is count(*)
    cast,       // `parts[0]` as `type`
    choice,     // CASE: condition, value, condition, value, … and perhaps the value for all else
    match,      // the same with a value before them, that the conditions are values to compare with
    query,      // `query[0]`
  };

  Kind kind = Kind::none;
  Operator operation{};
  CastType type{};
  DateSource source{};
  ValueType valueType{};
  std::wstring text;
  std::vector<std::wstring> name;
  std::vector<Expression> parts;
  std::vector<Query> query;
  bool isOfClient = false;           // an operation, call or text that the thread's client has written
  std::uint32_t start = 0, end = 0;  // in the text that was parsed; 0 and 0: it was made since

  bool isEmpty() const { return kind == Kind::none; }
  friend bool operator==(const Expression& a, const Expression& b);
};

struct OrderTerm {
  Expression value;
  bool descending = false;
  bool nullsFirst = true;  // where nothing is said: as if NULL were less than any value

  friend bool operator==(const OrderTerm&, const OrderTerm&) = default;
};

std::wstring dotted(std::span<const std::wstring> name);  // "lots.NAME", for the names of fields and tables

// A table that a query reads.
struct TableUse {
  std::vector<std::wstring> name;  // the table's, and before it perhaps its owner's and the database's
  std::wstring alias;              // empty: none

  // Whether "lots" or "owner.lots" before a field means this one; nothing may mean each.
  bool isCalled(std::span<const std::wstring> table) const;
  friend bool operator==(const TableUse&, const TableUse&) = default;
};

struct Query {
  bool distinct = false;
  std::vector<Expression> columns;  // empty: *
  std::vector<TableUse> from;
  Expression where;
  std::vector<Expression> groups;
  Expression having;
  std::vector<OrderTerm> order;
  std::optional<std::int64_t> limit, offset;

  friend bool operator==(const Query&, const Query&) = default;
};

inline Expression operationOn(std::vector<Expression> parts, Operator operation) {
  Expression result;
  result.kind = Expression::Kind::operation;
  result.operation = operation;
  result.parts = std::move(parts);
  return result;
}

// How a store writes what stands in a tree. As it is, the class writes the language of conditions itself;
// stores override what their SQL has otherwise. Operands come written, in parentheses where they need them.
// What a store does not have it refuses by throwing a Failure.
class Dialect {
 public:
  virtual ~Dialect() = default;

  // `around` has the tables of the queries that the column stands in, those of the innermost first; none
  // for a column of the searched table itself.
  virtual std::string column(const std::vector<std::wstring>& name, std::span<const TableUse> around) const;
  virtual std::string table(const std::vector<std::wstring>& name) const;
  virtual std::string text(const std::wstring& text) const;
  virtual std::string date(const std::wstring& moment) const;  // as cells have it
  virtual std::string call(std::string_view function, const std::vector<std::string>& arguments) const;
  virtual std::string cast(const std::string& value, CastType type) const;
  virtual std::string operation(Operator operation, const std::vector<std::string>& operands) const;
  // A value where a condition belongs: it holds when it is another number than 0.
  virtual std::string truth(const std::string& value) const { return value; }
};

// Throws unless the text is one condition, or blank. The words name what is wrong and where.
Expression parsedCondition(std::wstring_view text);
// "ORDER BY NAME, POP DESC"; blank: no terms.
std::vector<OrderTerm> parsedOrder(std::wstring_view text);

// Empty for an empty condition.
std::string sqlOf(const Expression& condition, const Dialect& dialect);
// With ORDER BY; empty for no terms.
std::string sqlOf(std::span<const OrderTerm> order, const Dialect& dialect);

// Goes over all parts of a condition, those of its queries too.
void forEachPart(const Expression& expression, const std::function<void(const Expression&)>& visit);

}  // namespace qiro::store
