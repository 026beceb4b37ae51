#include "platform/geodatabase/sqlite/geopackagetable.h"

#include <algorithm>

#include "platform/geodatabase/sqlite/geopackageschema.h"
#include "platform/geodatabase/sqlite/rowaccess.h"
#include "platform/geodatabase/store/shapeblob.h"
#include "platform/geodatabase/store/utf8.h"

namespace qiro::store {
namespace {

// So many rows in a row are a load; below that the triggers do better.
constexpr std::size_t rowsOfALoad = 1000;
// Rows wait in memory for the index, 24 bytes each.
constexpr std::size_t mostWaitingRows = 20'000'000;

}  // namespace

GeoPackageTable::GeoPackageTable(std::shared_ptr<GeoPackageStore> store, std::wstring_view name)
    : store_(std::move(store)), name_(name) {
  name_ = schema()->info.name;
  store_->schemaLocks().opened(name_);
}

GeoPackageTable::~GeoPackageTable() {
  const auto lock = store_->database().guard();
  store_->delist(this);
  store_->schemaLocks().release(name_);
}

void GeoPackageTable::renamed(std::wstring_view name) {
  const auto lock = store_->database().guard();
  store_->schemaLocks().release(name_);
  name_ = name;
  store_->schemaLocks().opened(name_);
}

std::shared_ptr<const TableSchema> GeoPackageTable::schema() {
  const auto lock = store_->database().guard();
  if (!schema_ || generation_ != store_->generation()) {
    schema_ = std::make_shared<const TableSchema>(readTableSchema(*store_, name_));
    generation_ = store_->generation();
  }
  return schema_;
}

std::shared_ptr<const TableInfo> GeoPackageTable::info() {
  const auto lock = store_->database().guard();
  const auto current = schema();
  return {current, &current->info};
}

std::unique_ptr<RowReader> GeoPackageTable::read(const RowQuery& query) {
  const auto lock = store_->database().guard();
  if (query.box) settle();
  return openReader(*this, query);
}
std::int64_t GeoPackageTable::count(const RowQuery& query) {
  const auto lock = store_->database().guard();
  if (query.box) settle();
  return countRows(*this, query);
}
std::unique_ptr<RowWriter> GeoPackageTable::writer() { return openWriter(shared_from_this()); }

void GeoPackageTable::update(std::int64_t id, std::span<const std::int32_t> fields,
                             std::span<const Cell> values) {
  const auto lock = store_->database().guard();
  if (fields.empty()) return;
  settle();
  store_->beginWriting();
  const auto current = schema();
  if (updateSchema_ != current || !std::ranges::equal(updatedFields_, fields)) {
    std::string columns;
    for (const std::int32_t field : fields) {
      columns += (columns.empty() ? "" : ", ") + current->columns[static_cast<std::size_t>(field)] + " = ?";
    }
    updateStatement_ = store_->database().prepare("UPDATE " + identifier(current->name) + " SET " + columns +
                                                  " WHERE " + current->oid + " = ?");
    updatedFields_.assign(fields.begin(), fields.end());
    updateSchema_ = current;
  }
  Box box;
  for (std::size_t i = 0; i < values.size(); ++i) {
    updateStatement_.bind(static_cast<int>(i) + 1, values[i]);
    if (fields[i] == current->info.shape && !values[i].isNull()) box = readShapeBlob(values[i].data).box;
  }
  updateStatement_.bind(static_cast<int>(values.size()) + 1, id).run();
  if (store_->database().changes() == 0) {
    throw Failure{E_FAIL,
                  L"The row " + std::to_wstring(id) + L" of '" + name_ + L"' does not exist any more."};
  }
  noteChange(box);
}

void GeoPackageTable::remove(std::span<const std::int32_t> ids) {
  const auto lock = store_->database().guard();
  settle();
  const auto current = schema();
  store_->beginWriting();
  // When much of the table goes, what stays of the index is written anew.
  const bool rewrite =
      current->hasSpatialIndex && ids.size() >= rowsOfALoad && ids.size() * 4 > indexedRows(*current);
  std::vector<std::string> triggers;
  if (rewrite) triggers = takeSpatialTriggers(store_->database(), indexNames(*current));
  Statement erase = store_->database().prepare("DELETE FROM " + identifier(current->name) + " WHERE " +
                                               current->oid + " = ?");
  for (const std::int32_t id : ids) erase.bind(1, std::int64_t{id}).run();
  if (rewrite) {
    std::vector<std::int64_t> gone(ids.begin(), ids.end());
    std::ranges::sort(gone);
    std::vector<IndexEntry> entries = readIndex(store_->database(), current->rtree());
    std::erase_if(entries,
                  [&](const IndexEntry& entry) { return std::ranges::binary_search(gone, entry.id); });
    writeIndex(store_->database(), current->rtree(), std::move(entries));
    for (const std::string& trigger : triggers) store_->database().run(trigger);
  }
  noteChange({});
}

std::size_t GeoPackageTable::indexedRows(const TableSchema& schema) {
  Statement rows =
      store_->database().prepare("SELECT count(*) FROM " + identifier(schema.rtree() + "_rowid"));
  return rows.step() ? static_cast<std::size_t>(rows.integer(0)) : 0;
}

void GeoPackageTable::inserted(std::int64_t id, const Box& box) {
  const auto lock = store_->database().guard();
  noteChange(box);
  if (loading_) {
    if (!box.empty()) loaded_.push_back(indexEntry(id, box));
    if (loaded_.size() >= mostWaitingRows) settle();
  } else if (++insertedInARow_ == rowsOfALoad && schema()->hasSpatialIndex) {
    triggers_ = takeSpatialTriggers(store_->database(), indexNames(*schema()));
    loading_ = true;
    store_->enlist(this);
  }
}

void GeoPackageTable::settle() {
  const auto lock = store_->database().guard();
  insertedInARow_ = 0;
  if (!loading_) return;
  const auto current = schema();
  const SpatialIndexNames names = indexNames(*current);
  Database& database = store_->database();
  const std::size_t known = indexedRows(*current);
  if (loaded_.size() * 4 > known) {
    std::vector<IndexEntry> entries = known ? readIndex(database, names.rtree()) : std::vector<IndexEntry>();
    entries.insert(entries.end(), loaded_.begin(), loaded_.end());
    writeIndex(database, names.rtree(), std::move(entries));
  } else {
    Statement enter =
        database.prepare("INSERT OR REPLACE INTO " + identifier(names.rtree()) + " VALUES (?, ?, ?, ?, ?)");
    for (const IndexEntry& entry : loaded_) {
      enter.bind(1, entry.id).bind(2, double{entry.minX}).bind(3, double{entry.maxX});
      enter.bind(4, double{entry.minY}).bind(5, double{entry.maxY}).run();
    }
  }
  for (const std::string& trigger : triggers_) database.run(trigger);
  abandon();
}

void GeoPackageTable::abandon() {
  const auto lock = store_->database().guard();
  loaded_.clear();
  loaded_.shrink_to_fit();
  loading_ = false;
  insertedInARow_ = 0;
  store_->delist(this);
}

void GeoPackageTable::noteChange(const Box& box) {
  const auto lock = store_->database().guard();
  changed_ = true;
  grown_ = joined(grown_, box);
}

void GeoPackageTable::flush() {
  const auto lock = store_->database().guard();
  if (changed_) writeContents();
  store_->flush();
}

// The list of contents says when a table changed and how far its shapes reach.
void GeoPackageTable::writeContents() {
  const auto lock = store_->database().guard();
  changed_ = false;
  const Box box = std::exchange(grown_, {});
  Statement contents = store_->database().prepare(
      "UPDATE gpkg_contents SET last_change = strftime('%Y-%m-%dT%H:%M:%fZ','now'), "
      "min_x = min(coalesce(min_x, ?1), ?1), min_y = min(coalesce(min_y, ?2), ?2), "
      "max_x = max(coalesce(max_x, ?3), ?3), max_y = max(coalesce(max_y, ?4), ?4) "
      "WHERE lower(table_name) = lower(?5)");
  if (box.empty()) {
    contents = store_->database().prepare(
        "UPDATE gpkg_contents SET last_change = strftime('%Y-%m-%dT%H:%M:%fZ','now') "
        "WHERE lower(table_name) = lower(?5)");
  } else {
    contents.bind(1, box.minX).bind(2, box.minY).bind(3, box.maxX).bind(4, box.maxY);
  }
  contents.bind(5, name_).run();
}

Box GeoPackageTable::extent() {
  const auto lock = store_->database().guard();
  const auto current = schema();
  if (current->info.shape < 0) return {};
  settle();
  if (!current->hasSpatialIndex) return exactExtent(*current);
  // The contents give the extent in full precision, but may be stale; the index is right, but rounded.
  const Box indexed = boxOfIndex(store_->database(), current->rtree());
  if (indexed.empty()) return {};
  Statement contents = store_->database().prepare(
      "SELECT min_x, min_y, max_x, max_y FROM gpkg_contents WHERE lower(table_name) = lower(?)");
  if (contents.bind(1, name_).step() && !contents.isNull(0)) {
    const Box listed =
        joined({contents.real(0), contents.real(1), contents.real(2), contents.real(3)}, grown_);
    const IndexEntry rounded = indexEntry(0, listed);
    if (Box{rounded.minX, rounded.minY, rounded.maxX, rounded.maxY} == indexed) return listed;
  }
  return exactExtent(*current);
}

Box GeoPackageTable::exactExtent(const TableSchema& schema) {
  const auto lock = store_->database().guard();
  const std::string& shape = schema.columns[static_cast<std::size_t>(schema.info.shape)];
  Statement sides = store_->database().prepare("SELECT min(ST_MinX(" + shape + ")), min(ST_MinY(" + shape +
                                               ")), max(ST_MaxX(" + shape + ")), max(ST_MaxY(" + shape +
                                               ")) FROM " + identifier(schema.name));
  if (!sides.step() || sides.isNull(0)) return {};
  return {sides.real(0), sides.real(1), sides.real(2), sides.real(3)};
}

}  // namespace qiro::store
