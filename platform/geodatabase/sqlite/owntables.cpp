/*
 * Decides whether the tables are in order by comparing, letter for letter, the statements that
 * SQLite keeps in sqlite_schema with those built from the one list below. lookForOwnTables only
 * reads: it collects the statements and leaves the verdict to stateOfOwnTables. needOwnTables
 * makes the same comparison, creates or rebuilds what differs, and then enters the names in
 * gpkg_extensions and, where that table exists, in gpkg_contents. The last name of the list stands
 * for all of them when it looks whether they are listed already.
 */
#include "platform/geodatabase/sqlite/owntables.h"

#include <map>

#include "platform/geodatabase/sqlite/geopackageschema.h"

namespace qiro::store {
namespace {

struct OwnTable {
  const char* name;
  // The text between the parentheses of the statement, line breaks included. It is part of the
  // comparison, so that changing even a space here makes the tables in existing files count as
  // different and be rebuilt.
  const char* columns;
};
constexpr OwnTable ownTables[] = {
    {"qiro_datasets",
     R"(id INTEGER PRIMARY KEY AUTOINCREMENT, table_name TEXT NOT NULL UNIQUE COLLATE NOCASE, alias TEXT,
feature_dataset TEXT COLLATE NOCASE, feature_type INTEGER, row_class TEXT, extension_class TEXT,
subtype_field TEXT, default_subtype INTEGER, attachment_table TEXT)"},
    {"qiro_fields",
     R"(table_name TEXT NOT NULL COLLATE NOCASE, column_name TEXT NOT NULL COLLATE NOCASE, field_type INTEGER NOT NULL,
alias TEXT, length INTEGER, precision INTEGER, scale INTEGER, editable INTEGER, required INTEGER,
domain TEXT COLLATE NOCASE, domain_fixed INTEGER, default_value, geometry_type INTEGER, knows_zone INTEGER,
declared_default TEXT, PRIMARY KEY (table_name, column_name))"},
    {"qiro_subtypes",
     R"(table_name TEXT NOT NULL COLLATE NOCASE, code INTEGER NOT NULL, name TEXT NOT NULL,
PRIMARY KEY (table_name, code))"},
    {"qiro_subtype_rules",
     R"(table_name TEXT NOT NULL COLLATE NOCASE, code INTEGER NOT NULL, column_name TEXT NOT NULL COLLATE NOCASE,
default_value, domain TEXT COLLATE NOCASE, PRIMARY KEY (table_name, code, column_name))"},
    {"qiro_domains",
     R"(id INTEGER PRIMARY KEY, name TEXT NOT NULL UNIQUE COLLATE NOCASE, description TEXT, kind INTEGER NOT NULL,
field_type INTEGER NOT NULL, merge_policy INTEGER, split_policy INTEGER, minimum, maximum)"},
    {"qiro_domain_codes",
     R"(domain TEXT NOT NULL COLLATE NOCASE, position INTEGER NOT NULL, code, name TEXT,
PRIMARY KEY (domain, position))"},
    {"qiro_feature_datasets", R"(name TEXT NOT NULL PRIMARY KEY COLLATE NOCASE, srs_id INTEGER NOT NULL)"},
    {"qiro_references",
     R"(table_name TEXT NOT NULL PRIMARY KEY COLLATE NOCASE, x_min REAL, x_max REAL, y_min REAL, y_max REAL,
z_min REAL, z_max REAL, m_min REAL, m_max REAL, xy_resolution REAL, z_resolution REAL, m_resolution REAL,
xy_tolerance REAL, z_tolerance REAL, m_tolerance REAL, of_system INTEGER)"},
    {"qiro_objects",
     R"(kind TEXT NOT NULL, name TEXT NOT NULL COLLATE NOCASE, table_name TEXT NOT NULL COLLATE NOCASE, value BLOB,
PRIMARY KEY (kind, name))"},
    {"qiro_relationships",
     R"(name TEXT NOT NULL PRIMARY KEY COLLATE NOCASE, origin TEXT NOT NULL COLLATE NOCASE,
destination TEXT NOT NULL COLLATE NOCASE, cardinality INTEGER NOT NULL, primary_key TEXT NOT NULL,
foreign_key TEXT NOT NULL, forward_label TEXT, backward_label TEXT, attachments INTEGER NOT NULL DEFAULT 0)"},
};

std::string statementFor(const OwnTable& table) {
  return std::string("CREATE TABLE ") + table.name + " (" + table.columns + ")";
}

// The columns that both tables have, as a list.
std::string sharedColumns(Database& database, const std::string& a, const std::string& b) {
  Statement columns = database.prepare(
      "SELECT name FROM pragma_table_info(?) WHERE name IN (SELECT name FROM pragma_table_info(?))");
  columns.bind(1, Cell::text(a)).bind(2, Cell::text(b));
  std::string list;
  while (columns.step()) list += (list.empty() ? "" : ", ") + identifier(columns.text(0));
  return list;
}

// The old table is moved aside first, as the new one needs its name, and is dropped only after the
// rows are copied. OR IGNORE leaves out rows that break the new keys or NOT NULL rules: of two
// rows in qiro_subtypes with the same table_name and code, one stays. No transaction is opened
// here.
void makeAnew(Database& database, const OwnTable& table) {
  const std::string name = table.name, old = name + "_old";
  database.run("ALTER TABLE " + name + " RENAME TO " + old);
  database.run(statementFor(table));
  const std::string columns = sharedColumns(database, name, old);
  if (!columns.empty())
    database.run("INSERT OR IGNORE INTO " + name + " (" + columns + ") SELECT " + columns + " FROM " + old);
  database.run("DROP TABLE " + old);
  // OGR keeps a row count for each table there. The copy may have fewer rows, and triggers on the
  // old table went with it, so the count no longer holds.
  if (database.hasTable("gpkg_ogr_contents"))
    database.run("DELETE FROM gpkg_ogr_contents WHERE table_name = '" + name + "'");
}

// The names of ours and of the list of contents, with the statements that made them.
std::map<std::string, std::string> statementsOf(Database& database) {
  std::map<std::string, std::string> found;
  // LIKE would take the underscore in the prefix for any character, hence substr. The list of
  // contents comes along so that needOwnTables knows from the same query whether it exists.
  Statement tables = database.prepare(
      "SELECT name, sql FROM sqlite_schema WHERE type = 'table' AND (substr(name, 1, 5) = 'qiro_' OR name = "
      "'gpkg_contents')");
  while (tables.step()) found.emplace(tables.cell(0).data, tables.cell(1).data);
  return found;
}

}  // namespace

OwnTables lookForOwnTables(Database& database) { return stateOfOwnTables(statementsOf(database)); }

OwnTables stateOfOwnTables(const std::map<std::string, std::string>& statements) {
  bool isGood = true;
  for (const OwnTable& table : ownTables) {
    const auto made = statements.find(table.name);
    if (made == statements.end()) return OwnTables::incomplete;
    // A difference does not end the loop, because a table missing further down still has to make
    // the answer incomplete.
    isGood &= made->second == statementFor(table);
  }
  return isGood ? OwnTables::good : OwnTables::readable;
}

void needOwnTables(Database& database) {
  auto found = statementsOf(database);
  bool changed = false;
  for (const OwnTable& table : ownTables) {
    // For a missing table the map adds an empty statement, which is how creating is told from
    // rebuilding below.
    const std::string& made = found[table.name];
    if (made == statementFor(table)) continue;
    changed = true;
    if (made.empty())
      database.run(statementFor(table));
    else
      makeAnew(database, table);
  }
  const bool listed = found.contains("gpkg_contents");
  if (!changed && listed) {
    // The names are entered in the order of the array, so the last one being there as 'qiro' shows
    // that the loop at the end got through.
    Statement last =
        database.prepare("SELECT 1 FROM gpkg_contents WHERE table_name = ? AND data_type = 'qiro'");
    if (last.bind(1, Cell::text(std::end(ownTables)[-1].name)).step()) return;
  }
  needExtensions(database);
  // Removing all entries first keeps a repeated call from entering the names twice.
  database.run("DELETE FROM gpkg_extensions WHERE extension_name = 'qiro_geodatabase'");
  Statement enter = database.prepare(
      "INSERT INTO gpkg_extensions VALUES (?, NULL, 'qiro_geodatabase', "
      "'Domains, subtypes, aliases, relationships and groups of the tables in this file.', 'read-write')");
  for (const OwnTable& table : ownTables) enter.bind(1, Cell::text(table.name)).run();
  if (!listed) return;
  // An entry that another program made for one of these names, with another data_type, is
  // replaced.
  Statement list = database.prepare(
      "INSERT OR REPLACE INTO gpkg_contents (table_name, data_type, identifier) VALUES (?1, 'qiro', ?1)");
  for (const OwnTable& table : ownTables) list.bind(1, Cell::text(table.name)).run();
}

}  // namespace qiro::store
