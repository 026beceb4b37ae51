/*
 * Reads what a GeoPackage holds into a cache, answers from it, and patches it when a single table
 * is made or goes. read() takes the names from sqlite_schema first, since the list tables found
 * there decide what the one query for their contents may ask. The rows of that query are gathered
 * by table name and matched with the names in memory. Smaller answers, such as the kept kinds or
 * the triggers of an index, are read at the first question and held in optionals. `tables` has to
 * stay in SQLite's order without case, because find() and add() search it by halves.
 */
#include "platform/geodatabase/sqlite/knownfile.h"

#include "platform/geodatabase/sqlite/columntypes.h"
#include "platform/geodatabase/sqlite/geopackageschema.h"
#include "platform/geodatabase/sqlite/spatialindex.h"
#include "platform/geodatabase/sqlite/tablenotes.h"
#include "platform/geodatabase/store/growingtable.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

using ListedTable = KnownFile::ListedTable;

// What the lists have said of one table, gathered over several rows. A table that no list names
// keeps these defaults, so it still becomes a dataset with rows.
struct Listed {
  DatasetInfo info;
  bool hasRows = true;  // tiles and rasters are tables too, but none of rows
  bool isOwn = false;   // one of those that GeoPackage has no place for
  bool isNoted = false;
  bool isTiles = false;
  qiroGeometryType remembered = qiroGeometryAny;  // of its shapes
};

// The lists that tell more of tables: two columns each, and what they mean.
struct TableList {
  const char* name;
  // Has to give exactly two expressions, because the SELECTs are joined by UNION ALL and need
  // equal numbers of columns; lists that merely name a table give NULL, NULL.
  const char* columns;
  void (*read)(Listed& table, Statement& row);  // the columns have the numbers 2 and 3
  const char* rest = "";                        // of the statement
};
// The order counts twice. An entry's index is the number that its rows carry in the query, and the
// readers build on each other: qiro_fields compares with the shapeField from
// gpkg_geometry_columns, and gpkg_extensions uses the type that qiro_fields has remembered.
constexpr TableList kTableLists[] = {
    {"gpkg_contents",
     "data_type, lower(coalesce(identifier, table_name)) <> lower(table_name) OR coalesce(description, '') "
     "<> ''",
     [](Listed& table, Statement& row) {
       // Column 3 is 1 when the identifier differs from the table's name by more than case, or a
       // description is there: "Roads" for the table "roads" is no note, "Main roads" is one.
       table.isNoted = table.isNoted || row.integer(3);
       const std::string_view kind = row.cell(2).data;
       table.hasRows = kind == "features" || kind == "attributes" || kind == "aspatial";
       // Such a table has no rows for the datasets either, as "qiro" is not among the kinds above.
       // read() asks for this mark at qiro_relationships.
       table.isOwn = kind == "qiro";
       table.isTiles = kind.ends_with("tiles") || kind.ends_with("coverage");
     }},
    {"gpkg_geometry_columns", "column_name, geometry_type_name",
     [](Listed& table, Statement& row) {
       table.info.type = qiroDTFeatureClass;
       table.info.shapeField = row.text(2);
       table.info.shapeType = shapeTypeNamed(upper(row.text(3)));
     }},
    {"qiro_datasets", "feature_dataset, feature_type",
     [](Listed& table, Statement& row) {
       table.info.featureDataset = row.text(2);
       if (!row.isNull(3)) table.info.featureType = static_cast<qiroFeatureType>(row.integer(3));
     }},
    {"qiro_fields", "column_name, geometry_type",
     [](Listed& table, Statement& row) {
       // Geometry types of columns other than the shape column are passed over; they would replace
       // the type of the table's shapes.
       if (!equalNoCase(table.info.shapeField, row.text(2))) return;
       table.remembered = static_cast<qiroGeometryType>(row.integer(3));
       table.info.shapeType = shapeTypeOf(table.remembered, table.info.shapeType);
     },
     " WHERE geometry_type IS NOT NULL"},
    {"gpkg_extensions", "NULL, NULL",
     [](Listed& table, Statement&) {
       table.info.shapeType = shapeTypeOf(table.remembered, table.info.shapeType, true);
     },
     kWhereCurves},
    {"gpkg_data_columns", "NULL, NULL", [](Listed& table, Statement&) { table.isNoted = true; },
     " GROUP BY table_name"},
    {"gpkg_metadata_reference", "NULL, NULL", [](Listed& table, Statement&) { table.isNoted = true; },
     " WHERE table_name IS NOT NULL GROUP BY table_name"},
};

// The lists of what is no table have names alone.
enum class NameList : std::uint8_t { featureDatasets, relationships, keptKinds };
struct NameColumn {
  const char *column, *table;
};
// In the order of NameList, since read() subtracts the size of kTableLists and casts the rest to
// it. With seven table lists these have the numbers 7, 8 and 9, so a row with 8 names a
// relationship.
constexpr NameColumn kNameLists[] = {
    {"name", "qiro_feature_datasets"}, {"name", "qiro_relationships"}, {"kind", "qiro_objects"}};

// All lists that are there, in one query: the list's number, a name, and two columns.
std::string queryOfLists(const std::vector<ListedTable>& present, bool hasOwnTables) {
  std::vector<std::string> parts;
  for (std::size_t i = 0; i < std::size(kTableLists); ++i) {
    const std::string_view name = kTableLists[i].name;
    const auto isList = [list = fromUtf8(name)](const ListedTable& table) {
      return equalNoCase(table.name, list);
    };
    // SQLite refuses to prepare a statement that names a missing table, so a list takes part only
    // when it is there. The own lists are not looked up one by one: hasOwnTables answers for them
    // together.
    if (name.starts_with("qiro_") ? hasOwnTables : std::ranges::any_of(present, isList))
      parts.push_back("SELECT " + std::to_string(i) + ", table_name, " + kTableLists[i].columns + " FROM " +
                      kTableLists[i].name + kTableLists[i].rest);
  }
  // The two NULLs bring these rows to the four columns that the table lists have.
  for (std::size_t i = 0; hasOwnTables && i < std::size(kNameLists); ++i)
    parts.push_back("SELECT DISTINCT " + std::to_string(std::size(kTableLists) + i) + ", " +
                    kNameLists[i].column + ", NULL, NULL FROM " + kNameLists[i].table);
  // Stays empty when no list is there, and read() then prepares nothing.
  std::string query;
  for (const std::string& part : parts) query += (query.empty() ? "" : " UNION ALL ") + part;
  return query;
}

// Where a name belongs in a list that SQLite has ordered.
auto positionOf(const std::wstring& name, auto first, auto last) {
  // The range has to be ordered by LessLikeSqlite already. It serves `tables` and the part of
  // `datasets` that holds tables, as the elements of both have a `name`.
  return std::lower_bound(first, last, name,
                          [](const auto& a, const std::wstring& b) { return LessLikeSqlite{}(a.name, b); });
}

}  // namespace

// Tables and views, what shares their names, and the rules of theirs that no copy has.
void KnownFile::readSchema(Database& database) {
  tables.clear(), hasTriggers = false;
  std::map<std::string, std::string> ownStatements;
  std::set<std::string, std::less<>> indexes;  // R-trees: each keeps its nodes in three tables
  // The statement text comes along only for own and virtual tables and for those that mention
  // CHECK or REFERENCES; for the others it is NULL and reads as empty. The ORDER BY gives `tables`
  // the order in which find() searches.
  Statement entries = database.prepare(
      "SELECT name, type, tbl_name, CASE WHEN type = 'table' AND (substr(name, 1, 5) = 'qiro_' OR sql LIKE "
      "'CREATE VIRTUAL%' OR sql LIKE '%CHECK%' OR sql LIKE '%REFERENCES%') THEN sql END FROM sqlite_schema "
      "WHERE type IN ('table', 'view') OR type = 'index' AND name NOT LIKE '%~%' AND name NOT LIKE "
      "'sqlite%' OR type = 'trigger' AND name NOT LIKE 'rtree%' AND name NOT LIKE "
      "'gpkg%' AND name NOT LIKE 'trigger_%_feature_count_%' AND name NOT LIKE '%~gone' "
      "ORDER BY name COLLATE NOCASE");
  while (entries.step()) {
    const std::string_view type = entries.cell(1).data, statement = entries.cell(3).data;
    const std::wstring name = entries.text(0);
    if (type == "trigger") {
      // Filed under tbl_name, the table that the trigger belongs to, not under the trigger's own
      // name.
      rules[String(entries.text(2))].push_back(L"the trigger '" + name + L"'");
      hasTriggers = true;
      continue;
    }
    if (type == "index") {  // not one of ours: no table can be called so
      // Listed so that find() sees its name as taken. As a system entry and an index it never
      // becomes a dataset, and `of` lets remove() drop it together with its table.
      tables.push_back({name, false, true, true, entries.text(2)});
      continue;
    }
    const bool isVirtual = statement.starts_with("CREATE VIRTUAL");
    if (isVirtual) indexes.emplace(entries.cell(0).data);
    tables.push_back({name, type == "view", isSystemTable(name), isVirtual});
    if (statement.empty()) continue;
    // The statements of own tables are collected for stateOfOwnTables() below, and no rule is
    // taken from them.
    if (entries.cell(0).data.starts_with("qiro_"))
      ownStatements.emplace(entries.cell(0).data, statement);
    else if (const std::wstring rule = ruleOfTable(statement); !rule.empty() && !isVirtual)
      rules[String(name)].push_back(rule);
  }
  for (ListedTable& table : tables) {
    const std::string name = toUtf8(table.name);
    for (const std::string_view part : {"_node", "_parent", "_rowid"}) {
      // "rtree_roads_geom_node" without "_node" is "rtree_roads_geom"; if that is a virtual table,
      // this one is a part of it. An ordinary table "my_node" stays one as long as no virtual
      // table is called "my".
      if (name.ends_with(part) &&
          indexes.contains(std::string_view(name).substr(0, name.size() - part.size())))
        table.isIndex = true;
    }
    // Those of shapes are called after their tables.
    table.isSystem = table.isSystem || (table.isIndex && name.starts_with("rtree_"));
    // A view may answer rows for ever, and everything begins with these lists.
    const std::wstring_view prefix = std::wstring_view(table.name).substr(0, 5);
    if (table.isView && (equalNoCase(prefix, L"gpkg_") || equalNoCase(prefix, L"qiro_")))
      throw Failure{STG_E_INVALIDHEADER, L"'" + database.file() + L"' is no geodatabase: its list '" +
                                             table.name + L"' is a view."};
  }
  // A state that is known already is kept, as the one that add() has set.
  if (!ownTables) ownTables = stateOfOwnTables(ownStatements);
}

// Everything is read once and matched here: what SQLite would compare name by name takes minutes for ten
// thousand tables.
void KnownFile::read(Database& database) {
  // Has to come first: it fills `tables`, which queryOfLists() goes through, and sets `ownTables`,
  // so that hasOwnTables() needs no look of its own.
  readSchema(database);
  const bool own = hasOwnTables(database);
  const std::string lists = queryOfLists(tables, own);
  // Ignores case, because a list may spell a table's name otherwise than the schema does.
  std::map<String, Listed, LessNoCase> known;
  std::vector<DatasetInfo> result, relationships;
  // Set though still empty: this means "read, and there are none", while a missing set would make
  // keeps() ask again.
  if (own) keptKinds.emplace();
  if (!lists.empty()) {
    Statement rows = database.prepare(lists);
    while (rows.step()) {
      const auto list = static_cast<std::size_t>(rows.integer(0));
      if (list < std::size(kTableLists)) {
        kTableLists[list].read(known[String(rows.text(1))], rows);
        continue;
      }
      switch (static_cast<NameList>(list - std::size(kTableLists))) {
        case NameList::featureDatasets:
          result.push_back({rows.text(1), qiroDTFeatureDataset, L""});
          break;
        case NameList::relationships:
          relationships.push_back({rows.text(1), qiroDTRelationshipClass, L""});
          break;
        case NameList::keptKinds:
          keptKinds->insert(rows.text(1));
      }
    }
  }
  // Unless gpkg_contents lists qiro_relationships with the kind "qiro", the own tables count as
  // readable. hasOwnTables() still says yes then, but laterColumn() looks for its columns instead
  // of taking them for granted.
  if (own && !known[L"qiro_relationships"].isOwn) ownTables = OwnTables::readable;
  std::ranges::sort(result, {}, &DatasetInfo::name);
  std::ranges::sort(relationships, {}, &DatasetInfo::name);
  hasRelationships = !relationships.empty();
  noted.emplace();
  others.clear();
  deleted.clear();
  // Begins with every name that a list has mentioned; the loop takes out those that exist. What
  // remains are entries without a table.
  for (const auto& [name, table] : known) deleted.insert(name);
  for (const ListedTable& each : tables) {
    // Before the `continue`, or system tables and indexes that a list mentions would count as
    // deleted.
    deleted.erase(String(each.name));
    if (each.isSystem || each.isIndex) continue;
    const Listed& table = known[String(each.name)];
    // A rule counts like a note here, so `noted` also has tables without any title or description.
    if (table.isNoted || rules.contains(String(each.name))) noted->insert(String(each.name));
    if (table.isTiles) others.push_back(L"the tiles '" + each.name + L"'");
    if (!table.hasRows) continue;
    result.push_back(table.info);
    // The schema's spelling wins over that of the lists; for a table that no list names, this is
    // where the name comes from.
    result.back().name = each.name;
  }
  // `datasets` now has three parts: feature datasets, then tables in SQLite's order, then
  // relationships. add() relies on this.
  std::ranges::move(relationships, std::back_inserter(result));
  datasets = std::move(result);
  areListsOld = false;
}

// An incomplete set of own tables is treated like none. The look into the file happens once, while
// `ownTables` is unset.
bool KnownFile::hasOwnTables(Database& database) {
  if (!ownTables) ownTables = lookForOwnTables(database);
  return *ownTables != OwnTables::incomplete;
}

bool KnownFile::keeps(Database& database, std::wstring_view kind) {
  if (!hasOwnTables(database)) return false;
  if (!keptKinds) {
    // Filled aside and moved in at the end: if a step throws, the cache stays unset and the next
    // question reads again.
    std::set<std::wstring> read;
    Statement kinds = database.prepare("SELECT DISTINCT kind FROM qiro_objects");
    while (kinds.step()) read.insert(kinds.text(0));
    keptKinds = std::move(read);
  }
  return kind.empty() ? !keptKinds->empty() : keptKinds->contains(std::wstring(kind));
}

// The mark is the number kept as text in the `name` column of a qiro_objects row of the kind
// kFilled. For two marks of one table the first that is read counts, and the table's name has to
// match in case too.
std::int64_t KnownFile::fillingOf(Database& database, std::wstring_view table) {
  if (!keeps(database, kFilled)) return 0;
  if (!fillings_) {
    std::map<std::wstring, std::int64_t, std::less<>> read;
    Statement marks =
        database.prepare("SELECT table_name, CAST(name AS INTEGER) FROM qiro_objects WHERE kind = ?");
    for (marks.bind(1, kFilled); marks.step();) read.emplace(marks.text(0), marks.integer(1));
    fillings_ = std::move(read);
  }
  const auto found = fillings_->find(table);
  return found == fillings_->end() ? 0 : found->second;
}

// A table counts only if it has both an insert and an update trigger: the HAVING asks for two
// different answers to "ends in insert". With the insert trigger alone there is one answer, and
// the table drops out. group_concat skips NULL, so just the insert statements are kept, to see
// whether they name this index.
bool KnownFile::keepsIndex(Database& database, std::wstring_view table, std::wstring_view index) {
  if (!keepers_) {
    Statement triggers = database.prepare(
        "SELECT tbl_name, group_concat(CASE WHEN name LIKE '%insert' THEN sql END) FROM sqlite_schema WHERE type = "
        "'trigger' AND (name LIKE 'rtree%insert' OR name LIKE 'rtree%update%') GROUP BY tbl_name HAVING count(DISTINCT "
        "name LIKE '%insert') = 2");
    for (keepers_.emplace(); triggers.step();)
      keepers_->emplace(String(triggers.text(0)), String(triggers.text(1)));
  }
  const auto found = keepers_->find(String(table));
  return found != keepers_->end() && SpatialIndex::isNamedIn(found->second.view(), index);
}

// For the row "f" and the column "x" the result is "f.x" or "NULL", to be put into a statement.
// `ownColumns_` is read only while the state is not good, and the last line touches it only then.
std::string KnownFile::laterColumn(Database& database, const std::string& row, const std::string& column) {
  if (ownTables != OwnTables::good && !ownColumns_) {
    Statement columns = database.prepare(
        "SELECT c.name FROM sqlite_schema t JOIN pragma_table_info(t.name) c WHERE t.type = 'table' AND "
        "t.name IN ('qiro_fields', 'qiro_references')");
    for (ownColumns_.emplace(); columns.step();) ownColumns_->emplace(columns.cell(0).data);
  }
  return ownTables == OwnTables::good || ownColumns_->contains(column) ? row + "." + column : "NULL";
}

const ListedTable* KnownFile::find(std::wstring_view name) const {
  const std::wstring wanted(name);
  const auto found = positionOf(wanted, tables.begin(), tables.end());
  // The search stops at the first name that is not less than the wanted one, so a second
  // comparison is needed to tell equal from greater: among "parks" and "Roads", "rivers" lands on
  // "Roads" and gives null, while "roads" finds it.
  return found != tables.end() && !LessLikeSqlite{}(wanted, found->name) ? &*found : nullptr;
}

// Asks for a table with a shape: a negative `shape` would index outside the fields, so callers
// test it before.
std::wstring indexNameOf(const TableInfo& info) {
  return fromUtf8(SpatialIndex::rtreeOf(toUtf8(info.name),
                                        toUtf8(info.fields[static_cast<std::size_t>(info.shape)].name)));
}

// Puts a new table into the cache without another read. If nothing was read yet, or the name is
// listed already, just the state of the own tables is noted.
void KnownFile::add(const TableInfo& info, bool hasIndex) {
  ownTables = OwnTables::good;
  // When a domain is stored with the table all is read again, now or when it is asked for.
  if (!datasets || find(info.name)) return;
  const auto list = [&](std::wstring name, bool isSystem) {
    // The place is sought before the name is moved from. One flag serves as both isSystem and
    // isIndex, so the table itself passes false and its index true.
    const auto place = positionOf(name, tables.begin(), tables.end());
    tables.insert(place, {std::move(name), false, isSystem, isSystem});
  };
  DatasetInfo dataset{info.name, qiroDTTable, info.featureDataset};
  dataset.featureType = info.featureType;
  list(info.name, false);
  if (info.shape >= 0) {
    const FieldInfo& shape = info.fields[static_cast<std::size_t>(info.shape)];
    dataset.type = qiroDTFeatureClass;
    dataset.shapeField = shape.name;
    dataset.shapeType = shapeColumnOf(shape.geometry.get()).type;
    if (hasIndex) list(indexNameOf(info), true);
    // The index's name stands in for the trigger's statement, since keepsIndex() merely asks
    // whether the index is named in it. While `keepers_` is unset nothing is needed: the later
    // query reads the triggers.
    if (hasIndex && keepers_) keepers_->insert_or_assign(String(info.name), String(indexNameOf(info)));
  }
  // Just the middle part of `datasets`, the tables, is ordered as positionOf() needs it. With the
  // feature dataset "z", the tables "b" and "d" and the relationship "a", a new "C" goes between
  // "b" and "d"; a search over the whole list could go astray at "z".
  const auto first = std::ranges::find_if(
      *datasets, [](const DatasetInfo& each) { return each.type != qiroDTFeatureDataset; });
  const auto last = std::ranges::find(first, datasets->end(), qiroDTRelationshipClass, &DatasetInfo::type);
  datasets->insert(positionOf(info.name, first, last), std::move(dataset));
}

void KnownFile::remove(const TableInfo& info) {
  // With a shape, the names of its R-tree and of the three node tables go too; the empty part
  // stands for the R-tree itself.
  std::set<String, LessLikeSqlite> gone{String(info.name)};
  if (info.shape >= 0) {
    for (const wchar_t* const part : {L"", L"_node", L"_parent", L"_rowid"})
      gone.insert(String(indexNameOf(info) + part));
  }
  std::erase_if(tables, [&](const ListedTable& each) {
    return gone.contains(String(each.name)) || equalNoCase(each.of, info.name);
  });
  if (datasets)
    std::erase_if(*datasets, [&](const DatasetInfo& each) { return equalNoCase(each.name, info.name); });
  if (noted) noted->erase(String(info.name));
  // Kinds and filling marks may have come from objects of this table, so they are read again when
  // next asked for.
  objectsChanged();
  rules.erase(String(info.name));
  schemas.erase(String(info.name));
}

}  // namespace qiro::store
