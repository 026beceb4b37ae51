// What the tables of ours know about a table: aliases, defaults, domains, subtypes, class ids.
#include <algorithm>
#include <deque>

#include "platform/geodatabase/sqlite/columntypes.h"
#include "platform/geodatabase/sqlite/tableschema.h"
#include "platform/geodatabase/store/anylength.h"
#include "platform/geodatabase/store/domaincells.h"

namespace qiro::store {
namespace {

// Answers whether the table has subtypes. The row has the columns of qiro_datasets from `column` on.
bool readOwnTable(TableInfo& info, Statement& row, int column) {
  if (row.isNull(column)) return false;
  info.id = static_cast<std::int32_t>(row.integer(column));
  info.alias = row.text(column + 1);
  info.featureDataset = row.text(column + 2);
  if (!row.isNull(column + 3)) info.featureType = static_cast<qiroFeatureType>(row.integer(column + 3));
  info.rowClass = guidFromText(row.text(column + 4));
  info.extensionClass = guidFromText(row.text(column + 5));
  info.subtypeField = row.text(column + 6);
  info.defaultSubtype = static_cast<std::int32_t>(row.integer(column + 7));
  return row.integer(column + 8);
}

// The domains of one table's fields: the same name gives the same object, and others are not read.
class DomainsOfTable {
 public:
  explicit DomainsOfTable(GeoPackageStore& store) : store_(store) {}
  ComPtr<IDomain> named(const std::wstring& name) {
    if (name.empty()) return nullptr;
    const auto [known, isNew] = known_.try_emplace(String(name));
    if (!isNew) return known->second;
    const std::vector<ComPtr<IDomain>> found = store_.domains(name);
    return found.empty() ? nullptr : known->second = found.front();
  }

 private:
  GeoPackageStore& store_;
  std::map<String, ComPtr<IDomain>, LessNoCase> known_;
};

// Whether codes and defaults of one type mean something in a column of the other.
bool hasLikeValues(qiroFieldType a, qiroFieldType b) {
  return a == b || (a <= qiroFieldTypeDouble && b <= qiroFieldTypeDouble);
}

// Whoever lists a table lists its fields too, so that one statement finds both. Answers whether the table has
// subtypes. Files of earlier releases have no column "knows_zone" until their next change: there the name means the one
// that stands around the query, and is nothing.
bool readOwnFields(GeoPackageStore& store, TableSchema& schema, DomainsOfTable& domains,
                   std::set<std::int32_t>& others) {
  const bool isNewest = store.hasNewestOwnTables();
  Statement rows = store.database().prepare(
      std::string(
          "SELECT f.column_name, f.field_type, f.alias, f.length, f.precision, f.scale, f.editable, f.required, "
          "f.domain, f.domain_fixed, f.default_value, f.geometry_type, d.id, d.alias, d.feature_dataset, "
          "d.feature_type, d.row_class, d.extension_class, d.subtype_field, d.default_subtype, "
          "EXISTS (SELECT 1 FROM qiro_subtypes s WHERE s.table_name = d.table_name), ") +
      (isNewest ? "f.knows_zone, f.declared_default FROM "
                : "(SELECT knows_zone FROM qiro_fields k WHERE k.rowid = f.rowid), "
                  "(SELECT declared_default FROM qiro_fields k WHERE k.rowid = f.rowid) "
                  "FROM (SELECT NULL AS knows_zone, NULL AS declared_default), ") +
      "qiro_fields f LEFT JOIN qiro_datasets d ON d.table_name = f.table_name WHERE f.table_name = ?");
  constexpr int tableColumn = 12, zoneColumn = 21, defaultColumn = 22;
  bool isFirst = true, hasSubtypes = false;
  rows.bind(1, schema.info.name);
  while (rows.step()) {
    if (std::exchange(isFirst, false)) hasSubtypes = readOwnTable(schema.info, rows, tableColumn);
    const std::int32_t at = schema.info.find(rows.text(0));
    if (at < 0) continue;
    FieldInfo& field = schema.info.fields[static_cast<std::size_t>(at)];
    FieldInfo remembered;
    remembered.type = static_cast<qiroFieldType>(rows.integer(1));
    remembered.length = static_cast<std::int32_t>(rows.integer(3));
    field.alias = rows.text(2);
    field.editable = rows.integer(6) && !field.computed;
    field.required = rows.integer(7);
    if (hasLikeValues(remembered.type, field.type)) {
      field.domain = domains.named(rows.text(8));
      field.domainFixed = rows.integer(9);
      if (rows.isNull(defaultColumn) ||
          rows.text(defaultColumn) == schema.defaults[static_cast<std::size_t>(at)])
        field.defaultValue = valueFromCell(rows.cell(10), remembered.type);
    } else {
      others.insert(at);
    }
    if (!isColumnFor(remembered, field)) continue;
    field.type = remembered.type;
    const bool isOfOthers = !rows.isNull(zoneColumn) && rows.integer(zoneColumn) == 0;
    if (field.column == ColumnKind::worldTime && !isOfOthers)
      field.column = rows.isNull(zoneColumn) ? ColumnKind::plain : ColumnKind::moment;
    field.length = remembered.length;
    field.precision = static_cast<std::int32_t>(rows.integer(4));
    field.scale = static_cast<std::int32_t>(rows.integer(5));
    if (at == schema.info.shape && !rows.isNull(11))
      schema.shape.type = shapeTypeOf(static_cast<qiroGeometryType>(rows.integer(11)), schema.shape.type);
  }
  return hasSubtypes;
}

void readSubtypes(GeoPackageStore& store, TableInfo& info, DomainsOfTable& domains,
                  const std::set<std::int32_t>& others) {
  const std::int32_t by = info.find(info.subtypeField);
  if (by < 0 || others.contains(by)) return info.subtypeField.clear();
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
    const std::int32_t field = info.find(rules.text(1));
    if (subtype == info.subtypes.end() || field < 0 || others.contains(field)) continue;
    subtype->rules.push_back({rules.text(1),
                              valueFromCell(rules.cell(2), info.fields[static_cast<std::size_t>(field)].type),
                              domains.named(rules.text(3))});
  }
}

// A domain that comes along with a field must be in the workspace before the field names it.
void bringDomain(GeoPackageStore& store, IDomain* domain) {
  if (!domain) return;
  const std::wstring name = nameOfDomain(domain);
  if (store.domains(name).empty()) store.putDomain(domain, false);
}

}  // namespace

void readOwnSchema(GeoPackageStore& store, TableSchema& schema) {
  DomainsOfTable domains(store);
  std::set<std::int32_t> others;  // fields whose values have become ones of another kind
  if (readOwnFields(store, schema, domains, others)) readSubtypes(store, schema.info, domains, others);
}

void writeOwnFields(GeoPackageStore& store, std::wstring_view table, std::span<const FieldInfo> fields) {
  if (fields.empty()) return;
  store.needOwnTables();
  constexpr int columnCount = 15;
  std::string sql = "INSERT OR REPLACE INTO qiro_fields VALUES ";
  for (const FieldInfo& field : fields) {
    bringDomain(store, field.domain.get());
    sql += &field == &fields.front() ? "" : ", ";
    sql += "(?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)";
  }
  // What the table itself says of defaults: who changes it there means that.
  std::map<std::wstring, std::wstring> declared;
  Statement columns = store.database().prepare(
      "SELECT name, dflt_value FROM pragma_table_xinfo(?) WHERE dflt_value IS NOT NULL");
  for (columns.bind(1, table); columns.step();) declared.emplace(columns.text(0), columns.text(1));
  Statement rows = store.database().prepare(sql);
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
    if (!domain.empty()) rows.bind(first + 9, domain);
    if (field.column >= ColumnKind::moment)
      rows.bind(first + 13, std::int64_t{field.column == ColumnKind::moment});
    if (field.type == qiroFieldTypeGeometry)
      rows.bind(first + 12, std::int64_t{shapeColumnOf(field.geometry.get()).type});
    rows.bind(first + 14, declared[field.name]);
    first += columnCount;
  }
  rows.run();
}

void writeOwnSchema(GeoPackageStore& store, const TableInfo& info) {
  store.needOwnTables();
  Database& database = store.database();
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
  if (!info.featureDataset.empty()) table.bind(3, info.featureDataset);
  // An update leaves the last id as it was. Where it is the same by chance, rules are removed in vain.
  const std::int64_t lastId = database.lastId();
  table.run();
  const bool isNew = database.lastId() != lastId;

  writeOwnFields(store, info.name, info.fields);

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
      if (field < 0) continue;
      bringDomain(store, rule.domain.get());
      const std::wstring domain = nameOfDomain(rule.domain.get());
      const StoredValue value(rule.defaultValue, info.fields[static_cast<std::size_t>(field)].type);
      rules.bind(1, info.name).bind(2, std::int64_t{subtype.code}).bind(3, rule.field).bind(4, value.cell());
      if (domain.empty())
        rules.bind(5, Cell{});
      else
        rules.bind(5, domain);
      rules.run();
    }
  }
}

}  // namespace qiro::store
