// A geodatabase on a PostgreSQL server with PostGIS.
//
// Tables are tables as all clients know them; shapes are PostGIS geometries. What the server has no place for
// (domains, subtypes, aliases, relationships, metadata) stands in tables of the schema "qiro_catalog", made
// when the first write needs them (owntables.h). Datasets are called "database.owner.name"; an owner is a
// schema of the server.
//
// Each thread that has a transaction has a connection of its own, and so has each reader outside of one:
// threads wait for each other on the server alone. Connections that nobody uses wait for the next who needs
// one.
#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <set>
#include <thread>

#include "platform/geodatabase/postgres/references.h"
#include "platform/geodatabase/postgres/serverlocks.h"
#include "platform/geodatabase/postgres/session.h"
#include "platform/geodatabase/store/rastertables.h"
#include "platform/geodatabase/store/sharedtables.h"
#include "platform/geodatabase/store/tablestates.h"

namespace qiro::store::postgres {

class ServerTable;
struct ServerSchema;

// A table, and the number that the server knows it by.
struct TableName {
  std::uint32_t id = 0;
  std::string owner;
  std::string table;
  std::string kind = "TABLE";  // as statements call it: a view is a table too

  std::string quoted() const { return identifier(owner) + "." + identifier(table); }
};

// Who has which rights on a table, as statements for another one (takename.cpp). Rights on columns come along
// where that has them.
std::string rightsOf(Connection& connection, const TableName& old, const TableName& draft,
                     bool withPolicies = true);

class ServerStore final : public WorkspaceStore,
                          public TableStates,
                          public SharedTables,
                          public RasterTables,
                          public std::enable_shared_from_this<ServerStore> {
 public:
  explicit ServerStore(ServerLogin login);
  ~ServerStore() override;

  std::wstring path() const override { return login_.path; }
  qiroWorkspaceType type() const override { return qiroRemoteDatabaseWorkspace; }
  CLSID factory() const override { return login_.factory; }
  const ServerInfo* server() const override { return &info_; }
  std::wstring identity() const override { return identity_; }

  NameRules nameRules() const override;

  std::vector<DatasetInfo> datasets() override;
  std::vector<DatasetInfo> datasetsNamed(std::wstring_view name) override;
  std::shared_ptr<TableStore> openTable(std::wstring_view name) override;
  void testNewName(std::wstring_view name) override;
  bool isNameTaken(std::wstring_view name) override;
  bool isView(std::wstring_view name) override;
  std::wstring readerOf(std::wstring_view name) override;
  bool isBeingChanged(std::wstring_view name) override;
  void createTable(const TableInfo& info) override;
  void createFeatureDataset(std::wstring_view name, ISpatialReference* reference) override;
  ComPtr<ISpatialReference> featureDatasetReference(std::wstring_view name) override;
  void remove(std::wstring_view name, qiroDatasetType type) override;
  void rename(std::wstring_view name, qiroDatasetType type, std::wstring_view newName) override;

  void takePlace(std::wstring_view draft, std::wstring_view name, std::wstring_view aside) override;
  void takeName(std::wstring_view draft, std::wstring_view name) override;
  void testReplacing(std::wstring_view name, std::wstring_view draft) override;
  std::shared_ptr<void> nameDraft(std::wstring_view draft, std::wstring_view name) override;

  std::vector<ComPtr<IDomain>> domains(std::wstring_view name) override;
  std::int32_t putDomain(IDomain* domain, bool replace) override;
  void deleteDomain(std::wstring_view name) override;

  std::vector<RelationshipInfo> relationships() override;
  void createRelationship(const RelationshipInfo& relationship) override;
  std::vector<KeptObject> keptObjects(std::wstring_view kind) override;
  void keepObject(std::wstring_view kind, const KeptObject& object) override;
  std::string stateOf(std::wstring_view table) override;

  std::vector<LockInfo> locks(std::wstring_view table) override;
  void lock(std::wstring_view table, bool exclusive) override;
  ServerLocks& schemaLocks() { return locks_; }
  bool claim(std::wstring_view name) override { return locks_.claim(name); }
  void releaseClaim(std::wstring_view name) override { locks_.release(name); }
  bool isClaimed(std::wstring_view name) override { return locks_.isClaimed(name); }

  std::wstring metadata(std::wstring_view dataset) override;
  void putMetadata(std::wstring_view dataset, std::wstring_view xml) override;
  std::vector<Note> notes(std::wstring_view table) override;
  void keepNotes(std::wstring_view table, std::vector<Note>& notes) override;

  std::wstring flawForRasters() override;
  TiledRaster describeRaster(std::wstring_view name) override;
  void readTiles(const TiledRaster& raster, std::size_t band, const WKSEnvelope& place,
                 const std::function<void(std::string_view tile)>& take) override;
  void createRaster(std::wstring_view name, ISpatialReference* reference, const NextTile& next) override;
  void createOverview(const TiledRaster& raster, std::int32_t factor, const NextTile& next) override;
  void removeOverviews(const TiledRaster& raster) override;
  void hideRaster(std::wstring_view name) override;
  std::vector<std::wstring> hiddenRasters() override;
  std::string keptBeside(const TiledRaster& raster) override;
  void keepBeside(std::wstring_view name, const std::string& bytes) override;

  bool hasTransactions() const override { return true; }
  void begin() override;
  void commit() override;
  void rollback() override;
  int depth() const override;
  bool rest() override;
  bool isInPlace() const override;
  void execute(std::wstring_view sql) override;
  void compact() override;

  // The connection of this thread's transaction; else a free one, the caller's for as long as he holds it.
  std::shared_ptr<Session> session();
  // The same for writing, in a transaction that begins by itself.
  std::shared_ptr<Session> writing();
  void flush();
  // Steps that read a table. Who changes it meanwhile is waited for once, and not by each question that follows.
  void reading(const TableName& table, const std::function<void()>& steps);
  // Another number when rows that this thread has locked may be free by now; 0 outside of a transaction.
  std::uint64_t lockPeriod() const;
  // A change of schema, done as a whole or not at all.
  void change(const std::function<void(Connection&)>& steps);
  // A table that this program has just made gets its indexes behind its first rows, when these are many.
  void postponeIndexes(Session& session, const TableName& table);
  // The same table has a column for what its class should hold, and others may bring curves: then it becomes
  // one for any shapes. Answers whether it is one now.
  bool takeAnyShapes(Session& session, const ServerSchema& schema);
  // Before a table changes, this thread's readers let go of it; the server waits for those of others.
  void enter(OpenRows& rows);
  void leave(OpenRows& rows);
  void stopReaders(std::uint32_t table);

  std::wstring fullName(std::string_view owner, std::string_view name) const;
  // A name may mean a draft to this process (standins.h): then the old table is hidden, and no list shows it.
  bool isHidden(std::string_view owner, std::string_view name) const;
  // Finds a table by its full name or the end of it; letter case decides only between several.
  std::optional<TableName> findTable(Connection& connection, std::wstring_view name) const;
  TableName tableNamed(Connection& connection, std::wstring_view name) const;  // throws when missing
  // When it is gone, the one that has its name by now.
  TableName tableNumbered(Connection& connection, std::uint32_t id, std::wstring_view name = {}) const;
  // What the server would call a new dataset, with its owner; throws when it has no room for the name.
  TableName checkedName(Connection& connection, std::wstring_view name) const;
  // The name of a dataset that is about to be made; throws when it is taken.
  TableName newName(Connection& connection, std::wstring_view name) const;
  // Null for an empty name; throws when missing.
  Parameter featureDatasetId(Connection& connection, std::wstring_view name) const;
  std::wstring featureDatasetNumbered(Connection& connection,
                                      std::int32_t id) const;  // empty for none
  // The column that will be the key of a table which this thread's transaction has made; empty for others.
  std::string awaitedKey(std::uint32_t table) const;
  References& references() { return references_; }
  // Counts up when this program may have changed a schema.
  std::uint64_t generation() const { return generation_; }

 private:
  class Turn;

  // The same as long as no name means a draft.
  std::wstring fullNameOnServer(std::string_view owner, std::string_view name) const;
  std::optional<TableName> findOnServer(Connection& connection, std::wstring_view name) const;
  TableName placeFor(Connection& connection, std::wstring_view name) const;

  std::shared_ptr<Session> ownSession() const;         // of this thread's transaction, else null
  void keep(const std::shared_ptr<Session>& session);  // for this thread, while its transaction is open
  std::unique_ptr<Session> takeFree();                 // null for none
  void giveBack(std::unique_ptr<Session> session);
  // Of all tables and whatever else there is, or of those that are called like one of some names.
  struct Called {
    std::vector<std::string> names;
    bool isInAnyCase = false;  // the names are in small letters
  };
  std::vector<DatasetInfo> readDatasets(Connection& connection, const Called* called = nullptr) const;
  Parameter relationshipId(Connection& connection, std::wstring_view name) const;
  std::vector<std::uint32_t> attachmentsOf(Connection& connection, std::uint32_t table) const;
  std::shared_ptr<ServerTable> openTable(std::uint32_t id) const;  // null where nobody has it open
  void unfollowTables();
  TiledRaster describeRaster(Connection& connection, const TableName& table);
  // A new table of tiles, with the constraints that tell what they have in common.
  TableName writeTiles(Connection& connection, const TableName& table, std::int32_t srid,
                       const NextTile& next) const;
  TableName hold(Connection& connection, std::wstring_view name,
                 const char* mode);                                        // until the transaction ends
  std::shared_ptr<const ServerSchema> awaitedFor(const TableName& draft);  // null where it is for none
  void refuseReplacing(Connection& connection, const TableName& table) const;
  void refuseReferred(Connection& connection, const TableName& table) const;
  void takeName(Connection& connection, const TableName& next, std::wstring_view name,
                std::wstring_view aside);
  std::optional<TableName> exchangeRows(Connection& connection, const TableName& next,
                                        std::wstring_view name);
  // Attachments, metadata and relationships of a new table become those of the one that has its rows.
  void takeBelongings(Connection& connection, const ServerSchema& old, const ServerSchema& made);
  // Attachments have the owner and the rights of the rows that they belong to.
  void shareWithRows(Connection& connection, const TableName& table);
  void renameAttachments(Connection& connection, const TableName& table, const std::string& newName);
  void dropAttachments(Connection& connection, const TableName& table);
  void dropTable(Connection& connection, const TableName& table, std::wstring_view name);
  void renameTable(Connection& connection, const TableName& table, const std::string& newName);

  const ServerLogin login_;
  const std::string connectionFile_;  // which one it was, and when it was written
  ServerInfo info_;
  std::wstring identity_;
  ServerLocks locks_;
  References references_;
  std::atomic<std::uint64_t> generation_ = 1;
  std::atomic<bool> hasCleared_ = false;  // notes of dropped tables, since it was opened
  mutable std::mutex mutex_;              // for what follows
  std::vector<std::unique_ptr<Session>> free_;
  std::map<std::thread::id, std::shared_ptr<Session>> sessions_;
  std::vector<OpenRows*> readers_;
  std::set<std::uint32_t> made_;               // tables that were made here
  std::set<std::uint32_t> awaitedInVain_;      // others were changing them
  std::map<std::uint32_t, NewIndexes> empty_;  // those of them that nobody has written to
  std::map<std::uint32_t, std::weak_ptr<ServerTable>> tables_;
  // Tables that drafts are for, until these are made.
  std::map<std::string, std::shared_ptr<const ServerSchema>> awaited_;
};

}  // namespace qiro::store::postgres
