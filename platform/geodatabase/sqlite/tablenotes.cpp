// What a GeoPackage says of its tables beside their rows, where other programs look for it: titles,
// descriptions, documents, rules. Most tables have none of it, and then nothing is asked.
#include "platform/geodatabase/sqlite/tablenotes.h"

#include <algorithm>

#include "platform/geodatabase/sqlite/geopackageschema.h"
#include "platform/text/numbers.h"

namespace qiro::store {
namespace {

using Kind = Note::Kind;

// Whether a statement has a word that stands in no name and no text.
bool hasWord(std::string_view statement, std::string_view word) {
  std::string current;
  for (std::size_t i = 0; i <= statement.size(); ++i) {
    const char c = i < statement.size() ? statement[i] : ' ';
    if (std::isalnum(static_cast<unsigned char>(c)) || c == '_') {
      current += static_cast<char>(std::toupper(static_cast<unsigned char>(c)));
      continue;
    }
    if (current == word) return true;
    current.clear();
    if (c == '\'' || c == '"' || c == '`' || c == '[')
      i = std::min(statement.find(c == '[' ? ']' : c, i + 1), statement.size());
  }
  return false;
}

void addContents(GeoPackageStore& store, std::wstring_view table, std::vector<Note>& notes) {
  if (!store.findListed(L"gpkg_contents")) return;  // a database of others
  Statement row = store.database().prepare(
      "SELECT identifier, description FROM gpkg_contents WHERE table_name = ? COLLATE NOCASE");
  if (!row.bind(1, table).step()) return;
  const std::wstring title = row.text(0), description = row.text(1);
  if (!title.empty() && !equalNoCase(title, table)) notes.push_back({Kind::title, {}, title});
  if (!description.empty()) notes.push_back({Kind::description, {}, description});
}

void addColumns(Database& database, std::wstring_view table, std::vector<Note>& notes) {
  Statement row = database.prepare(
      "SELECT column_name, title, description, mime_type FROM gpkg_data_columns WHERE table_name = ? "
      "COLLATE NOCASE");
  row.bind(1, table);
  while (row.step()) {
    const std::wstring field = row.text(0);
    if (!row.text(1).empty()) notes.push_back({Kind::title, field, row.text(1)});
    if (!row.text(2).empty()) notes.push_back({Kind::description, field, row.text(2)});
    if (!row.text(3).empty()) notes.push_back({Kind::other, field, L"the media type '" + row.text(3) + L"'"});
  }
}

void addDocuments(Database& database, std::wstring_view table, std::vector<Note>& notes) {
  Statement row = database.prepare(
      "SELECT r.column_name, m.metadata, m.md_standard_uri, m.mime_type, r.reference_scope IN ('table', "
      "'column') FROM gpkg_metadata m JOIN gpkg_metadata_reference r ON r.md_file_id = m.id "
      "WHERE r.table_name = ? COLLATE NOCASE ORDER BY m.id");
  row.bind(1, table);
  bool ofRows = false;
  while (row.step()) {
    if (row.integer(4))
      notes.push_back({Kind::document, row.text(0), row.text(1), row.text(2), row.text(3)});
    else
      ofRows = true;
  }
  if (ofRows) notes.push_back({Kind::other, {}, L"the documents about single rows"});
}

void needDescribedColumns(Database& database) {
  if (database.hasTable("gpkg_data_columns")) return;
  needExtensions(database);
  database.run(R"(
CREATE TABLE gpkg_data_columns (
  table_name TEXT NOT NULL, column_name TEXT NOT NULL, name TEXT, title TEXT, description TEXT, mime_type TEXT,
  constraint_name TEXT, CONSTRAINT pk_gdc PRIMARY KEY (table_name, column_name),
  CONSTRAINT gdc_tn UNIQUE (table_name, name));
CREATE TABLE gpkg_data_column_constraints (
  constraint_name TEXT NOT NULL, constraint_type TEXT NOT NULL, value TEXT, min NUMERIC,
  min_is_inclusive BOOLEAN, max NUMERIC, max_is_inclusive BOOLEAN, description TEXT,
  CONSTRAINT gdcc_ntv UNIQUE (constraint_name, constraint_type, value));
INSERT INTO gpkg_extensions VALUES
  ('gpkg_data_columns', NULL, 'gpkg_schema', 'http://www.geopackage.org/spec121/#extension_schema', 'read-write'),
  ('gpkg_data_column_constraints', NULL, 'gpkg_schema', 'http://www.geopackage.org/spec121/#extension_schema',
   'read-write');
)");
}

void putAboutColumn(Database& database, std::wstring_view table, const Note& note) {
  const std::string what = note.kind == Kind::title ? "title" : "description";
  needDescribedColumns(database);
  database
      .prepare("INSERT INTO gpkg_data_columns (table_name, column_name, " + what +
               ") VALUES (?, ?, ?) ON CONFLICT (table_name, column_name) DO UPDATE SET " + what +
               " = excluded." + what)
      .bind(1, table)
      .bind(2, note.field)
      .bind(3, note.text)
      .run();
}

// Titles are the only ones in a file: with its table's name in front one surely is.
void putTitle(Database& database, std::wstring_view table, const std::wstring& title) {
  for (const std::wstring& wanted : {title, std::wstring(table) + L": " + title}) {
    database.prepare("UPDATE OR IGNORE gpkg_contents SET identifier = ? WHERE table_name = ?")
        .bind(1, wanted)
        .bind(2, table)
        .run();
    if (database.changes() > 0) return;
  }
}

// The first document may have come along with a tool's output already.
void putDocument(Database& database, std::wstring_view table, const Note& note) {
  needMetadataTables(database);
  Statement known = database.prepare(
      "SELECT m.id FROM gpkg_metadata m JOIN gpkg_metadata_reference r ON r.md_file_id = m.id "
      "WHERE r.table_name = ? AND coalesce(r.column_name, '') = ? AND m.metadata = ?");
  if (known.bind(1, table).bind(2, note.field).bind(3, note.text).step()) {
    if (note.standard.empty()) return;
    const std::int64_t id = known.integer(0);
    known.reset();
    database.prepare("UPDATE gpkg_metadata SET md_standard_uri = ? WHERE id = ?")
        .bind(1, note.standard)
        .bind(2, id)
        .run();
    return;
  }
  database.prepare("INSERT INTO gpkg_metadata (md_standard_uri, mime_type, metadata) VALUES (?, ?, ?)")
      .bind(1, note.standard.empty() ? std::wstring(L"http://www.isotc211.org/2005/gmd") : note.standard)
      .bind(2, note.format.empty() ? std::wstring(L"text/xml") : note.format)
      .bind(3, note.text)
      .run();
  const std::int64_t id = database.lastId();
  Statement reference = database.prepare(
      "INSERT INTO gpkg_metadata_reference (reference_scope, table_name, column_name, md_file_id) "
      "VALUES (?, ?, ?, ?)");
  reference.bind(1, Cell::text(note.field.empty() ? "table" : "column")).bind(2, table).bind(4, id);
  if (!note.field.empty()) reference.bind(3, note.field);
  reference.run();
}

// Codes and ranges as the domain of a field; null for rules that no domain can say.
ComPtr<IDomain> domainFromRule(Database& database, const std::wstring& name, qiroFieldType type) {
  const bool isNumber = type <= qiroFieldTypeDouble;
  const auto valueIn = [&](const Cell& cell) {
    if (!isNumber || cell.kind != Cell::Kind::text) return valueFromCell(cell, type);
    const auto number = numberIn(cell.data);
    return number ? valueFromCell(Cell::of(*number), type) : Variant();
  };
  DomainRecord domain;
  domain.name = name;
  domain.fieldType = type;
  Statement row = database.prepare(
      "SELECT lower(constraint_type), value, description, min, max, min_is_inclusive AND max_is_inclusive "
      "FROM gpkg_data_column_constraints WHERE constraint_name = ? ORDER BY rowid");
  row.bind(1, name);
  while (row.step()) {
    if (row.text(0) == L"enum") {
      domain.codes.push_back({valueIn(row.cell(1)), row.isNull(2) ? row.text(1) : row.text(2)});
      if (domain.codes.back().value.isEmpty()) return nullptr;
    } else if (row.text(0) == L"range" && row.integer(5) && isNumber) {
      domain.kind = qiroDTRange;
      domain.minimum = valueIn(row.cell(3)), domain.maximum = valueIn(row.cell(4));
    } else {
      return nullptr;
    }
  }
  return domain.kind == qiroDTCodedValue && domain.codes.empty() ? nullptr : domainOf(domain);
}

// Rules for values that no domain can say, be the field one of texts or of numbers.
void addRulesWithoutDomain(Database& database, std::wstring_view table, std::vector<Note>& notes) {
  Statement row = database.prepare(
      "SELECT column_name, constraint_name FROM gpkg_data_columns WHERE table_name = ? COLLATE NOCASE AND "
      "constraint_name <> ''");
  row.bind(1, table);
  while (row.step()) {
    const std::wstring rule = row.text(1);
    if (!domainFromRule(database, rule, qiroFieldTypeString) &&
        !domainFromRule(database, rule, qiroFieldTypeDouble))
      notes.push_back({Kind::other, row.text(0), L"the domain '" + rule + L"'"});
  }
}

// Other programs tie tables to each other in a list of their own.
void addRelations(Database& database, std::vector<Note>& notes) {
  Statement row =
      database.prepare("SELECT base_table_name, related_table_name FROM gpkgext_relations ORDER BY id");
  while (row.step())
    notes.push_back(
        {Kind::other, {}, L"the relationship of '" + row.text(0) + L"' and '" + row.text(1) + L"'"});
}

}  // namespace

std::wstring ruleOfTable(std::string_view statement) {
  std::wstring rules;
  for (const auto& [word, rule] : {std::pair("CHECK", L"the rules that values must meet"),
                                   std::pair("REFERENCES", L"the rules that tie it to other tables")}) {
    if (hasWord(statement, word)) rules += (rules.empty() ? L"" : L", ") + std::wstring(rule);
  }
  return rules;
}

void readNotes(GeoPackageStore& store, TableInfo& info) {
  Database& database = store.database();
  std::vector<Note> titles;
  addContents(store, info.name, titles);
  if (info.alias.empty() && !titles.empty() && titles[0].kind == Kind::title) info.alias = titles[0].text;
  if (!store.findListed(L"gpkg_data_columns")) return;
  const bool hasRules = store.findListed(L"gpkg_data_column_constraints") != nullptr;
  Statement row = database.prepare(
      "SELECT column_name, title, constraint_name FROM gpkg_data_columns "
      "WHERE table_name = ? COLLATE NOCASE");
  row.bind(1, info.name);
  while (row.step()) {
    const std::int32_t at = info.find(row.text(0));
    if (at < 0) continue;
    FieldInfo& field = info.fields[static_cast<std::size_t>(at)];
    if (field.alias.empty()) field.alias = row.text(1);
    if (!hasRules || row.isNull(2)) continue;
    if (auto domain = domainFromRule(database, row.text(2), field.type)) field.domain = std::move(domain);
  }
}

void leaveDomainsThere(GeoPackageStore& store, const TableInfo& before, TableInfo& info) {
  if (!store.findListed(L"gpkg_data_columns") || !store.findListed(L"gpkg_data_column_constraints")) return;
  Database& database = store.database();
  Statement named = database.prepare(
      "SELECT column_name, constraint_name, rowid FROM gpkg_data_columns WHERE table_name = ? COLLATE NOCASE "
      "AND constraint_name <> ''");
  std::vector<std::int64_t> others;
  for (named.bind(1, info.name); named.step();) {
    const std::int32_t at = info.find(named.text(0)), old = before.find(named.text(0));
    if (at < 0 || old < 0) continue;
    FieldInfo& field = info.fields[static_cast<std::size_t>(at)];
    const auto domain = domainFromRule(database, named.text(1), field.type);
    if (!domain) continue;  // ours may stand beside a rule that no domain can say
    const bool isKept = field.domain == before.fields[static_cast<std::size_t>(old)].domain ||
                        (field.domain && recordOf(field.domain.get()) == recordOf(domain.get()));
    if (isKept)
      field.domain = nullptr;
    else
      others.push_back(named.integer(2));
  }
  for (const std::int64_t row : others)
    database.prepare("UPDATE gpkg_data_columns SET constraint_name = NULL WHERE rowid = ?")
        .bind(1, row)
        .run();
}

void changeDomainThere(GeoPackageStore& store, const DomainRecord& domain) {
  if (!store.findListed(L"gpkg_data_column_constraints")) return;
  Database& database = store.database();
  database.prepare("DELETE FROM gpkg_data_column_constraints WHERE constraint_name = ?")
      .bind(1, domain.name)
      .run();
  if (database.changes() == 0) return;
  Statement enter = database.prepare(
      "INSERT INTO gpkg_data_column_constraints (constraint_name, constraint_type, value, min, min_is_inclusive, "
      "max, max_is_inclusive, description) VALUES (?, ?, ?, ?, ?, ?, ?, ?)");
  enter.bind(1, domain.name);
  if (domain.kind == qiroDTRange) {
    const StoredValue least(domain.minimum, domain.fieldType), most(domain.maximum, domain.fieldType);
    enter.bind(2, Cell::text("range")).bind(4, least.cell()).bind(5, std::int64_t{1});
    return enter.bind(6, most.cell()).bind(7, std::int64_t{1}).run();
  }
  for (const DomainRecord::Code& code : domain.codes) {
    const StoredValue value(code.value, domain.fieldType);
    enter.bind(2, Cell::text("enum")).bind(3, value.cell()).bind(8, code.name).run();
  }
}

void eraseDocuments(Database& database, std::string_view table) {
  database
      .prepare(
          "WITH others AS (SELECT md_file_id, md_parent_id FROM gpkg_metadata_reference "
          "WHERE table_name IS NULL OR table_name <> ?1 COLLATE NOCASE) DELETE FROM gpkg_metadata "
          "WHERE id IN (SELECT md_file_id FROM gpkg_metadata_reference WHERE table_name = ?1 COLLATE NOCASE) "
          "AND id NOT IN (SELECT md_file_id FROM others UNION SELECT md_parent_id FROM others "
          "WHERE md_parent_id IS NOT NULL)")
      .bind(1, Cell::text(table))
      .run();
}

std::vector<Note> GeoPackageStore::notes(std::wstring_view table) {
  const auto lock = database_.guard();
  std::vector<Note> result;
  knownDatasets();
  if (table.empty()) {
    for (const std::wstring& other : known_.others) result.push_back({Kind::other, {}, other});
    if (findListed(L"gpkgext_relations")) addRelations(database_, result);
    return result;
  }
  if (!isNoted(table)) return result;
  addContents(*this, table, result);
  if (findListed(L"gpkg_data_columns")) addColumns(database_, table, result);
  if (findListed(L"gpkg_data_column_constraints")) addRulesWithoutDomain(database_, table, result);
  if (findListed(L"gpkg_metadata_reference")) addDocuments(database_, table, result);
  if (const auto rules = known_.rules.find(String(table)); rules != known_.rules.end()) {
    for (const std::wstring& rule : rules->second) result.push_back({Kind::other, {}, rule});
  }
  return result;
}

void GeoPackageStore::keepNotes(std::wstring_view table, std::vector<Note>& notes) {
  const auto isKept = [](const Note& note) { return note.kind != Kind::other; };
  if (std::ranges::none_of(notes, isKept)) return;
  const auto lock = turn();
  const bool hasTables = std::ranges::all_of(notes, [&](const Note& note) {
    return note.kind == Kind::document ? findListed(L"gpkg_metadata_reference") != nullptr
                                       : note.field.empty() || findListed(L"gpkg_data_columns");
  });
  together([&] {
    settle();
    for (const Note& note : notes) {
      if (note.kind == Kind::document)
        putDocument(database_, table, note);
      else if (isKept(note) && !note.field.empty())
        putAboutColumn(database_, table, note);
      else if (note.kind == Kind::title)
        putTitle(database_, table, note.text);
      else if (note.kind == Kind::description)
        database_.prepare("UPDATE gpkg_contents SET description = ? WHERE table_name = ?")
            .bind(1, note.text)
            .bind(2, table)
            .run();
    }
  });
  const bool areDocuments = std::ranges::all_of(
      notes, [&](const Note& note) { return note.kind == Note::Kind::document || !isKept(note); });
  std::erase_if(notes, isKept);
  if (!hasTables) return touchSchema();
  ++generation_;
  notesChanged(table, areDocuments);
}

}  // namespace qiro::store
