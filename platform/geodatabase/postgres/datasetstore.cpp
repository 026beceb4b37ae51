// Datasets that are not tables on the server, and what belongs to datasets: feature datasets, relationships,
// metadata, objects that extensions keep.
#include "platform/geodatabase/postgres/attachments.h"
#include "platform/geodatabase/postgres/owntables.h"
#include "platform/geodatabase/postgres/serverstore.h"
#include "platform/geodatabase/store/growingtable.h"

namespace qiro::store::postgres {

// The reference is kept in two parts: the number from idOf and, beside it, the settings that
// featureDatasetReference puts back on what it reads by that number.
void ServerStore::createFeatureDataset(std::wstring_view name, ISpatialReference* reference) {
  change([&](Connection& connection) {
    needOwnTables(connection, L"A feature dataset");
    const TableName made = names_.forNew(connection, name);
    connection.ask(
        "INSERT INTO qiro_catalog.feature_datasets (owner, name, srid, reference_settings) "
        "VALUES ($1, $2, $3, $4)",
        {made.owner, made.table, references_.idOf(connection, reference),
         references_.settingsBeside(connection, reference)});
  });
}

ComPtr<ISpatialReference> ServerStore::featureDatasetReference(std::wstring_view name) {
  const auto session = this->session();
  Connection& connection = session->connection();
  const Answer found = connection.ask(
      "SELECT srid, array_to_string(reference_settings, ' ') FROM qiro_catalog.feature_datasets WHERE id = $1",
      {names_.featureDataset(connection, name)});
  // The number is null for an empty name, and a comparison with null matches no row, so an empty
  // name ends here. An unknown name has already thrown in names_.featureDataset.
  if (found.empty())
    throw Failure{STG_E_FILENOTFOUND, L"There is no feature dataset '" + std::wstring(name) + L"'."};
  return References::withSettings(
      found[0].bytes(1), references_.read(connection, static_cast<std::int32_t>(found[0].integer(0))));
}

// The inner joins with pg_class leave out a relationship when either of its tables is gone from
// the server. Tables are kept by number and their names read here, so a renamed table shows its
// present name.
std::vector<RelationshipInfo> ServerStore::relationships() {
  const auto session = this->session();
  std::vector<RelationshipInfo> result;
  if (!hasOwnTables(session->connection())) return result;
  for (const AnswerRow row : session->connection().ask(
           "SELECT r.owner, r.name, (SELECT nspname FROM pg_namespace "
           "WHERE oid = a.relnamespace), a.relname, (SELECT nspname FROM pg_namespace "
           "WHERE oid = b.relnamespace), b.relname, cardinality, primary_key, foreign_key, forward_label, "
           "backward_label, attachments FROM qiro_catalog.relationships r JOIN pg_class a ON a.oid = origin "
           "JOIN pg_class b ON b.oid = destination ORDER BY r.owner, r.name")) {
    if (names_.standIns().hide(row.bytes(2), row.bytes(3)) ||
        names_.standIns().hide(row.bytes(4), row.bytes(5)))
      continue;
    result.push_back({names_.full(row.bytes(0), row.bytes(1)), names_.full(row.bytes(2), row.bytes(3)),
                      names_.full(row.bytes(4), row.bytes(5)), static_cast<std::int32_t>(row.integer(6)),
                      row.text(7), row.text(8), row.text(9), row.text(10), row.truth(11)});
  }
  return result;
}

// Both ends are looked up before the insert, so a missing table or field throws while no
// relationship is entered yet. The row keeps tables by number but fields by name.
void ServerStore::createRelationship(const RelationshipInfo& relationship) {
  change([&](Connection& connection) {
    needOwnTables(connection, L"A relationship");
    const TableName name = names_.forNew(connection, relationship.name);
    // Answers the table and the field as the server calls it.
    const auto ends = [&](const std::wstring& table, const std::wstring& field) {
      const TableName found = names_.table(connection, table);
      const ServerSchema schema = readTableSchema(*session(), names_, references_, found);
      const std::int32_t at = schema.info.find(field);
      if (at < 0) throw Failure{E_INVALIDARG, L"The table '" + table + L"' has no field '" + field + L"'."};
      return std::pair(found, schema.info.fields[static_cast<std::size_t>(at)].name);
    };
    const auto [origin, key] = ends(relationship.origin, relationship.primaryKey);
    const auto [destination, foreignKey] = ends(relationship.destination, relationship.foreignKey);
    connection.ask(
        "INSERT INTO qiro_catalog.relationships (owner, name, origin, destination, cardinality, primary_key, "
        "foreign_key, forward_label, backward_label, attachments) "
        "VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9, $10)",
        {name.owner, name.table, origin.id, destination.id, relationship.cardinality, key, foreignKey,
         relationship.forwardLabel, relationship.backwardLabel, relationship.attachments});
    if (!relationship.attachments) return;
    // Attachments go with their rows, whoever deletes these, and are found by them: by the key of a table
    // that may be new.
    session()->buildIndexes();
    // The index is given no name, so the server picks a free one and a second relationship on the
    // same field does not clash.
    connection.run("CREATE INDEX ON " + destination.quoted() + " (" + identifier(foreignKey) + "); " +
                   tieToRows(destination, identifier(foreignKey), origin, identifier(key)));
    shareWithRows(connection, origin);
  });
}

namespace {

// What is kept about a table where tables of ours have no place: a line before its comment, which goes with
// the table whatever that is called. Other people's comments do not count.
constexpr const char* kNotes =
    "SELECT part[2], decode(part[3], 'hex'), objoid FROM pg_description JOIN pg_class c ON c.oid = objoid, "
    "regexp_match(description, '^qiro ([^ \\n]*) ([^\\n]*) ([0-9a-f]+)(\\n|$)') part WHERE classoid = "
    "'pg_class'::regclass AND objsubid = 0 AND $1 IN (part[1], '') AND pg_has_role(relowner, 'USAGE') ORDER "
    "BY "
    "objoid";

// The pattern in kNotes takes the first line of a comment apart: "qiro style main roads 0aff"
// gives the kind "style", the name "main roads" and the bytes 0a ff. A kind can't hold a space,
// but a name can, for it runs to the last space of the line. Without at least one byte there is no
// match.
std::vector<KeptObject> notesIn(Connection& connection, std::wstring_view kind) {
  std::vector<KeptObject> result;
  for (const AnswerRow row : connection.ask(kNotes, {kind}))
    result.push_back({row.text(0), L"", row.blob(1)});
  return result;
}

// Puts `line` before what the comment holds besides our own line; an empty `line` just takes ours
// away. COMMENT accepts no parameters, so the text goes in as a literal, and NULL removes a
// comment of which nothing is left.
void comment(Connection& connection, const TableName& table, const std::string& line) {
  const Answer own = connection.ask(
      "SELECT regexp_replace(coalesce(obj_description($1, 'pg_class'), ''), $2, '')", {table.id, kOwnLine});
  const std::string text = line + own[0].utf8(0);
  connection.run("COMMENT ON " + table.kind + " " + table.quoted() + " IS " +
                 (text.empty() ? "NULL" : literal(text)));
}

// Hex has no line breaks, whatever the length, so the note stays the one line that kNotes looks
// for. The casts give the parameters types, which format would leave open.
void note(Connection& connection, const TableName& table, std::wstring_view kind, const KeptObject& object) {
  const Answer line = connection.ask(
      "SELECT format(E'qiro %s %s %s\\n', $1::text, $2::text, encode($3::bytea, "
      "'hex'))",
      {kind, object.name, Parameter::bytes(object.bytes)});
  comment(connection, table, line[0].utf8(0));
}

}  // namespace

// The left join keeps objects that belong to no table or whose table is gone; they come with an
// empty table name. Rows of the kind kFilled are left out here, even if `kind` asks for them.
std::vector<KeptObject> ServerStore::keptObjects(std::wstring_view kind) {
  const auto session = this->session();
  std::vector<KeptObject> result;
  if (!hasOwnTables(session->connection())) return notesIn(session->connection(), kind);
  for (const AnswerRow row : session->connection().ask(
           "SELECT o.name, (SELECT nspname FROM pg_namespace WHERE oid = c.relnamespace), c.relname, value, "
           "kind FROM qiro_catalog.objects o LEFT JOIN pg_class c ON c.oid = table_id WHERE $1 IN (kind, '') "
           "AND kind <> $2 ORDER BY id",
           {kind, std::wstring_view(kFilled)})) {
    // What is said of an old table is not said of the draft that has its name, and keeps its own.
    const bool isOfNone = row.isNull(2) || names_.standIns().hide(row.bytes(1), row.bytes(2));
    result.push_back({row.text(0), isOfNone ? std::wstring() : names_.full(row.bytes(1), row.bytes(2)),
                      row.blob(3), row.text(4)});
  }
  return result;
}

// Removes what was kept under the name, then writes the new value; an object without bytes is
// therefore a deletion. Where makeOwnTables answers false, the value goes into the comment of the
// table that the object's name means, and if there is none, hasPlaceFor decides.
void ServerStore::keepObject(std::wstring_view kind, const KeptObject& object) {
  change([&](Connection& connection) {
    if (!makeOwnTables(connection)) {
      for (const AnswerRow row : connection.ask(kNotes, {kind})) {
        // The table is reached by its number, since the name in the note may be one that the table
        // no longer has.
        if (equalNoCase(row.text(0), object.name))
          comment(connection, tableNumbered(connection, static_cast<std::uint32_t>(row.integer(2))), "");
      }
      if (object.bytes.empty()) return;
      const auto about = names_.find(connection, object.name);
      if (about) return note(connection, *about, kind, object);
    }
    if (!hasPlaceFor(connection, L"What belongs to '" + object.name + L"'")) return;
    connection.ask("DELETE FROM qiro_catalog.objects WHERE kind = $1 AND lower(name) = lower($2)",
                   {kind, object.name});
    if (object.bytes.empty()) return;
    const auto table = object.table.empty() ? std::nullopt : names_.find(connection, object.table);
    connection.ask(
        "INSERT INTO qiro_catalog.objects (kind, name, table_id, value) VALUES ($1, $2, $3, $4)",
        {kind, object.name, table ? Parameter(table->id) : std::nullopt, Parameter::bytes(object.bytes)});
  });
}

// The state is the table's number, so a table that was dropped and made anew has another state,
// while changes to its rows or columns leave it as it was. Empty when nothing is found.
std::string ServerStore::stateOf(std::wstring_view table) {
  const auto session = this->session();
  const auto found = names_.find(session->connection(), table);
  return found ? std::to_string(found->id) : std::string();
}

// Of tables by their numbers, of other datasets by name.
std::wstring ServerStore::metadata(std::wstring_view dataset) {
  const auto session = this->session();
  Connection& connection = session->connection();
  if (!hasOwnTables(connection)) return {};
  const auto table = names_.find(connection, dataset);
  // One of the two parameters is null, and a comparison with null is not true, so just one side of
  // the OR can match. A table numbered 16500 is looked up as (16500, null), a feature dataset
  // "city.public.water" as (null, its name).
  const Answer found = connection.ask(
      "SELECT document FROM qiro_catalog.metadata WHERE table_id = $1 OR lower(dataset) = lower($2)",
      {table ? Parameter(table->id) : std::nullopt, table ? std::nullopt : Parameter(dataset)});
  return found.empty() ? std::wstring() : found[0].text(0);
}

void ServerStore::putMetadata(std::wstring_view dataset, std::wstring_view xml) {
  change([&](Connection& connection) {
    if (!hasPlaceFor(connection, L"Metadata")) return;
    const auto table = names_.find(connection, dataset);
    const Parameter id = table ? Parameter(table->id) : std::nullopt;
    const Parameter name = table ? std::nullopt : Parameter(dataset);
    // Deleting by the same pair that is inserted next leaves one document for a dataset, whether
    // or not it had one.
    connection.ask("DELETE FROM qiro_catalog.metadata WHERE table_id = $1 OR lower(dataset) = lower($2)",
                   {id, name});
    // No columns are named, so the values must stand in the order of the table's columns: number,
    // name, document.
    connection.ask("INSERT INTO qiro_catalog.metadata VALUES ($1, $2, $3)", {id, name, xml});
  });
}

}  // namespace qiro::store::postgres
