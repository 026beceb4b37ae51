// What extensions keep beside the tables of a geodatabase.
#include "platform/geodatabase/sqlite/geopackagestore.h"
#include "platform/geodatabase/store/growingtable.h"

namespace qiro::store {

std::vector<KeptObject> GeoPackageStore::keptObjects(std::wstring_view kind) {
  const auto lock = database_.guard();
  std::vector<KeptObject> result;
  knownDatasets();  // tells of the kinds too
  if (!known_.keeps(database_, kind)) return result;
  Statement find = database_.prepare(
      "SELECT name, table_name, value, kind FROM qiro_objects WHERE ?1 IN (kind, '') AND kind <> ?2 ORDER BY "
      "rowid");
  find.bind(1, kind).bind(2, kFilled);
  while (find.step())
    result.push_back({find.text(0), find.text(1), std::string(find.cell(2).data), find.text(3)});
  return result;
}

void GeoPackageStore::keepObject(std::wstring_view kind, const KeptObject& object) {
  const auto lock = turn();
  // Objects say nothing about tables, so what is known of these stays. Others look for new kinds after every
  // change of rows.
  together([&] {
    needOwnTables();
    known_.objectsChanged();
    if (object.bytes.empty()) {
      database_.prepare("DELETE FROM qiro_objects WHERE kind = ? AND name = ?")
          .bind(1, kind)
          .bind(2, object.name)
          .run();
      return;
    }
    database_.prepare("INSERT OR REPLACE INTO qiro_objects VALUES (?, ?, ?, ?)")
        .bind(1, kind)
        .bind(2, object.name)
        .bind(3, object.table)
        .bind(4, Cell::bytes(object.bytes))
        .run();
  });
}

// The schema gets no new version: SQLite would end readers of the old one where a trigger undoes all.
bool GeoPackageStore::markFilling(std::wstring_view table) {
  const auto lock = turn();
  if (!hasOwnTables()) return false;
  together([&] {
    known_.objectsChanged();
    database_.prepare("DELETE FROM qiro_objects WHERE kind = ? AND table_name = ?")
        .bind(1, kFilled)
        .bind(2, table)
        .run();
    database_.prepare("INSERT INTO qiro_objects VALUES (?, random() & 9223372036854775807, ?, x'00')")
        .bind(1, kFilled)
        .bind(2, table)
        .run();
  });
  return true;
}

std::int64_t GeoPackageStore::markedFilling(std::wstring_view table) {
  const auto lock = database_.guard();
  generation();  // looks at the file
  return known_.fillingOf(database_, table);
}

// As the file writes it: SQLite itself takes "Été" and "été" for two names.
std::wstring GeoPackageStore::ownName(std::wstring_view name) {
  for (const DatasetInfo& each : knownDatasets())
    if (equalNoCase(each.name, name)) return each.name;
  return std::wstring(name);
}

std::string GeoPackageStore::stateOf(std::wstring_view name) {
  const auto lock = database_.guard();
  if (!findListed(L"gpkg_contents")) return {};  // a database of others
  const std::wstring own = ownName(name);
  askedStates_.insert(String(own));
  Statement state =
      database_.prepare("SELECT last_change FROM gpkg_contents WHERE table_name = ? COLLATE NOCASE");
  return state.bind(1, own).step() ? std::string(state.cell(0).data) : std::string();
}

void GeoPackageStore::changeState(std::wstring_view table, const std::function<void()>& steps) {
  const auto lock = database_.guard();
  const auto asked = askedStates_.find(String(table));
  const bool follows =
      asked != askedStates_.end() &&
      database_
          .prepare(
              "SELECT 1 FROM qiro_objects o JOIN gpkg_contents c ON c.last_change = CAST(o.value AS "
              "TEXT) WHERE o.kind = ?1 AND o.name = ?2 COLLATE NOCASE AND c.table_name = ?2 COLLATE "
              "NOCASE")
          .bind(1, kMade)
          .bind(2, table)
          .step();
  if (!follows && asked != askedStates_.end()) askedStates_.erase(asked);
  steps();
  if (!follows) return;
  database_
      .prepare(
          "UPDATE qiro_objects SET value = (SELECT CAST(last_change AS BLOB) FROM gpkg_contents WHERE "
          "table_name = ?2 COLLATE NOCASE) WHERE kind = ?1 AND name = ?2 COLLATE NOCASE")
      .bind(1, kMade)
      .bind(2, table)
      .run();
}

}  // namespace qiro::store
