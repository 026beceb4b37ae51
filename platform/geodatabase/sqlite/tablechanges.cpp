// Tables of a GeoPackage: changes of their fields and indexes.
#include <algorithm>

#include "platform/geodatabase/sqlite/columntypes.h"
#include "platform/geodatabase/sqlite/domainrules.h"
#include "platform/geodatabase/sqlite/geopackageschema.h"
#include "platform/geodatabase/sqlite/geopackagetable.h"
#include "platform/geodatabase/sqlite/referencesettings.h"
#include "platform/geodatabase/store/shapeblob.h"
#include "platform/geodatabase/table.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

// Behind the last WHERE of the statement that made a partial index.
std::wstring conditionOf(Database& database, std::wstring_view index) {
  Statement find = database.prepare("SELECT sql FROM sqlite_schema WHERE type = 'index' AND name = ?");
  if (!find.bind(1, index).step()) return {};
  const std::wstring statement = find.text(0);
  // The place is found in the capitals but used in the UTF-8 of the statement itself, so that the
  // condition keeps its case. Both must therefore have the same bytes before it.
  const std::string capitals = upper(statement);
  const std::size_t at = capitals.rfind("WHERE");
  return at == std::string::npos ? std::wstring() : fromUtf8(toUtf8(statement).substr(at + 5));
}

std::vector<IndexInfo> attributeIndexesOf(Database& database, const std::string& table) {
  std::vector<IndexInfo> result;
  Statement list = database.prepare("SELECT name, \"unique\", partial FROM pragma_index_list(?)");
  // xinfo also lists the row id that SQLite appends to an index; `key` leaves only the columns
  // that were asked for.
  Statement columns =
      database.prepare("SELECT name, \"desc\" FROM pragma_index_xinfo(?) WHERE key ORDER BY seqno");
  list.bind(1, Cell::text(table));
  while (list.step()) {
    IndexInfo index;
    const std::wstring name = list.text(0);
    const std::wstring prefix = fromUtf8(indexPrefix(table));
    index.name = name.starts_with(prefix) ? name.substr(prefix.size()) : name;
    index.unique = list.integer(1);
    columns.bind(1, name);
    while (columns.step()) {
      index.fields.push_back(columns.text(0));
      // One flag stands for the whole index, and the last column sets it. addIndex gives all
      // columns the same direction, so for its indexes any column would do.
      index.ascending = !columns.integer(1);
    }
    if (list.integer(2)) index.condition = conditionOf(database, name);
    result.push_back(std::move(index));
  }
  return result;
}

// What stands in the column of existing rows when a field is added that refuses null.
std::string fillValue(const FieldInfo& field) {
  // Rows that are there already take no rule.
  const std::string own = field.defaultRule.empty() ? defaultInSql(field) : "";
  // A default of the field's own comes first. Without one, or with a rule in its place, the type
  // decides: 0 for numbers, a fixed day for dates, empty text for the rest.
  if (!own.empty()) return own;
  // Counts on the numeric types standing first in the enumeration, with double as the last of
  // them.
  const bool isNumber = field.type <= qiroFieldTypeDouble;
  return isNumber ? "0" : field.type == qiroFieldTypeDate ? "'1899-12-30T00:00:00.000Z'" : "''";
}

// Another one for each row.
constexpr char kNewId[] =
    "'{' || hex(randomblob(4)) || '-' || hex(randomblob(2)) || '-4' || substr(hex(randomblob(2)), 2) || '-' || "
    "substr('89AB', 1 + abs(random() % 4), 1) || substr(hex(randomblob(2)), 2) || '-' || hex(randomblob(6)) || '}'";

}  // namespace

void GeoPackageTable::addField(const FieldInfo& field) {
  const auto lock = store_->turn();
  const auto current = schema();
  if (current->info.find(field.name) >= 0) {
    throw Failure{E_INVALIDARG, L"The table '" + name_ + L"' has a field '" + field.name + L"' already."};
  }
  if (field.type == qiroFieldTypeOID || field.type == qiroFieldTypeGeometry) {
    throw Failure{E_INVALIDARG, L"A table gets its id and shape fields when it is created."};
  }
  store_->schemaLocks().refuseExcluded(name_);
  store_->change([&] {
    std::string declaration = columnDeclaration(field, {});
    // SQLite adds a NOT NULL column only with a default that is not null. A nullable field needs
    // none here.
    if (!field.nullable) declaration += " DEFAULT " + fillValue(field);
    store_->database().run("ALTER TABLE " + identifier(current->name) + " ADD COLUMN " + declaration);
    // ADD COLUMN takes only a constant default, which would give every row the same id. The UPDATE
    // works out the expression anew for each row.
    if (field.type == qiroFieldTypeGlobalID)
      store_->database().run("UPDATE " + identifier(current->name) + " SET " + identifier(field.name) +
                             " = " + kNewId);
    // Must come before writeOwnFields, or it would delete what that has just written for the new
    // field.
    forgetColumn(field.name);  // one of its name that others have deleted
    writeOwnFields(*store_, name_, {&field, 1});
  });
}

void GeoPackageTable::deleteField(std::wstring_view name) {
  const auto lock = store_->turn();
  const auto current = schema();
  const std::int32_t at = current->info.find(name);
  if (at < 0)
    throw Failure{E_INVALIDARG, L"The table '" + name_ + L"' has no field '" + std::wstring(name) + L"'."};
  // Also keeps the loop over the indexes below away from the primary key and the spatial index,
  // which name only these two fields.
  if (at == current->info.oid || at == current->info.shape) {
    throw Failure{E_INVALIDARG, L"The field '" + std::wstring(name) + L"' belongs to the table itself."};
  }
  // The name as the table spells it, not as the caller did, since the fields of the indexes are
  // compared with it exactly. It points into `current`, which has to outlive the change.
  const std::wstring& field = current->info.fields[static_cast<std::size_t>(at)].name;
  store_->schemaLocks().refuseExcluded(name_);
  store_->change([&] {
    store_->stopReaders();
    // SQLite refuses to drop a column that an index names, so these go first. indexes() answers a
    // copy, which deleteIndex cannot disturb while the loop runs.
    for (const IndexInfo& index : indexes()) {
      if (std::ranges::find(index.fields, field) != index.fields.end()) deleteIndex(index.name);
    }
    store_->database().run("ALTER TABLE " + identifier(current->name) + " DROP COLUMN " + identifier(field));
    forgetColumn(field);
  });
}

// What lists say of it.
void GeoPackageTable::forgetColumn(std::wstring_view name) {
  for (const char* list : {"qiro_fields", "qiro_subtype_rules", "gpkg_data_columns"}) {
    // Not every file has all of these tables, and a DELETE on one that is missing would fail and
    // take the whole change with it.
    if (!store_->findListed(fromUtf8(list))) continue;
    store_->database()
        .prepare(std::string("DELETE FROM ") + list +
                 " WHERE table_name = ? COLLATE NOCASE AND column_name = ? COLLATE NOCASE")
        .bind(1, name_)
        .bind(2, name)
        .run();
  }
}

void GeoPackageTable::alter(const TableInfo& info) {
  const auto lock = store_->turn();
  const auto current = schema();
  store_->change([&] {
    // A copy, so that the caller's description stays as it was: leaveDomainsThere gets this one
    // beside the current state before it is written.
    TableInfo own = info;
    leaveDomainsThere(*store_, current->info, own);
    writeOwnSchema(*store_, own);
  });
}

// The id stands in every blob too.
void GeoPackageTable::setReference(ISpatialReference* reference) {
  const auto lock = store_->turn();
  const auto current = schema();
  if (current->info.shape < 0) throw Failure{E_FAIL, L"The table '" + name_ + L"' has no shapes."};
  store_->schemaLocks().refuseExcluded(name_);
  store_->change([&] {
    const std::int32_t id = store_->referenceId(reference);
    Database& database = store_->database();
    for (const char* table : {"gpkg_contents", "gpkg_geometry_columns"}) {
      database.prepare(std::string("UPDATE ") + table + " SET srs_id = ? WHERE lower(table_name) = lower(?)")
          .bind(1, std::int64_t{id})
          .bind(2, name_)
          .run();
    }
    // The names in `columns` are ready for SQL and go into the statement without identifier(),
    // here as in addIndex.
    const std::string& shape = current->columns[static_cast<std::size_t>(current->info.shape)];
    // Only the header of each blob changes: qiro_with_reference keeps the box and the shape, and
    // gives back unchanged what it cannot read. Since the shape column is written, triggers on its
    // updates run for every row.
    database
        .prepare("UPDATE " + identifier(current->name) + " SET " + shape + " = qiro_with_reference(" + shape +
                 ", ?) WHERE " + shape + " IS NOT NULL")
        .bind(1, std::int64_t{id})
        .run();
    writeReferenceSettings(*store_, name_, reference, id);
  });
}

std::vector<IndexInfo> GeoPackageTable::indexes() {
  const auto lock = store_->database().guard();
  const auto current = schema();
  std::vector<IndexInfo> result;
  if (current->info.oid >= 0) {
    // This entry is made up from the id field, not looked up among SQLite's indexes. Through it
    // addIndex refuses a second index of that name.
    result.push_back({L"PK_" + current->info.fields[static_cast<std::size_t>(current->info.oid)].name,
                      {current->info.fields[static_cast<std::size_t>(current->info.oid)].name},
                      true,
                      true});
  }
  if (current->index) {
    result.push_back({fromUtf8(current->index->rtree()),
                      {current->info.fields[static_cast<std::size_t>(current->info.shape)].name},
                      false,
                      true});
  }
  const std::vector<IndexInfo>& others = attributeIndexes();
  result.insert(result.end(), others.begin(), others.end());
  return result;
}

// The list is read at the first call and kept with the schema; later calls answer from there. The
// reference is good only as long as that schema's list, so indexes() copies from it. An empty list
// counts as known too, and is not read again.
const std::vector<IndexInfo>& GeoPackageTable::attributeIndexes() {
  const auto lock = store_->database().guard();
  auto& known = *schema()->attributeIndexes;
  if (!known) known = attributeIndexesOf(store_->database(), schema_->name);
  return *known;
}

void GeoPackageTable::addIndex(const IndexInfo& index) {
  const auto lock = store_->turn();
  const auto current = schema();
  std::string columns;
  for (const std::wstring& field : index.fields) {
    const std::int32_t at = current->info.find(field);
    if (at < 0)
      throw Failure{E_INVALIDARG,
                    L"The index '" + index.name + L"' names an unknown field '" + field + L"'."};
    // The shape field leads to an R-tree instead of an ordinary index, and the method ends here:
    // name, direction, uniqueness and condition of `index` play no part.
    if (at == current->info.shape) {
      if (index.fields.size() > 1)
        throw Failure{E_INVALIDARG, L"A spatial index is of the shape field alone."};
      if (current->index) throw Failure{GDB_E_INDEX_ALREADY_EXISTS, L"The spatial index is there already."};
      if (current->info.oid < 0) throw Failure{E_NOTIMPL, L"A table without ids has no spatial index."};
      return store_->change([&] {
        // Has to come before build, which enters the index in gpkg_extensions.
        needExtensions(store_->database());
        spatialIndexOf(store_->database(), current->info)->build();
      });
    }
    columns += (columns.empty() ? "" : ", ") + current->columns[static_cast<std::size_t>(at)] +
               (index.ascending ? "" : " DESC");
  }
  if (columns.empty()) throw Failure{E_INVALIDARG, L"The index '" + index.name + L"' has no fields."};
  // SQLite compares index names without regard to case, and so does this. The check covers the
  // primary key and the spatial index too.
  for (const IndexInfo& present : indexes()) {
    if (equalNoCase(present.name, index.name)) {
      throw Failure{GDB_E_INDEX_ALREADY_EXISTS, L"The index '" + index.name + L"' is there already."};
    }
  }
  const std::string condition = index.condition.empty() ? "" : " WHERE " + ruleInSql(index.condition);
  // Nothing behind WHERE means that ruleInSql could not put the condition into SQL. Refusing it
  // here gives the caller a clear message instead of a syntax error from SQLite.
  if (condition == " WHERE ")
    throw Failure{E_INVALIDARG, L"The index '" + index.name + L"' has a condition with unknown words."};
  store_->change([&] {
    // Index names are unique in the whole database, not in a table. With the prefix two tables can
    // each have an index of the same name; attributeIndexesOf takes it off again.
    store_->database().run(std::string("CREATE ") + (index.unique ? "UNIQUE " : "") + "INDEX " +
                           identifier(indexPrefix(current->name) + toUtf8(index.name)) + " ON " +
                           identifier(current->name) + " (" + columns + ")" + condition);
  });
}

void GeoPackageTable::deleteIndex(std::wstring_view name) {
  const auto lock = store_->turn();
  const auto current = schema();
  store_->change([&] {
    store_->stopReaders();
    if (current->index && equalNoCase(name, fromUtf8(current->index->rtree()))) return current->index->drop();
    Statement find = store_->database().prepare(
        "SELECT name FROM pragma_index_list(?1) WHERE lower(name) IN (lower(?2), lower(?3))");
    // The caller's name may be one that addIndex has prefixed or one that another program gave, so
    // both spellings are looked for, and the first found is dropped.
    find.bind(1, Cell::text(current->name))
        .bind(2, name)
        .bind(3, fromUtf8(indexPrefix(current->name)) + std::wstring(name));
    if (!find.step()) {
      throw Failure{E_INVALIDARG, L"The table '" + name_ + L"' has no index '" + std::wstring(name) + L"'."};
    }
    const std::wstring found = find.text(0);
    // SQLite does not drop an index while a statement is still reading, so the search is ended
    // first; its result has been taken out before.
    find.reset();
    store_->database().run("DROP INDEX " + identifier(found));
  });
}

}  // namespace qiro::store
