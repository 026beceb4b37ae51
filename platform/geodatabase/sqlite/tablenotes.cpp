// What a GeoPackage says of its tables beside their rows, where other programs look for it: titles,
// descriptions, documents, rules. Most tables have none of it, and then nothing is asked.
#include "platform/geodatabase/sqlite/tablenotes.h"

#include <algorithm>

#include "platform/geodatabase/sqlite/domainrules.h"
#include "platform/geodatabase/sqlite/geopackageschema.h"

namespace qiro::store {
namespace {

using Kind = Note::Kind;

// Whether a statement has a word that stands in no name and no text.
bool hasWord(std::string_view statement, std::string_view word) {
  // Words are gathered in upper case, so the word asked for must be in upper case too. Only a
  // whole word matches: CHECK is not found in CHECKED or in my_check, as letters, digits and
  // underscores all belong to one word.
  std::string current;
  // The loop goes one step beyond the end, where a blank stands in, so that a word at the very end
  // is compared as well.
  for (std::size_t i = 0; i <= statement.size(); ++i) {
    const char c = i < statement.size() ? statement[i] : ' ';
    if (std::isalnum(static_cast<unsigned char>(c)) || c == '_') {
      current += static_cast<char>(std::toupper(static_cast<unsigned char>(c)));
      continue;
    }
    if (current == word) return true;
    current.clear();
    // Jumps to the closing mark, which the loop then steps over. In 'it''s' the second quote
    // closes and the third opens again, so doubled quotes need no case of their own. Where no
    // closing mark comes, find gives npos and min turns that into the end.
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
  // A new table gets its own name as identifier in writeTableSchema, so an identifier equal to the
  // name tells nothing. The title goes in before the description: readNotes looks for it in the
  // first place only.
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
    // Of kind other: keepNotes writes no such note and leaves it in the list for its caller.
    if (!row.text(3).empty()) notes.push_back({Kind::other, field, L"the media type '" + row.text(3) + L"'"});
  }
}

void addDocuments(Database& database, std::wstring_view table, std::vector<Note>& notes) {
  // The fifth value is 1 for documents about the table or a column, 0 for those with a narrower
  // scope. A document with two fitting references comes twice, once for each.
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
  // One note stands for all of them, however many rows have documents.
  if (ofRows) notes.push_back({Kind::other, {}, L"the documents about single rows"});
}

void putAboutColumn(Database& database, std::wstring_view table, const Note& note) {
  // A column's name cannot be bound as a parameter, so it is put into the statement; it is one of
  // these two words and never text from the note.
  const std::string what = note.kind == Kind::title ? "title" : "description";
  needDescribedColumns(database);
  // A title and a description of one field come as two notes but share a row: the second finds the
  // row of the first and sets its own column alone.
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
  // OR IGNORE leaves the row as it is when another table has the title, and then no change is
  // counted. If "Roads" is taken, the table streets gets "streets: Roads". Without a row for the
  // table both rounds change nothing.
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
  // The same text about the same table and column counts as the same document. A reference to the
  // whole table has NULL for its column, which coalesce makes comparable with the note's empty
  // field.
  Statement known = database.prepare(
      "SELECT m.id FROM gpkg_metadata m JOIN gpkg_metadata_reference r ON r.md_file_id = m.id "
      "WHERE r.table_name = ? AND coalesce(r.column_name, '') = ? AND m.metadata = ?");
  if (known.bind(1, table).bind(2, note.field).bind(3, note.text).step()) {
    if (note.standard.empty()) return;
    // The id is read before the reset, which gives up the row that holds it.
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
  // Taken before the reference is inserted, since that insert would put its own row number in
  // place of the document's.
  const std::int64_t id = database.lastId();
  Statement reference = database.prepare(
      "INSERT INTO gpkg_metadata_reference (reference_scope, table_name, column_name, md_file_id) "
      "VALUES (?, ?, ?, ?)");
  reference.bind(1, Cell::text(note.field.empty() ? "table" : "column")).bind(2, table).bind(4, id);
  // A parameter that is not bound is NULL in SQLite, which is what a reference to the whole table
  // has as its column.
  if (!note.field.empty()) reference.bind(3, note.field);
  reference.run();
}

// Rules for values that no domain can say, be the field one of texts or of numbers.
void addRulesWithoutDomain(Database& database, std::wstring_view table, std::vector<Note>& notes) {
  // The comparison with '' leaves out NULL as well, so only columns that name a constraint come.
  Statement row = database.prepare(
      "SELECT column_name, constraint_name FROM gpkg_data_columns WHERE table_name = ? COLLATE NOCASE AND "
      "constraint_name <> ''");
  row.bind(1, table);
  while (row.step()) {
    const std::wstring rule = row.text(1);
    if (!isDomainThere(database, rule))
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
    // A statement with both words gives both phrases with a comma between. A column named "check"
    // in quotes gives none.
    if (hasWord(statement, word)) rules += (rules.empty() ? L"" : L", ") + std::wstring(rule);
  }
  return rules;
}

void readNotes(GeoPackageStore& store, TableInfo& info) {
  Database& database = store.database();
  std::vector<Note> titles;
  addContents(store, info.name, titles);
  // The first note may be a description when there is no title, hence the look at its kind. An
  // alias that is already set wins.
  if (info.alias.empty() && !titles.empty() && titles[0].kind == Kind::title) info.alias = titles[0].text;
  if (!store.findListed(L"gpkg_data_columns")) return;
  // Columns can have titles without any list of constraints in the file; then only the aliases are
  // filled.
  const bool hasRules = store.findListed(L"gpkg_data_column_constraints") != nullptr;
  Statement row = database.prepare(
      "SELECT column_name, title, constraint_name FROM gpkg_data_columns "
      "WHERE table_name = " +
      nameInList("gpkg_data_columns", "?1"));
  row.bind(1, info.name);
  DomainsThere domains(database);
  while (row.step()) {
    const std::int32_t at = info.find(row.text(0));
    // The list may name columns that the table does not have.
    if (at < 0) continue;
    FieldInfo& field = info.fields[static_cast<std::size_t>(at)];
    if (field.alias.empty()) field.alias = row.text(1);
    if (!hasRules || row.isNull(2)) continue;
    // Unlike the alias, a domain found here replaces the one that the field has; where none is
    // found, the field keeps its own.
    if (auto domain = domains.of(field, row.text(2))) field.domain = std::move(domain);
  }
}

void eraseDocuments(Database& database, std::string_view table) {
  // Needs the table's references still in place, as they lead to its documents; eraseTable
  // therefore calls it before it clears the mentions. A document stays if a reference of another
  // table, or one without a table, names it or has it as parent. With document 1 about roads alone
  // and document 2 about roads and rivers, erasing roads removes 1. Without the IS NOT NULL a
  // single NULL parent would make NOT IN true for no row, and nothing would go.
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
  // An empty name asks about the file as a whole: its other datasets and the relationships between
  // tables.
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
  // Leaves before the lock is taken when there is nothing that could be written.
  if (std::ranges::none_of(notes, isKept)) return;
  const auto lock = turn();
  // Asked before anything is written, as the writing itself may add these tables. Notes about the
  // table as a whole need neither list, since they go to gpkg_contents.
  const bool hasTables = std::ranges::all_of(notes, [&](const Note& note) {
    return note.kind == Kind::document ? findListed(L"gpkg_metadata_reference") != nullptr
                                       : note.field.empty() || (findListed(L"gpkg_data_columns") &&
                                                                findListed(L"gpkg_data_column_constraints"));
  });
  together([&] {
    settle();
    for (const Note& note : notes) {
      // Documents are sorted out first because they may have a field too, and would otherwise be
      // written as a column's description. Titles and descriptions with a field come next, so the
      // last two cases are about the table itself.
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
  // Has to be worked out before the notes are erased: with only the other kind left, it would be
  // true every time.
  const bool areDocuments = std::ranges::all_of(
      notes, [&](const Note& note) { return note.kind == Note::Kind::document || !isKept(note); });
  // What remains are the notes that were not written, for the caller to see.
  std::erase_if(notes, isKept);
  if (!hasTables) return touchSchema();
  ++generation_;
  notesChanged(table, areDocuments);
}

}  // namespace qiro::store
