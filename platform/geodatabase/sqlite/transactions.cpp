// Transactions of a geodatabase: those that callers begin, and those that writing begins by itself.
#include <algorithm>

#include "platform/geodatabase/sqlite/geopackagetable.h"

namespace qiro::store {

void GeoPackageStore::beginWriting() {
  const auto lock = database_.guard();
  if (database_.inTransaction()) return;
  refuseLostTransaction();
  database_.run("BEGIN IMMEDIATE");
}

// SQLite undoes a transaction by itself when the disk is full. Whoever thinks to be in one must hear
// of it, or the rest of the work would be kept without its beginning.
void GeoPackageStore::refuseLostTransaction() {
  const auto lock = database_.guard();
  if (database_.inTransaction()) return;
  for (GeoPackageTable* table : std::vector(loading_)) table->abandon();
  if (depth_ == 0) return;
  throw Failure{STG_E_MEDIUMFULL, L"The changes to '" + path_ + L"' were undone when the disk was full."};
}

void GeoPackageStore::flush() {
  const auto lock = database_.guard();
  if (depth_ > 0 || !database_.inTransaction()) return;
  settle();
  database_.run("COMMIT");
}

void GeoPackageStore::begin() {
  const auto lock = database_.guard();
  flush();
  refuseLostTransaction();
  settle();
  database_.run(depth_ == 0 ? "BEGIN IMMEDIATE" : "SAVEPOINT level" + std::to_string(depth_));
  ++depth_;
}

void GeoPackageStore::commit() {
  const auto lock = database_.guard();
  if (depth_ == 0) throw Failure{E_UNEXPECTED, L"There is no transaction to commit."};
  refuseLostTransaction();
  settle();
  if (depth_ == 1)
    database_.run("COMMIT");
  else
    database_.run("RELEASE level" + std::to_string(depth_ - 1));
  --depth_;
}

void GeoPackageStore::rollback() {
  const auto lock = database_.guard();
  if (depth_ == 0) throw Failure{E_UNEXPECTED, L"There is no transaction to undo."};
  for (GeoPackageTable* table : std::vector(loading_)) table->abandon();
  --depth_;
  touchSchema();
  references_.clear();
  if (!database_.inTransaction()) return;  // a full disk has undone it already
  if (depth_ == 0) {
    database_.run("ROLLBACK");
  } else {
    const std::string level = "level" + std::to_string(depth_);
    database_.run("ROLLBACK TO " + level + "; RELEASE " + level);
  }
}

void GeoPackageStore::change(const std::function<void()>& steps) {
  const auto lock = database_.guard();
  begin();
  try {
    steps();
    touchSchema();
    commit();
  } catch (...) {
    if (depth_ > 0) rollback();
    throw;
  }
}

void GeoPackageStore::settle() {
  const auto lock = database_.guard();
  if (!database_.inTransaction()) return refuseLostTransaction();
  for (GeoPackageTable* table : std::vector(loading_)) table->settle();
}
void GeoPackageStore::enlist(GeoPackageTable* table) { loading_.push_back(table); }
void GeoPackageStore::delist(GeoPackageTable* table) { std::erase(loading_, table); }

}  // namespace qiro::store
