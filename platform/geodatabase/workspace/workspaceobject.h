// A workspace of any kind: the datasets of a store as objects, edit sessions, domains, names.
//
// Kinds without a database do not answer what only databases can do (SQL syntax, domains, edits).
#pragma once

#include <atomic>
#include <map>

#include "platform/com/valueobject.h"
#include "platform/geodatabase/annotation.h"
#include "platform/geodatabase/connection.h"
#include "platform/geodatabase/sqlsyntax.h"
#include "platform/geodatabase/store/rowstore.h"
#include "platform/geodatabase/table/eventtable.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geodatabase/workspace/opentransactions.h"
#include "platform/geodatabase/workspace/sharedobject.h"
#include "platform/geodatabase/workspace/workspacepart.h"

namespace qiro {

class Changes;
class TableObject;

// Who finds a workspace that is open already: all threads, or the one that has opened it.
enum class SharedBy { all, thread };

class WorkspaceObject final
    : public SharedObject<IWorkspace, IFeatureWorkspace, IDataset, IWorkspaceEdit, IWorkspaceTransaction,
                          IWorkspaceTransactionOptions, IWorkspaceDomains, IWorkspaceProperties,
                          IDatabaseCompact, ISQLSyntax, IWorkspaceNames, INewTableNames,
                          IFeatureDatasetMemberNames, ISpatialIndexWorkspace, IFileGeodatabaseWorkspace,
                          IWorkspacePath, ISchemaLock, IAnnotationWorkspace, IWorkspaceExtensionManager,
                          IWorkspaceKeptProperties, IWorkspaceClaims, IDatabaseConnectionInfo,
                          IDatabaseUserInfo, IDatabaseWorkspace, IWorkspaceQualifier> {
 public:
  // Under which it is found while it is open: a path or the like, and the thread that has opened it; 0 for what all share.
  using Key = std::pair<std::wstring, ThreadNumber>;

  explicit WorkspaceObject(std::shared_ptr<store::WorkspaceStore> store);
  ~WorkspaceObject() override;

  HRESULT QueryInterface(REFIID id, void** out) override;

  store::WorkspaceStore& store() { return *store_; }
  ComPtr<TableObject> openTable(std::wstring_view name);  // throws when missing
  // The rows of a table as points. One object for all who make the same ones.
  ComPtr<TableObject> openEvents(TableObject& table, const store::CoordinateFields& fields,
                                 const ComPtr<ISpatialReference>& reference,
                                 std::function<ComPtr<IName>()> makeName);
  ComPtr<IDataset> openDataset(const store::DatasetInfo& dataset);
  // The same for who renames or deletes it: a raster may be damaged, or closed to this user.
  ComPtr<IDataset> openUnseen(const store::DatasetInfo& dataset);
  ComPtr<IDatasetName> nameOf(const store::DatasetInfo& dataset);
  ComPtr<ITable> createTable(const wchar_t* name, IFields* fields, IUID* rowClass, IUID* extensionClass,
                             qiroFeatureType type, const wchar_t* shapeField,
                             std::wstring_view featureDataset);
  std::vector<store::DatasetInfo> allDatasets();
  // Those that a name means, the closest first; on servers the owner may be missing.
  std::vector<store::DatasetInfo> datasetsNamed(std::wstring_view name);
  std::unique_ptr<TablePart> partOf(TableObject& table) { return part_ ? part_->partOf(table) : nullptr; }
  // Why it keeps no rasters, in words for users; empty where it does.
  std::wstring flawForRasters() const {
    return part_ ? part_->flaw() : L"'" + store_->path() + L"' keeps no rasters.";
  }
  bool takesRasterCatalogs() const { return part_ && part_->takesRasterCatalogs(); }
  std::optional<std::int64_t> catalogItem(std::wstring_view name) {
    return part_ ? part_->catalogItem(name) : std::nullopt;
  }
  std::unique_ptr<store::AsideDataset> setAside(const store::DatasetInfo& dataset);  // of a folder
  std::unique_ptr<store::AsideDataset> awaitNew(std::wstring_view name) {
    return part_ ? part_->awaitNew(name) : store_->awaitNew(name);
  }
  // Of a dataset that is no table: see WorkspacePart::stateOf.
  std::string stateOfPart(std::wstring_view name) { return part_ ? part_->stateOf(name) : std::string(); }
  void endAbandonedParts(Tidying tidying) {
    if (part_) part_->endAbandoned(tidying);
  }
  void removeTables(std::wstring_view name, qiroDatasetType type);  // with all that belongs to their rows
  // The datasets of a type (qiroDTAny for all) at the root, or in a feature dataset.
  std::vector<store::DatasetInfo> datasets(qiroDatasetType type, std::wstring_view featureDataset = {});
  void tableGone(TableObject* table);
  void tableRenamed(TableObject* table);
  // See WorkspaceStore::takePlace. Who has one of the tables open keeps it.
  void takePlace(const std::wstring& draft, const std::wstring& name, const std::wstring& aside);
  // A transaction that ends by `endOwned` alone. It fails when what is to be kept was undone before, with an outer one.
  std::shared_ptr<OpenTransaction> beginOwned();
  void endOwned(OpenTransaction& owned, bool keep);
  // What this thread changes now belongs to it; null for no transaction.
  std::shared_ptr<Changes> openChanges();
  // One that another thread has opened for itself: it may write there just now.
  bool isOfOtherThread() const { return key_.second != 0 && key_.second != workingThread(); }
  // The open table of a name, which is found under it no more: another one may take the name.
  ComPtr<TableObject> letGoOfTable(std::wstring_view name);

  // IWorkspace
  HRESULT get_PathName(BSTR* path) override;
  HRESULT get_Type(qiroWorkspaceType* type) override { return answerValue(store_->type(), type); }
  HRESULT get_WorkspaceFactory(IWorkspaceFactory** factory) override;
  HRESULT get_ConnectionProperties(IPropertySet** properties) override;
  HRESULT get_Datasets(qiroDatasetType type, IEnumDataset** datasets) override;
  HRESULT get_DatasetNames(qiroDatasetType type, IEnumDatasetName** names) override;
  HRESULT IsDirectory(VARIANT_BOOL* directory) override;
  HRESULT Exists(VARIANT_BOOL* exists) override;
  HRESULT ExecuteSQL(const wchar_t* statement) override;

  // IFeatureWorkspace
  HRESULT OpenTable(const wchar_t* name, ITable** table) override;
  HRESULT OpenFeatureClass(const wchar_t* name, IFeatureClass** featureClass) override;
  HRESULT OpenFeatureDataset(const wchar_t* name, IFeatureDataset** dataset) override;
  HRESULT OpenRelationshipClass(const wchar_t* name, IRelationshipClass** relationship) override;
  HRESULT CreateTable(const wchar_t* name, IFields* fields, IUID* rowClass, IUID* extensionClass,
                      const wchar_t* keyword, ITable** table) override;
  HRESULT CreateFeatureClass(const wchar_t* name, IFields* fields, IUID* rowClass, IUID* extensionClass,
                             qiroFeatureType type, const wchar_t* shapeField, const wchar_t* keyword,
                             IFeatureClass** featureClass) override;
  HRESULT CreateFeatureDataset(const wchar_t* name, ISpatialReference* reference,
                               IFeatureDataset** dataset) override;
  HRESULT CreateRelationshipClass(const wchar_t* name, IObjectClass* origin, IObjectClass* destination,
                                  const wchar_t* forwardLabel, const wchar_t* backwardLabel,
                                  std::int32_t cardinality, const wchar_t* primaryKey,
                                  const wchar_t* foreignKey, IRelationshipClass** relationship) override;

  // IAnnotationWorkspace
  HRESULT CreateAnnotationClass(const wchar_t* name, IFields* fields, IUID* rowClass, IUID* extensionClass,
                                const wchar_t* shapeField, const wchar_t* keyword, IFeatureDataset* dataset,
                                IFeatureClass* linked, IUnknown* annotationClasses, IUnknown* referenceScale,
                                IUnknown* symbols, VARIANT_BOOL requireSymbolFromTable,
                                IFeatureClass** annotationClass) override;

  // IWorkspaceExtensionManager, IWorkspaceKeptProperties
  HRESULT get_ExtensionCount(std::int32_t* count) override;
  HRESULT get_Extension(std::int32_t index, IUnknown** extension) override;
  HRESULT FindExtension(IUID* classId, IUnknown** extension) override;
  HRESULT GetNames(const wchar_t* kind, const wchar_t* table, IStringArray** names) override;
  HRESULT GetProperties(const wchar_t* kind, const wchar_t* name, IPropertySet** properties,
                        BSTR* table) override;
  HRESULT PutProperties(const wchar_t* kind, const wchar_t* name, const wchar_t* table,
                        IPropertySet* properties) override;

  // IWorkspaceClaims
  HRESULT Claim(const wchar_t* name, VARIANT_BOOL* claimed) override;
  HRESULT EndClaim(const wchar_t* name) override;
  HRESULT IsClaimed(const wchar_t* name, VARIANT_BOOL* claimed) override;

  // IDataset
  HRESULT get_Name(BSTR* name) override { return get_PathName(name); }
  HRESULT get_BrowseName(BSTR* name) override;
  HRESULT put_BrowseName(const wchar_t* name) override;
  HRESULT get_FullName(IName** name) override;
  HRESULT get_Type(qiroDatasetType* type) override { return answerValue(qiroDTContainer, type); }
  HRESULT get_Category(BSTR* category) override;
  HRESULT get_Workspace(IWorkspace** workspace) override;
  HRESULT get_Subsets(IEnumDataset** subsets) override { return get_Datasets(qiroDTAny, subsets); }
  HRESULT CanCopy(VARIANT_BOOL* can) override { return answerBool(true, can); }
  HRESULT CanDelete(VARIANT_BOOL* can) override { return answerBool(true, can); }
  HRESULT CanRename(VARIANT_BOOL* can) override { return answerBool(false, can); }
  HRESULT Copy(const wchar_t* name, IWorkspace* workspace, IDataset** copy) override;
  HRESULT Delete() override;
  HRESULT Rename(const wchar_t* name) override;

  // IWorkspaceEdit
  HRESULT StartEditing(VARIANT_BOOL withUndoRedo) override;
  HRESULT StopEditing(VARIANT_BOOL saveEdits) override;
  HRESULT IsBeingEdited(VARIANT_BOOL* editing) override { return answerBool(!!edits().session, editing); }
  HRESULT HasEdits(VARIANT_BOOL* has) override { return answerBool(edits().session && edits().areKept, has); }
  HRESULT StartEditOperation() override;
  HRESULT StopEditOperation() override;
  HRESULT AbortEditOperation() override;
  HRESULT IsInEditOperation(VARIANT_BOOL* inOperation) override {
    return answerBool(!!edits().operation, inOperation);
  }

  // IWorkspaceTransaction and its options
  HRESULT StartTransaction() override;
  HRESULT CommitTransaction() override;
  HRESULT AbortTransaction() override;
  HRESULT get_InTransaction(VARIANT_BOOL* inside) override {
    return answerBool(store_->depth() > 0 && !store_->isWrittenOver(), inside);
  }
  HRESULT get_AutoCommitInterval(std::int32_t* rows) override {
    return answerValue(autoCommit_.load(), rows);
  }
  HRESULT put_AutoCommitInterval(std::int32_t rows) override;

  // IWorkspaceDomains
  HRESULT get_Domains(IEnumDomain** domains) override;
  HRESULT get_DomainByName(const wchar_t* name, IDomain** domain) override;
  HRESULT AddDomain(IDomain* domain, std::int32_t* id) override;
  HRESULT AlterDomain(IDomain* domain) override;
  HRESULT DeleteDomain(const wchar_t* name) override;

  // IWorkspaceProperties, IDatabaseCompact
  HRESULT get_Property(qiroWorkspacePropertyGroup group, std::int32_t type,
                       IWorkspaceProperty** property) override;
  HRESULT CanCompact(VARIANT_BOOL* can) override { return answerBool(store_->isDatabase(), can); }
  HRESULT Compact() override;

  // ISQLSyntax
  HRESULT ParseTableName(const wchar_t* full, BSTR* database, BSTR* owner, BSTR* table) override;
  HRESULT ParseColumnName(const wchar_t* full, BSTR* database, BSTR* owner, BSTR* table,
                          BSTR* column) override;
  HRESULT QualifyTableName(const wchar_t* database, const wchar_t* owner, const wchar_t* table,
                           BSTR* full) override;
  HRESULT QualifyColumnName(const wchar_t* table, const wchar_t* column, BSTR* full) override;
  HRESULT GetFunctionName(qiroSQLFunctionName function, BSTR* name) override;
  HRESULT GetSpecialCharacter(qiroSQLSpecialCharacters character, BSTR* text) override;
  HRESULT GetInvalidCharacters(BSTR* characters) override;
  HRESULT GetInvalidStartingCharacters(BSTR* characters) override;
  HRESULT GetStringComparisonCase(VARIANT_BOOL* caseSensitive) override {
    return answerBool(true, caseSensitive);
  }

  // IDatabaseConnectionInfo, IDatabaseUserInfo, IWorkspaceQualifier: of servers
  HRESULT get_ConnectedDatabase(BSTR* database) override;
  HRESULT get_ConnectedUser(BSTR* user) override;
  HRESULT get_DbmsKind(std::int32_t* kind) override;
  HRESULT get_Qualifier(BSTR* text) override;

  // IWorkspaceNames and the like
  HRESULT NameExists(qiroDatasetType type, const wchar_t* name, VARIANT_BOOL* exists) override;
  HRESULT FindNames(const wchar_t* container, const wchar_t* name, IEnumName** names) override;
  HRESULT GetName(qiroDatasetType type, const wchar_t* name, IDatasetName** found) override;
  HRESULT DeleteByName(IDatasetName* name) override;
  HRESULT TestNewName(const wchar_t* name) override;
  HRESULT ChangeSchemaLock(qiroSchemaLock lock) override;
  HRESULT GetCurrentSchemaLocks(IEnumSchemaLockInfo** locks) override;
  HRESULT get_MemberNames(IDatasetName* dataset, IEnumDatasetName** names) override;

 protected:
  bool QueryExtra(REFIID id, void** out) override;

 private:
  friend ComPtr<IWorkspace> openWorkspace(std::wstring_view key,
                                          const std::function<std::shared_ptr<store::WorkspaceStore>()>& open,
                                          std::wstring_view path, SharedBy sharedBy);
  friend void forgetWorkspace(IWorkspace& workspace);

  static ComPtr<WorkspaceObject> findOpen(const Key& key);
  static ComPtr<WorkspaceObject> findOpen(const Key& key, std::wstring_view path);
  void leaveList() override;
  ComPtr<TableObject> findOpenTable(std::wstring_view name);
  ComPtr<TableObject> listTable(const std::wstring& name, const ComPtr<TableObject>& table);
  void refuseOtherCase(const std::wstring& name);
  ThreadNumber transactingThread() const;
  OpenTransactions::Edits& edits() { return transactions_.edits(transactingThread()); }
  std::shared_ptr<OpenTransaction> begin(bool isOwned = false);
  void commit();
  void rollback();
  void refuseOwned();
  void endInnermost(bool keep);

  std::shared_ptr<store::WorkspaceStore> store_;
  Key key_;
  std::recursive_mutex opening_;                              // of tables: each exists once
  std::wstring otherPath_;                                    // a link that it was opened by, too
  std::map<std::wstring, TableObject*, std::less<>> tables_;  // by the names that the store gives them
  std::atomic<std::int32_t> autoCommit_ = 1000;               // threads share the workspace
  OpenTransactions transactions_;
  std::unique_ptr<WorkspacePart> part_;
};

// The workspace that is open under the key, or a new one around the store that `open` makes. `path`: of
// files.
ComPtr<IWorkspace> openWorkspace(std::wstring_view key,
                                 const std::function<std::shared_ptr<store::WorkspaceStore>()>& open,
                                 std::wstring_view path = {}, SharedBy sharedBy = SharedBy::all);

// The key of a path: the same for all ways to write it.
std::wstring workspaceKey(std::wstring_view path);

// Whether somebody holds the workspace of a path.
bool isWorkspaceOpen(std::wstring_view path);

// Who opens the same path again gets a new workspace; those who hold the old one keep it.
void forgetWorkspace(std::wstring_view path);
void forgetWorkspace(IWorkspace& workspace);

}  // namespace qiro
