/*
 * Lays out the system tables of a GeoPackage with fixed SQL scripts and knows how table names are
 * used there. A new file gets its basic tables at once, while those for described columns and
 * metadata come when somebody needs them. Both of these go through needExtensions first, since
 * they also enter their tables in gpkg_extensions. The rest works on names: one list of beginnings
 * serves both to recognise system tables and to tell which beginnings are reserved, and two
 * helpers give the places where tables are named and the SQL that finds a name there. Nothing is
 * kept between calls, so what has been done already is read from the database itself.
 */
#include "platform/geodatabase/sqlite/geopackageschema.h"

#include <algorithm>
#include <initializer_list>

namespace qiro::store {
namespace {

// 0x47504B47 reads "GPKG"; 10300 is release 1.3.
constexpr const char* geoPackageTables = R"(
PRAGMA application_id = 1196444487;
PRAGMA user_version = 10300;
CREATE TABLE gpkg_spatial_ref_sys (
  srs_name TEXT NOT NULL, srs_id INTEGER PRIMARY KEY, organization TEXT NOT NULL,
  organization_coordsys_id INTEGER NOT NULL, definition TEXT NOT NULL, description TEXT);
CREATE TABLE gpkg_contents (
  table_name TEXT NOT NULL PRIMARY KEY, data_type TEXT NOT NULL, identifier TEXT UNIQUE,
  description TEXT DEFAULT '',
  last_change DATETIME NOT NULL DEFAULT (strftime('%Y-%m-%dT%H:%M:%fZ','now')),
  min_x DOUBLE, min_y DOUBLE, max_x DOUBLE, max_y DOUBLE, srs_id INTEGER,
  CONSTRAINT fk_gc_r_srs_id FOREIGN KEY (srs_id) REFERENCES gpkg_spatial_ref_sys(srs_id));
INSERT INTO gpkg_spatial_ref_sys VALUES
  ('Undefined cartesian SRS', -1, 'NONE', -1, 'undefined', 'undefined cartesian coordinate reference system'),
  ('Undefined geographic SRS', 0, 'NONE', 0, 'undefined', 'undefined geographic coordinate reference system'),
  ('WGS 84 geodetic', 4326, 'EPSG', 4326,
   'GEOGCS["WGS 84",DATUM["WGS_1984",SPHEROID["WGS 84",6378137,298.257223563,AUTHORITY["EPSG","7030"]],AUTHORITY["EPSG","6326"]],PRIMEM["Greenwich",0,AUTHORITY["EPSG","8901"]],UNIT["degree",0.0174532925199433,AUTHORITY["EPSG","9122"]],AXIS["Latitude",NORTH],AXIS["Longitude",EAST],AUTHORITY["EPSG","4326"]]',
   'longitude/latitude coordinates in decimal degrees on the WGS 84 spheroid');
)";

// Files may do without those that they have no use for.
constexpr const char* geometryColumns = R"(
CREATE TABLE IF NOT EXISTS gpkg_geometry_columns (
  table_name TEXT NOT NULL, column_name TEXT NOT NULL, geometry_type_name TEXT NOT NULL,
  srs_id INTEGER NOT NULL, z TINYINT NOT NULL, m TINYINT NOT NULL,
  CONSTRAINT pk_geom_cols PRIMARY KEY (table_name, column_name),
  CONSTRAINT uk_gc_table_name UNIQUE (table_name),
  CONSTRAINT fk_gc_tn FOREIGN KEY (table_name) REFERENCES gpkg_contents(table_name),
  CONSTRAINT fk_gc_srs FOREIGN KEY (srs_id) REFERENCES gpkg_spatial_ref_sys (srs_id));
)";
// SQLite takes NULLs in a UNIQUE constraint as different from each other. A row for a whole table
// has NULL as its column_name, so ge_tce does not stop a second one: who enters such rows has to
// see to that himself.
constexpr const char* extensions = R"(
CREATE TABLE IF NOT EXISTS gpkg_extensions (
  table_name TEXT, column_name TEXT, extension_name TEXT NOT NULL, definition TEXT NOT NULL,
  scope TEXT NOT NULL, CONSTRAINT ge_tce UNIQUE (table_name, column_name, extension_name));
)";

}  // namespace

void needExtensions(Database& database) { database.run(extensions); }
// May be called again at any time: a table that is there stays as it is, even if its columns
// differ from these.
void needGeometryColumns(Database& database) { database.run(geometryColumns); }

// For a database that has none of these tables yet: the first script creates without IF NOT EXISTS
// and fails where gpkg_contents, for one, is there already.
void createGeoPackage(Database& database) {
  database.run(geoPackageTables);
  needGeometryColumns(database);
  needExtensions(database);
}

void needDescribedColumns(Database& database) {
  // Either table may be there alone. With only gpkg_data_columns present and entered, the script
  // goes on to make the other table and adds one row, not two.
  if (database.hasTable("gpkg_data_columns") && database.hasTable("gpkg_data_column_constraints")) return;
  needExtensions(database);
  // The rows are selected from sqlite_schema, after both tables exist, and NOT EXISTS leaves out
  // those already entered. Plain VALUES would enter a table twice.
  database.run(R"(
CREATE TABLE IF NOT EXISTS gpkg_data_columns (
  table_name TEXT NOT NULL, column_name TEXT NOT NULL, name TEXT, title TEXT, description TEXT, mime_type TEXT,
  constraint_name TEXT, CONSTRAINT pk_gdc PRIMARY KEY (table_name, column_name),
  CONSTRAINT gdc_tn UNIQUE (table_name, name));
CREATE TABLE IF NOT EXISTS gpkg_data_column_constraints (
  constraint_name TEXT NOT NULL, constraint_type TEXT NOT NULL, value TEXT, min NUMERIC,
  min_is_inclusive BOOLEAN, max NUMERIC, max_is_inclusive BOOLEAN, description TEXT,
  CONSTRAINT gdcc_ntv UNIQUE (constraint_name, constraint_type, value));
INSERT INTO gpkg_extensions SELECT made.name, NULL, 'gpkg_schema',
  'http://www.geopackage.org/spec121/#extension_schema', 'read-write' FROM sqlite_schema made
  WHERE made.name IN ('gpkg_data_columns', 'gpkg_data_column_constraints') AND NOT EXISTS (
    SELECT 1 FROM gpkg_extensions known WHERE known.table_name = made.name);
)");
}

void needMetadataTables(Database& database) {
  // gpkg_metadata stands for both tables here. The script can run only once, as neither its CREATE
  // TABLE nor its INSERT looks for what is there, so this check is what allows repeated calls.
  if (database.hasTable("gpkg_metadata")) return;
  needExtensions(database);
  database.run(R"(
CREATE TABLE gpkg_metadata (
  id INTEGER CONSTRAINT m_pk PRIMARY KEY ASC NOT NULL, md_scope TEXT NOT NULL DEFAULT 'dataset',
  md_standard_uri TEXT NOT NULL, mime_type TEXT NOT NULL DEFAULT 'text/xml', metadata TEXT NOT NULL DEFAULT '');
CREATE TABLE gpkg_metadata_reference (
  reference_scope TEXT NOT NULL, table_name TEXT, column_name TEXT, row_id_value INTEGER,
  timestamp DATETIME NOT NULL DEFAULT (strftime('%Y-%m-%dT%H:%M:%fZ','now')), md_file_id INTEGER NOT NULL,
  md_parent_id INTEGER, CONSTRAINT crmr_mfi_fk FOREIGN KEY (md_file_id) REFERENCES gpkg_metadata(id),
  CONSTRAINT crmr_mpi_fk FOREIGN KEY (md_parent_id) REFERENCES gpkg_metadata(id));
INSERT INTO gpkg_extensions VALUES
  ('gpkg_metadata', NULL, 'gpkg_metadata', 'http://www.geopackage.org/spec120/#extension_metadata', 'read-write'),
  ('gpkg_metadata_reference', NULL, 'gpkg_metadata', 'http://www.geopackage.org/spec120/#extension_metadata',
   'read-write');
)");
}

namespace {

constexpr std::wstring_view systemBeginnings[] = {L"sqlite_", L"gpkg_", L"gpkgext_", L"qiro_"};

bool beginsWith(std::wstring_view name, std::wstring_view beginning) {
  // substr stops at the end of the name, so one shorter than the beginning is compared whole:
  // "gpkg" against "gpkg_" does not match, while "GPKG_Contents" is cut to "GPKG_" and does.
  return equalNoCase(name.substr(0, beginning.size()), beginning);
}

}  // namespace

bool isSystemTable(std::wstring_view name) {
  return std::ranges::any_of(systemBeginnings,
                             [&](std::wstring_view each) { return beginsWith(name, each); });
}

// Spatial indexes are called after their tables.
std::vector<std::wstring> reservedBeginnings() {
  std::vector<std::wstring> all(std::begin(systemBeginnings), std::end(systemBeginnings));
  // Stands in this list only: isSystemTable still says no to a name such as "rtree_roads_geom".
  all.emplace_back(L"rtree_");
  return all;
}

// Pairs of a table and its column that holds names of other tables; qiro_relationships comes twice
// because it names two. Some of these tables are made only on need, so a database may lack them,
// and who goes through the list has to expect that.
std::span<const Mention> mentionsOfTables() {
  // Static, because the span that is returned only points to the array.
  static constexpr Mention mentions[] = {
      {"gpkg_contents", "table_name"},     {"gpkg_geometry_columns", "table_name"},
      {"gpkg_extensions", "table_name"},   {"gpkg_metadata_reference", "table_name"},
      {"gpkg_data_columns", "table_name"}, {"gpkg_ogr_contents", "table_name"},
      {"qiro_datasets", "table_name"},     {"qiro_fields", "table_name"},
      {"qiro_subtypes", "table_name"},     {"qiro_subtype_rules", "table_name"},
      {"qiro_references", "table_name"},   {"qiro_objects", "table_name"},
      {"qiro_relationships", "origin"},    {"qiro_relationships", "destination"}};
  return mentions;
}

// Gives an SQL expression for the name as the list spells it, or NULL if it is not there. Both
// arguments become part of the SQL as they are, so `table` has to be an expression such as ?1. It
// appears twice: a bare ? would count as two parameters.
std::string nameInList(std::string_view list, std::string_view table) {
  // Left without its closing bracket, so that the second use can still add its collation.
  const std::string find =
      "(SELECT table_name FROM " + std::string(list) + " WHERE table_name = " + std::string(table);
  // The exact spelling goes first. In a list with "Roads" and "roads", "roads" finds itself and
  // not its neighbour; "ROADS" has no exact match and falls to the second search, which ignores
  // the case of ASCII letters.
  return "coalesce(" + find + "), " + find + " COLLATE NOCASE))";
}

}  // namespace qiro::store
