// Metadata documents and spatial references in the tables that GeoPackage has for them.
#include "platform/geodatabase/sqlite/geopackageschema.h"
#include "platform/geodatabase/sqlite/geopackagestore.h"

namespace qiro::store {

// Gives an empty string when the tables or the document are missing. Of several documents it takes
// the one with the lowest id, by the same conditions as putMetadata, so that both mean the same
// one.
std::wstring GeoPackageStore::metadata(std::wstring_view dataset) {
  const auto lock = database_.guard();
  if (!findListed(L"gpkg_metadata_reference")) return {};
  Statement find = database_.prepare(
      "SELECT m.metadata FROM gpkg_metadata m JOIN gpkg_metadata_reference r ON r.md_file_id = m.id "
      "WHERE r.reference_scope = 'table' AND lower(r.table_name) = lower(?) AND m.mime_type = 'text/xml' "
      "ORDER BY m.id LIMIT 1");
  return find.bind(1, dataset).step() ? find.text(0) : std::wstring();
}

void GeoPackageStore::putMetadata(std::wstring_view dataset, std::wstring_view xml) {
  const auto lock = turn();
  const auto forget = [&] { notesChanged(dataset, true); };
  // Asked before the steps run, because they may create the tables and the choice at the end
  // depends on how it was before.
  const bool hasTables = findListed(L"gpkg_metadata_reference") != nullptr;
  const auto steps = [&] {
    if (!hasTables) needMetadataTables(database_);
    Statement find = database_.prepare(
        "SELECT m.id FROM gpkg_metadata m JOIN gpkg_metadata_reference r ON r.md_file_id = m.id "
        "WHERE r.reference_scope = 'table' AND lower(r.table_name) = lower(?) AND m.mime_type = 'text/xml' "
        "ORDER BY m.id LIMIT 1");
    if (find.bind(1, dataset).step()) {
      const std::int64_t id = find.integer(0);
      // The id is read first, since the reset gives up the row; then no query is open on the table
      // that is updated.
      find.reset();
      database_.prepare("UPDATE gpkg_metadata SET metadata = ? WHERE id = ?").bind(1, xml).bind(2, id).run();
      // Leaves only the steps, not putMetadata: change still gets to its end.
      return;
    }
    database_
        .prepare(
            "INSERT INTO gpkg_metadata (md_scope, md_standard_uri, mime_type, metadata) "
            "VALUES ('dataset', 'http://www.isotc211.org/2005/gmd', 'text/xml', ?)")
        .bind(1, xml)
        .run();
    // Has to be read before the next INSERT, which sets a last id of its own.
    const std::int64_t id = database_.lastId();
    database_
        .prepare(
            "INSERT INTO gpkg_metadata_reference (reference_scope, table_name, md_file_id) "
            "VALUES ('table', ?, ?)")
        .bind(1, dataset)
        .bind(2, id)
        .run();
  };
  // `forget` is handed over only when no tables had to be made.
  change(steps, hasTables ? std::function<void()>(forget) : nullptr);
}

ComPtr<ISpatialReference> GeoPackageStore::reference(std::int32_t id) {
  const auto lock = database_.guard();
  // An entry whose text gave no object answers null here, without another query.
  if (const auto known = references_.find(id); known != references_.end()) return known->second.reference;
  Statement find = database_.prepare(std::string("SELECT ") + kReferenceColumns +
                                     " FROM gpkg_spatial_ref_sys s WHERE srs_id = ?");
  // GeoPackage keeps -1 and 0 for undefined systems, so these give null although the table has
  // rows for them.
  if (id <= 0 || !find.bind(1, std::int64_t{id}).step()) return nullptr;
  return reference(id, find, 0);
}

// For queries that join the systems themselves: the row has name, organization, code and
// definition in the fields of ReferenceText, from `column` on. The text stays beside the object,
// because referenceId compares with it.
ComPtr<ISpatialReference> GeoPackageStore::reference(std::int32_t id, Statement& row, int column) {
  const auto lock = database_.guard();
  if (id <= 0 || row.isNull(column)) return nullptr;
  KnownReference& known = references_[id];
  if (!known.reference) {
    known.text = {row.text(column), row.text(column + 1), static_cast<std::int32_t>(row.integer(column + 2)),
                  row.text(column + 3)};
    known.reference = referenceOf(known.text);
  }
  return known.reference;
}

// Looks among the known references, then in the table, and enters a new row only when neither has
// the system. A reference without a definition gets -1.
std::int32_t GeoPackageStore::referenceId(ISpatialReference* reference) {
  const auto lock = database_.guard();
  constexpr std::int32_t undefined = -1;
  constexpr std::int64_t firstOwnId = 100'000;
  const ReferenceText text = describeReference(reference);
  if (text.definition.empty()) return undefined;
  for (const auto& [id, known] : references_) {
    // Without a code above 0 the organization says nothing about which system it is, and only an
    // equal definition counts.
    const bool isNamed = text.code > 0 && text.code == known.text.code &&
                         equalNoCase(text.organization, known.text.organization);
    if (isNamed || text.definition == known.text.definition) return id;
  }
  Statement find = database_.prepare(
      "SELECT srs_id FROM gpkg_spatial_ref_sys WHERE (?1 > 0 AND organization = ?2 COLLATE NOCASE AND "
      "organization_coordsys_id = ?1) OR definition = ?3");
  find.bind(1, std::int64_t{text.code}).bind(2, text.organization).bind(3, text.definition);
  if (find.step()) return static_cast<std::int32_t>(find.integer(0));

  // The outer max takes the larger of two values, the inner one runs over the rows. With 32633 as
  // the largest id the answer is 100000, and once that is taken, 100001.
  Statement free = database_.prepare(
      "SELECT max(coalesce(max(srs_id), 0) + 1, ?1), "
      "EXISTS (SELECT 1 FROM gpkg_spatial_ref_sys WHERE srs_id = ?2) "
      "FROM gpkg_spatial_ref_sys");
  free.bind(1, firstOwnId).bind(2, std::int64_t{text.code}).step();
  // The code serves as id while it is free: 4326 becomes row 4326, unless another system has that
  // number already.
  const std::int64_t id = text.code > 0 && !free.integer(1) ? text.code : free.integer(0);
  free.reset();
  // Files with systems that the older texts cannot describe have a column for the newer ones, which must be
  // filled.
  const bool hasNewerText = database_
                                .prepare(
                                    "SELECT 1 FROM pragma_table_info('gpkg_spatial_ref_sys') "
                                    "WHERE name = 'definition_12_063'")
                                .step();
  // A system without a code is entered under the organization NONE with its own id as code, for
  // instance 100000 for both. Where the newer column exists, ?5 puts the same definition into
  // both.
  const std::string columns = "srs_name, srs_id, organization, organization_coordsys_id, definition";
  database_
      .prepare(
          "INSERT INTO gpkg_spatial_ref_sys (" + columns +
          (hasNewerText ? ", definition_12_063) VALUES (?, ?, ?, ?, ?5, ?5)" : ") VALUES (?, ?, ?, ?, ?)"))
      .bind(1, text.name.empty() ? std::wstring(L"unnamed") : text.name)
      .bind(2, id)
      .bind(3, text.code > 0 ? text.organization : std::wstring(L"NONE"))
      .bind(4, text.code > 0 ? std::int64_t{text.code} : id)
      .bind(5, text.definition)
      .run();
  // The new row is not added to references_; the first call of reference with this id reads it
  // from the table.
  return static_cast<std::int32_t>(id);
}

}  // namespace qiro::store
