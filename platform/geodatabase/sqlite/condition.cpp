/*
 * Turns conditions and orders into SQL for SQLite. A condition is parsed into a typed tree, its
 * comparisons of dates get bounds that an index can serve, and SqliteDialect writes the tree with
 * the qiro_ functions and with long chains split into groups. Orders go the same way without the
 * bounds. parseWhereClause checks a caller's clause by preparing it over an empty table in memory,
 * and hands back the condition, not the SQL made from it.
 */
#include "platform/geodatabase/sqlite/condition.h"

#include <algorithm>
#include <limits>
#include <optional>
#include <span>

#include "platform/base/characters.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/schema/fieldobject.h"
#include "platform/geodatabase/sqlite/database.h"
#include "platform/geodatabase/sqlsyntax.h"
#include "platform/geodatabase/store/celldate.h"
#include "platform/geodatabase/store/outsidecondition.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

// Of a OR b OR c … SQLite makes a tree in which each operator stands above all before it, and refuses one of
// a thousand levels.
constexpr std::size_t kMostInARow = 100;

using Kind = Expression::Kind;

// Cuts a chain into bracketed groups, in order: 250 operands become groups of 100, 100 and 50,
// which are three operands for the caller.
std::vector<std::string> inGroups(Operator operation, std::span<const std::string> operands) {
  std::vector<std::string> groups;
  while (!operands.empty()) {
    const auto group = operands.first(std::min(operands.size(), kMostInARow));
    groups.push_back("(" + Dialect().operation(operation, {group.begin(), group.end()}) + ")");
    operands = operands.subspan(group.size());
  }
  return groups;
}

// No index serves qiro_moment(ts). But the dates in cells begin with their day, and no zone is a day away: where a
// row must pass, the texts around that day leave out most others. They say nothing of cells that are no dates, so
// they have no place under NOT.
void addDays(Expression& comparison) {
  constexpr std::int64_t day = 86'400'000;
  const std::vector<Expression>& parts = comparison.parts;
  // The date may stand on the left, as in date < column. Then the value is the second part, and
  // the bounds below change sides.
  const bool isTurned = parts[0].kind == Kind::date;
  const Expression& value = parts[isTurned ? 1 : 0];
  // Only a bare column within kMoment is helped: the bounds compare the column's own text.
  if (value.kind != Kind::call || value.text != kMoment || value.parts[0].kind != Kind::column) return;
  auto first = std::numeric_limits<std::int64_t>::max(), last = std::numeric_limits<std::int64_t>::min();
  for (const Expression& part : parts) {
    if (&part == &value) continue;
    const auto moment = part.kind == Kind::date ? parseMoment(toUtf8(part.text)) : std::nullopt;
    // This compares texts: "9998-01-01" is already above "9998". So years from 0002 to 9997 pass,
    // and bounds a day or two outside them still have four digits in the year.
    if (!moment || part.text < L"0002" || part.text > L"9998") return;  // others have no order as texts
    first = std::min(first, *moment), last = std::max(last, *moment);
  }
  // No date stood beside the value, and both limits are as they began.
  if (first > last) return;

  std::vector<Expression> all;
  const auto compare = [&](Operator operation, std::int64_t moment) {
    Expression text;
    text.kind = Kind::text;
    // Keeps the ten characters of the day. A cell with a time behind the same day sorts after this
    // text.
    text.text = fromUtf8(formatMoment(moment).substr(0, std::string_view("2024-05-31").size()));
    all.push_back(operationOn({value.parts[0], std::move(text)}, operation));
  };
  const auto is = [&](Operator a, Operator b) {
    return comparison.operation == a || comparison.operation == b;
  };
  const bool isBelow = is(Operator::less, Operator::atMost), isAbove = is(Operator::more, Operator::atLeast);
  // For a value equal to noon of 2024-05-31 the bounds are at least "2024-05-30" and less than
  // "2024-06-02". The upper one is two days on because it is exclusive and has no time: all of
  // June 1 must stay below it. A comparison open to one side gets one bound, and a list gets those
  // around its earliest and latest dates.
  if (isTurned ? !isAbove : !isBelow) compare(Operator::atLeast, first - day);
  if (isTurned ? !isBelow : !isAbove) compare(Operator::less, last + 2 * day);
  // The exact comparison stays, as the bounds are coarse. It is moved only now, since value and
  // the operator tests refer to it until here.
  all.push_back(std::move(comparison));
  comparison = operationOn(std::move(all), Operator::allOf);
}

// Goes down through OR and AND alone. Other operators that are not listed stay as they are, with
// all that is below them.
void addDaysWhereRowsPass(Expression& condition) {
  if (condition.kind != Kind::operation) return;
  switch (condition.operation) {
    case Operator::anyOf:
    case Operator::allOf:
      for (Expression& part : condition.parts) addDaysWhereRowsPass(part);
      return;
    case Operator::equal:
    case Operator::less:
    case Operator::atMost:
    case Operator::more:
    case Operator::atLeast:
    case Operator::between:
    case Operator::inList:
      return addDays(condition);
    default:
      return;
  }
}

}  // namespace

std::string SqliteDialect::date(const std::wstring& moment) const {
  return std::to_string(parseClock(toUtf8(moment)).value_or(0));
}

std::string SqliteDialect::call(std::string_view function, const std::vector<std::string>& arguments) const {
  // The pieces written around and between the arguments. kDaysLater with d and 1.5 gives d plus
  // 129600000 milliseconds, rounded so that the sum stays a whole number. Functions with one
  // argument need nothing between.
  struct Form {
    const wchar_t* name;
    std::string_view before, between, behind;
  };
  static constexpr Form forms[] = {
      {kMoment, "qiro_moment(", ", ", ")"},
      {kMomentIn, "qiro_moment_in(", ", ", ")"},
      {kTextOfMoment, "qiro_date(", "", ")"},
      {kClockIn, "qiro_clock(", "", ")"},
      {kGuidIn, "qiro_guid(", "", ")"},
      {kDaysLater, "((", ") + CAST(round((", ") * 86400000.0) AS INTEGER))"},
      {kDaysBetween, "(((", ") - (", ")) / 86400000.0)"},
      {L"lower", "qiro_lower(", "", ")"},
      {L"upper", "qiro_upper(", "", ")"},
      {L"instr", "qiro_instr(", ", ", ")"},
  };
  const auto form = std::ranges::find(forms, fromUtf8(function), &Form::name);
  if (form == std::end(forms)) return Dialect::call(function, arguments);
  std::string written(form->before);
  // The first argument is known by its address, and nothing is put before it.
  for (const std::string& argument : arguments)
    written.append(&argument == arguments.data() ? "" : form->between).append(argument);
  return written.append(form->behind);
}

std::string SqliteDialect::operation(Operator operation, const std::vector<std::string>& operands) const {
  if (operation == Operator::noCase) return operands[0] + " COLLATE qiro_nocase";
  // Rests on the order of Operator's values, of which those up to allOf count as chains. It
  // repeats until the chain is short: 20000 operands become 200 groups, and those become 2.
  if (operation <= Operator::allOf && operands.size() > kMostInARow)
    return this->operation(operation, inGroups(operation, operands));
  if (operation != Operator::like) return Dialect::operation(operation, operands);
  // The pattern goes first and the value second, as in SQLite's own like function; an escape sign
  // follows if there is one.
  return "qiro_like(" + operands[1] + ", " + operands[0] + (operands.size() > 2 ? ", " + operands[2] : "") +
         ")";
}

std::string sqliteCondition(std::wstring_view condition, const TableInfo& table, const TableCalled& others) {
  Expression typed = typedCondition(condition, table, others);
  addDaysWhereRowsPass(typed);
  return sqlOf(typed, SqliteDialect());
}
std::string sqliteOrder(std::wstring_view order, const TableInfo& table, const TableCalled& others) {
  return sqlOf(typedOrder(order, table, others), SqliteDialect());
}

}  // namespace qiro::store

namespace qiro {

HRESULT parseWhereClause(const wchar_t* clause, IFields* fields, BSTR* parsed) {
  if (!parsed) return E_POINTER;
  *parsed = nullptr;
  return answer([&] {
    store::TableInfo table;
    table.fields = infosOf(fields);
    const std::wstring condition = store::conditionOver(table, clause ? clause : L"");
    // Answered before any SQL is made, as SQLite does not take empty brackets after WHERE.
    if (condition.empty()) return answerText(L"", parsed);
    // An empty table with the same columns finds out whether the condition is one over them alone.
    store::Database scratch(L"", store::Database::Mode::memory);
    std::string columns;
    for (std::size_t i = 0; i < table.fields.size(); ++i) {
      // Names that differ in the case of their letters alone are one here.
      const std::wstring& name = table.fields[i].name;
      const auto isSame = [&](const store::FieldInfo& other) { return equalNoCase(other.name, name); };
      // SQLite refuses a table with such a pair, so of "Name" and "NAME" the first becomes a
      // column.
      if (std::ranges::any_of(std::span(table.fields).first(i), isSame)) continue;
      columns += (columns.empty() ? "" : ", ") + store::identifier(name);
    }
    scratch.run("CREATE TABLE rows (" + columns + ")");
    // Preparing is enough: an unknown field makes it throw, and the statement is never stepped.
    scratch.prepareReading("SELECT 1 FROM rows WHERE (" + store::sqliteCondition(condition, table) + ")");
    return answerText(condition, parsed);
  });
}

}  // namespace qiro
