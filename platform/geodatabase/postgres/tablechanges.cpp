// Tables on the server: changes of their fields and indexes.
#include <algorithm>

#include "platform/geodatabase/postgres/owntables.h"
#include "platform/geodatabase/postgres/serverdialect.h"
#include "platform/geodatabase/postgres/servertable.h"
#include "platform/geodatabase/store/cellvalue.h"
#include "platform/geodatabase/table.h"

namespace qiro::store::postgres {
namespace {

// What stands in the column of existing rows when a field is added that refuses null.
std::string fillValue(const FieldInfo& field) {
  // The field's own default goes before the values below, if it has one.
  const StoredValue value(field.defaultValue, field.type);
  if (const Parameter text = value.cell(); text.value()) return literal(*text.value());
  switch (field.type) {
    case qiroFieldTypeDate:
      return "'1899-12-30'";
    case qiroFieldTypeGUID:
      return "'00000000-0000-0000-0000-000000000000'";
    // The server computes this anew for each row, as `random` is volatile; a constant would give
    // all rows the same id.
    case qiroFieldTypeGlobalID:  // another one for each row
      return "pg_catalog.md5(pg_catalog.concat(pg_catalog.random(), pg_catalog.clock_timestamp()))::pg_catalog.uuid";
    default:
      // Rests on the order of the field types: those up to `qiroFieldTypeDouble` get a zero, the
      // others an empty text.
      return field.type <= qiroFieldTypeDouble ? "'0'" : "''";
  }
}

// Names of indexes are one space for an owner's tables; ours carry their table's name in front, as much of it
// as has room.
std::string indexName(const ServerSchema& schema, const std::wstring& name) {
  const std::string own = toUtf8(name);
  // PostgreSQL cuts names after 63 bytes, which would take the end, the part that tells indexes
  // apart. So the table's name is shortened: for "by_name" with 7 bytes it has 55, one being for
  // the "~". From 62 bytes on, the index leaves it no room.
  constexpr std::size_t longest = 63;
  const std::size_t room = longest - std::min(own.size() + 1, longest);
  return toUtf8(beginningOf(fromUtf8(schema.name.table), room)) + "~" + own;
}

}  // namespace

// The frame for changes of the table itself. Locks of others are asked about first, then the
// readers stop, since open reads keep the server from changing a table, and only then do the steps
// run. They get the schema from before the change, which `current` keeps alive until they are
// done.
void ServerTable::changeSchema(const std::function<void(Connection&, const ServerSchema&)>& steps) {
  const auto current = schema();
  store_->schemaLocks().refuseExcluded(id_, current->info.name);
  store_->readers().stop(id_);
  store_->change([&](Connection& connection) { steps(connection, *current); });
}

void ServerTable::addField(const FieldInfo& field) {
  changeSchema([&](Connection& connection, const ServerSchema& current) {
    if (current.info.find(field.name) >= 0) {
      throw Failure{E_INVALIDARG,
                    L"The table '" + current.info.name + L"' has a field '" + field.name + L"' already."};
    }
    if (field.type == qiroFieldTypeOID || field.type == qiroFieldTypeGeometry)
      throw Failure{E_INVALIDARG, L"A table gets its id and shape fields when it is created."};
    const std::string alter = "ALTER TABLE " + current.name.quoted();
    const std::string add = alter + " ADD COLUMN " + columnDeclaration(connection.postgis(), field, {}, 0);
    // The default is for the rows that are there: new ones need a value of their own.
    const bool isFilled = !field.nullable || field.type == qiroFieldTypeGlobalID;
    // A column that refuses null cannot be added to a table with rows unless it has a default. So
    // both statements go together: the first fills the old rows, say with '0', and the second
    // drops the default again.
    connection.run(!isFilled ? add
                             : add + " DEFAULT " + fillValue(field) + "; " + alter + " ALTER COLUMN " +
                                   identifier(field.name) + " DROP DEFAULT");
    TableInfo info = current.info;
    info.fields.push_back(field);
    writeOwnSchema(connection, store_->names(), store_->references(), current.name, info);
  });
}

void ServerTable::deleteField(std::wstring_view name) {
  changeSchema([&](Connection& connection, const ServerSchema& current) {
    const std::int32_t at = current.info.find(name);
    // This must come before the next check: for a table without shapes `info.shape` is negative as
    // well, and a name that is not found would pass for the shape field.
    if (at < 0)
      throw Failure{E_INVALIDARG,
                    L"The table '" + current.info.name + L"' has no field '" + std::wstring(name) + L"'."};
    if (at == current.info.oid || at == current.info.shape)
      throw Failure{E_INVALIDARG, L"The field '" + std::wstring(name) + L"' belongs to the table itself."};
    connection.run("ALTER TABLE " + current.name.quoted() + " DROP COLUMN " +
                   current.columns[static_cast<std::size_t>(at)].name);
  });
}

// Writes only what is said of the table and leaves its columns alone, so it does without
// `changeSchema` and stops no readers.
void ServerTable::alter(const TableInfo& info) {
  const auto current = schema();
  store_->change([&](Connection& connection) {
    // Only domains need the place that is asked for here. Where there is none, the call ends
    // without writing anything, and without a failure.
    const bool hasDomain = std::ranges::any_of(info.fields, [](const auto& field) { return !!field.domain; });
    if (hasDomain && !hasPlaceFor(connection, L"What is said of '" + current->info.name + L"'")) return;
    writeOwnSchema(connection, store_->names(), store_->references(), current->name, info);
  });
}

void ServerTable::setReference(ISpatialReference* reference) {
  changeSchema([&](Connection& connection, const ServerSchema& current) {
    // The positions below are used as indexes without another check, so a table without shapes
    // must end here.
    if (current.info.shape < 0)
      throw Failure{E_FAIL, L"The table '" + current.info.name + L"' has no shapes."};
    References& references = store_->references();
    const std::int32_t id = references.idOf(connection, reference);
    const FieldInfo& field = current.info.fields[static_cast<std::size_t>(current.info.shape)];
    const std::string& shape = current.columns[static_cast<std::size_t>(current.info.shape)].name;
    // `ST_SetSRID` changes the number and not the coordinates: a point at 10, 50 stays at 10, 50
    // in the new system. Without it the old shapes would not fit the system that the new type
    // demands, and the server would refuse.
    connection.run("ALTER TABLE " + current.name.quoted() + " ALTER COLUMN " + shape + " TYPE " +
                   connection.postgis() + declaredType(field, current.shape, id) + " USING " +
                   connection.postgis() + "ST_SetSRID(" + shape + ", " + std::to_string(id) + ")");
    TableInfo info = current.info;
    ShapeColumn changed = current.shape;
    changed.reference = ComPtr<ISpatialReference>(reference);
    info.fields[static_cast<std::size_t>(info.shape)].geometry = definitionOf(changed);
    writeOwnSchema(connection, store_->names(), store_->references(), current.name, info);
  });
}

// An expression has the place of a field without a name, as in files.
std::vector<IndexInfo> ServerTable::indexes() {
  const auto current = schema();
  const auto session = store_->session();
  // Indexes of new tables may still wait in the session, and the catalog does not know them before
  // they are built. The rows go first, as the indexes are made behind them.
  session->settle();
  session->buildIndexes();
  std::vector<IndexInfo> result;
  // One row for each key column. The slice of `indkey` leaves out columns that are merely
  // included, and bit 1 of `indoption` means descending; that list starts at 0 and `place` at 1.
  // The left join keeps expressions, which have no attribute and so no name.
  for (const AnswerRow row : session->connection().ask(
           "SELECT c.relname, i.indisunique, i.indoption[k.place - 1] & 1, a.attname, k.place, "
           "pg_get_expr(i.indpred, i.indrelid) FROM pg_index i JOIN pg_class c ON c.oid = i.indexrelid "
           "CROSS JOIN unnest(i.indkey[0:i.indnkeyatts - 1]) WITH ORDINALITY AS k (field, place) LEFT JOIN "
           "pg_attribute a ON a.attrelid = i.indrelid AND a.attnum = k.field WHERE i.indrelid = $1 ORDER BY "
           "i.indisprimary DESC, c.relname, k.place",
           {current->name.id})) {
    const std::wstring name = row.text(0);
    // Place 1 opens an index and later places add to the last one, which works only because the
    // rows come sorted by name and place. "roads~by_name" becomes "by_name"; without a "~" the
    // search gives `npos`, which plus 1 is 0, and the whole name stays. The direction is that of
    // the first field.
    if (row.integer(4) == 1)
      result.push_back({name.substr(name.find(L'~') + 1),
                        {},
                        row.truth(1),
                        row.integer(2) == 0,
                        row.isNull(5) ? std::wstring() : row.text(5)});
    result.back().fields.push_back(row.text(3));
  }
  return result;
}

void ServerTable::addIndex(const IndexInfo& index) {
  const std::vector<IndexInfo> present = indexes();
  const auto isCalledSo = [&](const IndexInfo& each) { return equalNoCase(each.name, index.name); };
  const auto isOfFields = [&](const IndexInfo& each) {
    return std::ranges::equal(each.fields, index.fields, equalNoCase);
  };
  // An index without a name is stored as "roads~" and read back with an empty one. A second one
  // without a name is refused when it has the same fields in the same order; on others it is made
  // without a name in the statement, and the server chooses.
  const bool isNameTaken = std::ranges::any_of(present, isCalledSo);
  // Where another one has no name either, the server finds one.
  if (isNameTaken && (!index.name.empty() || std::ranges::any_of(present, isOfFields)))
    throw Failure{GDB_E_INDEX_ALREADY_EXISTS, L"The index '" + index.name + L"' is there already."};
  changeSchema([&](Connection& connection, const ServerSchema& current) {
    std::string columns;
    bool isSpatial = false;
    for (const std::wstring& field : index.fields) {
      const std::int32_t at = current.info.find(field);
      if (at < 0)
        throw Failure{E_INVALIDARG,
                      L"The index '" + index.name + L"' names an unknown field '" + field + L"'."};
      // Set before the column is added, because a gist index takes no direction and "DESC" would
      // make the statement fail.
      isSpatial = isSpatial || at == current.info.shape;
      columns += (columns.empty() ? "" : ", ") + current.columns[static_cast<std::size_t>(at)].name +
                 (index.ascending || isSpatial ? "" : " DESC");
    }
    if (columns.empty()) throw Failure{E_INVALIDARG, L"The index '" + index.name + L"' has no fields."};
    if (isSpatial && index.fields.size() > 1)
      throw Failure{E_INVALIDARG, L"A spatial index is of the shape field alone."};
    connection.run(std::string("CREATE ") + (index.unique ? "UNIQUE " : "") + "INDEX " +
                   (isNameTaken ? "" : identifier(indexName(current, index.name))) + " ON " +
                   current.name.quoted() + (isSpatial ? " USING gist" : "") + " (" + columns + ")" +
                   (index.condition.empty() ? ""
                                            : " WHERE " + sqlOf(parsedCondition(index.condition),
                                                                ServerDialect(*store_, current))));
  });
}

void ServerTable::deleteIndex(std::wstring_view name) {
  changeSchema([&](Connection& connection, const ServerSchema& current) {
    // The name may be given as the server has it or without the table's in front, so both are
    // compared, in any case. `relname` has the collation "C", under which `lower` would change
    // only plain Latin letters. `conrelid` keeps out foreign keys of other tables that rest on the
    // same index.
    const Answer found = connection.ask(
        "SELECT c.relname, o.conname FROM pg_index i JOIN pg_class c ON c.oid = i.indexrelid LEFT JOIN "
        "pg_constraint o ON o.conindid = c.oid AND o.conrelid = i.indrelid WHERE i.indrelid = $1 AND "
        "lower(c.relname::text COLLATE \"default\") IN (lower($2), lower($3)) LIMIT 1",
        {current.name.id, name, indexName(current, std::wstring(name))});
    if (found.empty())
      throw Failure{E_INVALIDARG,
                    L"The table '" + current.info.name + L"' has no index '" + std::wstring(name) + L"'."};
    // The server does not drop an index that a constraint needs, such as a primary key: the
    // constraint goes, and takes its index along. A plain index lies in the schema of its table,
    // hence the owner in front.
    if (found[0].isNull(1))
      connection.run("DROP INDEX " + identifier(current.name.owner) + "." + identifier(found[0].bytes(0)));
    else
      connection.run("ALTER TABLE " + current.name.quoted() + " DROP CONSTRAINT " +
                     identifier(found[0].bytes(1)));
  });
}

}  // namespace qiro::store::postgres
