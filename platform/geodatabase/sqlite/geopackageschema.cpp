#include "platform/geodatabase/sqlite/geopackageschema.h"

#include <array>

#include "platform/geodatabase/store/utf8.h"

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
CREATE TABLE gpkg_geometry_columns (
  table_name TEXT NOT NULL, column_name TEXT NOT NULL, geometry_type_name TEXT NOT NULL,
  srs_id INTEGER NOT NULL, z TINYINT NOT NULL, m TINYINT NOT NULL,
  CONSTRAINT pk_geom_cols PRIMARY KEY (table_name, column_name),
  CONSTRAINT uk_gc_table_name UNIQUE (table_name),
  CONSTRAINT fk_gc_tn FOREIGN KEY (table_name) REFERENCES gpkg_contents(table_name),
  CONSTRAINT fk_gc_srs FOREIGN KEY (srs_id) REFERENCES gpkg_spatial_ref_sys (srs_id));
CREATE TABLE gpkg_extensions (
  table_name TEXT, column_name TEXT, extension_name TEXT NOT NULL, definition TEXT NOT NULL,
  scope TEXT NOT NULL, CONSTRAINT ge_tce UNIQUE (table_name, column_name, extension_name));
INSERT INTO gpkg_spatial_ref_sys VALUES
  ('Undefined cartesian SRS', -1, 'NONE', -1, 'undefined', 'undefined cartesian coordinate reference system'),
  ('Undefined geographic SRS', 0, 'NONE', 0, 'undefined', 'undefined geographic coordinate reference system'),
  ('WGS 84 geodetic', 4326, 'EPSG', 4326,
   'GEOGCS["WGS 84",DATUM["WGS_1984",SPHEROID["WGS 84",6378137,298.257223563,AUTHORITY["EPSG","7030"]],AUTHORITY["EPSG","6326"]],PRIMEM["Greenwich",0,AUTHORITY["EPSG","8901"]],UNIT["degree",0.0174532925199433,AUTHORITY["EPSG","9122"]],AXIS["Latitude",NORTH],AXIS["Longitude",EAST],AUTHORITY["EPSG","4326"]]',
   'longitude/latitude coordinates in decimal degrees on the WGS 84 spheroid');
)";

constexpr const char* ownTables = R"(
CREATE TABLE qiro_datasets (
  id INTEGER PRIMARY KEY AUTOINCREMENT, table_name TEXT NOT NULL UNIQUE COLLATE NOCASE, alias TEXT,
  feature_dataset TEXT COLLATE NOCASE, feature_type INTEGER, row_class TEXT, extension_class TEXT,
  subtype_field TEXT, default_subtype INTEGER, attachment_table TEXT);
CREATE TABLE qiro_fields (
  table_name TEXT NOT NULL COLLATE NOCASE, column_name TEXT NOT NULL COLLATE NOCASE, field_type INTEGER NOT NULL,
  alias TEXT, length INTEGER, precision INTEGER, scale INTEGER, editable INTEGER, required INTEGER,
  domain TEXT COLLATE NOCASE, domain_fixed INTEGER, default_value, geometry_type INTEGER,
  PRIMARY KEY (table_name, column_name));
CREATE TABLE qiro_subtypes (
  table_name TEXT NOT NULL COLLATE NOCASE, code INTEGER NOT NULL, name TEXT NOT NULL,
  PRIMARY KEY (table_name, code));
CREATE TABLE qiro_subtype_rules (
  table_name TEXT NOT NULL COLLATE NOCASE, code INTEGER NOT NULL, column_name TEXT NOT NULL COLLATE NOCASE,
  default_value, domain TEXT COLLATE NOCASE, PRIMARY KEY (table_name, code, column_name));
CREATE TABLE qiro_domains (
  id INTEGER PRIMARY KEY, name TEXT NOT NULL UNIQUE COLLATE NOCASE, description TEXT, kind INTEGER NOT NULL,
  field_type INTEGER NOT NULL, merge_policy INTEGER, split_policy INTEGER, minimum, maximum);
CREATE TABLE qiro_domain_codes (
  domain TEXT NOT NULL COLLATE NOCASE, position INTEGER NOT NULL, code, name TEXT,
  PRIMARY KEY (domain, position));
CREATE TABLE qiro_feature_datasets (
  name TEXT NOT NULL PRIMARY KEY COLLATE NOCASE, srs_id INTEGER NOT NULL);
CREATE TABLE qiro_references (
  table_name TEXT NOT NULL PRIMARY KEY COLLATE NOCASE, x_min REAL, x_max REAL, y_min REAL, y_max REAL,
  z_min REAL, z_max REAL, m_min REAL, m_max REAL, xy_resolution REAL, z_resolution REAL, m_resolution REAL,
  xy_tolerance REAL, z_tolerance REAL, m_tolerance REAL);
CREATE TABLE qiro_objects (
  kind TEXT NOT NULL, name TEXT NOT NULL COLLATE NOCASE, table_name TEXT NOT NULL COLLATE NOCASE, value BLOB,
  PRIMARY KEY (kind, name));
CREATE TABLE qiro_relationships (
  name TEXT NOT NULL PRIMARY KEY COLLATE NOCASE, origin TEXT NOT NULL COLLATE NOCASE,
  destination TEXT NOT NULL COLLATE NOCASE, cardinality INTEGER NOT NULL, primary_key TEXT NOT NULL,
  foreign_key TEXT NOT NULL, forward_label TEXT, backward_label TEXT, attachments INTEGER NOT NULL DEFAULT 0);
)";
constexpr std::array ownTableNames = {
    "qiro_datasets",     "qiro_fields",           "qiro_subtypes",      "qiro_subtype_rules", "qiro_domains",
    "qiro_domain_codes", "qiro_feature_datasets", "qiro_relationships", "qiro_references",    "qiro_objects"};

// %T table, %C shape column, %I id column, %R R-tree; each quoted.
struct SpatialTrigger {
  const char* suffix;
  const char* body;
};
constexpr const char* nodeValues =
    "VALUES (NEW.%I, ST_MinX(NEW.%C), ST_MaxX(NEW.%C), ST_MinY(NEW.%C), ST_MaxY(NEW.%C))";
constexpr SpatialTrigger spatialTriggers[] = {
    {"insert",
     "AFTER INSERT ON %T WHEN (new.%C NOT NULL AND NOT ST_IsEmpty(NEW.%C)) "
     "BEGIN INSERT OR REPLACE INTO %R %V; END"},
    {"update1",
     "AFTER UPDATE OF %C ON %T WHEN OLD.%I = NEW.%I AND (NEW.%C NOTNULL AND NOT ST_IsEmpty(NEW.%C)) "
     "BEGIN INSERT OR REPLACE INTO %R %V; END"},
    {"update2",
     "AFTER UPDATE OF %C ON %T WHEN OLD.%I = NEW.%I AND (NEW.%C ISNULL OR ST_IsEmpty(NEW.%C)) "
     "BEGIN DELETE FROM %R WHERE id = OLD.%I; END"},
    {"update3",
     "AFTER UPDATE ON %T WHEN OLD.%I != NEW.%I AND (NEW.%C NOTNULL AND NOT ST_IsEmpty(NEW.%C)) "
     "BEGIN DELETE FROM %R WHERE id = OLD.%I; INSERT OR REPLACE INTO %R %V; END"},
    {"update4",
     "AFTER UPDATE ON %T WHEN OLD.%I != NEW.%I AND (NEW.%C ISNULL OR ST_IsEmpty(NEW.%C)) "
     "BEGIN DELETE FROM %R WHERE id IN (OLD.%I, NEW.%I); END"},
    {"delete", "AFTER DELETE ON %T WHEN old.%C NOT NULL BEGIN DELETE FROM %R WHERE id = OLD.%I; END"},
};

std::string fill(std::string_view pattern, const SpatialIndexNames& names) {
  std::string result;
  for (std::size_t i = 0; i < pattern.size(); ++i) {
    if (pattern[i] != '%') {
      result += pattern[i];
      continue;
    }
    switch (pattern[++i]) {
      case 'T':
        result += identifier(names.table);
        break;
      case 'C':
        result += identifier(names.shape);
        break;
      case 'I':
        result += identifier(names.oid);
        break;
      case 'R':
        result += identifier(names.rtree());
        break;
      case 'V':
        result += fill(nodeValues, names);
        break;
    }
  }
  return result;
}

}  // namespace

void createGeoPackage(Database& database) { database.run(geoPackageTables); }

void createOwnTables(Database& database) {
  database.run(ownTables);
  database.run(
      "CREATE TABLE IF NOT EXISTS gpkg_extensions ("
      "table_name TEXT, column_name TEXT, extension_name TEXT NOT NULL, definition TEXT NOT NULL, "
      "scope TEXT NOT NULL, CONSTRAINT ge_tce UNIQUE (table_name, column_name, extension_name))");
  Statement enter = database.prepare(
      "INSERT INTO gpkg_extensions VALUES (?, NULL, 'qiro_geodatabase', "
      "'Domains, subtypes, aliases, relationships and groups of the tables in this file.', 'read-write')");
  for (const char* name : ownTableNames) enter.bind(1, Cell::text(name)).run();
}

void needMetadataTables(Database& database) {
  if (database.hasTable("gpkg_metadata")) return;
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

bool isSystemTable(std::string_view name) {
  for (const std::string_view prefix : {"sqlite_", "gpkg_", "rtree_", "qiro_"}) {
    if (name.starts_with(prefix)) return true;
  }
  return false;
}

void createSpatialTriggers(Database& database, const SpatialIndexNames& names) {
  for (const SpatialTrigger& trigger : spatialTriggers) {
    database.run("CREATE TRIGGER " + identifier(names.rtree() + "_" + trigger.suffix) + " " +
                 fill(trigger.body, names));
  }
}

std::vector<std::string> takeSpatialTriggers(Database& database, const SpatialIndexNames& names) {
  std::vector<std::string> found, statements;
  const std::string prefix = names.rtree() + "_";
  Statement triggers = database.prepare(
      "SELECT name, sql FROM sqlite_schema WHERE type = 'trigger' AND lower(tbl_name) = lower(?1) AND "
      "lower(substr(name, 1, length(?2))) = lower(?2)");
  triggers.bind(1, Cell::text(names.table)).bind(2, Cell::text(prefix));
  while (triggers.step()) {
    found.emplace_back(triggers.cell(0).data);
    statements.emplace_back(triggers.cell(1).data);
  }
  for (const std::string& name : found) database.run("DROP TRIGGER " + identifier(name));
  return statements;
}

void createSpatialIndex(Database& database, const SpatialIndexNames& names) {
  database.run(fill("CREATE VIRTUAL TABLE %R USING rtree(id, minx, maxx, miny, maxy)", names));
  createSpatialTriggers(database, names);
  database
      .prepare(
          "INSERT OR REPLACE INTO gpkg_extensions VALUES (?, ?, 'gpkg_rtree_index', "
          "'http://www.geopackage.org/spec120/#extension_rtree', 'write-only')")
      .bind(1, Cell::text(names.table))
      .bind(2, Cell::text(names.shape))
      .run();
}

void dropSpatialIndex(Database& database, const SpatialIndexNames& names) {
  takeSpatialTriggers(database, names);
  database.run(fill("DROP TABLE IF EXISTS %R", names));
  database
      .prepare(
          "DELETE FROM gpkg_extensions WHERE extension_name = 'gpkg_rtree_index' AND lower(table_name) = "
          "lower(?)")
      .bind(1, Cell::text(names.table))
      .run();
}

}  // namespace qiro::store
