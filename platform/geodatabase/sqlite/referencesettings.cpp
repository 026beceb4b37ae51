/*
 * Stores the settings of a dataset only where they differ from those of the plain reference with
 * the same id, and lays them over that reference when it is read. The order of settings.all() ties
 * both directions together: it has to match the columns of qiro_references and kSettingsColumns.
 */
#include "platform/geodatabase/sqlite/referencesettings.h"

#include <cmath>

#include "platform/geodatabase/store/referencesettings.h"

namespace qiro::store {

void writeReferenceSettings(GeoPackageStore& store, std::wstring_view dataset, ISpatialReference* reference,
                            std::int32_t id) {
  Database& database = store.database();
  // The old row goes before anything is compared, so that the return below leaves none behind.
  if (store.hasOwnTables())
    database.prepare("DELETE FROM qiro_references WHERE table_name = ?").bind(1, dataset).run();
  ReferenceSettings settings = settingsOf(reference);
  if (!reference || isSame(settings, settingsOf(store.reference(id).get()))) return;
  store.needOwnTables();
  Statement enter =
      database.prepare("INSERT INTO qiro_references VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)");
  enter.bind(1, dataset);
  int parameter = 2;
  for (const double* value : settings.all()) {
    // NaN stands for a value not set; its parameter stays unbound, hence NULL, but is still
    // counted.
    if (!std::isnan(*value)) enter.bind(parameter, *value);
    ++parameter;
  }
  enter.bind(parameter, std::int64_t{id}).run();
}

// Those of earlier releases do not tell their system.
std::string joinedSettings(GeoPackageStore& store) {
  return " LEFT JOIN qiro_references r ON r.table_name = g.table_name AND coalesce(" +
         store.laterColumn("r", "of_system") + ", g.srs_id) = g.srs_id";
}

ComPtr<ISpatialReference> withReferenceSettings(const ComPtr<ISpatialReference>& reference, Statement& row,
                                                int column) {
  // The first column is the table_name of the join, NULL when no row matched. The values follow
  // it, so the loop steps on before it reads.
  if (row.isNull(column)) return reference;
  ReferenceSettings settings;
  for (double* value : settings.all()) {
    const Cell cell = row.cell(++column);
    if (cell.kind == Cell::Kind::real) *value = cell.real;
  }
  return withSettings(settings, reference);
}

}  // namespace qiro::store
