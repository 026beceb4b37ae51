// A geodatabase on a PostgreSQL server with PostGIS.
//
// Tables are tables as all clients know them; shapes are PostGIS geometries. What the server has no place for stands
// in the tables' comments (aliases, subtypes; tablecomments.h), or in tables of the schema "qiro_catalog" (domains,
// relationships, metadata), made when the first write needs them (owntables.h). Datasets are called "database.owner.name"; an owner is a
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

#include "platform/geodatabase/postgres/awaitedtables.h"
#include "platform/geodatabase/postgres/datasetnames.h"
#include "platform/geodatabase/postgres/newtables.h"
#include "platform/geodatabase/postgres/opentables.h"
#include "platform/geodatabase/postgres/references.h"
#include "platform/geodatabase/postgres/wholetables.h"
#include "platform/geodatabase/store/rastertables.h"
#include "platform/geodatabase/store/sharedtables.h"
#include "platform/geodatabase/store/tablestates.h"
#include "platform/os/workingthread.h"

namespace qiro::store::postgres {

class PlaceTaking;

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
  void remove(std::wstring_view name, qiroDatasetType type) override;
  void rename(std::wstring_view name, qiroDatasetType type, std::wstring_view newName) override;

  void takePlace(std::wstring_view draft, std::wstring_view name, std::wstring_view aside) override;
  void takeName(std::wstring_view draft, std::wstring_view name) override;
  void testReplacing(std::wstring_view name, std::wstring_view draft) override;
  std::shared_ptr<void> nameDraft(std::wstring_view draft, std::wstring_view name) override;

  // domainrecords.cpp
  std::vector<ComPtr<IDomain>> domains(std::wstring_view name) override;
  std::int32_t putDomain(IDomain* domain, bool replace) override;
  void deleteDomain(std::wstring_view name) override;

  // datasetstore.cpp
  void createFeatureDataset(std::wstring_view name, ISpatialReference* reference) override;
  ComPtr<ISpatialReference> featureDatasetReference(std::wstring_view name) override;
  std::vector<RelationshipInfo> relationships() override;
  void createRelationship(const RelationshipInfo& relationship) override;
  std::vector<KeptObject> keptObjects(std::wstring_view kind) override;
  void keepObject(std::wstring_view kind, const KeptObject& object) override;
  std::string stateOf(std::wstring_view table) override;
  std::wstring metadata(std::wstring_view dataset) override;
  void putMetadata(std::wstring_view dataset, std::wstring_view xml) override;

  std::vector<LockInfo> locks(std::wstring_view table) override;
  void lock(std::wstring_view table, bool exclusive) override;
  ServerLocks& schemaLocks() { return locks_; }
  bool claim(std::wstring_view name) override { return locks_.claim(name); }
  void releaseClaim(std::wstring_view name) override { locks_.release(name); }
  bool isClaimed(std::wstring_view name) override { return locks_.isClaimed(name); }

  // tablenotes.cpp
  std::vector<Note> notes(std::wstring_view table) override;
  void keepNotes(std::wstring_view table, std::vector<Note>& notes) override;

  // rastertables.cpp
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
  // Before a table changes, the thread's readers let go of it.
  OpenReaders& readers() { return readers_; }
  NewTables& newTables() { return new_; }
  const DatasetNames& names() const { return names_; }
  References& references() { return references_; }
  // Counts up when this program may have changed a schema.
  std::uint64_t generation() const { return generation_; }

 private:
  class Turn;

  std::optional<std::uint32_t> numberToLock(std::wstring_view name);
  std::shared_ptr<Session> ownSession() const;         // of this thread's transaction, else null
  void keep(const std::shared_ptr<Session>& session);  // for this thread, while its transaction is open
  std::unique_ptr<Session> takeFree();                 // null for none
  void giveBack(std::unique_ptr<Session> session);
  TiledRaster describeRaster(Connection& connection, const TableName& table);
  // A new table of tiles, with the constraints that tell what they have in common.
  TableName writeTiles(Connection& connection, const TableName& table, std::int32_t srid,
                       const NextTile& next) const;
  std::shared_ptr<const ServerSchema> awaitedFor(const TableName& draft);  // null where it is for none
  // Within the session's transaction.
  WholeTables wholeTables(Session& session);
  PlaceTaking placeTaking(Session& session);

  const ServerLogin login_;
  const std::string connectionFile_;  // which one it was, and when it was written
  ServerInfo info_;
  std::wstring identity_;
  DatasetNames names_;
  ServerLocks locks_;
  References references_;
  OpenTables open_;
  OpenReaders readers_;
  NewTables new_;
  AwaitedTables awaited_;
  std::atomic<std::uint64_t> generation_ = 1;
  std::atomic<bool> hasCleared_ = false;  // notes of dropped tables, since it was opened
  mutable std::mutex mutex_;              // for what follows
  std::vector<std::unique_ptr<Session>> free_;
  std::map<ThreadNumber, std::shared_ptr<Session>> sessions_;
  std::set<std::uint32_t> awaitedInVain_;  // others were changing them
};

}  // namespace qiro::store::postgres
