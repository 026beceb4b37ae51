// Tables that go for new ones of their names. Views, styles and programs of others know the columns by their names, so
// the new ones keep those; triggers and indexes of others are gone, and are told, as are views that lack columns now and
// tables that refer to rows which are there no more.
#include <algorithm>

#include "platform/com/losses.h"
#include "platform/geodatabase/replacement.h"
#include "platform/geodatabase/sqlite/geopackagestore.h"
#include "platform/geodatabase/sqlite/tableschema.h"
#include "platform/geodatabase/workspace.h"

namespace qiro::store {
namespace {

// Whether a view finds its tables and their columns. No row is asked for: a view may answer rows for ever.
bool canBeRead(Database& database, std::wstring_view view) {
  try {
    database.prepareReading("SELECT * FROM main." + identifier(view));
    return true;
  } catch (const Failure&) {
    return false;
  }
}

// Whether all rows that one table refers to in another are there, and can be: without a unique column that it names,
// programs which heed such rules cannot write to the first one at all.
bool findsItsRows(Database& database, std::wstring_view referring, std::wstring_view table) {
  try {
    Statement missing = database.prepare(
        "SELECT 1 FROM pragma_foreign_key_check(?1) WHERE parent = ?2 COLLATE NOCASE LIMIT 1");
    return !missing.bind(1, referring).bind(2, table).step();
  } catch (const Failure&) {
    return false;
  }
}

std::vector<std::wstring> referringTo(Database& database, std::wstring_view table) {
  Statement each = database.prepare(
      "SELECT DISTINCT main.name FROM sqlite_schema main, pragma_foreign_key_list(main.name) key WHERE "
      "main.type = 'table' AND main.sql LIKE '%REFERENCES%' AND key.\"table\" = ?1 COLLATE NOCASE AND "
      "main.name <> ?1 COLLATE NOCASE");
  each.bind(1, table);
  std::vector<std::wstring> found;
  while (each.step()) found.push_back(each.text(0));
  return found;
}

// The columns of each rule that no two rows may have the same values there.
std::vector<std::wstring> uniqueIn(Database& database, std::wstring_view table) {
  Statement each = database.prepare(
      "SELECT group_concat(part.name, ''', ''') FROM pragma_index_list(?1) rule, pragma_index_info(rule.name) part "
      "WHERE rule.origin = 'u' GROUP BY rule.name ORDER BY rule.seq DESC");
  each.bind(1, table);
  std::vector<std::wstring> found;
  while (each.step()) found.push_back(L"the rule that each row has its own '" + each.text(0) + L"'");
  return found;
}

}  // namespace

bool GeoPackageStore::isReplaced(std::wstring_view name) {
  const auto lock = database_.guard();
  return replaced_.contains(String(name));
}

// A run that makes its table twice keeps the names of the one that lay there before it.
void GeoPackageStore::noteReplaced(std::wstring_view name, std::wstring_view aside) {
  if (Replacement::isAside(name)) return;
  auto replaced = replaced_.find(String(name));
  if (replaced == replaced_.end()) {
    const auto schema = schemaOf(name);
    // Geodatabases of ours are read through us: others know the columns of no table there that they have not made.
    const bool isKnown = factory_ == CLSID_SqliteWorkspaceFactory || !schema->hasOwnEntry();
    const auto nameOf = [&](std::int32_t field) {
      return field < 0 || !isKnown ? std::wstring()
                                   : schema->info.fields[static_cast<std::size_t>(field)].name;
    };
    const ReplacedTable old{nameOf(schema->info.oid), nameOf(schema->info.shape), {}, belongingsOf(name)};
    replaced = replaced_.emplace(String(name), old).first;
  }
  if (!aside.empty()) replaced->second.aside = aside;
}

void GeoPackageStore::keepNames(TableInfo& info) const {
  const auto old = replaced_.find(String(info.name));
  if (old == replaced_.end()) return;
  const auto keep = [&](std::int32_t field, const std::wstring& name) {
    if (field < 0 || name.empty()) return;
    const std::int32_t found = info.find(name);       // perhaps itself, as "SHAPE" for "Shape"
    const bool isFree = found < 0 || found == field;  // no attribute of the new data has it
    if (isFree) info.fields[static_cast<std::size_t>(field)].name = name;
  };
  keep(info.oid, old->second.oid);
  keep(info.shape, old->second.shape);
}

// A transaction has ended: with it those that were gone, and those aside that are there no more.
void GeoPackageStore::endReplacing() {
  std::map<String, ReplacedTable, LessNoCase> ended;
  for (auto each = replaced_.begin(); each != replaced_.end();) {
    const auto at = each++;
    if (at->second.aside.empty() || !findListed(at->second.aside)) ended.insert(replaced_.extract(at));
  }
  for (const auto& [name, old] : ended) {
    if (old.belongings.empty() || !findListed(name.view())) continue;
    std::wstring gone;
    const std::vector<std::wstring> present = belongingsOf(name.view());
    for (const std::wstring& each : old.belongings)
      if (std::ranges::find(present, each) == present.end()) gone += (gone.empty() ? L"" : L", ") + each;
    const Losses list(name.str());
    if (!gone.empty()) Losses::tell(L"gone with the old table: " + gone);
  }
}

// Of others: what we make ourselves is made anew.
std::vector<std::wstring> GeoPackageStore::belongingsOf(std::wstring_view table) {
  knownDatasets();
  std::vector<std::wstring> found;
  for (const Note& note : notes(table)) {
    if (note.kind == Note::Kind::other) found.push_back(note.text);
    if (!note.field.empty()) continue;
    if (note.kind == Note::Kind::title) found.push_back(L"the title '" + note.text + L"'");
    if (note.kind == Note::Kind::description) found.push_back(L"the description '" + note.text + L"'");
  }
  for (const ListedTable& each : known_.tables)
    if (!each.of.empty() && equalNoCase(each.of, table)) found.push_back(L"the index '" + each.name + L"'");
  for (const ListedTable& each : known_.tables)
    if (each.isView && canBeRead(database_, each.name))
      found.push_back(L"columns of the view '" + each.name + L"'");
  std::ranges::move(uniqueIn(database_, table), std::back_inserter(found));
  for (const std::wstring& each : referringTo(database_, table))
    if (findsItsRows(database_, each, table)) found.push_back(L"rows that '" + each + L"' refers to");
  return found;
}

}  // namespace qiro::store
