#include "platform/geodatabase/sqlite/condition.h"

#include <algorithm>
#include <span>

#include "platform/base/characters.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/schema/fieldobject.h"
#include "platform/geodatabase/sqlite/database.h"
#include "platform/geodatabase/sqlsyntax.h"
#include "platform/geodatabase/store/outsidecondition.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

// Of a OR b OR c … SQLite makes a tree in which each operator stands above all before it, and refuses one of
// a thousand levels.
constexpr std::size_t kMostInARow = 100;

std::vector<std::string> inGroups(Operator operation, std::span<const std::string> operands) {
  std::vector<std::string> groups;
  while (!operands.empty()) {
    const auto group = operands.first(std::min(operands.size(), kMostInARow));
    groups.push_back("(" + Dialect().operation(operation, {group.begin(), group.end()}) + ")");
    operands = operands.subspan(group.size());
  }
  return groups;
}

}  // namespace

std::string SqliteDialect::date(const std::wstring& moment, bool member) const {
  const std::string quoted = literal(moment);
  if (!member) return quoted + " COLLATE qiro_date";
  // The members of a list are compared as texts, whatever order they ask for: there a date stands in all
  // the forms that it may be stored in.
  std::string forms = quoted;
  if (moment.ends_with(L".000Z")) forms += ", " + literal(moment.substr(0, 19) + L"Z");
  if (moment.ends_with(L"T00:00:00.000Z")) forms += ", " + literal(moment.substr(0, 10));
  return forms;
}

std::string SqliteDialect::now(const std::wstring& which) const {
  return toUtf8(which) + " COLLATE qiro_date";
}

std::string SqliteDialect::call(std::string_view function, const std::vector<std::string>& arguments) const {
  const bool isOfLetters = function == "lower" || function == "upper";
  return (isOfLetters ? "qiro_" : "") + Dialect::call(function, arguments);
}

std::string SqliteDialect::operation(Operator operation, const std::vector<std::string>& operands) const {
  if (operation == Operator::noCase) return operands[0] + " COLLATE qiro_nocase";
  if (operation <= Operator::allOf && operands.size() > kMostInARow)
    return this->operation(operation, inGroups(operation, operands));
  if (operation != Operator::like) return Dialect::operation(operation, operands);
  return "qiro_like(" + operands[1] + ", " + operands[0] + (operands.size() > 2 ? ", " + operands[2] : "") +
         ")";
}

std::string sqliteCondition(std::wstring_view condition) {
  return sqlOf(parsedCondition(condition), SqliteDialect());
}
std::string sqliteOrder(std::wstring_view order) { return sqlOf(parsedOrder(order), SqliteDialect()); }

}  // namespace qiro::store

namespace qiro {

HRESULT parseWhereClause(const wchar_t* clause, IFields* fields, BSTR* parsed) {
  if (!parsed) return E_POINTER;
  *parsed = nullptr;
  return answer([&] {
    store::TableInfo table;
    table.fields = infosOf(fields);
    const std::wstring condition = store::conditionOver(table, clause ? clause : L"");
    if (condition.empty()) return answerText(L"", parsed);
    // An empty table with the same columns finds out whether the condition is one over them alone.
    store::Database scratch(L"", store::Database::Mode::memory);
    std::string columns;
    for (std::size_t i = 0; i < table.fields.size(); ++i) {
      // Names that differ in the case of their letters alone are one here.
      const std::wstring& name = table.fields[i].name;
      const auto isSame = [&](const store::FieldInfo& other) { return equalNoCase(other.name, name); };
      if (std::ranges::any_of(std::span(table.fields).first(i), isSame)) continue;
      columns += (columns.empty() ? "" : ", ") + store::identifier(name);
    }
    scratch.run("CREATE TABLE rows (" + columns + ")");
    scratch.prepareReading("SELECT 1 FROM rows WHERE (" + store::sqliteCondition(condition) + ")");
    return answerText(condition, parsed);
  });
}

}  // namespace qiro
