/*
 * Reads the server's catalogs into a ServerSchema, and creates tables from a TableInfo. Reading
 * goes from the columns and their key to facts about the whole table, then to shapes and the
 * store's own records, and ends with the choice of how rows are told apart and where new ids come
 * from. The identity gathered on the way is what later checks compare with the catalogs, to tell
 * whether an open table is still the one that was read. Copies of a schema may share the marks for
 * that check, which are behind pointers and can be set on a const schema.
 */
#include "platform/geodatabase/postgres/tableschema.h"

#include <limits>
#include <map>

#include "platform/com/losses.h"
#include "platform/geodatabase/postgres/datasetnames.h"
#include "platform/geodatabase/postgres/domainrecords.h"
#include "platform/geodatabase/postgres/owntables.h"
#include "platform/geodatabase/postgres/references.h"
#include "platform/geodatabase/postgres/shapecolumn.h"
#include "platform/geodatabase/store/domaincells.h"
#include "platform/geodatabase/store/replacedtable.h"

namespace qiro::store::postgres {
namespace {

// Where a table has its rows, where its sequences have their numbers, and when its rows were exchanged
// (kExchanged). Also for statements that are in the user's names.
constexpr const char* storedIn = R"(
  pg_catalog.pg_relation_filenode(c.oid)::pg_catalog.text, (SELECT pg_catalog.string_agg(
    pg_catalog.pg_relation_filenode(d.objid)::pg_catalog.text, ' ' ORDER BY d.objid) FROM pg_catalog.pg_depend d
    JOIN pg_catalog.pg_class s ON s.oid OPERATOR(pg_catalog.=) d.objid AND s.relkind OPERATOR(pg_catalog.=) 'S'
    WHERE d.refobjid OPERATOR(pg_catalog.=) c.oid AND d.classid OPERATOR(pg_catalog.=) c.tableoid
    AND d.refclassid OPERATOR(pg_catalog.=) c.tableoid),
  pg_catalog.substring(pg_catalog.obj_description(c.oid, 'pg_class'), '"exchanged":"([0-9]+)')
  FROM pg_catalog.pg_class c WHERE c.oid OPERATOR(pg_catalog.=) )";

// What the table is, beside its columns.
struct Facts {
  bool hasChildren = false;  // that inherit from it: their rows are its rows, and their keys may be the same
  bool hasTriggers = false;  // that may change a new row before it is kept
};

// Rules of a table for INSERT ('3') or UPDATE ('2'); COPY knows none.
std::string hasRule(const std::string& condition) {
  // The condition is pasted in as it stands, and the query around it has to call its pg_class row
  // c. Rules that are switched off do not count.
  return "EXISTS (SELECT FROM pg_rewrite WHERE ev_class = c.oid AND ev_enabled <> 'D' AND " + condition + ")";
}
constexpr const char* doesNothing = "pg_get_ruledef(oid) LIKE '% DO INSTEAD NOTHING;'";

Facts readFacts(Connection& connection, ServerSchema& schema) {
  // The order of the expressions is the order in which they are read by number below; storedIn
  // brings the last three and ends where the table's id belongs. In tgtype, 5 stands for triggers
  // that run for each row on INSERT, and 66 for BEFORE or INSTEAD OF. Triggers of child tables
  // count too, since the query also looks at the tables that inherit from this one.
  const Answer found = connection.ask(
      "SELECT relkind = 'r' AND relhassubclass AND EXISTS (SELECT FROM pg_inherits WHERE inhparent = "
      "c.oid), EXISTS (SELECT FROM pg_trigger t WHERE (tgrelid = c.oid OR tgrelid IN (SELECT inhrelid FROM "
      "pg_inherits WHERE inhparent = c.oid)) AND tgenabled <> 'D' AND NOT "
      "tgisinternal AND tgtype & 5 = 5 AND tgtype & 66 <> 0), relkind IN ('r', 'p', 'f') AND NOT "
      "row_security_active(c.oid) AND NOT " +
          hasRule("ev_type = '3'") +
          ", relkind IN ('r', 'p') AND has_any_column_privilege(c.oid, 'UPDATE'), NOT "
          "EXISTS (SELECT FROM pg_rewrite WHERE ev_class = c.oid AND is_instead AND ev_type <> '1'), " +
          hasRule(std::string("ev_type = '2' AND ") + doesNothing) + ", " +
          hasRule(std::string("ev_type = '3' AND is_instead AND NOT ") + doesNothing) + ", " + storedIn +
          "$1",
      {schema.name.id});
  // No row means that the table was dropped after its name was looked up.
  if (found.empty())
    throw Failure{STG_E_FILENOTFOUND, L"There is no table '" + schema.info.name + L"' any more."};
  const AnswerRow row = found[0];
  schema.takesCopies = row.truth(2);
  schema.canLock = row.truth(3);
  schema.returnsRows = row.truth(4);
  schema.keepsRows = row.truth(5);
  // Rows may end up in another table either because of children or because an INSTEAD rule for
  // INSERT does something else with them.
  schema.movesRows = row.truth(0) || row.truth(6);
  // This needs all three: COPY must be possible, statements must give rows back, and no trigger
  // may change a new row on its way in.
  schema.leavesOutKnown = schema.takesCopies && schema.returnsRows && !row.truth(1);
  schema.identity.rows = row.utf8(7);
  schema.identity.sequences = row.utf8(8);
  schema.identity.exchanged = row.utf8(9);
  return {row.truth(0), row.truth(1)};
}

// Where the key of a table has a column; nothing for the others. Without a primary key the first whole number
// that is unique and never missing is it.
constexpr const char* placeInKey =
    "(SELECT k.place FROM pg_index i CROSS JOIN unnest(i.indkey[0:i.indnkeyatts - 1]) WITH ORDINALITY AS k "
    "(number, place) WHERE i.indexrelid = (SELECT x.indexrelid FROM pg_index x LEFT JOIN pg_attribute c ON "
    "c.attrelid = x.indrelid AND c.attnum = x.indkey[0] WHERE x.indrelid = $1 AND (x.indisprimary OR "
    "(x.indisunique AND x.indisvalid AND x.indimmediate AND x.indpred IS NULL AND x.indnkeyatts = 1 AND "
    "c.attnotnull AND c.atttypid IN (20, 21, 23))) ORDER BY x.indisprimary DESC, c.attnum, x.indexrelid "
    "LIMIT 1) AND k.number = a.attnum)";

// The sequence that a column takes its values from, and from nothing else. One that the user may not use
// counts as none: then the server gives the values.
constexpr const char* sequenceOf =
    "(SELECT name FROM (SELECT CASE WHEN a.attidentity <> '' THEN (SELECT objid::regclass::text FROM "
    "pg_depend WHERE refobjid = a.attrelid AND refobjsubid = a.attnum AND deptype = 'i' AND classid = "
    "'pg_class'::regclass) ELSE replace(substring(pg_get_expr(f.adbin, f.adrelid) FROM $2), '''''', '''') "
    "END AS name) s WHERE has_sequence_privilege(to_regclass(name)::oid, 'USAGE'))";
// The anchors refuse anything around the call. nextval('roads_id_seq'::regclass) gives
// roads_id_seq, but the same with + 1 behind it gives nothing, because its values are not those of
// the sequence.
constexpr const char* plainSequence = R"(^nextval\('(.*)'::regclass\)$)";

// A default that is written out: 'none'::text, 5, true.
constexpr const char* quotedDefault = R"(^'((?:[^']|'')*)'::[^'(]*(?:\([0-9, ]*\))?$)";
constexpr const char* plainDefault = "^(-?[0-9.]+|true|false)$";
// One that means the same among the user's names, where strangers may have functions: now(), CURRENT_USER.
constexpr const char* sureDefault = R"(^\w+(?:\(\))?$)";

// Empty for those that only the server can read: bytes in its own letters, '$5.00'.
Variant defaultIn(const AnswerRow& row, int column, qiroFieldType type) {
  if (row.isNull(column) || type == qiroFieldTypeBlob) return {};
  std::string text = row.utf8(column);
  // A default of true becomes 1 for the types up to qiroFieldTypeDouble; with other types the word
  // stays as it is.
  const bool isTruth = type <= qiroFieldTypeDouble && (text == "true" || text == "false");
  if (isTruth) text = text == "true" ? "1" : "0";
  try {
    return valueFromCell(Cell::text(text), type);
  } catch (const Failure&) {
    // A text that does not fit the type is treated like one that only the server can read. The
    // column still has hasDefault set, so readColumn can mark the field as worked out by the
    // server.
    return {};
  }
}

// Of "numeric(8,2)", as the server keeps it.
std::optional<int> decimalsOf(std::string_view type, std::int64_t modifier) {
  // The server packs digits and decimals as ((digits << 16) | decimals) + 4, with decimals in the
  // low 11 bits as a signed number. For numeric(8,2) the modifier is 524294: less 4 and masked it
  // is 2, and flipping and subtracting 0x400 leaves 2. For -2 decimals the mask gives 2046, the
  // flip 1022, and the result is -2. A numeric without limits has a modifier below 4 and gives
  // nothing.
  constexpr std::int64_t head = 4, bits = 0x7FF, sign = 0x400;
  if (type != "numeric" || modifier < head) return {};
  return static_cast<int>((((modifier - head) & bits) ^ sign) - sign);
}

// Long numbers of "numeric(18,0)", as parcels have them, are whole and have room in 64 bits.
bool isLongWhole(std::string_view type, std::int64_t modifier) {
  // Nine digits fit into 32 bits, and 18 are the most that surely fit into 64. So numeric(18,0)
  // passes, while numeric(9,0) is not long enough and numeric(19,0) may hold too much.
  constexpr std::int64_t longerThanInt = 9, longest = 18;
  const std::int64_t digits = modifier >> 16;
  return decimalsOf(type, modifier) == 0 && digits > longerThanInt && digits <= longest;
}

// The numbers of the row follow the SELECT list in readColumns, so the two have to change
// together. Number 5, the place in the key, is left to readColumns itself.
ServerColumn readColumn(const AnswerRow& row, FieldInfo& field) {
  ServerColumn column;
  field.name = row.text(0);
  column.name = identifier(row.bytes(0));
  column.form = readColumnType(row.bytes(1), static_cast<std::int32_t>(row.integer(2)), field);
  column.sent = sentTypeOf(row.bytes(1));
  column.decimals = decimalsOf(row.bytes(1), row.integer(2));
  if (isLongWhole(row.bytes(1), row.integer(2))) field.column = ColumnKind::bigInteger;
  // Decimals count as exact only where the line above has made them whole 64-bit numbers, so that
  // line has to come first.
  column.isExact = column.form != Form::decimal || field.column == ColumnKind::bigInteger;
  column.isWritten = !row.truth(4);
  field.computed = !column.isWritten;
  column.sequence = row.utf8(6);
  column.typeId = static_cast<std::uint32_t>(row.integer(7));
  column.type = row.utf8(8);
  column.number = static_cast<int>(row.integer(10));
  // This is the type as the column declares it, which may be a domain, whereas typeId is the type
  // beneath. findSame compares the declared one.
  column.declaredId = static_cast<std::uint32_t>(row.integer(11));
  column.read = column.asSent(column.name);
  if (column.form == Form::json || column.form == Form::decimal) column.read += "::pg_catalog.text";
  // In the same form whatever settings the user's own SQL has made.
  if (column.form == Form::zoned) column.read = "pg_catalog.to_json(" + column.name + ")::pg_catalog.text";
  // The server also lists the expression of a generated column as a default, hence the test of
  // isWritten.
  column.hasDefault = column.isWritten && row.truth(9);
  if (column.isWritten) field.defaultValue = defaultIn(row, 12, field.type);
  column.mayFill = row.truth(13);
  column.mayRead = row.truth(14);
  if (column.hasDefault) column.filling = row.utf8(15);
  field.nullable = !row.truth(3);
  field.editable = field.editable && column.isWritten;
  // Needs the final value of editable from the line above. A default on a field that is editable
  // and may be null does not count as filled by the store. A column that is NOT NULL with default
  // 5 is filled by the store but not worked out; with now() it is both, because defaultIn finds no
  // value.
  field.filledByStore = column.hasDefault && !(field.nullable && field.editable);
  field.workedOut = column.hasDefault && !field.nullable && field.defaultValue.isEmpty();
  return column;
}

// The object id of an open table whose key somebody has dropped since.
std::int32_t idOfBefore(const ServerSchema& schema, const ServerSchema* before) {
  // Gives -1 unless the earlier schema is of the same table and had a whole number as its key.
  // settleKey leaves exactly one column number for such a key, so at(0) finds it. Going by number
  // and not by name, the column is found even if it was renamed.
  if (!before || !before->key.isWhole() || before->name.id != schema.name.id) return -1;
  const auto same = std::ranges::find(schema.columns, before->identity.key.at(0), &ServerColumn::number);
  return same == schema.columns.end() ? -1 : static_cast<std::int32_t>(same - schema.columns.begin());
}

void readColumns(Connection& connection, ServerSchema& schema, ShapeDeclaration& shape) {
  TableInfo& info = schema.info;
  // Columns arrive in the order of the table, which need not be that of the key. With columns a, b
  // and PRIMARY KEY (b, a) the map holds 1 for b and 2 for a, and the loop over it gives b, a.
  std::map<std::int64_t, std::size_t> key;  // fields by their place in it
  for (
      const AnswerRow row : connection.ask(
          std::string("SELECT a.attname, base.typname, base.modifier, a.attnotnull OR base.needed, "
                      "a.attgenerated <> '', ") +
              placeInKey + ", " + sequenceOf +
              // The table behind a view has the defaults.
              ", base.oid, (SELECT quote_ident(n.nspname) || '.' || quote_ident(base.typname) FROM "
              "pg_namespace n WHERE n.oid = base.typnamespace), a.atthasdef OR a.attidentity <> '' OR "
              "base.filled OR (SELECT relkind = 'v' FROM pg_class WHERE oid = a.attrelid), a.attnum, "
              "a.atttypid, coalesce(replace(substring(pg_get_expr(f.adbin, f.adrelid) FROM $3), '''''', ''''), "
              "substring(pg_get_expr(f.adbin, f.adrelid) FROM $4)), has_column_privilege($1, a.attnum, "
              "'INSERT'), has_column_privilege($1, a.attnum, 'SELECT'), regexp_replace(substring("
              "pg_get_expr(f.adbin, f.adrelid) FROM $5), '^(?=.*\\()', 'pg_catalog.') FROM pg_attribute a" +
              kBaseType +
              "LEFT JOIN pg_attrdef f ON f.adrelid = a.attrelid AND f.adnum = a.attnum WHERE a.attrelid = "
              "$1 AND a.attnum > 0 AND NOT a.attisdropped ORDER BY a.attnum",
          {schema.name.id, plainSequence, quotedDefault, plainDefault, sureDefault})) {
    FieldInfo field;
    ServerColumn column = readColumn(row, field);
    const std::size_t at = info.fields.size();
    if (column.form == Form::shape) {
      // Leaves before either list has grown, so that fields and columns keep the same indexes.
      if (info.shape >= 0) continue;  // a table has one shape field here
      info.shape = static_cast<std::int32_t>(at);
      field.required = true;
      shape = {row.integer(2), row.bytes(1) == "geography"};
    }
    if (!row.isNull(5)) key[row.integer(5)] = at;
    schema.columns.push_back(std::move(column));
    info.fields.push_back(std::move(field));
  }
  for (const auto& [place, at] : key) {
    schema.key.columns.push_back(schema.columns[at].name);
    schema.key.types.push_back(schema.columns[at].type);
    schema.identity.key.push_back(schema.columns[at].number);
  }
  // Without a key, or with one of several columns, no field is chosen as object id here, and
  // readTableSchema or settleKey has to find another way.
  if (key.size() != 1) return;
  const ServerColumn& only = schema.columns[key.begin()->second];
  const bool isWhole = only.form == Form::int2 || only.form == Form::int4 || only.form == Form::int8;
  if (isWhole && only.sent.name.empty()) info.oid = static_cast<std::int32_t>(key.begin()->second);
}

// Object ids have room for 32 bits.
bool fitsObjectIds(Connection& connection, const ServerSchema& schema) {
  const ServerColumn& column = schema.columns[static_cast<std::size_t>(schema.info.oid)];
  // The narrower types cannot exceed 32 bits, and a column that the user may not read cannot be
  // asked for its range, so it is accepted.
  if (column.form != Form::int8 || !column.mayRead) return true;
  using Limits = std::numeric_limits<std::int32_t>;
  // An empty table gives 0 for both ends and passes.
  const Answer range = connection.look("SELECT coalesce(min(" + column.name + "), 0), coalesce(max(" +
                                       column.name + "), 0) FROM " + schema.name.quoted());
  if (range[0].integer(0) < Limits::min() || range[0].integer(1) > Limits::max()) return false;
  if (column.sequence.empty()) return true;
  // New rows must have room too.
  constexpr std::int64_t spare = 1'000'000;
  // Null comes back if the user lacks the right to the sequence or if it has given no value yet;
  // both pass. Otherwise the last value may be at most 2147483647 - 1000000 = 2146483647.
  const Answer next = connection.ask(
      "SELECT CASE WHEN has_sequence_privilege($1::text, 'SELECT, USAGE') THEN "
      "pg_sequence_last_value($1::text::regclass) END",
      {column.sequence});
  return next[0].isNull(0) || next[0].integer(0) <= Limits::max() - spare;
}

// The numbers that rows get here, as a field that the server does not have.
void addNumberField(ServerSchema& schema) {
  TableInfo& info = schema.info;
  FieldInfo field;
  field.name = L"OBJECTID";
  field.computed = true;  // equal rows may share one
  // Tries OBJECTID, then OBJECTID_1, OBJECTID_2 and so on, until no field has the name.
  for (int number = 1; info.find(field.name) >= 0; ++number)
    field.name = L"OBJECTID_" + std::to_wstring(number);
  info.oid = static_cast<std::int32_t>(info.fields.size());
  info.fields.push_back(std::move(field));
  // The matching column keeps the lists in step. Its name stays empty, and findSame skips it by
  // that, as the server has no such column.
  ServerColumn column;
  column.isWritten = false;
  schema.columns.push_back(std::move(column));
}

void settleKey(ServerSchema& schema, const Facts& facts, std::shared_ptr<NamedRows> numbers) {
  TableInfo& info = schema.info;
  RowKey& key = schema.key;
  // No column can serve as object id, so rows are known by their key columns, or by all columns if
  // there is no key, and get numbers here. With children, tableoid goes in front, because a parent
  // and its child may hold the same key. It has no column number and is therefore missing from
  // identity.key.
  if (info.oid < 0) {
    key.isUnique = !key.columns.empty();
    if (facts.hasChildren) {
      key.columns.insert(key.columns.begin(), "tableoid");
      key.types.insert(key.types.begin(), "pg_catalog.oid");
    }
    for (std::size_t i = 0; i < schema.columns.size() && !key.isUnique; ++i)
      key.columns.push_back(schema.columns[i].name), schema.identity.key.push_back(schema.columns[i].number);
    // Numbers from an earlier schema are taken over if there are any, so that they go on where the
    // table is read again.
    key.numbers = numbers ? std::move(numbers) : std::make_shared<NamedRows>();
    addNumberField(schema);
  }
  // From here on there is an id field, either a column of the server or the one just added.
  FieldInfo& field = info.fields[static_cast<std::size_t>(info.oid)];
  field.type = qiroFieldTypeOID;
  field.column = ColumnKind::plain;
  field.nullable = field.editable = false;
  field.required = true;
  const ServerColumn& column = schema.columns[static_cast<std::size_t>(info.oid)];
  // The id may have come from idOfBefore or an awaited key, with key.columns still empty; this
  // sets both lists to that one column.
  if (key.isWhole()) key.columns = {column.name}, schema.identity.key = {column.number};
  // A new row that comes back is of use only if its id may be read.
  schema.returnsRows = schema.returnsRows && column.mayRead;
  const bool runsOut = column.form == Form::int2;
  // A whole key without default is counted if no trigger can interfere, and is otherwise left to
  // the trigger if the user may fill the column. A column with a sequence takes ids from it unless
  // there are triggers, the user may not fill it, or it is an int2, which ends at 32767. In all
  // other cases newIds keeps its initial value.
  if (key.isWhole() && !column.hasDefault && !facts.hasTriggers)
    schema.newIds = NewIds::counted;
  else if (key.isWhole() && !column.hasDefault && column.mayFill)
    schema.newIds = NewIds::fromTrigger;
  else if (!column.sequence.empty() && !runsOut && !facts.hasTriggers && column.mayFill)
    schema.newIds = NewIds::fromSequence;
  schema.identity.isNumbered = !key.isWhole();
  schema.identity.hasChildren = facts.hasChildren;
}

}  // namespace

// The earlier schema may be null. If there is one, it supplies the former id column of a table
// that has lost its key, and the numbers already given to rows.
ServerSchema readTableSchema(Session& session, const DatasetNames& names, References& references,
                             const TableName& name, const ServerSchema* before) {
  Connection& connection = session.connection();
  ServerSchema schema;
  schema.name = name;
  schema.identity.table = name.id;
  schema.info.id = static_cast<std::int32_t>(name.id);
  schema.info.name = names.full(name.owner, name.table);
  ShapeDeclaration shape;
  readColumns(connection, schema, shape);
  const Facts facts = readFacts(connection, schema);  // and the table is still there: these are all columns
  const bool hasKey = !schema.key.columns.empty();
  if (!hasKey) schema.info.oid = idOfBefore(schema, before);
  // A key that the session still awaits for this table wins over the one from before, provided
  // that a column has its name.
  if (const std::string awaited = session.awaitedKey(name.id); !hasKey && !awaited.empty()) {
    const auto column = std::ranges::find(schema.columns, awaited, &ServerColumn::name);
    if (column != schema.columns.end())
      schema.info.oid = static_cast<std::int32_t>(column - schema.columns.begin());
  }
  // Ids that may recur in child tables, or that need more than 32 bits, are given up, and
  // settleKey adds a field of numbers instead.
  if (schema.info.oid >= 0 && (facts.hasChildren || !fitsObjectIds(connection, schema))) schema.info.oid = -1;
  if (schema.info.shape >= 0) readShapeColumn(references, connection, shape, schema);
  readOwnSchema(connection, names, schema);
  // Has to follow the steps that fill in fields, since it overwrites type, nullable and editable
  // of the id field. An added field goes to the end and leaves the index of the shape field valid.
  settleKey(schema, facts, before ? before->key.numbers : nullptr);
  // The server alone can tell which values its triggers bring.
  for (FieldInfo& field : schema.info.fields)
    field.filledByStore = field.filledByStore || (facts.hasTriggers && !field.nullable);
  if (schema.info.shape >= 0)
    schema.info.fields[static_cast<std::size_t>(schema.info.shape)].geometry = definitionOf(schema.shape);
  return schema;
}

namespace {

enum class Found : std::uint8_t { same, other, none };  // under the name

// Compares the schema as it was read with the catalogs as they are now. It does not always return:
// a field that was dropped, renamed or given another type ends in refuseChangedField.
Found findSame(Connection& connection, const ServerSchema& schema) {
  std::vector<std::string> numbers, types, names;
  for (std::size_t i = 0; i < schema.columns.size(); ++i) {
    // The three lists have to stay equally long, because the query pairs them by position.
    if (schema.columns[i].name.empty()) continue;
    numbers.push_back(std::to_string(schema.columns[i].number));
    types.push_back(std::to_string(schema.columns[i].declaredId));
    names.push_back(toUtf8(schema.info.fields[i].name));
  }
  // The statement before has left the user's names in force.
  constexpr const char* question = R"(
SELECT pg_catalog.to_regclass($1)::pg_catalog.oid,
  (SELECT pg_catalog.min(w.name) FROM ROWS FROM (pg_catalog.unnest($2::pg_catalog.int2[]),
      pg_catalog.unnest($3::pg_catalog.oid[]), pg_catalog.unnest($4::pg_catalog.text[])) AS w (number, type, name)
    WHERE NOT EXISTS (SELECT FROM pg_catalog.pg_attribute a WHERE a.attrelid OPERATOR(pg_catalog.=) $5
      AND a.attnum OPERATOR(pg_catalog.=) w.number AND NOT a.attisdropped
      AND a.atttypid OPERATOR(pg_catalog.=) w.type AND a.attname::pg_catalog.text OPERATOR(pg_catalog.=) w.name)),
  (SELECT pg_catalog.array_to_string(i.indkey[0:i.indnkeyatts OPERATOR(pg_catalog.-) 1], ' ')
    FROM pg_catalog.pg_index i WHERE i.indrelid OPERATOR(pg_catalog.=) $5 AND i.indisprimary),
  stored.* FROM (VALUES (1)) AS one LEFT JOIN (SELECT )";
  // The joins keep the one row even if the table is gone, so found[0] is there. By number it holds
  // the id now under the name, a changed field, the primary key, the rows' file, the sequences'
  // files and the exchanged mark.
  const Answer found = connection.ask(
      std::string(question) + storedIn + "$5) AS stored ON true",
      {schema.name.quoted(), arrayText(numbers), arrayText(types), arrayText(names), schema.name.id});
  const AnswerRow row = found[0];
  if (row.isNull(0)) return Found::none;
  if (row.integer(0) != schema.name.id) return Found::other;
  if (row.bytes(5) != schema.identity.exchanged) return Found::other;
  // One difference alone is no proof. VACUUM FULL, for example, writes the rows to a new file
  // while the sequences keep theirs; only if both differ is it taken for another table.
  if (row.bytes(3) != schema.identity.rows && row.bytes(4) != schema.identity.sequences) return Found::other;
  if (!row.isNull(1)) refuseChangedField(schema, row.text(1));
  // A table that has lost its key has the same rows, and a new one gets its key behind them.
  std::string key;
  // Has to look like the server's answer: columns 1 and 3 give "1 3".
  for (const int number : schema.identity.key) key += (key.empty() ? "" : " ") + std::to_string(number);
  const bool hadKey = schema.key.isUnique;
  // The primary key is compared only if there is one now and the rows had a unique key before.
  return row.isNull(2) || !hadKey || row.bytes(2) == key ? Found::same : Found::other;
}

}  // namespace

void requireSameTable(Session& session, const ServerSchema& schema) {
  // The catalogs are asked once for each lock period. The period is noted only after the check, so
  // a failure in findSame leaves the table unchecked.
  if (*schema.checkedIn == session.lockPeriod()) return;
  if (findSame(session.connection(), schema) != Found::same) refuseOtherTable(schema);
  *schema.checkedIn = session.lockPeriod();
}

// Meant for use after a statement has failed. If the table turns out to be another or a field has
// changed, that is reported instead; if the function returns, the first failure still has to be
// reported by the caller. A lost connection cannot be asked and explains itself.
void explainFailure(Connection& connection, const ServerSchema& schema) {
  if (connection.isLost()) return;
  const Found found = findSame(connection, schema);
  if (found == Found::other) refuseOtherTable(schema);
  if (found == Found::none) *schema.isOutdated = true;  // the failure says so
}

void refuseOtherTable(const ServerSchema& schema) {
  *schema.isOutdated = true;
  refuseReplaced(schema.info.name);
}

// The mark is set before the failure is thrown, so it stays for whoever shares the schema's
// pointer.
void refuseChangedField(const ServerSchema& schema, const std::wstring& field) {
  *schema.isOutdated = true;
  throw Failure{E_FAIL, L"Somebody has changed the field '" + field + L"' of '" + schema.info.name +
                            L"' since the table was opened. Open it again."};
}

// Unlike the refusals above, this one and the next leave isOutdated alone: the table is still the
// same, and only the chosen rows cannot be used.
void refuseUnknownRows(const ServerSchema& schema) {
  throw Failure{E_FAIL, L"'" + schema.info.name +
                            L"' has no key, and some of the rows that were meant are gone or hold "
                            L"something else by now. Select them again."};
}

void refuseTwins(const ServerSchema& schema) {
  throw Failure{E_FAIL, L"'" + schema.info.name +
                            L"' has no key, and rows that hold the same. One of them alone "
                            L"cannot be changed or deleted."};
}

std::string columnDeclaration(const std::string& postgis, const FieldInfo& field, const ShapeColumn& shape,
                              std::int32_t reference) {
  // An object id is NOT NULL whatever the field says, and a shape is never declared so, even if
  // its field is not nullable.
  const bool isNeeded =
      field.type == qiroFieldTypeOID || (!field.nullable && field.type != qiroFieldTypeGeometry);
  // Only shapes get the prefix for PostGIS, so that their type is found whatever the search path
  // is.
  const std::string owner = field.type == qiroFieldTypeGeometry ? postgis : "";
  return identifier(field.name) + " " + owner + declaredType(field, shape, reference) +
         (isNeeded ? " NOT NULL" : "");
}

namespace {

// What has no place without tables of ours.
void tellLost(Connection& connection, const TableInfo& info) {
  std::vector<std::wstring> lost;
  // Empty names are passed over. The loop below relies on this, as it asks for the domain of every
  // field, including those that have none.
  const auto note = [&](const wchar_t* what, const std::wstring& name) {
    if (!name.empty()) lost.push_back(what + (L" '" + name + L"'"));
  };
  note(L"its place in the feature dataset", info.featureDataset);
  for (const FieldInfo& field : info.fields)
    if (const std::wstring domain = nameOfDomain(field.domain.get()); !hasDomain(connection, domain))
      note(L"the domain", domain);
  if (lost.empty()) return;
  const Losses list(info.name);
  // The reason is added to the last entry alone, so that it closes the list once.
  lost.back() += L": the schema 'qiro_catalog' of the database is missing, or belongs to somebody else";
  Losses::missing(lost);
}

}  // namespace

// Requires info.oid to be a valid index, since the id field's name is returned for its index. The
// id of the new table is written into name, and the names returned are already quoted, with an
// empty one if there are no shapes.
NewIndexes writeTableSchema(Connection& connection, const DatasetNames& names, References& references,
                            TableName& name, const TableInfo& info) {
  const FieldInfo* const shapeField =
      info.shape < 0 ? nullptr : &info.fields[static_cast<std::size_t>(info.shape)];
  const ShapeColumn shape = shapeField ? shapeColumnOf(shapeField->geometry.get()) : ShapeColumn{};
  // The number of the spatial reference has to be known before the columns are declared, because
  // it is part of the shape's type.
  const std::int32_t reference = shapeField ? references.idOf(connection, shape.reference.get()) : 0;
  std::string columns;
  for (const FieldInfo& field : info.fields)
    columns +=
        (columns.empty() ? "" : ", ") + columnDeclaration(connection.postgis(), field, shape, reference);
  connection.run("CREATE TABLE " + name.quoted() + " (" + columns + ")");
  // The id exists only after CREATE TABLE, and the steps below need it.
  name.id =
      static_cast<std::uint32_t>(connection.ask("SELECT $1::regclass::oid", {name.quoted()})[0].integer(0));

  // The server may give the number of a dropped table to a new one, so forgetTable comes before
  // writeOwnSchema puts anything under it. Where the own tables cannot be made, the table is kept
  // and the losses are told instead.
  if (makeOwnTables(connection))
    forgetTable(connection, name.id);
  else
    tellLost(connection, info);
  writeOwnSchema(connection, names, references, name, info);
  return {name.id,
          identifier(info.fields[static_cast<std::size_t>(info.oid)].name),
          shapeField ? identifier(shapeField->name) : "",
          {}};
}

}  // namespace qiro::store::postgres
