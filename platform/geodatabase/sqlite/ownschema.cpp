// What the tables of ours know about a table: aliases, defaults, domains, subtypes, class ids.
#include <algorithm>
#include <deque>

#include "platform/geodatabase/sqlite/columntypes.h"
#include "platform/geodatabase/sqlite/domainrules.h"
#include "platform/geodatabase/sqlite/tableschema.h"
#include "platform/geodatabase/store/anylength.h"
#include "platform/geodatabase/store/domaincells.h"

namespace qiro::store {
namespace {

// Answers whether the table has subtypes. The row has the columns of qiro_datasets from `column` on.
bool readOwnTable(TableInfo& info, Statement& row, int column) {
  // The LEFT JOIN gives NULL for the id when qiro_datasets has no row for the table; what the
  // table info holds then stays as it is.
  if (row.isNull(column)) return false;
  info.id = static_cast<std::int32_t>(row.integer(column));
  info.alias = row.text(column + 1);
  info.featureDataset = row.text(column + 2);
  if (!row.isNull(column + 3)) info.featureType = static_cast<qiroFeatureType>(row.integer(column + 3));
  info.rowClass = guidFromText(row.text(column + 4));
  info.extensionClass = guidFromText(row.text(column + 5));
  info.subtypeField = row.text(column + 6);
  info.defaultSubtype = static_cast<std::int32_t>(row.integer(column + 7));
  // The ninth column from `column` on is the EXISTS of ownFieldsQuery: 14 + 8 = 22.
  return row.integer(column + 8);
}

// The domains of one table's fields: the same name gives the same object, and others are not read.
class DomainsOfTable {
 public:
  // Only a reference to the name is kept, so the string must outlive this object.
  DomainsOfTable(GeoPackageStore& store, const std::wstring& table) : store_(store), table_(table) {}
  // A rule found at the column is part of the key only if it stands for this domain. Two fields
  // that name one domain share an object when both have the same such rule or none; with different
  // rules each gets its own.
  ComPtr<IDomain> named(const std::wstring& name, const std::wstring& field) {
    if (name.empty()) return nullptr;
    const std::wstring& rule = ruleOf(field);
    const std::wstring standing = standsFor(rule, name) ? rule : std::wstring();
    const auto [known, isNew] = known_.try_emplace({name, standing});
    if (isNew) known->second = store_.domainAt(name, standing);
    return known->second;
  }

 private:
  const std::wstring& ruleOf(const std::wstring& field) {
    // Read once, when the first domain is named; a table whose fields name none never asks for its
    // rules.
    if (!rules_) rules_ = rulesOfColumns(store_, table_);
    return (*rules_)[String(field)];
  }

  GeoPackageStore& store_;
  const std::wstring& table_;
  std::optional<RulesOfColumns> rules_;
  std::map<std::pair<std::wstring, std::wstring>, ComPtr<IDomain>> known_;
};

// Of fields by their places: the type in which their defaults and codes are written, as long as these mean something there.
using KnownValues = std::map<std::int32_t, qiroFieldType>;

// Types up to qiroFieldTypeDouble in the order of the enumeration can take each other's values;
// beyond them only the same type will do.
bool haveLikeValues(qiroFieldType a, qiroFieldType b) {
  return a == b || (a <= qiroFieldTypeDouble && b <= qiroFieldTypeDouble);
}

// A row of readOwnFields: a field, and the table's columns behind it.
constexpr int kName = 0, kType = 1, kLength = 2, kPrecision = 3, kScale = 4, kShapes = 5, kKnowsZone = 6,
              kAlias = 7, kEditable = 8, kRequired = 9, kDomain = 10, kDomainFixed = 11, kDefault = 12,
              kDeclaredDefault = 13, kTable = 14;
// The columns must keep the order of the constants above; those of qiro_datasets begin at kTable
// in the order that readOwnTable expects. The LEFT JOIN keeps fields of a table that has no row
// there.
std::string ownFieldsQuery(GeoPackageStore& store) {
  return "SELECT f.column_name, f.field_type, f.length, f.precision, f.scale, f.geometry_type, " +
         store.laterColumn("f", "knows_zone") +
         ", f.alias, f.editable, f.required, f.domain, f.domain_fixed, f.default_value, " +
         store.laterColumn("f", "declared_default") +
         ", d.id, d.alias, d.feature_dataset, d.feature_type, d.row_class, d.extension_class, d.subtype_field, "
         "d.default_subtype, EXISTS (SELECT 1 FROM qiro_subtypes s WHERE s.table_name = d.table_name) "
         "FROM qiro_fields f LEFT JOIN qiro_datasets d ON d.table_name = f.table_name WHERE f.table_name = ?";
}

// What the column itself cannot say: that its texts are identifiers, or whose clock its dates tell.
void readOwnType(FieldInfo& field, const Statement& row) {
  FieldInfo remembered;
  remembered.type = static_cast<qiroFieldType>(row.integer(kType));
  remembered.length = static_cast<std::int32_t>(row.integer(kLength));
  // The column as it is now decides. If the remembered type and length no longer fit it, the field
  // keeps what was read from the column.
  if (!isColumnFor(remembered, field)) return;
  field.type = remembered.type;
  field.length = remembered.length;
  field.precision = static_cast<std::int32_t>(row.integer(kPrecision));
  field.scale = static_cast<std::int32_t>(row.integer(kScale));
  // A column of days stays one. Otherwise NULL gives plain, 1 a moment and 0 worldTime, the
  // reverse of what writeOwnFields binds.
  if (field.type == qiroFieldTypeDate && field.column != ColumnKind::day)
    field.column = row.isNull(kKnowsZone)    ? ColumnKind::plain
                   : row.integer(kKnowsZone) ? ColumnKind::moment
                                             : ColumnKind::worldTime;
}

void readOwnShapeType(GeoPackageStore& store, TableSchema& schema, qiroGeometryType remembered) {
  const auto takesCurves = [&] {
    Statement entry = store.database().prepare(std::string("SELECT 1 FROM gpkg_extensions") + kWhereCurves +
                                               " AND table_name = ?");
    return entry.bind(1, schema.info.name).step();
  };
  // The column takes any shape while a narrower type is remembered. Only then is the table of
  // extensions asked about curves, as && stops before the query otherwise.
  const bool isForAll = schema.shape.type == qiroGeometryAny && remembered != qiroGeometryAny;
  schema.shape.type = shapeTypeOf(remembered, schema.shape.type, isForAll && takesCurves());
}

// Whoever lists a table lists its fields too, so that one statement finds both. Answers whether the table has subtypes.
bool readOwnFields(GeoPackageStore& store, TableSchema& schema, DomainsOfTable& domains,
                   KnownValues& values) {
  Statement rows = store.database().prepare(ownFieldsQuery(store));
  bool isFirst = true, hasSubtypes = false;
  rows.bind(1, schema.info.name);
  while (rows.step()) {
    // The table's columns are the same in each row, so the first is enough. Without any row in
    // qiro_fields nothing of qiro_datasets is read either.
    if (std::exchange(isFirst, false)) hasSubtypes = readOwnTable(schema.info, rows, kTable);
    const std::int32_t at = schema.info.find(rows.text(kName));
    // A remembered field that the table no longer has is passed over.
    if (at < 0) continue;
    FieldInfo& field = schema.info.fields[static_cast<std::size_t>(at)];
    // Comes before the comparison of types below, as it may give the field its remembered type.
    // Where that did not fit, default and domain survive only if old and new type have like
    // values.
    readOwnType(field, rows);
    if (at == schema.info.shape && !rows.isNull(kShapes))
      readOwnShapeType(store, schema, static_cast<qiroGeometryType>(rows.integer(kShapes)));
    field.alias = rows.text(kAlias);
    field.editable = rows.integer(kEditable) && !field.computed;
    field.required = rows.integer(kRequired);
    const auto type = static_cast<qiroFieldType>(rows.integer(kType));
    if (!haveLikeValues(type, field.type)) continue;
    // Subtype rules are later read only for fields entered here, and in this type.
    values.emplace(at, type);
    field.domain = domains.named(rows.text(kDomain), field.name);
    field.domainFixed = rows.integer(kDomainFixed);
    const std::wstring& declared = schema.defaults[static_cast<std::size_t>(at)];
    // The remembered default counts only while the table still declares what it did when the
    // default was saved. If '5' was noted and the column now says '7', somebody changed it there,
    // and the field keeps the default it came with. NULL means that nothing was noted to compare
    // with.
    if (rows.isNull(kDeclaredDefault) || rows.text(kDeclaredDefault) == declared)
      field.defaultValue = valueFromCell(rows.cell(kDefault), type);
  }
  return hasSubtypes;
}

void readSubtypes(GeoPackageStore& store, TableInfo& info, DomainsOfTable& domains,
                  const KnownValues& values) {
  // If the subtype field is gone or now has unlike values, its codes mean nothing: the name is
  // cleared and no subtype is read. A field that is not found has a negative place, which is never
  // a key.
  if (!values.contains(info.find(info.subtypeField))) return info.subtypeField.clear();
  Statement subtypes =
      store.database().prepare("SELECT code, name FROM qiro_subtypes WHERE table_name = ? ORDER BY code");
  subtypes.bind(1, info.name);
  while (subtypes.step()) {
    info.subtypes.push_back({static_cast<std::int32_t>(subtypes.integer(0)), subtypes.text(1), {}});
  }
  Statement rules = store.database().prepare(
      "SELECT code, column_name, default_value, domain FROM qiro_subtype_rules WHERE table_name = ?");
  rules.bind(1, info.name);
  while (rules.step()) {
    const auto subtype = std::ranges::find(info.subtypes, rules.integer(0), &SubtypeInfo::code);
    const auto type = values.find(info.find(rules.text(1)));
    // Rules of an unknown code, or for a field without known values, are left out.
    if (subtype == info.subtypes.end() || type == values.end()) continue;
    // The default was written in the remembered type, so it is read in that one, even if the
    // column has another by now.
    subtype->rules.push_back({rules.text(1), valueFromCell(rules.cell(2), type->second),
                              domains.named(rules.text(3), rules.text(1))});
  }
}

// A domain that comes along with a field must be in the workspace before the field names it.
void bringDomain(GeoPackageStore& store, IDomain* domain) {
  if (!domain) return;
  // A domain of that name which is there already is not written over.
  if (!store.hasDomain(nameOfDomain(domain))) store.putDomain(domain, false);
}

}  // namespace

// The fields come first: they fill the subtype field and the known values on which the subtypes
// depend. Both share one DomainsOfTable, so a rule and a field can get the same domain object.
void readOwnSchema(GeoPackageStore& store, TableSchema& schema) {
  DomainsOfTable domains(store, schema.info.name);
  KnownValues values;
  const bool hasSubtypes = readOwnFields(store, schema, domains, values);
  if (hasSubtypes) readSubtypes(store, schema.info, domains, values);
}

// Writes all fields with one statement of 15 parameters each: the first field has 1 to 15, the
// second 16 to 30. The values go by place into qiro_fields, whose order differs from that of
// ownFieldsQuery. Parameters that are not bound are NULL.
void writeOwnFields(GeoPackageStore& store, std::wstring_view table, std::span<const FieldInfo> fields) {
  if (fields.empty()) return;
  store.needOwnTables();
  constexpr int columnCount = 15;
  std::string sql = "INSERT OR REPLACE INTO qiro_fields VALUES ";
  for (const FieldInfo& field : fields) {
    bringDomain(store, field.domain.get());
    // Compares addresses to find the first field, so the loop must go by reference.
    sql += &field == &fields.front() ? "" : ", ";
    sql += "(?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)";
  }
  // What the table itself says of defaults: who changes it there means that.
  std::map<std::wstring, std::wstring> declared;
  Statement columns = store.database().prepare(
      "SELECT name, dflt_value FROM pragma_table_xinfo(?) WHERE dflt_value IS NOT NULL");
  for (columns.bind(1, table); columns.step();) declared.emplace(columns.text(0), columns.text(1));
  Statement rows = store.database().prepare(sql);
  // A deque does not move its elements when it grows at the end, so cells bound earlier stay
  // valid; a vector would move them.
  std::deque<StoredValue> defaults;  // the statement reads them when it runs
  int first = 1;
  for (const FieldInfo& field : fields) {
    const std::wstring domain = nameOfDomain(field.domain.get());
    rows.bind(first, table)
        .bind(first + 1, field.name)
        .bind(first + 2, std::int64_t{field.type})
        .bind(first + 3, field.alias)
        .bind(first + 4, std::int64_t{field.length})
        .bind(first + 5, std::int64_t{isMeasured(field) ? 0 : field.precision})
        .bind(first + 6, std::int64_t{field.scale})
        .bind(first + 7, std::int64_t{field.editable})
        .bind(first + 8, std::int64_t{field.required})
        .bind(first + 10, std::int64_t{field.domainFixed})
        .bind(first + 11, defaults.emplace_back(field.defaultValue, field.type).cell());
    // Left NULL for a field without a domain.
    if (!domain.empty()) rows.bind(first + 9, domain);
    // Three cases are kept apart: 1 for a moment, 0 for the kinds behind it, NULL for those before
    // it.
    if (field.column >= ColumnKind::moment)
      rows.bind(first + 13, std::int64_t{field.column == ColumnKind::moment});
    if (field.type == qiroFieldTypeGeometry)
      rows.bind(first + 12, std::int64_t{shapeColumnOf(field.geometry.get()).type});
    // A column without a declared default gets an empty text here, not NULL, so that a default
    // declared later is noticed as a change.
    rows.bind(first + 14, declared[field.name]);
    first += columnCount;
  }
  rows.run();
  sayDomainsThere(store, table, fields);
}

namespace {
// Replaces all subtypes of the table and their rules. For a new table there is nothing to remove,
// and the two deletes are saved.
void writeSubtypes(GeoPackageStore& store, const TableInfo& info, bool isNew) {
  Database& database = store.database();
  if (!isNew) {
    for (const char* rules : {"qiro_subtypes", "qiro_subtype_rules"})
      database.prepare(std::string("DELETE FROM ") + rules + " WHERE table_name = ?")
          .bind(1, info.name)
          .run();
  }
  Statement subtypes = database.prepare("INSERT INTO qiro_subtypes VALUES (?, ?, ?)");
  Statement rules = database.prepare("INSERT INTO qiro_subtype_rules VALUES (?, ?, ?, ?, ?)");
  for (const SubtypeInfo& subtype : info.subtypes) {
    subtypes.bind(1, info.name).bind(2, std::int64_t{subtype.code}).bind(3, subtype.name).run();
    for (const SubtypeInfo::FieldRule& rule : subtype.rules) {
      const std::int32_t field = info.find(rule.field);
      // A rule for a field that the table does not have is not written.
      if (field < 0) continue;
      bringDomain(store, rule.domain.get());
      const std::wstring domain = nameOfDomain(rule.domain.get());
      // Has a name of its own so that it lives until the statement has run.
      const StoredValue value(rule.defaultValue, info.fields[static_cast<std::size_t>(field)].type);
      rules.bind(1, info.name).bind(2, std::int64_t{subtype.code}).bind(3, rule.field).bind(4, value.cell());
      // The statement is used again for each rule, and SQLite keeps bound values over a reset.
      // Without binding NULL here, a rule could take over the domain of the one before.
      if (domain.empty())
        rules.bind(5, Cell{});
      else
        rules.bind(5, domain);
      rules.run();
    }
  }
}
}  // namespace

void writeOwnSchema(GeoPackageStore& store, const TableInfo& info) {
  store.needOwnTables();
  Database& database = store.database();
  // Updates on conflict instead of replacing, as a replaced row would be deleted and get a new id,
  // which readOwnTable gives out as the id of the table.
  Statement table = database.prepare(
      "INSERT INTO qiro_datasets (table_name, alias, feature_dataset, feature_type, row_class, "
      "extension_class, subtype_field, default_subtype) VALUES (?, ?, ?, ?, ?, ?, ?, ?) "
      "ON CONFLICT (table_name) DO UPDATE SET alias = excluded.alias, feature_dataset = "
      "excluded.feature_dataset, feature_type = excluded.feature_type, row_class = excluded.row_class, "
      "extension_class = excluded.extension_class, subtype_field = excluded.subtype_field, "
      "default_subtype = excluded.default_subtype");
  table.bind(1, info.name)
      .bind(2, info.alias)
      .bind(4, std::int64_t{info.featureType})
      .bind(5, guidText(info.rowClass))
      .bind(6, guidText(info.extensionClass))
      .bind(7, info.subtypeField)
      .bind(8, std::int64_t{info.defaultSubtype});
  // A table outside any feature dataset has NULL here.
  if (!info.featureDataset.empty()) table.bind(3, info.featureDataset);
  // An update leaves the last id as it was. Where it is the same by chance, rules are removed in vain.
  const std::int64_t lastId = database.lastId();
  table.run();
  // With a last id of 7, an insert may give 8 and the table is new; after an update it is still 7
  // and the old subtypes are removed. This must be asked before writeOwnFields, whose inserts
  // change the last id too.
  const bool isNew = database.lastId() != lastId;

  writeOwnFields(store, info.name, info.fields);
  writeSubtypes(store, info, isNew);
}

}  // namespace qiro::store
