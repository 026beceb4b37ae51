// Spatial indexes that new tables get later, all in one go.
#include "platform/geodatabase/replacement.h"
#include "platform/geodatabase/sqlite/geopackagestore.h"
#include "platform/geodatabase/sqlite/spatialindex.h"
#include "platform/geodatabase/sqlite/tableschema.h"
#include "platform/os/utf8.h"

namespace qiro::store {

// Those that stepped aside get theirs when they come back.
std::set<std::wstring> GeoPackageStore::withoutIndex() {
  const auto lock = turn();
  std::set<std::wstring> result;
  if (!findListed(L"gpkg_extensions")) return result;
  Statement registered = database_.prepare(
      "SELECT table_name, column_name FROM gpkg_extensions WHERE extension_name = 'gpkg_rtree_index'");
  while (registered.step()) {
    const std::wstring table = registered.text(0);
    if (!Replacement::isAside(table) && findListed(table) &&
        !findListed(fromUtf8(SpatialIndex::rtreeOf(registered.cell(0).data, registered.cell(1).data))))
      result.insert(table);
  }
  return result;
}

void GeoPackageStore::makeIndexes(const std::set<std::wstring>& others) {
  const auto lock = turn();
  std::vector<std::shared_ptr<SpatialIndex>> missing;
  for (const std::wstring& table : withoutIndex())
    if (!others.contains(table)) missing.push_back(spatialIndexOf(database_, schemaOf(table)->info));
  if (missing.empty()) return;
  change([&] {
    constexpr std::size_t kFew = 16;  // reading the schema anew would cost more
    if (missing.size() > kFew) {
      database_.keepManyPages();  // the whole schema is written
      return SpatialIndex::buildAll(database_, missing);
    }
    for (const auto& index : missing) index->build();
  });
}

}  // namespace qiro::store
