// A geodatabase in a GeoPackage file: the store behind .gdb folders, .geodatabase and .gpkg files and
// the workspace in memory.
//
// What GeoPackage knows stands where GeoPackage says. What it has no place for stands in tables named
// qiro_…, made when first needed; files of other programs stay as they are until something is written.
//
// A store belongs to the thread that has opened it: others open the file for themselves, and see what is committed. What lies
// in memory they share, and so do those to whom a thread hands its objects. There a transaction belongs to the thread
// that began it: others see its rows, and wait for its end when they want to write.
#pragma once

#include <algorithm>
#include <chrono>
#include <map>
#include <set>

#include "platform/geodatabase/sqlite/database.h"
#include "platform/geodatabase/sqlite/givenids.h"
#include "platform/geodatabase/sqlite/knownfile.h"
#include "platform/geodatabase/sqlite/pending.h"
#include "platform/geodatabase/sqlite/schemalocks.h"
#include "platform/geodatabase/store/domainnames.h"
#include "platform/geodatabase/store/keptcells.h"
#include "platform/geodatabase/store/replacednames.h"
#include "platform/geodatabase/store/shapes.h"
#include "platform/geodatabase/store/tablestates.h"
#include "platform/os/forks.h"
#include "platform/os/removedfolder.h"
#include "platform/os/watch.h"
#include "platform/os/workingthread.h"
#include "platform/text/string.h"

namespace qiro::store {

class GeoPackageTable;
class SpatialIndex;
struct TableSchema;

// A reader whose statement holds the state of the file that it began with. Nobody can begin to write while
// that is not the newest one, and no table can go: then readers let go of it and read on by ids.
class OpenReader {
 public:
  virtual void letGo() noexcept = 0;  // what writes, or undoes what was written, cannot fail for a reader
  bool holds() const { return holds_ && !isParents(); }
  bool isOfThisThread() const { return thread_ == workingThread() && !isParents(); }
  // Another thread's, too, may let go while its caller works on a row. Who holds the connection asks.
  bool canLetGo() const { return isOfThisThread() || (rests_ && !isParents()); }
  void askToLetGo() { asked_ = true; }  // for one that cannot now: it does so at its next row
  // It would come to rows that its own thread writes to other tables, and perhaps to no end.
  bool seesAllWritten() const { return isOfView_ && holds() && isOfThisThread(); }

 protected:
  ~OpenReader() = default;
  bool isParents() const {
    return forks_ != forksSoFar();
  }  // and stands in a file that this process has not opened
  const unsigned forks_ = forksSoFar();
  std::atomic<ThreadNumber> thread_ = workingThread();
  std::atomic<bool> holds_ = false;
  std::atomic<bool> asked_ = false;
  std::atomic<bool> rests_ = false;  // its caller has a copy of the row
  bool isOfView_ = false;
};

// Some files have a column more, for newer texts, and "undefined" in the other one where the older texts have no
// words. Where it is missing, its name is that of the nothing around the table.
inline constexpr const char* kReferenceColumns =
    "s.srs_name, s.organization, s.organization_coordsys_id, coalesce(nullif(nullif((SELECT (SELECT "
    "definition_12_063 FROM gpkg_spatial_ref_sys WHERE srs_id = s.srs_id) FROM (SELECT NULL AS "
    "definition_12_063)), 'undefined'), ''), s.definition)";

struct DomainRecord;

class GeoPackageStore final : public WorkspaceStore,
                              public TableStates,
                              public ReplacedNames,
                              public DomainNames,
                              public Watched,
                              public std::enable_shared_from_this<GeoPackageStore> {
 public:
  // `path` is what callers call the workspace, `file` the file in it.
  GeoPackageStore(std::wstring path, std::wstring file, Database::Mode mode, CLSID factory);
  ~GeoPackageStore() override;

  std::wstring path() const override { return path_; }
  qiroWorkspaceType type() const override { return type_; }
  CLSID factory() const override { return factory_; }
  bool canWrite() const override;
  NameRules nameRules() const override;
  Database& database() { return database_; }

  std::vector<DatasetInfo> datasets() override;
  std::vector<DatasetInfo> datasetsNamed(std::wstring_view name) override;
  std::shared_ptr<TableStore> openTable(std::wstring_view name) override;
  void testNewName(std::wstring_view name) override;
  bool isNameTaken(std::wstring_view name) override;
  bool isView(std::wstring_view name) override;
  bool isReplaced(std::wstring_view name) override;
  void createTable(const TableInfo& info) override;
  bool delayIndexes(bool late) override { return std::exchange(delaysIndexes_, late); }
  std::set<std::wstring> withoutIndex() override;
  void makeIndexes(const std::set<std::wstring>& others) override;
  bool delaysIndexes() const override { return delaysIndexes_; }
  bool makesIndexLater(const TableInfo& info);  // of a new table
  void createFeatureDataset(std::wstring_view name, ISpatialReference* reference) override;
  ComPtr<ISpatialReference> featureDatasetReference(std::wstring_view name) override;
  void remove(std::wstring_view name, qiroDatasetType type) override;
  void rename(std::wstring_view name, qiroDatasetType type, std::wstring_view newName) override;

  std::vector<ComPtr<IDomain>> domains(std::wstring_view name) override;
  // For a column that names this rule, which stands for the domain there; null for none.
  ComPtr<IDomain> domainAt(std::wstring_view name, const std::wstring& rule);
  bool hasDomain(std::wstring_view name);
  std::int32_t putDomain(IDomain* domain, bool replace) override;
  void deleteDomain(std::wstring_view name) override;
  bool isNameOfOthers(IDomain* domain) override;

  std::vector<RelationshipInfo> relationships() override;
  void createRelationship(const RelationshipInfo& relationship) override;
  std::vector<KeptObject> keptObjects(std::wstring_view kind) override;
  void keepObject(std::wstring_view kind, const KeptObject& object) override;
  // Marks a table whose new rows get the ids of old ones. False where there is no place for that.
  bool markFilling(std::wstring_view table);
  std::int64_t markedFilling(std::wstring_view table);  // 0 for none
  bool hasTriggers() const {                            // what is written to one table may change another
    const auto lock = database_.guard();
    return known_.hasTriggers;
  }
  std::string stateOf(std::wstring_view name) override;
  std::wstring ownName(std::wstring_view name);
  // Runs the steps that change the state of a table. A state that is kept follows, if it was right.
  void changeState(std::wstring_view table, const std::function<void()>& steps);
  std::vector<LockInfo> locks(std::wstring_view table) override { return locks_.holders(table); }
  void lock(std::wstring_view table, bool exclusive) override;
  SchemaLocks& schemaLocks() { return locks_; }
  bool claim(std::wstring_view name) override;
  void releaseClaim(std::wstring_view name) override;
  bool isClaimed(std::wstring_view name) override;

  std::wstring metadata(std::wstring_view dataset) override;
  void putMetadata(std::wstring_view dataset, std::wstring_view xml) override;
  std::vector<Note> notes(std::wstring_view table) override;
  void keepNotes(std::wstring_view table, std::vector<Note>& notes) override;
  bool isNoted(std::wstring_view table);  // whether it may have notes
  void notesChanged(std::wstring_view table, bool areDocuments);

  bool hasTransactions() const override { return true; }
  void begin() override;
  void commit() override;
  void rollback() override;
  int depth() const override {
    const auto lock = database_.guard();
    return depth_;
  }
  void endsWithRun() override;
  void execute(std::wstring_view sql) override;
  void compact() override;
  void removeAll() override;

  bool rest() override;
  bool isInPlace() const override { return database_.isInPlace(); }
  bool isWrittenOver() override { return database_.isWrittenOver(); }

  // Whoever changes something holds this meanwhile, and takes it before any other lock: it waits while
  // another thread has a transaction open.
  using Lock = std::unique_lock<ConnectionLock>;
  [[nodiscard]] Lock turn();
  // The same for rows. Writes of cursors run in a transaction that begins by itself and is kept by flush.
  [[nodiscard]] Lock beginWriting();
  // For cells that may be those of a reader: when it has to let go, `kept` takes them over.
  [[nodiscard]] Lock beginWriting(std::span<const Cell>& cells, KeptCells& kept);
  void flush();
  // A change of schema or of several rows that is done as a whole or not at all.
  // `forget`: takes back what is known of the file and wrong then; by itself that is everything.
  void change(const std::function<void()>& steps, const std::function<void()>& forget = {});

  // Counts up when tables may have changed, here or in another process; what was read about them before is
  // stale.
  std::uint64_t generation();
  // The same for what tables are: within a call what was found a moment ago counts.
  std::uint64_t generationOfCall() { return database_.hasJustLooked() ? generation_ : generation(); }
  // The same without a look at the file, for who has begun to write: nobody else changes it then.
  std::uint64_t generationOfWriters() const { return generation_; }
  void touchSchema();
  // What a table is, read once for all who open it; throws when there is none.
  std::shared_ptr<const TableSchema> schemaOf(std::wstring_view table);

  // What waits to be written behind the rows.
  void settle();
  void enlist(std::shared_ptr<Pending> pending);

  void enter(OpenReader& reader);
  void leave(OpenReader& reader);
  // For one whose caller may take his time, and who holds the file meanwhile.
  void lookAfterReaders();
  // Before a table goes and before rows are undone; readers read on behind that.
  void stopReaders();
  // For a reader that is about to hold the state of the file.
  void noteState();
  // What is asked from here on is answered as the file is now, also within a loop over rows that began earlier.
  void leaveOldState();

  // Makes sure that the tables for what GeoPackage has no place for are there.
  void needOwnTables();
  bool hasOwnTables();
  std::string laterColumn(const std::string& row, const std::string& column);  // see KnownFile

  using ListedTable = KnownFile::ListedTable;
  // A table or view by its name, in whatever letter case; null where there is none. Good until the next call.
  const ListedTable* findListed(std::wstring_view name);
  bool keepsIndex(const TableInfo& info);  // see KnownFile
  // The spatial index of a table: one object for all who write, since changes may wait in it.
  std::shared_ptr<SpatialIndex> indexOf(const TableInfo& info);

  std::int32_t referenceId(ISpatialReference* reference);  // registers it when new
  ComPtr<ISpatialReference> reference(std::int32_t id);
  // The same out of a row that has the columns below from `column` on, out of gpkg_spatial_ref_sys, called s.
  ComPtr<ISpatialReference> reference(std::int32_t id, Statement& row, int column);

 private:
  ComPtr<IDomain> completed(DomainRecord&& domain, const std::wstring& rule = {});
  bool look() noexcept override;
  void learnChanges();
  void holdState();
  void leaveState();
  void beginTransaction();
  bool isOwnTurn() const;
  bool isRead() const;
  void letReadersGo();
  void undo();
  void undoBy(const std::string& statement);
  void followNames();
  std::vector<std::shared_ptr<GeoPackageTable>> openTables() const;
  void leaveLevel();
  void abandonPending();
  void refuseLostTransaction();
  void noteNewVersion();  // of the schema, by this transaction
  void noteRows();
  void refuseLostRows();
  const std::vector<DatasetInfo>& knownDatasets();
  void keepSchemaInMemory();
  void refuseTakenName(std::wstring_view name);
  bool isDeleted(std::wstring_view table);
  void forgetDeleted(std::wstring_view table);
  void needStandardLists();  // those that files of others may lack
  void renameIn(const char* list, const char* column, std::wstring_view name, std::wstring_view newName);
  void renameWithMentions(std::wstring_view name, std::wstring_view newName);  // a table
  void renameAttachments(std::wstring_view name, std::wstring_view newName);   // of a table that is renamed
  void noteReplaced(std::wstring_view name, std::wstring_view aside = {});
  void keepNames(TableInfo& info) const;
  void endReplacing();
  std::vector<std::wstring> belongingsOf(std::wstring_view table);
  std::optional<RelationshipInfo> attachmentsOf(std::wstring_view table);
  void tieAttachments(const RelationshipInfo& relationship);
  void untieAttachments(std::wstring_view table);

  std::wstring path_;
  CLSID factory_;
  qiroWorkspaceType type_;
  RemovedFolder removed_;  // ends behind what has its files open
  Database database_;
  SchemaLocks locks_;
  int depth_ = 0;       // of transactions that somebody began
  int depthOfRun_ = 0;  // of the outermost that ends with its run; 0 for none
  bool isBeginning_ = false;
  bool delaysIndexes_ = false;
  bool isAlone_ = false;     // as long as the transaction lasts: others have to wait with their changes
  ThreadNumber owner_;       // who did or is about to
  std::uint64_t turns_ = 0;  // counts what the owner does
  // Threads share the transactions that begin by themselves. Who has rows in which one, until it is kept: where one
  // thread's failure undoes it, the others hear of that.
  std::map<ThreadNumber, std::uint64_t> written_;
  std::uint64_t begun_ = 0;
  ThreadNumber lastWriter_;  // who was told of a failure
  std::uint64_t generation_ = 1;
  std::chrono::steady_clock::time_point looksSince_;
  std::vector<std::shared_ptr<Pending>> pending_;
  std::vector<OpenReader*> readers_;
  struct KnownReference {
    ReferenceText text;
    ComPtr<ISpatialReference> reference;  // null for an unknown one
  };
  std::map<std::int32_t, KnownReference> references_;
  KnownFile known_;
  // Others will see by the schema's version that this transaction has changed it.
  bool hasNewVersion_ = false;
  std::int64_t schemaBefore_ = 0;  // its version when the transaction began
  GivenIds givenIds_;
  // A table that has gone or stepped aside for a new one of its name, until that is decided (replacedtables.cpp).
  struct ReplacedTable {
    std::wstring oid, shape;               // what the columns are called
    std::wstring aside;                    // what it is called meanwhile; empty when it is gone
    std::vector<std::wstring> belongings;  // that no new table has
  };
  std::map<String, ReplacedTable, LessNoCase> replaced_;
  std::map<String, std::weak_ptr<GeoPackageTable>, LessLikeSqlite> tables_;
  std::set<String, LessLikeSqlite> askedStates_;                // of tables whose state may be kept
  std::map<std::string, std::weak_ptr<SpatialIndex>> indexes_;  // by R-trees and keys
};

}  // namespace qiro::store
