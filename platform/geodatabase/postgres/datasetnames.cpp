/*
 * Turns the names that people write into tables on the server and back. For a table that exists,
 * find asks the server and then lets drafts take the place of what they stand for; for a new one,
 * placeFor splits the name and settles the owner, checked puts in a draft's name, and forNew
 * refuses what is taken. Feature datasets and relationship classes are looked up in qiro_catalog
 * instead, through findListed. Names without an owner are resolved by the connection's schemas,
 * the earlier ones first.
 */
#include "platform/geodatabase/postgres/datasetnames.h"

#include "platform/geodatabase/postgres/owntables.h"
#include "platform/os/smallletters.h"

namespace qiro::store::postgres {

// Those of the server, of its extensions, and ours are the system's.
const char* const isUserTable =
    "c.relkind IN ('r', 'v', 'm', 'p', 'f') AND n.nspname NOT IN ('pg_catalog', 'information_schema', "
    "'qiro_catalog') AND n.nspname NOT LIKE 'pg\\_%' AND NOT EXISTS (SELECT FROM pg_depend d WHERE "
    "d.classid = 'pg_class'::regclass AND d.objid = c.oid AND d.deptype = 'e')";

// Gives each ending that could be the table's own name, since that may have dots:
// "city.anna.roads" gives itself, "anna.roads" and "roads".
std::vector<std::string> lastPartsOf(const std::string& name) {
  std::vector<std::string> parts = {name};
  for (std::size_t dot = name.find('.'); dot != std::string::npos; dot = name.find('.', dot + 1))
    parts.push_back(name.substr(dot + 1));
  return parts;
}

// There is no index for that: all names are looked at, before anything else is known of their tables.
std::string anyCaseOf(const std::string& wanted) {
  // An expression to stand inside "ANY (...)". `wanted` must hold small letters already, as only
  // the server's side is folded here.
  return "ARRAY(SELECT relname FROM pg_class WHERE relkind IN ('r', 'v', 'm', 'p', 'f') AND "
         "lower(relname::text COLLATE \"default\") = ANY (" +
         wanted + "::text[]))";
}

namespace {

// What somebody calls a table: "table", "owner.table" or "database.owner.table".
constexpr const char* names =
    "(c.relname, n.nspname || '.' || c.relname, current_database() || '.' || n.nspname || '.' || c.relname)";
// Names of the server are folded as letters of the alphabet alone, unless they are told to be texts.
constexpr const char* lowerNames =
    "(lower(c.relname::text COLLATE \"default\"), lower((n.nspname || '.' || c.relname) COLLATE "
    "\"default\"), lower((current_database() || '.' || n.nspname || '.' || c.relname) COLLATE \"default\"))";

// Ends in AND, so a condition has to follow. The order of the columns is the one that nameIn
// reads.
const std::string selectTables =
    std::string(
        "SELECT c.oid, n.nspname, c.relname, CASE c.relkind WHEN 'v' THEN 'VIEW' WHEN 'm' THEN "
        "'MATERIALIZED VIEW' WHEN 'f' THEN 'FOREIGN TABLE' ELSE 'TABLE' END FROM pg_class c JOIN "
        "pg_namespace n ON n.oid = c.relnamespace WHERE ") +
    isUserTable + " AND ";

TableName nameIn(const AnswerRow& row) {
  return {static_cast<std::uint32_t>(row.integer(0)), row.utf8(1), row.utf8(2), row.utf8(3)};
}

// "name", "owner.name" or "database.owner.name", as tables are found.
constexpr const char* isNamed =
    " WHERE lower($1) IN (lower(name), lower(owner || '.' || name), "
    "lower(current_database() || '.' || owner || '.' || name)) "
    "ORDER BY array_position($2::name[], owner::name) LIMIT 1";

// Shared by both failures of findListed, so that a database without our tables answers just like
// one that lacks the entry.
[[noreturn]] void throwMissing(std::wstring_view what, std::wstring_view name) {
  throw Failure{STG_E_FILENOTFOUND,
                L"There is no " + std::wstring(what) + L" '" + std::wstring(name) + L"'."};
}

// Answers exactly one row or throws, so callers may take [0] unchecked. Where several owners have
// the name, the one earliest in the user's schemas wins; owners outside them have a null position,
// which sorts last.
Answer findListed(Connection& connection, const char* columns, const char* table, const wchar_t* what,
                  std::wstring_view name) {
  if (!hasOwnTables(connection)) throwMissing(what, name);
  Answer found = connection.ask(std::string("SELECT ") + columns + " FROM qiro_catalog." + table + isNamed,
                                {name, connection.schemas()});
  if (found.empty()) throwMissing(what, name);
  return found;
}

}  // namespace

TableName tableNumbered(Connection& connection, std::uint32_t id) {
  const Answer found = connection.ask(selectTables + "c.oid = $1", {id});
  if (!found.empty()) return nameIn(found[0]);
  throw Failure{STG_E_FILENOTFOUND, L"A table of the " + connection.server() + L" does not exist any more."};
}

// The name under which the table really lies on the server, a draft's own included; `full` gives
// the one to show.
std::wstring DatasetNames::fullOnServer(std::string_view owner, std::string_view name) const {
  return database_ + L"." + fromUtf8(owner) + L"." + fromUtf8(name);
}

std::wstring DatasetNames::full(std::string_view owner, std::string_view name) const {
  const auto shown = standIns().nameFor(owner, name);
  return fullOnServer(owner, shown ? *shown : name);
}

std::optional<TableName> DatasetNames::find(Connection& connection, std::wstring_view name) const {
  const std::optional<TableName> found = findOnServer(connection, name);
  const StandIns all = standIns();
  if (all.areNone()) return found;
  const auto draftAt = [&](const TableName& place) {
    const auto draft = all.draftFor(place.owner, place.table);
    return draft ? findOnServer(connection, fullOnServer(place.owner, *draft)) : std::nullopt;
  };
  // A hidden table is never answered itself: its draft is, or nothing if there is none on the
  // server.
  if (found && all.hide(found->owner, found->table)) return draftAt(*found);
  // Without an owner a name means a new table of the user's before an old one of others.
  std::optional<TableName> place;
  const KeptError quiet;
  // placeFor throws for names that no new table could have. `place` is then still unset, and what
  // was found counts.
  answer([&] { place = placeFor(connection, name); });
  // A table that was found with the same owner keeps its right. If "roads" has found old.roads
  // while the user's new tables lie in anna, a draft for anna.roads goes first.
  const auto made = place && (!found || found->owner != place->owner) ? draftAt(*place) : std::nullopt;
  return made ? made : found;
}

std::optional<TableName> DatasetNames::findOnServer(Connection& connection, std::wstring_view name) const {
  // A bare name is sought only in the user's schemas; one with an owner anywhere. "roads" equals
  // relname, so the schema must be in $2, while "anna.roads" differs from it and passes. Schemas
  // outside $2 have no position and come last.
  static const std::string order =
      " AND (n.nspname = ANY ($2::name[]) OR lower($1::text) <> lower(c.relname)) ORDER BY array_position($2::name[], n.nspname), n.nspname, c.relname LIMIT 1";
  // The comparison with $3 adds nothing to the meaning: it lets the server reach the few
  // candidates through its index on relname before the joined names are compared.
  static const std::string find =
      selectTables + "c.relname = ANY ($3::name[]) AND $1::text IN " + names + order;
  static const std::string findAnyCase =
      selectTables + "c.relname = ANY (" + anyCaseOf("$3") + ") AND $1 IN " + lowerNames + order;
  const auto ask = [&](const std::string& sql, const std::string& whole) {
    // $3 is made from the same spelling as $1. For the search in any case both must be in small
    // letters, because lowerNames folds only the server's side.
    return connection.ask(sql, {whole, connection.schemas(), arrayText(lastPartsOf(whole))});
  };
  const std::string written = toUtf8(name), inSmall = inSmallLetters(written);
  // From strict to loose: "Roads" finds a table "Roads" first, then "roads", which is how the
  // server keeps names written without quotes, and only then "ROADS". The last step is the costly
  // one, so it waits until the others have failed.
  Answer found = ask(find, written);
  if (found.empty() && inSmall != written) found = ask(find, inSmall);
  if (found.empty()) found = ask(findAnyCase, inSmall);
  return found.empty() ? std::nullopt : std::optional(nameIn(found[0]));
}

TableName DatasetNames::table(Connection& connection, std::wstring_view name) const {
  if (auto found = find(connection, name)) return *found;
  throw Failure{STG_E_FILENOTFOUND,
                L"There is no table '" + std::wstring(name) + L"' in '" + workspace_ + L"'."};
}

// The number goes first, as it stays with a table that is renamed. The name helps where the table
// was dropped and made again, which gives it another number. If both fail, tableNumbered throws.
TableName DatasetNames::numbered(Connection& connection, std::uint32_t id, std::wstring_view name) const {
  if (const Answer found = connection.ask(selectTables + "c.oid = $1", {id}); !found.empty())
    return nameIn(found[0]);
  const auto other = name.empty() ? std::nullopt : find(connection, name);
  return other ? *other : tableNumbered(connection, id);
}

// Does not look whether the table exists: the result says where it would lie, with 0 for its
// number. Where a draft stands in, the result names the draft.
TableName DatasetNames::checked(Connection& connection, std::wstring_view name) const {
  TableName place = placeFor(connection, name);
  if (auto draft = standIns().draftFor(place.owner, place.table)) place.table = std::move(*draft);
  return place;
}

// Settles owner and table for a name, or throws E_INVALIDARG with the reason. The owner comes back
// as the server spells it, the table as it was written.
TableName DatasetNames::placeFor(Connection& connection, std::wstring_view name) const {
  const auto refuse = [&](const std::wstring& reason) {
    throw Failure{E_INVALIDARG, L"A dataset cannot be called '" + std::wstring(name) + L"': " + reason};
  };
  // The database's own name may have dots.
  const std::wstring database = database_ + L".";
  std::wstring_view rest = name;
  // The database is taken off only if another dot follows it. In a database "city",
  // "city.anna.roads" becomes "anna.roads", but "city.roads" stays whole and means an owner
  // "city".
  if (equalNoCase(rest.substr(0, database.size()), database) &&
      rest.find(L'.', database.size()) != std::wstring::npos)
    rest.remove_prefix(database.size());
  // The last dot parts owner and table, so a new table gets no dots of its own. A dot left in the
  // owner means that another database was named.
  const std::size_t dot = rest.rfind(L'.');
  const std::wstring_view owner = dot == std::wstring_view::npos ? std::wstring_view() : rest.substr(0, dot);
  if (owner.find(L'.') != std::wstring_view::npos) refuse(L"the database is '" + database_ + L"'.");
  const std::string wanted = owner.empty() ? connection.schema() : toUtf8(owner);
  // The owner may be written in any case. An exact match sorts first, as false comes before true,
  // so of "Anna" and "anna" the one that was written is taken.
  const Answer owners = connection.ask(
      "SELECT nspname FROM pg_namespace WHERE lower(nspname::text COLLATE \"default\") = lower($1::text) "
      "AND nspname <> 'qiro_catalog' ORDER BY nspname <> $1",
      {wanted});
  if (owners.empty()) refuse(L"there is no owner '" + std::wstring(owner) + L"'.");
  // Without a dot, npos + 1 wraps round to 0 and the whole name is the table's.
  TableName result{0, owners[0].utf8(0), toUtf8(rest.substr(dot + 1))};
  // Counted in bytes of UTF-8, as the server does: 32 letters of two bytes each make 64 and are
  // refused. The server would cut such a name short, and later searches for the full one would
  // miss it.
  constexpr std::size_t longest = 63;
  if (result.table.empty()) refuse(L"it has no name.");
  if (result.table.size() > longest) refuse(L"it is longer than the server's names.");
  return result;
}

// Looks in any case, since find would otherwise have to choose between "Roads" and "roads". Views
// and foreign tables count as well as tables.
TableName DatasetNames::forNew(Connection& connection, std::wstring_view name) const {
  const TableName result = checked(connection, name);
  std::string present =
      "SELECT relname FROM pg_class c JOIN pg_namespace n ON n.oid = relnamespace WHERE relkind IN ('r', "
      "'v', 'm', 'p', 'f') AND nspname = $1::text AND lower(relname::text COLLATE \"default\") = "
      "lower($2::text)";
  // Our lists share one space of names with the tables: a new table may not be called like a
  // feature dataset or relationship class of the same owner.
  for (const char* const list : {"feature_datasets", "relationships"}) {
    if (hasOwnTables(connection))
      present += std::string(" UNION ALL SELECT name FROM qiro_catalog.") + list +
                 " WHERE lower(owner) = lower($1::text) AND lower(name) = lower($2::text)";
  }
  const Answer found = connection.ask(present, {result.owner, result.table});
  if (!found.empty()) {
    throw Failure{HRESULT_FROM_WIN32(80),
                  L"There is a dataset '" + full(result.owner, found[0].bytes(0)) + L"' already."};
  }
  return result;
}

// Empty for 0, for a database without our tables and for a number that is no longer listed; none
// of these is a failure.
std::wstring DatasetNames::featureDatasetNumbered(Connection& connection, std::int32_t id) const {
  if (id == 0 || !hasOwnTables(connection)) return {};
  const Answer found =
      connection.ask("SELECT owner, name FROM qiro_catalog.feature_datasets WHERE id = $1", {id});
  return found.empty() ? std::wstring() : full(found[0].bytes(0), found[0].bytes(1));
}

// An empty name means no feature dataset and becomes null; a name that is not listed throws.
Parameter DatasetNames::featureDataset(Connection& connection, std::wstring_view name) const {
  if (name.empty()) return std::nullopt;
  return findListed(connection, "id", "feature_datasets", L"feature dataset", name)[0].integer(0);
}

Parameter DatasetNames::relationship(Connection& connection, std::wstring_view name) const {
  const TableName place = checked(connection, name);
  // `place` already names the draft if there is one, and nameFor recognises it as such. Then the
  // list is asked for the draft's full name; otherwise for the name as given, so that an owner
  // left out is still sought through the user's schemas.
  const bool isOfDraft = standIns().nameFor(place.owner, place.table).has_value();
  const std::wstring own = isOfDraft ? fullOnServer(place.owner, place.table) : std::wstring(name);
  return findListed(connection, "id", "relationships", L"relationship class", own)[0].integer(0);
}

}  // namespace qiro::store::postgres
