#include "platform/geodatabase/sqlite/tableschema.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <optional>

#include "platform/base/characters.h"
#include "platform/com/losses.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/condition.h"
#include "platform/geodatabase/replacement.h"
#include "platform/geodatabase/sqlite/columntypes.h"
#include "platform/geodatabase/sqlite/geopackageschema.h"
#include "platform/geodatabase/sqlite/referencesettings.h"
#include "platform/geodatabase/sqlite/spatialindex.h"
#include "platform/geodatabase/sqlite/tablenotes.h"
#include "platform/geodatabase/store/celldate.h"
#include "platform/geodatabase/store/cellvalue.h"
#include "platform/os/files.h"
#include "platform/os/utf8.h"
#include "platform/text/numbers.h"

namespace qiro::store {
namespace {

constexpr std::size_t kDayLength = 10;  // of "2024-05-31"
constexpr std::int64_t kOptional = 2;   // whether a column's shapes have z or m values: 0 no, 1 yes

// Answers whether the table has a spatial index.
bool readShapeColumn(GeoPackageStore& store, TableSchema& schema) {
  constexpr int referenceColumn = 6, settingsColumn = 10;
  const bool hasSettings = store.hasOwnTables();
  Statement columns = store.database().prepare(
      "SELECT g.column_name, g.geometry_type_name, g.srs_id, g.z, g.m, g.table_name, " +
      std::string(kReferenceColumns) + (hasSettings ? std::string(", ") + kSettingsColumns : "") +
      " FROM gpkg_geometry_columns g LEFT JOIN gpkg_spatial_ref_sys s ON s.srs_id = g.srs_id" +
      (hasSettings ? joinedSettings(store) : "") +
      " WHERE g.table_name = " + nameInList("gpkg_geometry_columns", "?1"));
  if (!columns.bind(1, Cell::text(schema.name)).step()) return false;
  TableInfo& info = schema.info;
  info.shape = info.find(columns.text(0));
  if (info.shape < 0) return false;
  schema.referenceId = info.shapeReference = static_cast<std::int32_t>(columns.integer(2));
  ComPtr<ISpatialReference> reference = store.reference(schema.referenceId, columns, referenceColumn);
  if (hasSettings) reference = withReferenceSettings(reference, columns, settingsColumn);
  schema.declaredShapes = upper(columns.text(1));
  schema.shape = {shapeTypeNamed(schema.declaredShapes),
                  columns.integer(3) != 0,
                  columns.integer(4) != 0,
                  std::move(reference),
                  columns.integer(3) == kOptional,
                  columns.integer(4) == kOptional};
  FieldInfo& field = info.fields[static_cast<std::size_t>(info.shape)];
  field.type = qiroFieldTypeGeometry;
  field.length = 0;
  field.required = true;
  return store.findListed(fromUtf8(SpatialIndex::rtreeOf(columns.cell(5).data, columns.cell(0).data))) !=
         nullptr;
}

struct TableKind {
  bool hasNumbers = false;       // SQLite numbers its rows
  bool hasShapeColumns = false;  // the file has a list of them
};

// A name that no column can mean: SQLite takes it for a text, as it takes one in double quotes.
bool isBareWord(std::wstring_view text) {
  for (const wchar_t* const meant :
       {L"NULL", L"TRUE", L"FALSE", L"CURRENT_TIME", L"CURRENT_DATE", L"CURRENT_TIMESTAMP"})
    if (equalNoCase(text, meant)) return false;
  return !text.empty() && (isLetterOrDigit(text[0]) || text[0] == L'_') &&
         !(text[0] >= L'0' && text[0] <= L'9') &&
         std::ranges::all_of(text, [](wchar_t c) { return isLetterOrDigit(c) || c == L'_'; });
}

// The text that a default writes out; nothing for others.
std::optional<std::wstring> textInDefault(std::wstring_view text) {
  if (isBareWord(text)) return std::wstring(text);
  const wchar_t quote = text.empty() ? L' ' : text.front();
  if (text.size() < 2 || text.back() != quote || (quote != L'\'' && quote != L'"')) return {};
  String inner(text.substr(1, text.size() - 2)), plain = inner;
  plain.Replace(std::wstring(2, quote).c_str(), L"");
  if (plain.Find(quote) >= 0) return {};  // 'a' || 'b'
  inner.Replace(std::wstring(2, quote).c_str(), std::wstring(1, quote).c_str());
  return std::wstring(inner.view());
}

// The value of a default that is written out; what SQLite computes for a new row is no value of the field.
Variant literalDefault(const std::wstring& text, qiroFieldType type) {
  const auto words = textInDefault(text);
  if (type > qiroFieldTypeDouble) return words ? valueFromCell(Cell::text(toUtf8(*words)), type) : Variant();
  const std::wstring& digits = words ? *words : text;
  wchar_t* end = nullptr;
  const double number = leadingNumber(digits.c_str(), &end);
  return !digits.empty() && *end == 0 ? valueFromCell(Cell::of(number), type) : Variant();
}

// What is worked out for each row is a rule of the table, and the table applies it.
void readDefault(const std::wstring& text, FieldInfo& field) {
  if (text.empty() || equalNoCase(text, L"NULL")) return;
  field.defaultValue = literalDefault(text, field.type);
  if (!field.defaultValue.isEmpty()) return;
  const auto words = textInDefault(text);
  field.defaultRule = words ? fromUtf8(literal(*words)) : text;
  field.filledByStore = true;
  field.workedOut = !field.nullable;
}

// By the first values; unknown where there are none.
qiroFieldType learnedType(Database& database, const TableSchema& schema, const std::string& column) {
  Statement values = database.prepare(
      "SELECT count(*), total(kind IN ('integer', 'real')), total(kind = 'blob') FROM (SELECT typeof(" +
      column + ") AS kind FROM " + identifier(schema.name) + " WHERE " + column + " IS NOT NULL LIMIT 100)");
  const bool any = values.step() && values.integer(0) > 0;
  return any && values.integer(0) == values.integer(1)   ? qiroFieldTypeDouble
         : any && values.integer(0) == values.integer(2) ? qiroFieldTypeBlob
         : any                                           ? qiroFieldTypeString
                                                         : qiroFieldTypeUnknown;
}

// Columns whose declared type says nothing, as those of views often do. A few letters of a stranger's view or
// computed column may make values that fill the memory, or none for ever: they are looked at through a connection
// with limits, and what goes beyond is text.
void learnTypes(Database& database, TableSchema& schema) {
  auto& fields = schema.info.fields;
  const auto isUnknown = [](const FieldInfo& field) { return field.type == qiroFieldTypeUnknown; };
  const auto isMade = [&](const FieldInfo& field) {
    return isUnknown(field) && (schema.isView || field.computed);
  };
  if (std::ranges::none_of(fields, isUnknown)) return;
  std::optional<Database> limited;
  if (std::ranges::any_of(fields, isMade) && !database.inTransaction() && FileExists(database.file()))
    limited.emplace(database.file(), Database::Mode::open).limitWork();
  for (std::size_t i = 0; i < fields.size(); ++i) {
    if (!isUnknown(fields[i])) continue;
    fields[i].type = qiroFieldTypeString;
    try {
      fields[i].type = learnedType(limited ? *limited : database, schema, schema.columns[i]);
    } catch (const Failure&) {
      if (!limited) throw;
      RunningTracker::goOn();
    }
  }
}

// The table and its columns. The id field is a whole-number key of one column that stands for SQLite's own
// number of the row. Other keys have an index of their own.
TableKind readColumns(GeoPackageStore& store, std::wstring_view name, TableSchema& schema) {
  TableKind kind;
  const GeoPackageStore::ListedTable* const listed = store.findListed(name);
  if (!listed || listed->isSystem) return kind;
  schema.info.name = listed->name;
  schema.name = toUtf8(listed->name);
  schema.isView = listed->isView;
  const bool isInContents = store.findListed(L"gpkg_contents") != nullptr;
  const std::string entry = isInContents ? "(SELECT rowid FROM gpkg_contents WHERE table_name = ?1)" : "0";
  const std::string lacksExtent =
      isInContents && !schema.isView
          ? "EXISTS (SELECT 1 FROM main." + identifier(schema.name) +
                ") AND (SELECT min_x IS NULL FROM gpkg_contents WHERE table_name = " +
                nameInList("gpkg_contents", "?1") + ")"
          : "0";
  // A table without numbers for its rows has its key as an index of its own name.
  Statement columns = store.database().prepare(
      "WITH t AS MATERIALIZED (SELECT (SELECT count(*) FROM pragma_table_info(?1) WHERE pk > 0) = 1 AND "
      "NOT EXISTS (SELECT 1 FROM pragma_index_list(?1) WHERE origin = 'pk') AS numbered, "
      "EXISTS (SELECT 1 FROM pragma_index_info(?1)) AS wr, " +
      entry + " AS entry, " + lacksExtent +
      " AS lacking) "
      "SELECT c.name, c.type, c.\"notnull\", c.pk, t.numbered, t.wr, c.dflt_value, c.hidden, t.entry, t.lacking "
      "FROM t JOIN pragma_table_xinfo(?1) c WHERE c.hidden <> 1 ORDER BY c.cid");
  columns.bind(1, Cell::text(schema.name));
  kind.hasShapeColumns = store.findListed(L"gpkg_geometry_columns") != nullptr;
  while (columns.step()) {
    kind.hasNumbers = !schema.isView && columns.integer(5) == 0;
    schema.entry = columns.integer(8);
    schema.lacksExtent = columns.integer(9);
    FieldInfo field;
    field.name = columns.text(0);
    field.nullable = columns.integer(2) == 0;
    readColumnType(columns.text(1), field);
    const bool isMoment = field.type == qiroFieldTypeDate && field.column == ColumnKind::plain;
    if (isMoment) field.column = ColumnKind::worldTime;  // unless it is one of ours
    field.computed = columns.integer(7) != 0;
    field.editable = !field.computed;
    schema.defaults.push_back(columns.text(6));
    readDefault(schema.defaults.back(), field);
    if (columns.integer(4) && columns.integer(3) == 1) {
      field.type = qiroFieldTypeOID;
      field.column = ColumnKind::plain;
      field.nullable = field.editable = false;
      field.required = true;
      schema.info.oid = static_cast<std::int32_t>(schema.info.fields.size());
    }
    schema.columns.push_back(identifier(field.name));
    schema.info.fields.push_back(std::move(field));
  }
  return kind;
}

// SQLite answers to three names for the number of a row; a column may have taken one.
std::string nameOfRowNumber(const TableInfo& info) {
  for (const wchar_t* name : {L"rowid", L"_rowid_", L"oid"}) {
    if (info.find(name) < 0) return toUtf8(name);
  }
  return {};
}

// SQLite has no way to rename an index: those with the table's name in theirs are made anew.
void renameIndexes(Database& database, const std::string& table, const std::string& newTable) {
  const std::string prefix = indexPrefix(table);
  std::vector<std::pair<std::string, std::string>> indexes;  // names and statements
  Statement list =
      database.prepare("SELECT name, sql FROM sqlite_schema WHERE type = 'index' AND tbl_name = ?");
  list.bind(1, Cell::text(newTable));
  while (list.step()) {
    const std::string_view name = list.cell(0).data;
    if (name.starts_with(prefix)) indexes.emplace_back(name, list.cell(1).data);
  }
  list.reset();
  for (auto& [name, statement] : indexes) {
    const std::string quoted = identifier(name);
    const std::size_t at = statement.find(quoted);
    if (at == std::string::npos) continue;
    statement.replace(at, quoted.size(), identifier(indexPrefix(newTable) + name.substr(prefix.size())));
    database.run("DROP INDEX " + quoted);
    database.run(statement);
  }
}

}  // namespace

std::string ruleInSql(std::wstring_view rule) {
  // Other programs know no order of ours for dates.
  struct Plain final : Dialect {
    std::string date(const std::wstring& moment) const override { return literal(moment); }
  };
  try {
    return "(" + sqlOf(parsedCondition(rule), Plain()) + ")";
  } catch (const Failure&) {
    return {};  // not in the language: a copy does not have it, and tells so
  }
}

// A date that a column of this kind is given, as the file has it: there a Z behind a moment means Greenwich, and a clock
// has nothing. `room` is for other bytes than the text's.
static std::string_view dateAsStored(std::string_view text, ColumnKind column, std::string& room) {
  if (column == ColumnKind::day) return text.substr(0, kDayLength);
  const bool isMoment = column == ColumnKind::moment;
  if (text.size() == kDayLength)
    return room.assign(text).append(isMoment ? "T00:00:00.000" : "T00:00:00.000Z");
  const std::string_view zone = zoneIn(text);
  if (zone.empty()) return isMoment && text.ends_with('Z') ? text.substr(0, text.size() - 1) : text;
  const bool isWritten = column == ColumnKind::worldTime || (isMoment && zone == kGreenwich);
  const auto inGreenwich = isWritten ? parseMoment(text) : std::nullopt;
  return inGreenwich ? room = formatMoment(*inGreenwich) : text;
}

Cell TableSchema::asStored(std::int32_t field, const Cell& cell, std::string& room) const {
  const FieldInfo& its = info.fields[static_cast<std::size_t>(field)];
  const bool isDate = its.type == qiroFieldTypeDate && cell.kind == Cell::Kind::text;
  if (isDate && its.column == ColumnKind::day && hasTimeOfDay(cell.data))
    Losses::count(its.name, L"written without the time of day");
  return isDate ? Cell::text(dateAsStored(cell.data, its.column, room)) : cell;
}

Cell TableSchema::asRead(std::int32_t field, const Cell& cell, std::string& room) const {
  const ColumnKind column = info.fields[static_cast<std::size_t>(field)].column;
  if (column < ColumnKind::moment || cell.kind != Cell::Kind::text) return cell;
  const bool isOfOthers = column == ColumnKind::worldTime && !zoneIn(cell.data).empty();
  if (!isOfOthers && !cell.data.ends_with('Z')) return cell;
  if (!parseMoment(cell.data)) return cell;
  // Whoever has asked for it before still has the bytes.
  return Cell::text(room.assign(std::string_view(inZone(cell.data, kGreenwich))));
}

std::shared_ptr<SpatialIndex> spatialIndexOf(Database& database, const TableInfo& info) {
  const auto nameOf = [&](std::int32_t field) {
    return toUtf8(info.fields[static_cast<std::size_t>(field)].name);
  };
  return std::make_shared<SpatialIndex>(
      database, SpatialIndex::Names{toUtf8(info.name), nameOf(info.shape), nameOf(info.oid)});
}

TableSchema readTableSchema(GeoPackageStore& store, std::wstring_view name) {
  TableSchema schema;
  const TableKind kind = readColumns(store, name, schema);
  if (schema.name.empty()) {
    throw Failure{STG_E_FILENOTFOUND,
                  L"There is no table '" + std::wstring(name) + L"' in '" + store.path() + L"'."};
  }
  if (schema.info.oid >= 0)
    schema.key = schema.columns[static_cast<std::size_t>(schema.info.oid)];
  else if (kind.hasNumbers)
    schema.key = nameOfRowNumber(schema.info);
  const bool hasIndex = kind.hasShapeColumns && readShapeColumn(store, schema);
  learnTypes(store.database(), schema);
  if (store.hasOwnTables()) readOwnSchema(store, schema);
  for (FieldInfo& field : schema.info.fields)
    if (field.type == qiroFieldTypeUnknown) field.type = qiroFieldTypeString;
  if (store.isNoted(schema.info.name)) readNotes(store, schema.info);
  if (schema.info.shape >= 0) {
    schema.info.fields[static_cast<std::size_t>(schema.info.shape)].geometry = definitionOf(schema.shape);
    if (schema.info.oid >= 0 && hasIndex) {
      auto index = store.indexOf(schema.info);
      const bool isKept = index->isLoading() || store.keepsIndex(schema.info);
      (isKept ? schema.index : schema.oldIndex) = std::move(index);
    }
  }
  return schema;
}

std::string columnDeclaration(const FieldInfo& field, const ShapeColumn& shape) {
  std::string text = identifier(field.name) + " " + declaredType(field, shape);
  const bool isId = field.type == qiroFieldTypeOID;
  if (isId || (!field.nullable && field.type != qiroFieldTypeGeometry)) text += " NOT NULL";
  return text;
}

std::string defaultInSql(const FieldInfo& field) {
  if (!field.defaultRule.empty()) return ruleInSql(field.defaultRule);
  const StoredValue value(field.defaultValue, field.type);
  const Cell& cell = value.cell();
  switch (cell.kind) {
    case Cell::Kind::integer:
      return std::to_string(cell.integer);
    case Cell::Kind::real:
      return std::isfinite(cell.real) ? toUtf8(ToString(cell.real).view()) : "";
    case Cell::Kind::text: {
      std::string room;
      return literal(field.type == qiroFieldTypeDate ? dateAsStored(cell.data, field.column, room)
                                                     : cell.data);
    }
    default:
      return "";
  }
}

// With each new row SQLite goes through the last ids of all tables until it comes to this one's: new tables, which
// get the most rows, stand first.
static void beFirstInSequence(Database& database, const std::wstring& table) {
  database
      .prepare(
          "INSERT INTO sqlite_sequence (rowid, name, seq) SELECT min(coalesce(min(rowid), 0), 0) - 1, ?, 0 FROM "
          "sqlite_sequence")
      .bind(1, table)
      .run();
}

void writeTableSchema(GeoPackageStore& store, const TableInfo& info) {
  Database& database = store.database();
  const FieldInfo* shapeField = info.shape < 0 ? nullptr : &info.fields[static_cast<std::size_t>(info.shape)];
  const ShapeColumn shape = shapeField ? shapeColumnOf(shapeField->geometry.get()) : ShapeColumn{};

  std::string columns;
  for (const FieldInfo& field : info.fields) {
    columns += (columns.empty() ? "" : ", ") + columnDeclaration(field, shape);
    // For the rows that other programs add: they know nothing of our tables.
    if (const std::string value = defaultInSql(field); !value.empty()) columns += " DEFAULT " + value;
  }
  database.run("CREATE TABLE " + identifier(info.name) + " (" + columns + ")");
  if (info.oid >= 0) beFirstInSequence(database, info.name);

  const std::int32_t reference = shapeField ? store.referenceId(shape.reference.get()) : 0;
  // Numbered by the time, no entry gets the number of a table that is gone (hasOwnEntry).
  Statement contents = database.prepare(
      "INSERT INTO gpkg_contents (table_name, data_type, identifier, srs_id, rowid) VALUES (?1, ?2, ?3, ?4, "
      "(SELECT max(coalesce(max(rowid), 0) / ?6 + 1, ?5) * ?6 FROM gpkg_contents))");
  contents.bind(1, info.name).bind(2, Cell::text(shapeField ? "features" : "attributes")).bind(3, info.name);
  if (shapeField) contents.bind(4, std::int64_t{reference});
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  contents.bind(5, std::int64_t{std::chrono::duration_cast<std::chrono::milliseconds>(now).count()});
  contents.bind(6, TableSchema::kBetweenOwnEntries).run();

  if (shapeField) {
    const std::string type = shapeTypeName(shape.type);
    database.prepare("INSERT INTO gpkg_geometry_columns VALUES (?, ?, ?, ?, ?, ?)")
        .bind(1, info.name)
        .bind(2, shapeField->name)
        .bind(3, Cell::text(type))
        .bind(4, std::int64_t{reference})
        .bind(5, shape.mayLackZ ? kOptional : std::int64_t{shape.z})
        .bind(6, shape.mayLackM ? kOptional : std::int64_t{shape.m})
        .run();
    const auto index = spatialIndexOf(database, info);
    if (store.findListed(indexNameOf(info))) index->dropLeft();
    store.makesIndexLater(info) ? index->enroll() : index->create();
  }
  writeOwnSchema(store, info);
  if (shapeField) writeReferenceSettings(store, info.name, shape.reference.get(), reference);
}

// Programs that keep a count of the rows name the table in the triggers that do.
void renameRowCounts(Database& database, const std::string& table, const std::string& newTable) {
  struct Count {
    const char* change;
    const char* step;
  };
  for (const Count& count : {Count{"insert", "+"}, Count{"delete", "-"}}) {
    const std::string prefix = std::string("trigger_") + count.change + "_feature_count_";
    Statement find = database.prepare("SELECT name FROM sqlite_schema WHERE type = 'trigger' AND name = ?");
    if (!find.bind(1, Cell::text(prefix + table)).step()) continue;
    find.reset();
    database.run("DROP TRIGGER " + identifier(prefix + table) + "; CREATE TRIGGER " +
                 identifier(prefix + newTable) + " AFTER " + count.change + " ON " + identifier(newTable) +
                 " BEGIN UPDATE gpkg_ogr_contents SET feature_count = feature_count " + count.step +
                 " 1 WHERE lower(table_name) = lower(" + literal(fromUtf8(newTable)) + "); END");
  }
}

namespace {

// For a table that makes room for a new one, and for its way back: the views of others mean the name and not
// the data. SQLite's own way goes through the whole schema several times; where nothing but its own statement
// names the table, that is written as SQLite's documentation describes.
void renameAside(Database& database, const std::string& table, const std::string& newTable) {
  Statement own = database.prepare("SELECT count(*), min(sql) FROM sqlite_schema WHERE tbl_name = ?");
  own.bind(1, Cell::text(table)).step();
  const std::string head = "CREATE TABLE " + identifier(table);
  std::string statement(own.cell(1).data);
  if (own.integer(0) != 1 || !statement.starts_with(head + " (")) {
    own.reset();
    database.run("PRAGMA legacy_alter_table = ON; ALTER TABLE " + identifier(table) + " RENAME TO " +
                 identifier(newTable) + "; PRAGMA legacy_alter_table = OFF");
    return;
  }
  own.reset();
  statement.replace(0, head.size(), "CREATE TABLE " + identifier(newTable));
  database.writeSchema([&] {
    database.prepare("UPDATE sqlite_schema SET name = ?1, tbl_name = ?1, sql = ?2 WHERE tbl_name = ?3")
        .bind(1, Cell::text(newTable))
        .bind(2, Cell::text(statement))
        .bind(3, Cell::text(table))
        .run();
    if (database.hasTable("sqlite_sequence"))
      database.prepare("UPDATE sqlite_sequence SET name = ? WHERE name = ?")
          .bind(1, Cell::text(newTable))
          .bind(2, Cell::text(table))
          .run();
  });
}

}  // namespace

void renameTable(GeoPackageStore& store, std::wstring_view name, std::wstring_view newName) {
  Database& database = store.database();
  const TableSchema schema = readTableSchema(store, name);
  if (schema.oldIndex && schema.oldIndex->dropLeft()) schema.oldIndex->drop();
  const std::string newTable = toUtf8(newName);
  const bool goesAside = Replacement::isAside(newName);
  if (schema.index && goesAside) schema.index->stepAside();
  if (schema.index && !goesAside)
    schema.index->rename(newTable);
  else if (goesAside || Replacement::isAside(name))
    renameAside(database, schema.name, newTable);
  else
    database.renameTable(schema.name, newTable);
  renameIndexes(database, schema.name, newTable);
  renameRowCounts(database, schema.name, newTable);
}

void eraseTable(GeoPackageStore& store, std::wstring_view name) {
  Database& database = store.database();
  const auto schema = store.schemaOf(name);
  if (store.findListed(L"gpkg_metadata_reference")) eraseDocuments(database, schema->name);
  // The index's triggers go with the table, in one step instead of six.
  database.run((schema->isView ? "DROP VIEW " : "DROP TABLE ") + identifier(schema->name));
  if (schema->index)
    schema->index->dropBehindTable();
  else if (schema->info.shape >= 0 && !schema->isView)
    SpatialIndex(
        database,
        {schema->name, toUtf8(schema->info.fields[static_cast<std::size_t>(schema->info.shape)].name), {}})
        .dropLeft();
  for (const Mention& mention : mentionsOfTables()) {
    if (!store.findListed(fromUtf8(mention.table))) continue;
    database
        .prepare(std::string("DELETE FROM ") + mention.table + " WHERE " + mention.column +
                 " = ? COLLATE NOCASE")
        .bind(1, Cell::text(schema->name))
        .run();
  }
}

}  // namespace qiro::store
