/*
 * Answers what a SQLite geodatabase file holds, and creates, renames and removes what is in it, up
 * to the whole file. Questions take the connection's guard and are answered from known_, which is
 * read again when it has gone stale. Changes take their turn first, then test names and locks, and
 * only then run their steps as one change. Readers must stop before a table goes or gets another
 * name. What is remembered of open tables, schemas and indexes has to follow each change, or later
 * calls would answer for the file as it was.
 */
#include "platform/geodatabase/sqlite/geopackagestore.h"

#include <algorithm>

#include "platform/datafiles/dataformats.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/geodatabase/onestate.h"
#include "platform/geodatabase/replacement.h"
#include "platform/geodatabase/sqlite/geopackageschema.h"
#include "platform/geodatabase/sqlite/geopackagetable.h"
#include "platform/geodatabase/sqlite/referencesettings.h"
#include "platform/geodatabase/sqlite/spatialindex.h"
#include "platform/geodatabase/workspace.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

// Never returns, so callers need no branch behind it. With "feature dataset" and "roads" the text
// is: There is no feature dataset 'roads'.
[[noreturn]] void throwMissing(std::wstring_view what, std::wstring_view name) {
  throw Failure{STG_E_FILENOTFOUND,
                L"There is no " + std::wstring(what) + L" '" + std::wstring(name) + L"'."};
}

}  // namespace

// Members are made in the order of their declaration, so database_ stands before locks_ asks it
// for its file; the parameter itself has been moved from by then. A database in memory gets an
// empty name for its locks instead of a file ending in "-lock".
GeoPackageStore::GeoPackageStore(std::wstring path, std::wstring file, Database::Mode mode, CLSID factory)
    : path_(std::move(path)),
      factory_(factory),
      type_(factory == CLSID_InMemoryWorkspaceFactory ? qiroInMemoryWorkspace : qiroLocalDatabaseWorkspace),
      database_(std::move(file), mode),
      locks_(mode == Database::Mode::memory ? std::string() : toUtf8(database_.file()) + "-lock") {
  // A new database gets all its lists in one transaction. IMMEDIATE takes the right to write at
  // once, and other processes see either none of the lists or all of them.
  if (mode != Database::Mode::open) {
    database_.run("BEGIN IMMEDIATE");
    createGeoPackage(database_);
    store::needOwnTables(database_);
    database_.commit();
  }
}

GeoPackageStore::~GeoPackageStore() {
  Watch::end(*this);
  try {
    // Rows in a transaction that began by itself are kept. At a depth above 0 somebody began it
    // and has not committed, so it is not committed here either.
    if (depth_ == 0 && database_.inTransaction()) database_.commit();
  } catch (...) {
    // Whoever must know flushes before.
  }
}

namespace {
bool canWriteBeside(const std::wstring& path) {
  // A bare "roads.gpkg" has an empty parent path; then "." is tested, the current folder.
  const std::filesystem::path folder = std::filesystem::path(toUtf8(path)).parent_path();
  return isWritableFolder(fromUtf8(folder.empty() ? "." : folder.string()));
}
}  // namespace

// Who writes needs other files beside this one: the way back, and locks.
bool GeoPackageStore::canWrite() const {
  return !database_.readOnly() && (type_ == qiroInMemoryWorkspace || canWriteBeside(database_.file()));
}

// Returns a copy, so that remove can erase the members of a feature dataset while it loops over
// the result. Only here do old lists lead to a new reading; knownDatasets reads just when it has
// none.
std::vector<DatasetInfo> GeoPackageStore::datasets() {
  const auto lock = database_.guard();
  generationOfCall();
  if (known_.areListsOld) known_.read(database_);
  return knownDatasets();
}
std::vector<DatasetInfo> GeoPackageStore::datasetsNamed(std::wstring_view name) {
  const auto lock = database_.guard();
  std::vector<DatasetInfo> found;
  // Filters the shared list in place of a copy, so that a question about one name copies only what
  // fits it.
  std::ranges::copy_if(knownDatasets(), std::back_inserter(found),
                       [&](const DatasetInfo& dataset) { return equalNoCase(dataset.name, name); });
  return onlyNamed(std::move(found), name);
}
const std::vector<DatasetInfo>& GeoPackageStore::knownDatasets() {
  // Comes before the test of known_.datasets: when the file has changed, what was read before no
  // longer counts. The reference that is returned points into known_, so callers hold the guard
  // and do not keep it past a change.
  generationOfCall();
  if (!known_.datasets) known_.read(database_);
  return *known_.datasets;
}

NameRules GeoPackageStore::nameRules() const {
  NameRules rules;
  rules.systemBeginnings = reservedBeginnings();
  // Rows on their way to somebody keep the names that their fields have, and that conditions know.
  if (factory() == CLSID_InMemoryWorkspaceFactory && path_.starts_with(L"scratch")) {
    // Both conditions must hold, so a file whose path begins with "scratch" keeps the usual rules.
    // The system's beginnings stay reserved even here.
    rules.invalidCharacters.clear();
    // The largest possible length, which means no limit.
    rules.fieldLength = std::wstring::npos;
    rules.digitFirst = true, rules.reservedWords = false;
  }
  return rules;
}

// Tests only the form of the name. Whether something has it already is for refuseTakenName, which
// calls this first.
void GeoPackageStore::testNewName(std::wstring_view name) {
  if (name.empty() || nameRules().isOfSystem(name))
    throw Failure{E_INVALIDARG,
                  L"A dataset cannot be called '" + std::wstring(name) + L"'. Choose another name."};
}

bool GeoPackageStore::isNameTaken(std::wstring_view name) {
  // A name of the system counts as taken even where the file has no such table.
  return nameRules().isOfSystem(name) || findListed(name);
}

bool GeoPackageStore::isView(std::wstring_view name) {
  const auto lock = database_.guard();
  const ListedTable* found = findListed(name);
  // For "main.roads" the dot is at 4, and "roads" from 5 on is looked up. Without a dot rfind
  // gives npos, and npos + 1 is 0, so the whole name is tried again. A table that is being
  // replaced is left out, so that its name does not lead to another one.
  if (!found && !isReplaced(name)) found = findListed(name.substr(name.rfind(L'.') + 1));  // "main.roads"
  return found && found->isView;
}

void GeoPackageStore::refuseTakenName(std::wstring_view name) {
  testNewName(name);
  // Datasets come first, because some are rows in a list and not tables, such as relationship
  // classes, and because their message says more. What isNameTaken finds after that is something
  // else in the file.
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
  // The map keeps weak pointers: callers who have a table open at the same time share one object,
  // and the last of them ends it. An object whose file is no longer in place is not handed out
  // again; a new one takes its entry.
  std::weak_ptr<GeoPackageTable>& known = tables_[String(name)];
  if (auto table = known.lock(); table && table->isInPlace()) return table;
  // The table gets a shared pointer to the store, so the store itself must be owned by one.
  auto table = std::make_shared<GeoPackageTable>(shared_from_this(), name);
  known = table;
  return table;
}

std::shared_ptr<const TableSchema> GeoPackageStore::schemaOf(std::wstring_view table) {
  const auto lock = database_.guard();
  generationOfCall();
  if (const auto known = known_.schemas.find(String(table)); known != known_.schemas.end())
    return known->second;
  const auto schema = std::make_shared<const TableSchema>(readTableSchema(*this, table));
  // Remembered only after reading has succeeded; a table that is missing throws above and leaves
  // no entry. Callers own their schema too, so it stays good for them when the entry is erased.
  known_.schemas[String(table)] = schema;
  return schema;
}

void GeoPackageStore::needStandardLists() {
  // Nothing is written when both lists are there.
  if (findListed(L"gpkg_geometry_columns") && findListed(L"gpkg_extensions")) return;
  needGeometryColumns(database_);
  needExtensions(database_);
  touchSchema();
  knownDatasets();  // also of tables that others have deleted
}

void GeoPackageStore::createTable(const TableInfo& given) {
  // Taken before the names are tested, so that no other thread can take the name between the test
  // and the change.
  const auto lock = turn();
  TableInfo info = withIdField(given);
  keepNames(info);
  refuseTakenName(info.name);
  keepSchemaInMemory();
  together([&] {
    settle();
    needStandardLists();
    // Rows that a deleted table of this name has left behind would otherwise be taken for those of
    // the new one.
    if (known_.deleted.contains(String(info.name))) forgetDeleted(info.name);
    writeTableSchema(*this, info);  // a new table shows other processes that something has changed
    // Makes stale what others have read about tables, while known_ is not read anew but gets the
    // new table added below.
    ++generation_;
    noteNewVersion();
    // What is known of the rest stays right, for nobody else can change it before this is done.
    known_.add(info, known_.datasets && info.shape >= 0 && !makesIndexLater(info));
  });
}

// SQLite goes through its whole schema with each table, index and trigger that it makes.
void GeoPackageStore::keepSchemaInMemory() {
  // With 1000 tables nothing changes; from 1001 on the database is told to keep more pages.
  constexpr std::size_t kMany = 1000;
  if (known_.tables.size() > kMany) database_.keepManyPages();
}

// Where another table has an index of that name, it fails at once.
bool GeoPackageStore::makesIndexLater(const TableInfo& info) {
  return delaysIndexes_ && !findListed(indexNameOf(info));
}

// Titles and rules say what a field is; documents do not.
void GeoPackageStore::notesChanged(std::wstring_view table, bool areDocuments) {
  // Without a set it is unknown which tables have notes, and isNoted then says yes to each; a set
  // with one name would turn that into a no for the others. So a name goes only into a set that is
  // there.
  if (known_.noted) known_.noted->insert(String(table));
  if (!areDocuments) known_.schemas.erase(String(table));
}

void GeoPackageStore::createFeatureDataset(std::wstring_view name, ISpatialReference* reference) {
  const auto lock = turn();
  refuseTakenName(name);
  change([&] {
    needOwnTables();
    // A reference that is new gets registered within the same change as the row that uses its id.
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
  // LEFT JOIN, because a feature dataset may have no settings of its own and must be found all the
  // same. Column 0 is the id, so the settings begin at 1. The column table_name holds names of
  // feature datasets too.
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
  // True when nothing else in the file can depend on the table: it is neither a relationship class
  // nor a feature dataset, no relationships are there and no views. Then what is known of the
  // other tables stays right, and only this one has to be forgotten.
  const bool isAlone = type != qiroDTRelationshipClass && type != qiroDTFeatureDataset &&
                       known_.hasRelationships == false &&
                       std::ranges::none_of(known_.tables, &ListedTable::isView);
  // Read while the table is still there, since forget needs it after the table has gone. It is
  // null when the table is not alone, and then forget is not used.
  const auto schema = isAlone ? schemaOf(name) : nullptr;
  const auto forget = [&] { known_.remove(schema->info); };
  const auto steps = [&] {
    stopReaders();
    if (depth_ > 0) givenIds_.note(database_);
    if (type == qiroDTRelationshipClass) {
      database_.prepare("DELETE FROM qiro_relationships WHERE name = ?").bind(1, name).run();
      // No row deleted means that there was no such class. Throwing inside the change undoes it.
      if (database_.changes() == 0) throwMissing(L"relationship class", name);
      return;
    }
    if (type == qiroDTFeatureDataset) {
      // Called only because it throws when there is no such feature dataset, before any member is
      // erased.
      featureDatasetReference(name);
      for (const DatasetInfo& member : datasets()) {
        if (equalNoCase(member.featureDataset, name)) erase(member.name);
      }
      database_.prepare("DELETE FROM qiro_feature_datasets WHERE name = ?").bind(1, name).run();
      writeReferenceSettings(*this, name, nullptr, 0);
      return;
    }
    // Before the table is erased, since the names of its columns cannot be read afterwards.
    noteReplaced(name);
    erase(name);
  };
  // Without a function of its own, change forgets everything that is known of the file.
  change(steps, isAlone ? std::function<void()>(forget) : nullptr);
}

// Other programs that delete a table leave what only we know of it, and some the lists of GeoPackage too.
bool GeoPackageStore::isDeleted(std::wstring_view table) {
  // Built once and used for all stores. Each of our lists gives one SELECT, joined by UNION ALL,
  // and since all of them say ?1 one bound name serves them all. Lists of GeoPackage are left out:
  // a file may lack some, and a statement that names a missing table cannot be prepared.
  static const std::string find = [] {
    std::string text;
    for (const Mention& mention : mentionsOfTables())
      if (std::string_view(mention.table).starts_with("qiro_"))
        text += (text.empty() ? "SELECT 1 FROM " : " UNION ALL SELECT 1 FROM ") + std::string(mention.table) +
                " WHERE " + mention.column + " = ?1 COLLATE NOCASE";
    return text;
  }();
  // Fills known_.deleted, which is asked first; the statement runs only where our tables exist.
  // One row from any list is enough.
  knownDatasets();
  return known_.deleted.contains(String(table)) ||
         (hasOwnTables() && database_.prepare(find).bind(1, table).step());
}

void GeoPackageStore::forgetDeleted(std::wstring_view table) {
  // Names are collected first and the indexes dropped afterwards: SQLite refuses to drop a table
  // while a statement on the same connection still reads. This also has to come before the loop
  // over the mentions, which may delete the rows that are read here.
  std::vector<SpatialIndex::Names> indexes;
  if (findListed(L"gpkg_extensions")) {
    Statement registered = database_.prepare(
        "SELECT table_name, column_name FROM gpkg_extensions WHERE extension_name = 'gpkg_rtree_index' AND "
        "table_name = ? COLLATE NOCASE");
    // The text of a cell lasts only until the next step, so it is copied into strings.
    for (registered.bind(1, table); registered.step();)
      indexes.push_back({std::string(registered.cell(0).data), std::string(registered.cell(1).data), {}});
  }
  for (const SpatialIndex::Names& index : indexes) SpatialIndex(database_, index).dropLeft();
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
  // From "roads" to "Roads" is allowed; the test would find the table itself and refuse.
  if (!equalNoCase(name, newName)) refuseTakenName(newName);
  locks_.refuseExcluded(name);
  change([&] {
    stopReaders();
    // Otherwise rows left by a deleted table and those of the renamed one would stand under one
    // name.
    if (!equalNoCase(name, newName) && isDeleted(newName)) forgetDeleted(newName);
    if (type == qiroDTRelationshipClass) {
      renameIn("qiro_relationships", "name", name, newName);
    } else if (type == qiroDTFeatureDataset) {
      // A feature dataset is no table: its name stands in these three lists, and its members
      // follow through the last.
      renameIn("qiro_feature_datasets", "name", name, newName);
      renameIn("qiro_references", "table_name", name, newName);
      renameIn("qiro_datasets", "feature_dataset", name, newName);
    } else {
      renameWithMentions(name, newName);
      renameAttachments(name, newName);
    }
  });
  // Only after the change has succeeded, so that a failure leaves open tables under their old
  // name. The pointer is locked before its entry is erased; an entry whose table nobody has open
  // any more just goes.
  if (const auto open = tables_.find(String(name)); open != tables_.end()) {
    const auto table = open->second.lock();
    tables_.erase(open);
    if (table) {
      table->renamed(newName);
      tables_[String(newName)] = table;
    }
  }
}

void GeoPackageStore::renameIn(const char* list, const char* column, std::wstring_view name,
                               std::wstring_view newName) {
  // Files need not have each list, and a missing one has nothing to rename.
  if (!database_.hasTable(list)) return;
  // SQL cannot bind names of tables and columns, so these two become part of the text, while the
  // names of datasets are bound. The old name fits in any letter case; the new one is written as
  // given.
  database_
      .prepare(std::string("UPDATE ") + list + " SET " + column + " = ?1 WHERE " + column +
               " = ?2 COLLATE NOCASE")
      .bind(1, newName)
      .bind(2, name)
      .run();
}

void GeoPackageStore::renameWithMentions(std::wstring_view name, std::wstring_view newName) {
  // Read under the old name, which finds nothing once the table is renamed.
  const auto table = schemaOf(name);
  if (Replacement::isAside(newName)) noteReplaced(name, newName);
  renameTable(*this, name, newName);
  for (const Mention& mention : mentionsOfTables()) renameIn(mention.table, mention.column, name, newName);
  // Changes only an identifier that equals the table's name. From roads to streets, 'roads'
  // becomes 'streets', but a title such as 'Main roads' stays.
  renameIn("gpkg_contents", "identifier", name, newName);
  // A table that comes back from aside, with a shape and an id field but no index, gets its index
  // back. The index is looked up under the new name, hence the copy of the info.
  if (Replacement::isAside(name) && !table->index && table->info.shape >= 0 && table->info.oid >= 0) {
    TableInfo back = table->info;
    back.name = newName;
    spatialIndexOf(database_, back)->stepBack();
  }
}

// Their names are made of their table's: the next table of the old name needs them.
void GeoPackageStore::renameAttachments(std::wstring_view name, std::wstring_view newName) {
  // Asked by the new name, because the lists have been changed already.
  const auto attached = attachmentsOf(newName);
  if (!attached) return;
  // With roads renamed to streets, "roads_files" becomes "streets_files": the first 5 letters are
  // replaced and the rest is kept. A name that does not begin with the table's stays as it is.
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
  // Asked again, since the names in attached are the old ones by now.
  tieAttachments(*attachmentsOf(newName));
}

// The statement may change anything, so what waits is written before it, readers let go, and
// afterwards everything remembered is treated as old: open tables, the state, whose rows are in
// the transaction, and the schema.
void GeoPackageStore::execute(std::wstring_view sql) {
  const auto lock = turn();
  settle();
  stopReaders();
  database_.keepManyPages();
  database_.run(toUtf8(sql));
  for (const auto& table : openTables()) table->hasChanged();
  isAlone_ = false;  // the statement may have begun a transaction of its own, or ended one
  database_.forgetState();
  written_.clear();
  touchSchema();
}

void GeoPackageStore::compact() {
  const auto lock = turn();
  // SQLite cannot VACUUM within a transaction. This ends the one that began by itself; if one is
  // still open afterwards, somebody is editing.
  flush();
  stopReaders();
  if (database_.inTransaction())
    throw Failure{E_UNEXPECTED, L"A geodatabase that is edited cannot be compacted."};
  // With a write-ahead log the compacted pages may still stand in the log. The checkpoint brings
  // them into the file and cuts the log to nothing.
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

// A file that stands alone may be replaced by one that looks the same at first; a folder is another one then.
bool GeoPackageStore::rest() {
  const auto lock = database_.guard();
  if (!OneState::isKept()) leaveState();
  // While a transaction is open or the file is no longer in place, nothing is closed.
  if (depth_ > 0 || database_.inTransaction() || !isInPlace()) return false;
  locks_.closeUnused();
  for (const auto& [name, open] : tables_)
    if (const auto table = open.lock()) table->rest();
  database_.rest();
  // True for a folder such as "city.gdb" with the file inside, false where path and file are the
  // same.
  return path_ != database_.file();
}

namespace {
// What it leads to stays.
void removeLink(const std::wstring& link, const std::wstring& database) {
  // Only when the link leads straight to the database do the locks stand beside it. Otherwise
  // their name is made from the file's own path, and they stay with it.
  if (link == database) DeleteFileW(link + L"-lock");
  if (!DeleteFileW(link))
    throw Failure{lastErrorCode(), L"'" + link + L"' cannot be deleted: " + errorText(lastError())};
}
}  // namespace

void GeoPackageStore::removeAll() {
  const auto lock = database_.guard();
  if (type_ == qiroInMemoryWorkspace) {
    // Relationships go with their tables and members with their feature dataset, so removing the
    // others empties the workspace.
    for (const DatasetInfo& dataset : datasets()) {
      if (dataset.type != qiroDTRelationshipClass && dataset.featureDataset.empty())
        remove(dataset.name, dataset.type);
    }
    return;
  }
  if (depth_ > 0) throw Failure{E_ACCESSDENIED, L"A geodatabase that is edited cannot be deleted."};
  flush();
  // Before the test of the folder, because for a link only the link goes.
  if (isLink(path_)) return removeLink(path_, database_.file());
  if (!canWriteBeside(path_))  // its data would go, and an empty folder stay
    throw Failure{E_ACCESSDENIED, L"'" + path_ + L"' cannot be deleted: its folder cannot be written."};
  { const auto writing = beginWriting(); }  // nobody else writes now
  try {
    database_.commit();
  } catch (...) {
    // A commit that fails can leave the transaction open. It is undone, and the files stay.
    if (database_.inTransaction()) database_.run("ROLLBACK");  // somebody reads
    throw;
  }
  // The folder is handed to removed_, which is declared before database_ and so ends after it,
  // when the files in it are closed.
  if (path_ != database_.file()) return removed_.take(toUtf8(path_));
  std::error_code error;
  const std::string file = toUtf8(database_.file());
  // With an error code instead of an exception: files beside the database need not exist.
  std::filesystem::remove(file, error);
  for (const wchar_t* const ending : formatOf(database_.file()).beside)
    std::filesystem::remove(file + toUtf8(ending), error);
}

bool GeoPackageStore::hasOwnTables() {
  const auto lock = database_.guard();
  return known_.hasOwnTables(database_);
}
std::string GeoPackageStore::laterColumn(const std::string& row, const std::string& column) {
  const auto lock = database_.guard();
  return known_.laterColumn(database_, row, column);
}
void GeoPackageStore::needOwnTables() {
  const auto lock = database_.guard();
  // Tables that are there but not known to be good go through the same steps as missing ones.
  if (hasOwnTables() && known_.ownTables == OwnTables::good) return;
  // The prefix picks the free function, which this member of the same name would hide.
  store::needOwnTables(database_);
  touchSchema();  // lists of the standard may have come too
  // Set after touchSchema, which makes old what was known until then.
  known_.ownTables = OwnTables::good;
}

const GeoPackageStore::ListedTable* GeoPackageStore::findListed(std::wstring_view name) {
  // A thread may take the guard again while it has it: isView, for one, calls this under its own.
  const auto lock = database_.guard();
  knownDatasets();
  return known_.find(name);
}

bool GeoPackageStore::keepsIndex(const TableInfo& info) {
  const auto lock = database_.guard();
  return known_.keepsIndex(database_, info.name, indexNameOf(info));
}

bool GeoPackageStore::isNoted(std::wstring_view table) {
  const auto lock = database_.guard();
  knownDatasets();
  // Says yes when it is not known which tables have notes; the caller then has to look.
  return !known_.noted || known_.noted->contains(String(table));
}

std::shared_ptr<SpatialIndex> GeoPackageStore::indexOf(const TableInfo& info) {
  const auto lock = database_.guard();
  // Made first because it knows the name of its R-tree. When an index for the same tree and key is
  // still in use, that one is returned and this one dropped.
  auto wanted = spatialIndexOf(database_, info);
  // Others may make the table anew with another key, while somebody still reads it by the old one.
  const std::wstring& key = info.fields[static_cast<std::size_t>(info.oid)].name;
  std::weak_ptr<SpatialIndex>& known = indexes_[wanted->rtree() + ' ' + identifier(key)];
  if (auto index = known.lock()) return index;
  known = wanted;
  return wanted;
}

}  // namespace qiro::store
