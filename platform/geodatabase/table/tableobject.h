// A table or feature class of any kind of workspace. Everything that is kept goes through its store;
// here stand the questions that callers ask.
//
// A table without shapes does not answer the interfaces of feature classes.
#pragma once

#include <atomic>
#include <mutex>

#include "platform/geodatabase/metadata.h"
#include "platform/geodatabase/relationship.h"
#include "platform/geodatabase/store/deletions.h"
#include "platform/geodatabase/table.h"
#include "platform/geodatabase/table/rowobject.h"
#include "platform/geodatabase/table/toldnumbers.h"
#include "platform/geodatabase/workspace/sharedobject.h"
#include "platform/geodatabase/workspace/workspacepart.h"

namespace qiro {

// A declaration is enough here, as the class only holds a pointer and hands out a reference; code
// that calls into the workspace includes its header.
class WorkspaceObject;

// One object answers for tables and feature classes alike, and QueryInterface decides per table
// which interfaces it admits to. It holds little state of its own: the description is read from
// the store on each call, and only unfinished changes, loading switches, told field numbers and a
// few cached pointers live here.
class TableObject final
    : public SharedObject<ITable, IFeatureClass, IDataset, IGeoDataset, ISubtypes, IClassSchemaEdit,
                          IDatasetSchemaEdit, ISchemaLock, DocumentedObject, IDatasetEditInfo, IDatasetEdit,
                          ITableLoadMode, ITableKeepIds, ITableSetDelete, ITableWritePermission,
                          IGlobalIdDescription, IGeometryStorage, ITableStorageReference, ITableAttachments> {
 public:
  TableObject(ComPtr<WorkspaceObject> workspace, std::shared_ptr<store::TableStore> store);
  ~TableObject() override;

  HRESULT QueryInterface(REFIID id, void** out) override;

  // The references from workspace() and store() are valid only while this object lives. Whoever
  // needs the store for longer takes sharedStore().
  WorkspaceObject& workspace() { return *workspace_; }
  store::TableStore& store() { return *store_; }
  std::shared_ptr<store::TableStore> sharedStore() { return store_; }
  // Each call may give another description. Code that combines an index with the field list should
  // hold one result in a variable, as get_OIDFieldName does, and not call this twice.
  std::shared_ptr<const store::TableInfo> info() { return store_->info(); }
  // The same for rows that the caller means to ask for fields by their numbers (ToldNumbers).
  std::shared_ptr<const store::TableInfo> infoForRows();
  // A cast and not a query on purpose: QueryInterface refuses IFeatureClass for a table without
  // shapes, but such a table is an object class all the same.
  ComPtr<IObjectClass> objectClass() { return static_cast<IFeatureClass*>(this); }
  std::int64_t insert(store::RowWriter& writer, RowObject& row, bool keepGlobalId);
  bool hasRow(std::int64_t id);
  TablePart* part();  // null for a table like others
  void setPart(std::unique_ptr<TablePart> part) { part_ = std::move(part); }
  // Tells a raster catalog from a feature class by the part, and a feature class from a table by
  // the shape field, so it can throw when the description can't be read.
  qiroDatasetType type();
  // Where owndeletions.h counts those of this table, and those of any of its workspace.
  store::DeletionCount& ownDeletions() { return countOf(deletions_, true); }
  // Each cache goes with its own flag: deletions_ with true, deletionsNearby_ with false. Mixed
  // up, one would go on giving the count meant for the other.
  store::DeletionCount& ownDeletionsNearby() { return countOf(deletionsNearby_, false); }

  // IClass
  HRESULT FindField(const wchar_t* name, std::int32_t* index) override;
  // The fields come as the part describes them, so they can differ from those in info().
  HRESULT get_Fields(IFields** fields) override;
  HRESULT get_Indexes(IIndexes** indexes) override;
  HRESULT AddField(IField* field) override;
  HRESULT DeleteField(IField* field) override;
  HRESULT AddIndex(IIndex* index) override;
  HRESULT DeleteIndex(IIndex* index) override;
  HRESULT get_HasOID(VARIANT_BOOL* has) override;
  HRESULT get_OIDFieldName(BSTR* name) override;
  HRESULT get_CLSID(IUID** classId) override;
  HRESULT get_EXTCLSID(IUID** classId) override;
  HRESULT get_Extension(IUnknown** extension) override;
  HRESULT get_ExtensionProperties(IPropertySet** properties) override;

  // ITable
  HRESULT CreateRow(IRow** row) override;
  HRESULT GetRow(std::int32_t id, IRow** row) override;
  HRESULT GetRows(const VARIANT& ids, VARIANT_BOOL recycling, ICursor** cursor) override;
  HRESULT CreateRowBuffer(IRowBuffer** buffer) override;
  HRESULT RowCount(IQueryFilter* filter, std::int32_t* count) override;
  // Search, Update and Insert exist twice, for ICursor and for IFeatureCursor, and differ only in
  // the type of the last argument. A bare nullptr there would be ambiguous.
  HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) override;
  HRESULT Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) override;
  HRESULT Insert(VARIANT_BOOL useBuffering, ICursor** cursor) override;
  HRESULT Select(IQueryFilter* filter, qiroSelectionType type, qiroSelectionOption option,
                 IUnknown* container, ISelectionSet** selection) override;
  HRESULT DeleteSearchedRows(IQueryFilter* filter) override;
  HRESULT UpdateSearchedRows(IQueryFilter* filter, IRowBuffer* buffer) override;

  // IObjectClass, IFeatureClass
  HRESULT get_ObjectClassID(std::int32_t* id) override;
  HRESULT get_AliasName(BSTR* alias) override;
  HRESULT get_RelationshipClasses(qiroRelRole role, IEnumRelationshipClass** classes) override;
  HRESULT get_ShapeType(qiroGeometryType* type) override;
  HRESULT get_FeatureType(qiroFeatureType* type) override;
  HRESULT get_ShapeFieldName(BSTR* name) override;
  HRESULT get_AreaField(IField** field) override;
  HRESULT get_LengthField(IField** field) override;
  HRESULT get_FeatureDataset(IFeatureDataset** dataset) override;
  // A feature class is the same object class under another interface, so both ids must agree.
  HRESULT get_FeatureClassID(std::int32_t* id) override { return get_ObjectClassID(id); }
  HRESULT CreateFeature(IFeature** feature) override;
  HRESULT GetFeature(std::int32_t id, IFeature** feature) override;
  HRESULT GetFeatures(const VARIANT& ids, VARIANT_BOOL recycling, IFeatureCursor** cursor) override;
  HRESULT CreateFeatureBuffer(IFeatureBuffer** buffer) override;
  // Features are counted as rows, so the two counts can't differ for the same filter.
  HRESULT FeatureCount(IQueryFilter* filter, std::int32_t* count) override { return RowCount(filter, count); }
  HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, IFeatureCursor** cursor) override;
  HRESULT Update(IQueryFilter* filter, VARIANT_BOOL recycling, IFeatureCursor** cursor) override;
  HRESULT Insert(VARIANT_BOOL useBuffering, IFeatureCursor** cursor) override;

  // IDataset, IGeoDataset and what goes with a dataset
  HRESULT get_Name(BSTR* name) override;
  // The browse name can be read but not set: it is the name of the table, and put_BrowseName
  // answers E_NOTIMPL.
  HRESULT get_BrowseName(BSTR* name) override { return get_Name(name); }
  HRESULT put_BrowseName(const wchar_t* name) override;
  HRESULT get_FullName(IName** name) override;
  HRESULT get_Type(qiroDatasetType* type) override;
  HRESULT get_Category(BSTR* category) override;
  HRESULT get_Workspace(IWorkspace** workspace) override;
  HRESULT get_Subsets(IEnumDataset** subsets) override;
  HRESULT CanCopy(VARIANT_BOOL* can) override { return answerBool(true, can); }
  HRESULT CanDelete(VARIANT_BOOL* can) override { return answerBool(true, can); }
  HRESULT CanRename(VARIANT_BOOL* can) override { return answerBool(true, can); }
  HRESULT Copy(const wchar_t* name, IWorkspace* workspace, IDataset** copy) override;
  HRESULT Delete() override;
  HRESULT Rename(const wchar_t* name) override;
  HRESULT get_SpatialReference(ISpatialReference** reference) override;
  HRESULT get_Extent(IEnvelope** extent) override;
  HRESULT AlterSpatialReference(ISpatialReference* reference) override;
  HRESULT get_Metadata(BSTR* xml) override;
  HRESULT put_Metadata(const wchar_t* xml) override;
  HRESULT Synchronize(std::int32_t action, std::int32_t interval) override;
  HRESULT ChangeSchemaLock(qiroSchemaLock lock) override;
  HRESULT GetCurrentSchemaLocks(IEnumSchemaLockInfo** locks) override;
  // In use means being edited here, and that is decided for the workspace, so an edit of another
  // table counts too.
  HRESULT get_IsInUse(VARIANT_BOOL* inUse) override { return IsBeingEdited(inUse); }
  HRESULT CanEdit(VARIANT_BOOL* can) override;
  HRESULT IsBeingEdited(VARIANT_BOOL* editing) override;

  // ISubtypes, IClassSchemaEdit
  HRESULT get_HasSubtype(VARIANT_BOOL* has) override;
  HRESULT get_SubtypeFieldName(BSTR* name) override;
  HRESULT put_SubtypeFieldName(const wchar_t* name) override;
  HRESULT get_SubtypeFieldIndex(std::int32_t* index) override;
  HRESULT get_Subtypes(IEnumSubtype** subtypes) override;
  // Fails for a code the table doesn't have, unlike get_DefaultValue and get_Domain, which then
  // answer for the field itself.
  HRESULT get_SubtypeName(std::int32_t code, BSTR* name) override;
  HRESULT AddSubtype(std::int32_t code, const wchar_t* name) override;
  HRESULT DeleteSubtype(std::int32_t code) override;
  HRESULT get_DefaultSubtypeCode(std::int32_t* code) override;
  HRESULT put_DefaultSubtypeCode(std::int32_t code) override;
  HRESULT get_DefaultValue(std::int32_t code, const wchar_t* field, VARIANT* value) override;
  HRESULT put_DefaultValue(std::int32_t code, const wchar_t* field, const VARIANT& value) override;
  HRESULT get_Domain(std::int32_t code, const wchar_t* field, IDomain** domain) override;
  HRESULT putref_Domain(std::int32_t code, const wchar_t* field, IDomain* domain) override;
  HRESULT AlterDomain(const wchar_t* field, IDomain* domain) override;
  HRESULT AlterDefaultValue(const wchar_t* field, const VARIANT& value) override;
  HRESULT AlterFieldAliasName(const wchar_t* field, const wchar_t* alias) override;
  HRESULT AlterAliasName(const wchar_t* alias) override;
  // Groups the edits of IClassSchemaEdit, IDatasetEdit and the like that go through alter, so that
  // they are written once. AddField, DeleteField and the index methods don't wait for EndChanges
  // but go to the store directly.
  HRESULT BeginChanges() override;
  HRESULT EndChanges() override;

  // Loading and the like
  HRESULT get_LoadOnlyMode(VARIANT_BOOL* on) override { return answerBool(loadOnly_, on); }
  HRESULT put_LoadOnlyMode(VARIANT_BOOL on) override;
  HRESULT BeginKeepObjectIDs(const wchar_t* field) override;
  HRESULT EndKeepObjectIDs(const wchar_t* field) override;
  HRESULT BeginKeepGlobalIDs(const wchar_t* field) override;
  HRESULT EndKeepGlobalIDs(const wchar_t* field) override;
  HRESULT DeleteRows(IUnknown* rows) override;
  // Both ways to delete rows are one, so a change to DeleteRows holds inside an edit session too.
  HRESULT DeleteRowsInEditSession(IUnknown* rows) override { return DeleteRows(rows); }
  HRESULT get_CanWrite(VARIANT_BOOL* can) override { return CanEdit(can); }
  HRESULT get_HasGlobalID(VARIANT_BOOL* has) override;
  HRESULT get_GlobalIDFieldName(BSTR* name) override;
  HRESULT get_StorageSpatialReferenceID(std::int32_t* id) override {
    return answer([&] { return answerValue(info()->shapeReference, id); });
  }
  HRESULT get_StorageKind(qiroGeometryStorage* kind) override;

  // ITableAttachments
  HRESULT get_HasAttachments(VARIANT_BOOL* has) override;
  HRESULT get_AttachmentManager(IAttachmentManager** manager) override;
  HRESULT AddAttachments() override;
  HRESULT DeleteAttachments() override;

 protected:
  // Passes interfaces this class doesn't have on to the part, so a table without one adds nothing
  // here.
  bool QueryExtra(REFIID id, void** out) override;
  // Takes this object out of the workspace's list of tables, with the same call that Delete makes
  // once the table is removed.
  void leaveList() override;

 private:
  // The templates take the cursor type from the argument, so that the row and the feature versions
  // of a method can share one body.
  template <class Cursor>
  HRESULT open(IQueryFilter* filter, bool recycling, bool updating, Cursor** cursor);
  template <class Cursor>
  HRESULT openIds(const VARIANT& ids, bool recycling, Cursor** cursor);
  template <class Cursor>
  HRESULT openInsert(bool buffered, Cursor** cursor);
  // Changes the description of the table: a copy of it is edited and written.
  HRESULT alter(const std::function<void(store::TableInfo&)>& edit);
  // The same as alter for a single field, found by name; a name the table doesn't have fails
  // before the edit runs.
  HRESULT alterField(const wchar_t* name, const std::function<void(store::FieldInfo&)>& edit);
  ComPtr<RowObject> newRow();
  // For answers that give callers the positions of fields, while infoForRows is for reading by
  // such positions.
  std::shared_ptr<const store::TableInfo> infoToTell();

  // Members are destroyed from last to first: part_ goes while the store and the workspace still
  // stand, and workspace_ is released after store_. Keep that order when adding members.
  ComPtr<WorkspaceObject> workspace_;
  std::shared_ptr<store::TableStore> store_;
  // A working copy of the whole description. isOther becomes true with the first edit that
  // succeeds, so a group without edits writes nothing.
  struct Altered {
    store::TableInfo table;
    bool isOther = false;
  };
  std::optional<Altered> altered_;  // between BeginChanges and EndChanges
  // These switches belong to this object and not to the stored description, so a new object starts
  // with all of them off.
  bool loadOnly_ = false;
  bool keepObjectIds_ = false;
  bool keepGlobalIds_ = false;
  // Links the positions callers were told with the description they came from. infoToTell and
  // infoForRows feed it; adding or deleting a field and a direct alter make it forget before the
  // store is changed.
  ToldNumbers numbers_;
  // Null until somebody asks: cursors delete row by row, and the place of a workspace takes a while to find.
  using KnownCount = std::atomic<store::DeletionCount*>;
  // Takes the cache by reference, so that one function serves both pointers below.
  store::DeletionCount& countOf(KnownCount& known, bool isOfTable);
  // Plain pointers that own nothing. They are atomic because Rename may reset one while another
  // thread reads it, and partMutex_ doesn't cover them. Null is always allowed and only means that
  // the next use looks the count up again.
  KnownCount deletions_ = nullptr, deletionsNearby_ = nullptr;
  // Guards the making of part_ in part(). Recursive, so that code run while the part is made may
  // ask this table for its part on the same thread.
  std::recursive_mutex partMutex_;
  // Owned here, so the bare pointer that part() returns lasts no longer than this object and must
  // not be deleted or kept by callers.
  std::unique_ptr<TablePart> part_;
};

}  // namespace qiro
