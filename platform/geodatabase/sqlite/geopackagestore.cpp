#include "platform/geodatabase/sqlite/geopackagestore.h"

#include <algorithm>

#include "platform/geodatabase/replacement.h"
#include "platform/geodatabase/sqlite/columntypes.h"
#include "platform/geodatabase/sqlite/geopackageschema.h"
#include "platform/geodatabase/sqlite/geopackagetable.h"
#include "platform/geodatabase/sqlite/owntables.h"
#include "platform/geodatabase/sqlite/referencesettings.h"
#include "platform/geodatabase/sqlite/tablenotes.h"
#include "platform/geodatabase/workspace.h"
#include "platform/os/files.h"
#include "platform/os/ownfiles.h"
#include "platform/os/utf8.h"
#include "platform/text/dataformats.h"

namespace qiro::store {
namespace {

[[noreturn]] void throwMissing(std::wstring_view what, std::wstring_view name) {
  throw Failure{STG_E_FILENOTFOUND,
                L"There is no " + std::wstring(what) + L" '" + std::wstring(name) + L"'."};
}

}  // namespace

GeoPackageStore::GeoPackageStore(std::wstring path, std::wstring file, Database::Mode mode, CLSID factory)
    : path_(std::move(path)),
      factory_(factory),
      type_(factory == CLSID_InMemoryWorkspaceFactory ? qiroInMemoryWorkspace : qiroLocalDatabaseWorkspace),
      database_(std::move(file), mode),
      locks_(mode == Database::Mode::memory ? std::string() : toUtf8(database_.file()) + "-lock") {
  if (mode != Database::Mode::open) {
    // Readers go on while somebody writes, and a process that dies leaves what was committed.
    if (mode == Database::Mode::create) database_.run("PRAGMA journal_mode = WAL");
    database_.run("BEGIN IMMEDIATE");
    createGeoPackage(database_);
    store::needOwnTables(database_);
    database_.run("COMMIT");
  }
  database_.run("PRAGMA synchronous = NORMAL; PRAGMA cache_size = -8192");
}

GeoPackageStore::~GeoPackageStore() {
  try {
    if (depth_ == 0 && database_.inTransaction()) database_.run("COMMIT");
  } catch (...) {
    // Whoever must know flushes before.
  }
}

namespace {
bool canWriteBeside(const std::wstring& path) {
  const std::filesystem::path folder = std::filesystem::path(toUtf8(path)).parent_path();
  return isWritableFolder(fromUtf8(folder.empty() ? "." : folder.string()));
}
}  // namespace

// Who writes needs other files beside this one: the way back, and locks.
bool GeoPackageStore::canWrite() const {
  return !database_.readOnly() && (type_ == qiroInMemoryWorkspace || canWriteBeside(database_.file()));
}

std::vector<DatasetInfo> GeoPackageStore::datasets() {
  const auto lock = database_.guard();
  return knownDatasets();
}
std::vector<DatasetInfo> GeoPackageStore::datasetsNamed(std::wstring_view name) {
  const auto lock = database_.guard();
  std::vector<DatasetInfo> found;
  std::ranges::copy_if(knownDatasets(), std::back_inserter(found),
                       [&](const DatasetInfo& dataset) { return equalNoCase(dataset.name, name); });
  return onlyNamed(std::move(found), name);
}
const std::vector<DatasetInfo>& GeoPackageStore::knownDatasets() {
  generation();
  if (!known_.datasets) known_.datasets = readDatasets();
  return *known_.datasets;
}

namespace {

struct Listed {
  DatasetInfo info;
  bool hasRows = true;  // tiles and rasters are tables too, but none of rows
  bool isOwn = false;   // one of those that GeoPackage has no place for
  bool isNoted = false;
  bool isTiles = false;
};

// The lists that tell more of tables: two columns each, and what they mean.
struct TableList {
  const char* name;
  const char* columns;
  void (*read)(Listed& table, Statement& row);  // the columns have the numbers 2 and 3
  const char* rest = "";                        // of the statement
};
constexpr TableList kTableLists[] = {
    {"gpkg_contents",
     "data_type, lower(coalesce(identifier, table_name)) <> lower(table_name) OR coalesce(description, '') "
     "<> ''",
     [](Listed& table, Statement& row) {
       table.isNoted = table.isNoted || row.integer(3);
       const std::string_view kind = row.cell(2).data;
       table.hasRows = kind == "features" || kind == "attributes" || kind == "aspatial";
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
    {"qiro_fields", "geometry_type, NULL",
     [](Listed& table, Statement& row) {
       if (!row.isNull(2)) table.info.shapeType = static_cast<qiroGeometryType>(row.integer(2));
     }},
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
constexpr NameColumn kNameLists[] = {
    {"name", "qiro_feature_datasets"}, {"name", "qiro_relationships"}, {"kind", "qiro_objects"}};

// All lists that are there, in one query: the list's number, a name, and two columns.
std::string queryOfLists(const std::vector<GeoPackageStore::ListedTable>& present, bool hasOwnTables) {
  std::vector<std::string> parts;
  for (std::size_t i = 0; i < std::size(kTableLists); ++i) {
    const std::string_view name = kTableLists[i].name;
    const auto isList = [list = fromUtf8(name)](const GeoPackageStore::ListedTable& table) {
      return equalNoCase(table.name, list);
    };
    if (name.starts_with("qiro_") ? hasOwnTables : std::ranges::any_of(present, isList))
      parts.push_back("SELECT " + std::to_string(i) + ", table_name, " + kTableLists[i].columns + " FROM " +
                      kTableLists[i].name + kTableLists[i].rest);
  }
  for (std::size_t i = 0; hasOwnTables && i < std::size(kNameLists); ++i)
    parts.push_back("SELECT DISTINCT " + std::to_string(std::size(kTableLists) + i) + ", " +
                    kNameLists[i].column + ", NULL, NULL FROM " + kNameLists[i].table);
  std::string query;
  for (const std::string& part : parts) query += (query.empty() ? "" : " UNION ALL ") + part;
  return query;
}

}  // namespace

// Tables and views, what shares their names, and the rules of theirs that no copy has.
void GeoPackageStore::readSchema() {
  known_.tables.clear();
  std::map<std::string, std::string> ownStatements;
  std::set<std::string, std::less<>> indexes;  // R-trees: each keeps its nodes in three tables
  Statement entries = database_.prepare(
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
      known_.rules[String(entries.text(2))].push_back(L"the trigger '" + name + L"'");
      continue;
    }
    if (type == "index") {  // not one of ours: no table can be called so
      known_.tables.push_back({name, false, true, true, entries.text(2)});
      continue;
    }
    const bool isVirtual = statement.starts_with("CREATE VIRTUAL");
    if (isVirtual) indexes.emplace(entries.cell(0).data);
    known_.tables.push_back({name, type == "view", isSystemTable(name), isVirtual});
    if (statement.empty()) continue;
    if (entries.cell(0).data.starts_with("qiro_"))
      ownStatements.emplace(entries.cell(0).data, statement);
    else if (const std::wstring rule = ruleOfTable(statement); !rule.empty() && !isVirtual)
      known_.rules[String(name)].push_back(rule);
  }
  for (ListedTable& table : known_.tables) {
    const std::string name = toUtf8(table.name);
    for (const std::string_view part : {"_node", "_parent", "_rowid"}) {
      if (name.ends_with(part) &&
          indexes.contains(std::string_view(name).substr(0, name.size() - part.size())))
        table.isIndex = true;
    }
    // Those of shapes are called after their tables.
    table.isSystem = table.isSystem || (table.isIndex && name.starts_with("rtree_"));
    // A view may answer rows for ever, and everything begins with these lists.
    const std::wstring_view prefix = std::wstring_view(table.name).substr(0, 5);
    if (table.isView && (equalNoCase(prefix, L"gpkg_") || equalNoCase(prefix, L"qiro_")))
      throw Failure{STG_E_INVALIDHEADER, L"'" + database_.file() + L"' is no geodatabase: its list '" +
                                             table.name + L"' is a view."};
  }
  if (!known_.ownTables) known_.ownTables = stateOfOwnTables(ownStatements);
}

// Everything is read once and matched here: what SQLite would compare name by name takes minutes for ten
// thousand tables.
std::vector<DatasetInfo> GeoPackageStore::readDatasets() {
  readSchema();
  const bool own = hasOwnTables();
  const std::string lists = queryOfLists(known_.tables, own);
  std::map<String, Listed, LessNoCase> known;
  std::vector<DatasetInfo> result, relationships;
  if (own) known_.keptKinds.emplace();
  if (!lists.empty()) {
    Statement rows = database_.prepare(lists);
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
          known_.keptKinds->insert(rows.text(1));
      }
    }
  }
  if (own && !known[L"qiro_relationships"].isOwn) known_.ownTables = OwnTables::readable;
  std::ranges::sort(result, {}, &DatasetInfo::name);
  std::ranges::sort(relationships, {}, &DatasetInfo::name);
  known_.hasRelationships = !relationships.empty();
  known_.noted.emplace();
  known_.others.clear();
  known_.deleted.clear();
  for (const auto& [name, table] : known) known_.deleted.insert(name);
  for (const ListedTable& each : known_.tables) {
    known_.deleted.erase(String(each.name));
    if (each.isSystem || each.isIndex) continue;
    const Listed& table = known[String(each.name)];
    if (table.isNoted || known_.rules.contains(String(each.name))) known_.noted->insert(String(each.name));
    if (table.isTiles) known_.others.push_back(L"the tiles '" + each.name + L"'");
    if (!table.hasRows) continue;
    result.push_back(table.info);
    result.back().name = each.name;
  }
  std::ranges::move(relationships, std::back_inserter(result));
  return result;
}

NameRules GeoPackageStore::nameRules() const {
  NameRules rules;
  rules.systemBeginnings = reservedBeginnings();
  // Rows on their way to somebody keep the names that their fields have, and that conditions know.
  if (factory() == CLSID_InMemoryWorkspaceFactory && path_.starts_with(L"scratch")) {
    rules.invalidCharacters.clear();
    rules.fieldLength = std::wstring::npos;
    rules.digitFirst = true, rules.reservedWords = false;
  }
  return rules;
}

void GeoPackageStore::testNewName(std::wstring_view name) {
  if (name.empty() || nameRules().isOfSystem(name))
    throw Failure{E_INVALIDARG,
                  L"A dataset cannot be called '" + std::wstring(name) + L"'. Choose another name."};
}

bool GeoPackageStore::isNameTaken(std::wstring_view name) {
  return nameRules().isOfSystem(name) || findListed(name);
}

bool GeoPackageStore::isView(std::wstring_view name) {
  const auto lock = database_.guard();
  const ListedTable* found = findListed(name);
  if (!found && !isReplaced(name)) found = findListed(name.substr(name.rfind(L'.') + 1));  // "main.roads"
  return found && found->isView;
}

void GeoPackageStore::refuseTakenName(std::wstring_view name) {
  testNewName(name);
  for (const DatasetInfo& present : knownDatasets()) {
    if (equalNoCase(present.name, name))
      throw Failure{E_INVALIDARG, L"There is a dataset '" + std::wstring(name) + L"' already."};
  }
  if (isNameTaken(name))
    throw Failure{E_INVALIDARG, L"Something else in '" + path_ + L"' is called '" + std::wstring(name) +
                                    L"'. Choose another name."};
}

std::shared_ptr<TableStore> GeoPackageStore::openTable(std::wstring_view name) {
  const auto lock = database_.guard();
  std::weak_ptr<GeoPackageTable>& known = tables_[String(name)];
  if (auto table = known.lock(); table && table->isInPlace()) return table;
  auto table = std::make_shared<GeoPackageTable>(shared_from_this(), name);
  known = table;
  return table;
}

std::shared_ptr<const TableSchema> GeoPackageStore::schemaOf(std::wstring_view table) {
  const auto lock = database_.guard();
  generation();
  if (const auto known = known_.schemas.find(String(table)); known != known_.schemas.end())
    return known->second;
  const auto schema = std::make_shared<const TableSchema>(readTableSchema(*this, table));
  known_.schemas[String(table)] = schema;
  return schema;
}

void GeoPackageStore::needStandardLists() {
  if (findListed(L"gpkg_geometry_columns") && findListed(L"gpkg_extensions")) return;
  needGeometryColumns(database_);
  needExtensions(database_);
  touchSchema();
  knownDatasets();  // also of tables that others have deleted
}

void GeoPackageStore::createTable(const TableInfo& given) {
  const auto lock = turn();
  TableInfo info = withIdField(given);
  keepNames(info);
  refuseTakenName(info.name);
  keepSchemaInMemory();
  together([&] {
    settle();
    needStandardLists();
    if (known_.deleted.contains(String(info.name))) forgetDeleted(info.name);
    writeTableSchema(*this, info);  // a new table shows other processes that something has changed
    ++generation_;
    hasNewVersion_ = true;
    // What is known of the rest stays right, for nobody else can change it before this is done.
    addToKnown(info);
  });
}

namespace {

// Where a name belongs in a list that SQLite has ordered.
auto positionOf(const std::wstring& name, auto first, auto last) {
  return std::lower_bound(first, last, name,
                          [](const auto& a, const std::wstring& b) { return LessLikeSqlite{}(a.name, b); });
}

}  // namespace

// SQLite goes through its whole schema with each table, index and trigger that it makes.
void GeoPackageStore::keepSchemaInMemory() {
  constexpr std::size_t kMany = 1000;
  if (known_.tables.size() > kMany) database_.keepManyPages();
}

static std::wstring indexNameOf(const TableInfo& info) {
  return L"rtree_" + info.name + L"_" + info.fields[static_cast<std::size_t>(info.shape)].name;
}

void GeoPackageStore::addToKnown(const TableInfo& info) {
  known_.ownTables = OwnTables::good;
  if (!known_.datasets) return;  // a domain was stored with the table: all is read again when it is asked for
  const auto list = [&](std::wstring name, bool isSystem) {
    const auto place = positionOf(name, known_.tables.begin(), known_.tables.end());
    known_.tables.insert(place, {std::move(name), false, isSystem, isSystem});
  };
  DatasetInfo dataset{info.name, qiroDTTable, info.featureDataset};
  dataset.featureType = info.featureType;
  list(info.name, false);
  if (info.shape >= 0) {
    const FieldInfo& shape = info.fields[static_cast<std::size_t>(info.shape)];
    dataset.type = qiroDTFeatureClass;
    dataset.shapeField = shape.name;
    dataset.shapeType = shapeColumnOf(shape.geometry.get()).type;
    if (!makesIndexLater(info)) list(indexNameOf(info), true);
  }
  auto& datasets = *known_.datasets;
  const auto first = std::ranges::find_if(
      datasets, [](const DatasetInfo& each) { return each.type != qiroDTFeatureDataset; });
  const auto last = std::ranges::find(first, datasets.end(), qiroDTRelationshipClass, &DatasetInfo::type);
  datasets.insert(positionOf(info.name, first, last), std::move(dataset));
}

// Where another table has an index of that name, it fails at once.
bool GeoPackageStore::makesIndexLater(const TableInfo& info) {
  return delaysIndexes_ && !findListed(indexNameOf(info));
}

void GeoPackageStore::removeFromKnown(const TableInfo& info) {
  std::set<String, LessLikeSqlite> gone{String(info.name)};
  if (info.shape >= 0) {
    for (const wchar_t* const part : {L"", L"_node", L"_parent", L"_rowid"})
      gone.insert(String(indexNameOf(info) + part));
  }
  std::erase_if(known_.tables, [&](const ListedTable& each) {
    return gone.contains(String(each.name)) || equalNoCase(each.of, info.name);
  });
  if (known_.datasets)
    std::erase_if(*known_.datasets,
                  [&](const DatasetInfo& each) { return equalNoCase(each.name, info.name); });
  if (known_.noted) known_.noted->erase(String(info.name));
  known_.keptKinds.reset();
  known_.rules.erase(String(info.name));
  known_.schemas.erase(String(info.name));
}

// Titles and rules say what a field is; documents do not.
void GeoPackageStore::notesChanged(std::wstring_view table, bool areDocuments) {
  if (known_.noted) known_.noted->insert(String(table));
  if (!areDocuments) known_.schemas.erase(String(table));
}

void GeoPackageStore::createFeatureDataset(std::wstring_view name, ISpatialReference* reference) {
  const auto lock = turn();
  refuseTakenName(name);
  change([&] {
    needOwnTables();
    const std::int32_t id = referenceId(reference);
    database_.prepare("INSERT INTO qiro_feature_datasets VALUES (?, ?)")
        .bind(1, name)
        .bind(2, std::int64_t{id})
        .run();
    writeReferenceSettings(*this, name, reference, id);
  });
}

ComPtr<ISpatialReference> GeoPackageStore::featureDatasetReference(std::wstring_view name) {
  const auto lock = database_.guard();
  if (!hasOwnTables()) throwMissing(L"feature dataset", name);
  Statement find = database_.prepare(std::string("SELECT d.srs_id, ") + kSettingsColumns +
                                     " FROM qiro_feature_datasets d LEFT JOIN qiro_references r ON "
                                     "r.table_name = d.name WHERE d.name = ?");
  if (!find.bind(1, name).step()) throwMissing(L"feature dataset", name);
  return withReferenceSettings(reference(static_cast<std::int32_t>(find.integer(0))), find, 1);
}

void GeoPackageStore::remove(std::wstring_view name, qiroDatasetType type) {
  const auto lock = turn();
  locks_.refuseExcluded(name);
  // Attachments go with what they are attached to.
  const auto erase = [&](std::wstring_view table) {
    if (const auto attached = attachmentsOf(table)) {
      untieAttachments(attached->destination);
      eraseTable(*this, attached->destination);
    }
    untieAttachments(table);
    eraseTable(*this, table);
  };
  // Relationships go with their tables, and views may show any of them.
  knownDatasets();
  const bool isAlone = type != qiroDTRelationshipClass && type != qiroDTFeatureDataset &&
                       known_.hasRelationships == false &&
                       std::ranges::none_of(known_.tables, &ListedTable::isView);
  const auto schema = isAlone ? schemaOf(name) : nullptr;
  const auto forget = [&] { removeFromKnown(schema->info); };
  const auto steps = [&] {
    stopReaders();
    if (type == qiroDTRelationshipClass) {
      database_.prepare("DELETE FROM qiro_relationships WHERE name = ?").bind(1, name).run();
      if (database_.changes() == 0) throwMissing(L"relationship class", name);
      return;
    }
    if (type == qiroDTFeatureDataset) {
      featureDatasetReference(name);
      for (const DatasetInfo& member : datasets()) {
        if (equalNoCase(member.featureDataset, name)) erase(member.name);
      }
      database_.prepare("DELETE FROM qiro_feature_datasets WHERE name = ?").bind(1, name).run();
      writeReferenceSettings(*this, name, nullptr, 0);
      return;
    }
    noteReplaced(name);
    erase(name);
  };
  change(steps, isAlone ? std::function<void()>(forget) : nullptr);
}

// Other programs that delete a table leave what only we know of it, and some the lists of GeoPackage too.
bool GeoPackageStore::isDeleted(std::wstring_view table) {
  static const std::string find = [] {
    std::string text;
    for (const Mention& mention : mentionsOfTables())
      if (std::string_view(mention.table).starts_with("qiro_"))
        text += (text.empty() ? "SELECT 1 FROM " : " UNION ALL SELECT 1 FROM ") + std::string(mention.table) +
                " WHERE " + mention.column + " = ?1 COLLATE NOCASE";
    return text;
  }();
  knownDatasets();
  return known_.deleted.contains(String(table)) ||
         (hasOwnTables() && database_.prepare(find).bind(1, table).step());
}

void GeoPackageStore::forgetDeleted(std::wstring_view table) {
  std::vector<std::wstring> indexes;
  if (findListed(L"gpkg_extensions")) {
    Statement registered = database_.prepare(
        "SELECT 'rtree_' || table_name || '_' || column_name FROM gpkg_extensions WHERE extension_name = "
        "'gpkg_rtree_index' AND table_name = ? COLLATE NOCASE");
    for (registered.bind(1, table); registered.step();) indexes.push_back(registered.text(0));
  }
  for (const std::wstring& index : indexes)
    if (findListed(index)) database_.run("DROP TABLE " + identifier(index));
  for (const Mention& mention : mentionsOfTables())
    if (findListed(fromUtf8(mention.table)))
      database_
          .prepare("DELETE FROM " + std::string(mention.table) + " WHERE " + mention.column +
                   " = ? COLLATE NOCASE")
          .bind(1, table)
          .run();
  known_.deleted.erase(String(table));
}

void GeoPackageStore::rename(std::wstring_view name, qiroDatasetType type, std::wstring_view newName) {
  const auto lock = turn();
  if (!equalNoCase(name, newName)) refuseTakenName(newName);
  const auto replace = [&](const char* table, const char* column) {
    if (!database_.hasTable(table)) return;
    database_
        .prepare(std::string("UPDATE ") + table + " SET " + column + " = ?1 WHERE " + column +
                 " = ?2 COLLATE NOCASE")
        .bind(1, newName)
        .bind(2, name)
        .run();
  };
  locks_.refuseExcluded(name);
  change([&] {
    stopReaders();
    if (!equalNoCase(name, newName) && isDeleted(newName)) forgetDeleted(newName);
    if (type == qiroDTRelationshipClass) return replace("qiro_relationships", "name");
    if (type == qiroDTFeatureDataset) {
      replace("qiro_feature_datasets", "name");
      replace("qiro_references", "table_name");
      return replace("qiro_datasets", "feature_dataset");
    }
    const auto table = schemaOf(name);
    if (Replacement::isAside(newName)) noteReplaced(name, newName);
    renameTable(*this, name, newName);
    for (const Mention& mention : mentionsOfTables()) replace(mention.table, mention.column);
    replace("gpkg_contents", "identifier");
    if (Replacement::isAside(name) && !table->index && table->info.shape >= 0 && table->info.oid >= 0) {
      TableInfo back = table->info;
      back.name = newName;
      spatialIndexOf(database_, back)->stepBack();
    }
    // The names of attachments are made of their table's: the next table of the old name needs them.
    if (const auto attached = attachmentsOf(newName)) {
      const auto renamed = [&](const std::wstring& own) {
        return equalNoCase(std::wstring_view(own).substr(0, name.size()), name)
                   ? std::wstring(newName) + own.substr(name.size())
                   : own;
      };
      untieAttachments(attached->destination);
      if (renamed(attached->destination) != attached->destination)
        rename(attached->destination, qiroDTTable, renamed(attached->destination));
      if (renamed(attached->name) != attached->name)
        rename(attached->name, qiroDTRelationshipClass, renamed(attached->name));
      tieAttachments(*attachmentsOf(newName));
    }
  });
  if (const auto open = tables_.find(String(name)); open != tables_.end()) {
    const auto table = open->second.lock();
    tables_.erase(open);
    if (table) {
      table->renamed(newName);
      tables_[String(newName)] = table;
    }
  }
}

void GeoPackageStore::execute(std::wstring_view sql) {
  const auto lock = turn();
  settle();
  stopReaders();
  database_.keepManyPages();
  database_.run(toUtf8(sql));
  isAlone_ = false;  // the statement may have begun a transaction of its own
  touchSchema();
}

void GeoPackageStore::compact() {
  const auto lock = turn();
  flush();
  stopReaders();
  if (database_.inTransaction())
    throw Failure{E_UNEXPECTED, L"A geodatabase that is edited cannot be compacted."};
  database_.run("VACUUM; PRAGMA wal_checkpoint(TRUNCATE)");
}

void GeoPackageStore::lock(std::wstring_view table, bool exclusive) {
  const auto lock = database_.guard();
  if (exclusive)
    locks_.exclude(table);
  else
    locks_.share(table);
}

bool GeoPackageStore::claim(std::wstring_view name) {
  const auto lock = database_.guard();
  return locks_.claim(name);
}
void GeoPackageStore::releaseClaim(std::wstring_view name) {
  const auto lock = database_.guard();
  locks_.release(name);
}
bool GeoPackageStore::isClaimed(std::wstring_view name) {
  const auto lock = database_.guard();
  return locks_.isHeld(name);
}

// A file that stands alone may be moved or replaced without what SQLite keeps beside it as long as it is
// open; a folder holds both.
bool GeoPackageStore::rest() {
  const auto lock = database_.guard();
  const bool isFolder = path_ != database_.file();
  if (!isFolder || depth_ > 0 || database_.inTransaction() || !isInPlace()) return false;
  locks_.closeUnused();
  database_.emptyLog();
  return true;
}

namespace {
// What it leads to stays.
void removeLink(const std::wstring& link, const std::wstring& database) {
  if (link == database) DeleteFileW(link + L"-lock");
  if (!DeleteFileW(link))
    throw Failure{lastErrorCode(), L"'" + link + L"' cannot be deleted: " + errorText(lastError())};
}
}  // namespace

void GeoPackageStore::removeAll() {
  const auto lock = database_.guard();
  if (type_ == qiroInMemoryWorkspace) {
    for (const DatasetInfo& dataset : datasets()) {
      if (dataset.type != qiroDTRelationshipClass && dataset.featureDataset.empty())
        remove(dataset.name, dataset.type);
    }
    return;
  }
  if (depth_ > 0) throw Failure{E_ACCESSDENIED, L"A geodatabase that is edited cannot be deleted."};
  flush();
  if (isLink(path_)) return removeLink(path_, database_.file());
  if (!canWriteBeside(path_))  // its data would go, and an empty folder stay
    throw Failure{E_ACCESSDENIED, L"'" + path_ + L"' cannot be deleted: its folder cannot be written."};
  { const auto writing = beginWriting(); }  // nobody else writes now
  database_.run("COMMIT");
  if (path_ != database_.file()) return removed_.take(toUtf8(path_));
  std::error_code error;
  const std::string file = toUtf8(database_.file());
  std::filesystem::remove(file, error);
  for (const wchar_t* const ending : formatOf(database_.file()).beside)
    std::filesystem::remove(file + toUtf8(ending), error);
}

bool GeoPackageStore::hasOwnTables() {
  const auto lock = database_.guard();
  if (!known_.ownTables) known_.ownTables = lookForOwnTables(database_);
  return *known_.ownTables != OwnTables::incomplete;
}
void GeoPackageStore::needOwnTables() {
  const auto lock = database_.guard();
  if (hasOwnTables() && known_.ownTables == OwnTables::good) return;
  store::needOwnTables(database_);
  touchSchema();  // lists of the standard may have come too
  known_.ownTables = OwnTables::good;
}

const GeoPackageStore::ListedTable* GeoPackageStore::findListed(std::wstring_view name) {
  const auto lock = database_.guard();
  knownDatasets();
  const std::wstring wanted(name);
  const auto found = positionOf(wanted, known_.tables.begin(), known_.tables.end());
  return found != known_.tables.end() && !LessLikeSqlite{}(wanted, found->name) ? &*found : nullptr;
}

bool GeoPackageStore::isNoted(std::wstring_view table) {
  const auto lock = database_.guard();
  knownDatasets();
  return !known_.noted || known_.noted->contains(String(table));
}

std::shared_ptr<SpatialIndex> GeoPackageStore::indexOf(const TableInfo& info) {
  const auto lock = database_.guard();
  auto wanted = spatialIndexOf(database_, info);
  std::weak_ptr<SpatialIndex>& known = indexes_[wanted->rtree()];
  if (auto index = known.lock(); index && index->rtree() == wanted->rtree()) return index;
  known = wanted;
  return wanted;
}

}  // namespace qiro::store
