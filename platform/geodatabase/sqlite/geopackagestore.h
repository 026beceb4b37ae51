// A geodatabase in a GeoPackage file: the store behind .gdb folders, .geodatabase and .gpkg files and
// the workspace in memory.
//
// What GeoPackage knows stands where GeoPackage says. What it has no place for stands in tables named
// qiro_…, made when first needed; files of other programs stay as they are until something is written.
#pragma once

#include <map>

#include "platform/geodatabase/sqlite/database.h"
#include "platform/geodatabase/sqlite/schemalocks.h"
#include "platform/geodatabase/store/shapes.h"
#include "platform/text/string.h"

namespace qiro::store {

class GeoPackageTable;

class GeoPackageStore final : public WorkspaceStore, public std::enable_shared_from_this<GeoPackageStore> {
 public:
  // `path` is what callers call the workspace, `file` the file in it.
  GeoPackageStore(std::wstring path, std::wstring file, Database::Mode mode, CLSID factory);
  ~GeoPackageStore() override;

  std::wstring path() const override { return path_; }
  qiroWorkspaceType type() const override { return type_; }
  CLSID factory() const override { return factory_; }
  bool canWrite() const override { return !database_.readOnly(); }
  Database& database() { return database_; }

  std::vector<DatasetInfo> datasets() override;
  std::shared_ptr<TableStore> openTable(std::wstring_view name) override;
  void createTable(const TableInfo& info) override;
  void createFeatureDataset(std::wstring_view name, ISpatialReference* reference) override;
  ComPtr<ISpatialReference> featureDatasetReference(std::wstring_view name) override;
  void remove(std::wstring_view name, qiroDatasetType type) override;
  void rename(std::wstring_view name, qiroDatasetType type, std::wstring_view newName) override;

  std::vector<ComPtr<IDomain>> domains() override;
  void putDomain(IDomain* domain, bool replace) override;
  void deleteDomain(std::wstring_view name) override;

  std::vector<RelationshipInfo> relationships() override;
  void createRelationship(const RelationshipInfo& relationship) override;
  std::vector<KeptObject> keptObjects(std::wstring_view kind) override;
  void keepObject(std::wstring_view kind, const KeptObject& object) override;
  std::vector<LockInfo> locks(std::wstring_view table) override { return locks_.holders(table); }
  void lock(std::wstring_view table, bool exclusive) override;
  SchemaLocks& schemaLocks() { return locks_; }

  std::wstring metadata(std::wstring_view dataset) override;
  void putMetadata(std::wstring_view dataset, std::wstring_view xml) override;

  bool hasTransactions() const override { return true; }
  void begin() override;
  void commit() override;
  void rollback() override;
  int depth() const override { return depth_; }
  void execute(std::wstring_view sql) override;
  void compact() override;
  void removeAll() override;

  // Writes of cursors run in a transaction that begins by itself and is kept by flush.
  void beginWriting();
  void flush();
  // A change of schema or of several rows that is done as a whole or not at all.
  void change(const std::function<void()>& steps);

  // Counts up when tables may have changed; what was read about them before is stale.
  std::uint64_t generation() const { return generation_; }
  void touchSchema() { ++generation_; }

  // Tables that are being loaded without their spatial index; settled before anything reads it.
  void settle();
  void enlist(GeoPackageTable* table);
  void delist(GeoPackageTable* table);

  // Makes sure that the tables for what GeoPackage has no place for are there.
  void needOwnTables();
  bool hasOwnTables();

  std::int32_t referenceId(ISpatialReference* reference);  // registers it when new
  ComPtr<ISpatialReference> reference(std::int32_t id);

 private:
  void refuseLostTransaction();
  std::optional<RelationshipInfo> attachmentsOf(std::wstring_view table);

  std::wstring path_;
  CLSID factory_;
  qiroWorkspaceType type_;
  Database database_;
  SchemaLocks locks_;
  int depth_ = 0;
  std::uint64_t generation_ = 1;
  std::vector<GeoPackageTable*> loading_;
  std::map<std::int32_t, ComPtr<ISpatialReference>> references_;
  std::map<String, std::weak_ptr<GeoPackageTable>, LessNoCase> tables_;
};

}  // namespace qiro::store
