/*
 * Turns a query's condition, area and ids into one WHERE text with question marks and the values
 * for them. The constructor collects the text in condition_ and the area's values in values_, in
 * the same order, and keeps the ids apart as one JSON text. prepare joins all of it, while among
 * and hasRowsBehind take condition_ and values_ without the query's own ids. These three bind
 * values_ from parameter 1 on, so nothing with a parameter may stand before condition_.
 */
#include "platform/geodatabase/sqlite/rowselection.h"

#include <algorithm>

#include "platform/geodatabase/sqlite/condition.h"
#include "platform/geodatabase/sqlite/geopackagetable.h"

namespace qiro::store {
namespace {

// No ids give "[]", which matches no row but is not an empty text, so hasIds is true for it.
std::string listOf(std::span<const std::int64_t> ids) {
  std::string list = "[";
  for (const std::int64_t id : ids) list += (list.size() > 1 ? "," : "") + std::to_string(id);
  return list + "]";
}
// One parameter takes a list of any length, so the number of ids does not change the statement.
std::string isOneOf(const TableSchema& schema) { return schema.key + " IN (SELECT value FROM json_each(?))"; }

}  // namespace

TableCalled tablesOf(GeoPackageStore& store) {
  return [&store](const std::vector<std::wstring>& name) -> std::shared_ptr<const TableInfo> {
    const GeoPackageStore::ListedTable* const listed = store.findListed(name.back());
    if (!listed || listed->isSystem) return nullptr;
    const auto schema = store.schemaOf(name.back());
    // Shares ownership of the whole schema, so that its info lives as long as the caller holds the
    // result.
    return {schema, &schema->info};
  };
}

RowSelection::RowSelection(GeoPackageTable& table, const TableSchema& schema, const RowQuery& query)
    : where_(query.where) {
  const std::string condition = sqliteCondition(query.where, schema.info, tablesOf(table.store()));
  // The brackets keep an OR in the caller's condition from reaching past the AND that joins the
  // next part.
  if (!condition.empty()) add("(" + condition + ")");
  if (query.box) addBox(schema, SearchBox(schema.info, *query.box));
  if (query.ids && !query.inOrderOfIds) isOneOfIds_ = isOneOf(schema), ids_ = listOf(*query.ids);
}

void RowSelection::addBox(const TableSchema& schema, const SearchBox& box) {
  if (schema.index) {
    const BoxCondition meets = schema.index->meets(box);
    add(meets.text);
    values_.insert(values_.end(), meets.values.begin(), meets.values.end());
  } else if (schema.info.shape >= 0) {
    const std::string meets =
        "qiro_meets(" + schema.columns[static_cast<std::size_t>(schema.info.shape)] + ", ?, ?, ?, ?)";
    const auto bind = [&](const Box& sides) {
      for (const double side : {sides.XMin, sides.YMin, sides.XMax, sides.YMax})
        values_.push_back(Cell::of(side));
    };
    // Each box has four values in the order of its question marks: the first takes parameters 1 to
    // 4, the one around it 5 to 8.
    add(box.around ? "(" + meets + " OR " + meets + ")" : meets);
    bind(box);
    if (box.around) bind(*box.around);
  }
}

Statement RowSelection::prepare(Database& database, const std::string& head, const std::string& more,
                                const std::string& order) const {
  std::string conditions;
  for (const std::string* const each : {&condition_, &isOneOfIds_, &more})
    if (!each->empty()) conditions += (conditions.empty() ? " WHERE " : " AND ") + *each;
  try {
    Statement statement = database.prepareReading(head + conditions + order);
    int parameter = 0;
    for (const Cell& value : values_) statement.bind(++parameter, value);
    if (!isOneOfIds_.empty()) statement.bind(++parameter, Cell::text(ids_));
    return statement;
  } catch (const Failure& failure) {
    // Without a condition of the caller's there is none to blame, and the failure goes on
    // unchanged.
    if (where_.empty()) throw;
    throw Failure{E_INVALIDARG, L"The condition '" + where_ + L"' is not valid: " + failure.words};
  }
}

std::vector<std::int64_t> RowSelection::among(std::span<const std::int64_t> ids, Database& database,
                                              const TableSchema& schema) const {
  const std::string list = listOf(ids);
  Statement found =
      database.prepareReading("SELECT " + schema.key + " FROM " + identifier(schema.name) + " WHERE " +
                              (condition_.empty() ? "" : condition_ + " AND ") + isOneOf(schema));
  int parameter = 0;
  for (const Cell& value : values_) found.bind(++parameter, value);
  found.bind(++parameter, Cell::text(list));
  std::vector<std::int64_t> rows;
  while (found.step()) rows.push_back(found.integer(0));
  // The list decides which rows are found, not in which order they come.
  std::ranges::sort(rows);
  return rows;
}

bool RowSelection::hasRowsBehind(std::int64_t last, Database& database, const TableSchema& schema) const {
  Statement found = database.prepareReading("SELECT 1 FROM " + identifier(schema.name) + " WHERE " +
                                            (condition_.empty() ? "" : condition_ + " AND ") + schema.key +
                                            " > " + std::to_string(last));
  int parameter = 0;
  for (const Cell& value : values_) found.bind(++parameter, value);
  return found.step();
}

bool RowSelection::areThere(std::span<const std::int64_t> ids, Database& database,
                            const TableSchema& schema) const {
  const std::string list = listOf(ids);
  Statement count =
      database.prepare("SELECT count(*) FROM " + identifier(schema.name) + " WHERE " + isOneOf(schema));
  // A row counts once however often its id is listed: ids 3 and 3 find 1 row against a size of 2,
  // which gives false. No ids give true.
  return count.bind(1, Cell::text(list)).step() && count.integer(0) == static_cast<std::int64_t>(ids.size());
}

}  // namespace qiro::store
