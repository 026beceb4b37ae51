#include "platform/geodatabase/postgres/servertable.h"

#include "platform/geodatabase/postgres/owntables.h"
#include "platform/geodatabase/postgres/rowaccess.h"
#include "platform/geodatabase/postgres/rowupdates.h"
#include "platform/geodatabase/postgres/serverdialect.h"

namespace qiro::store::postgres {
namespace {

// What others change about a table is noticed so much later at the most.
constexpr auto trust = std::chrono::milliseconds(200);

// Changes with everything that a schema is read from.
std::string versionOf(Connection& connection, std::uint32_t table) {
  std::string sql =
      "SELECT concat_ws('/', (SELECT xmin::text || relnamespace FROM pg_class WHERE oid = $1), (SELECT "
      "string_agg(xmin::text, ' ' ORDER BY attnum) FROM pg_attribute WHERE attrelid = $1 AND attnum > 0)";
  if (hasOwnTables(connection)) {
    sql +=
        ", (SELECT sum(xmin::text::bigint) FROM qiro_catalog.domains), (SELECT count(*) FROM "
        "qiro_catalog.domains)";
    for (const char* each : {"datasets", "fields", "subtypes", "subtype_rules"})
      sql += std::string(", (SELECT string_agg(xmin::text, ' ' ORDER BY xmin::text) FROM qiro_catalog.") +
             each + " WHERE table_id = $1)";
  }
  return connection.ask(sql + ")", {table})[0].utf8(0);
}

}  // namespace

ServerTable::ServerTable(std::shared_ptr<ServerStore> store, const TableName& name)
    : store_(std::move(store)), id_(name.id) {
  schema();
  store_->schemaLocks().opened(id_);
}

ServerTable::~ServerTable() {
  try {
    store_->schemaLocks().closed(id_);
  } catch (...) {
    // The connection is gone, and the lock with it.
  }
}

std::shared_ptr<const ServerSchema> ServerTable::schema() {
  const std::lock_guard lock(mutex_);
  const auto now = std::chrono::steady_clock::now();
  const std::uint64_t generation = store_->generation();
  if (schema_ && generation == generation_ && now - lookedAt_ < trust) return schema_;
  const auto session = store_->session();
  Connection& connection = session->connection();
  std::string version = versionOf(connection, id_);
  if (!schema_ || version != version_) {
    schema_ = std::make_shared<const ServerSchema>(
        readTableSchema(*store_, connection, store_->tableNumbered(connection, id_)));
    version_ = std::move(version);
  }
  generation_ = generation;
  lookedAt_ = now;
  return schema_;
}

std::shared_ptr<const TableInfo> ServerTable::info() {
  const auto current = schema();
  return {current, &current->info};
}

std::unique_ptr<RowReader> ServerTable::read(const RowQuery& query) {
  return openReader(shared_from_this(), query);
}
std::unique_ptr<RowWriter> ServerTable::writer() { return openWriter(shared_from_this()); }

std::int64_t ServerTable::count(const RowQuery& query) {
  const auto current = schema();
  RowQuery plain = query;
  plain.inOrderOfIds = false;
  const std::string sql = "SELECT count(*) FROM " + current->name.quoted() + " AS " + kSearched +
                          selectionOf(*store_, *current, plain);
  const auto session = store_->session();
  session->settle();
  std::int64_t count = 0;
  try {
    session->together([&] { count = session->connection().ask(sql)[0].integer(0); });
  } catch (const Failure& failure) {
    if (query.where.empty() || session->connection().isLost()) throw;
    throw Failure{E_INVALIDARG, L"The condition '" + query.where + L"' is not valid: " + failure.words};
  }
  return count;
}

Box ServerTable::extent() {
  const auto current = schema();
  if (current->info.shape < 0) return {};
  const auto session = store_->session();
  session->settle();
  const std::string& shape = current->shapeValue;
  Answer sides;
  session->together([&] {
    sides = session->connection().ask("SELECT min(ST_XMin(" + shape + ")), min(ST_YMin(" + shape +
                                      ")), max(ST_XMax(" + shape + ")), max(ST_YMax(" + shape + ")) FROM " +
                                      current->name.quoted());
  });
  if (sides[0].isNull(0)) return {};
  return {sides[0].real(0), sides[0].real(1), sides[0].real(2), sides[0].real(3)};
}

void ServerTable::update(std::int64_t id, std::span<const std::int32_t> fields,
                         std::span<const Cell> values) {
  if (!fields.empty()) store_->writing()->updates().add(schema(), id, fields, values);
}

void ServerTable::remove(std::span<const std::int64_t> ids) {
  if (ids.empty()) return;
  const auto current = schema();
  std::string list = "{";
  for (const std::int64_t id : ids) list += (list.size() > 1 ? "," : "") + std::to_string(id);
  const auto session = store_->writing();
  session->settle();
  session->buildIndexes();
  session->together([&] {
    session->connection().ask(
        "DELETE FROM " + current->name.quoted() + " WHERE " + current->key() + " = ANY ($1::bigint[])",
        {list + "}"});
  });
}

}  // namespace qiro::store::postgres
