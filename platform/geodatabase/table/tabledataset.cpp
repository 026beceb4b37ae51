// Tables: what they have as datasets.
#include "platform/com/classid.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/newdata.h"
#include "platform/geodatabase/relationship.h"
#include "platform/geodatabase/replacement.h"
#include "platform/geodatabase/store/schemalock.h"
#include "platform/geodatabase/table/tableobject.h"
#include "platform/geodatabase/workspace/changes.h"
#include "platform/geodatabase/workspace/relationshipobject.h"
#include "platform/geodatabase/workspace/workspaceobject.h"

namespace qiro {

// tableobject.h only declares WorkspaceObject, so the constructor and destructor, which take and
// release workspace_, stand here, where the full class is included.
TableObject::TableObject(ComPtr<WorkspaceObject> workspace, std::shared_ptr<store::TableStore> store)
    : workspace_(std::move(workspace)), store_(std::move(store)) {}

TableObject::~TableObject() = default;
void TableObject::leaveList() { workspace_->tableGone(this); }

HRESULT TableObject::QueryInterface(REFIID id, void** out) {
  // These interfaces are in the base list of every TableObject, so Object::QueryInterface alone
  // would hand them out for plain tables too. They are filtered here by whether the description
  // has a shape field.
  const bool ofFeatures = id == IFeatureClass::iid || id == IGeoDataset::iid ||
                          id == IDatasetSchemaEdit::iid || id == IGeometryStorage::iid ||
                          id == ITableStorageReference::iid;
  if (ofFeatures && out) {
    bool hasShapes = false;
    // When the description can't be read, hasShapes stays false and the caller gets E_NOINTERFACE
    // instead of the error of the store.
    answer([&] { hasShapes = info()->shape >= 0; });
    if (!hasShapes) {
      *out = nullptr;
      return E_NOINTERFACE;
    }
  }
  return Object::QueryInterface(id, out);
}

TablePart* TableObject::part() {
  // The part is made on first use, and the lock keeps two threads from making it twice. The mutex
  // is recursive because partOf receives this table: a call back into part() on the same thread
  // would block for ever on a plain one. When partOf gives null, the next call asks again.
  const std::lock_guard lock(partMutex_);
  if (!part_) part_ = workspace_->partOf(*this);
  return part_.get();
}

bool TableObject::QueryExtra(REFIID id, void** out) {
  const KeptError quiet;  // a table that was deleted is no catalog any more
  *out = nullptr;
  // A failure counts as no answer: out was set to null beforehand, and the result is read from out
  // alone.
  answer([&] {
    if (TablePart* const own = part()) *out = own->ask(id);
  });
  return *out != nullptr;
}

qiroDatasetType TableObject::type() {
  // The part is asked first, because a raster catalog that has shapes would otherwise be told as a
  // feature class.
  if (TablePart* const own = part(); own && own->isRasterCatalog()) return qiroDTRasterCatalog;
  return info()->shape >= 0 ? qiroDTFeatureClass : qiroDTTable;
}

HRESULT TableObject::get_Name(BSTR* name) {
  return answer([&] { return answerText(info()->name, name); });
}
HRESULT TableObject::put_BrowseName(const wchar_t*) { return E_NOTIMPL; }

HRESULT TableObject::get_FullName(IName** name) {
  if (!name) return E_POINTER;
  *name = nullptr;
  return answer([&] {
    // The most special name wins: that of the part, then the one of a derived table from the
    // store, and only then a name built by the workspace from the table's name, type and feature
    // dataset.
    const auto own = part() ? part()->fullName() : nullptr;
    if (own) return own.copyTo(name);
    if (const auto derived = store_->derivedName()) return derived.copyTo(name);
    const auto table = info();
    return query<IName>(workspace_->nameOf({table->name, type(), table->featureDataset})).copyTo(name);
  });
}

HRESULT TableObject::get_Type(qiroDatasetType* type) {
  return answer([&] { return answerValue(this->type(), type); });
}
HRESULT TableObject::get_Category(BSTR* category) {
  return answer([&] { return answerText(categoryOf(type()), category); });
}
HRESULT TableObject::get_Workspace(IWorkspace** workspace) { return workspace_.copyTo(workspace); }
HRESULT TableObject::get_Subsets(IEnumDataset** subsets) {
  // A table has no datasets below it, so callers get an empty enumeration and not an error.
  return enumerate<IEnumDataset, IDataset>({}).copyTo(subsets);
}

namespace {
// Folders have no transactions: a file under its own name would be found before its rows are in it, and stay so when this
// program is killed.
ComPtr<IDataset> copyIntoFolder(TableObject& table, const std::wstring& name, const std::wstring& folder) {
  const bool hasShapes = table.info()->shape >= 0;
  const DataKind kind = hasShapes ? DataKind::features : DataKind::table;
  const wchar_t* const ending = hasShapes ? L".shp" : L".dbf";
  const String path = (folder + L"/" + name).c_str();
  // The ending is added only when the name lacks it in any case of letters: a feature class
  // "roads" becomes "roads.shp", while "roads.SHP" stays as it is.
  const Place place = Place::at(path.EndsWithNoCase(ending) ? path : path + ending, L"", kind);
  NewData made(place, kind, false);
  // Rows go into the workspace of the draft. keep() follows only when the copy is complete, as a
  // copyTable that throws never gets there, and the result is opened from its final place
  // afterwards.
  copyTable(table, name, *made.draft().workspace());
  made.keep();
  return query<IDataset>(place.open());
}
}  // namespace

HRESULT TableObject::Copy(const wchar_t* name, IWorkspace* workspace, IDataset** copy) {
  if (!copy) return E_POINTER;
  *copy = nullptr;
  return answer([&] {
    IWorkspace& target = workspace ? *workspace : *workspace_;
    // A null or empty name keeps the name of this table, and a null workspace above means a copy
    // within its own.
    const std::wstring wanted = name && *name ? std::wstring(name) : info()->name;
    auto* const own = dynamic_cast<WorkspaceObject*>(&target);
    // A folder is known by its store, and only for workspaces of this library's class. For any
    // other implementation the cast gives null, and copyTable works through the interface.
    const bool isFolder = own && !own->store().isDatabase();
    return (isFolder ? copyIntoFolder(*this, wanted, own->store().path())
                     : query<IDataset>(copyTable(*this, wanted, target)))
        .copyTo(copy);
  });
}

namespace {
// Rows of a derived table belong to another table. Delete and Rename call this before they touch
// anything, so a refusal leaves all as it was.
void refuseDerived(store::TableStore& table) {
  if (table.derivedName())
    throw Failure{E_ACCESSDENIED, L"'" + table.info()->name + L"' is made from the rows of a table."};
}
}  // namespace

HRESULT TableObject::Delete() {
  return answer([&] {
    refuseDerived(*store_);
    // tableGone follows the removal, so when removeTables throws, the workspace still lists this
    // object for a table that still exists.
    workspace_->removeTables(info()->name, qiroDTTable);
    workspace_->tableGone(this);  // somebody may hold this object while another table takes the name
  });
}

HRESULT TableObject::Rename(const wchar_t* name) {
  if (!name || !*name) return reportError(E_INVALIDARG, L"A table needs a name.");
  return answer([&] {
    refuseDerived(*store_);
    // Copied now, because the old name is still needed after the store has changed it: for the
    // replacement record and for noteChange.
    const std::wstring before = info()->name;
    // The rename and its record in Replacement run as one unit of the store. What is changed in
    // memory below waits until both have succeeded.
    workspace_->store().together([&] {
      workspace_->store().rename(before, qiroDTTable, name);
      Replacement::tableRenamed(workspace_.get(), before, name);
    });
    // The count was looked up under the old name, so the next ownDeletions() has to find it anew.
    // deletionsNearby_ may stay, as the workspace is the same.
    deletions_ = nullptr;
    workspace_->tableRenamed(this);
    noteChange(*workspace_, before);
    noteNewTable(*workspace_, name);
  });
}

HRESULT TableObject::get_SpatialReference(ISpatialReference** reference) {
  if (!reference) return E_POINTER;
  *reference = nullptr;
  return answer([&] { return RowLayout(info()).shape.reference.copyTo(reference); });
}

HRESULT TableObject::get_Extent(IEnvelope** extent) {
  if (!extent) return E_POINTER;
  *extent = nullptr;
  // The raw pointer to the reference comes from a temporary RowLayout. It stays valid because
  // temporaries live until the end of the full expression, copyTo included; moving the pointer
  // into a variable of its own would leave it dangling.
  return answer(
      [&] { return makeEnvelope(store_->extent(), RowLayout(info()).shape.reference.get()).copyTo(extent); });
}

HRESULT TableObject::AlterSpatialReference(ISpatialReference* reference) {
  return answer([&] {
    store_->setReference(reference);
    noteChange(*this);
  });
}

HRESULT TableObject::get_Metadata(BSTR* xml) {
  // This stands before the store is asked, since a join would otherwise look up metadata under a
  // name that isn't stored.
  if (query<IRelQueryTable>(static_cast<ITable*>(this))) return answerText(L"", xml);  // a join lies nowhere
  return answer([&] { return answerText(workspace_->store().metadata(info()->name), xml); });
}
HRESULT TableObject::put_Metadata(const wchar_t* xml) {
  return answer([&] { workspace_->store().putMetadata(info()->name, xml ? xml : L""); });
}
HRESULT TableObject::Synchronize(std::int32_t, std::int32_t) { return S_OK; }  // the data describes itself

HRESULT TableObject::ChangeSchemaLock(qiroSchemaLock lock) {
  return answer([&] { return changeSchemaLock(workspace_->store(), info()->name, lock); });
}
HRESULT TableObject::GetCurrentSchemaLocks(IEnumSchemaLockInfo** locks) {
  return answer([&] { return currentSchemaLocks(workspace_->store(), info()->name, locks); });
}

HRESULT TableObject::get_StorageKind(qiroGeometryStorage* kind) {
  return answerValue(workspace_->store().server() ? qiroStoragePostGIS : qiroStorageWKB, kind);
}

HRESULT TableObject::CanEdit(VARIANT_BOOL* can) {
  // The store must be writable and the part, if there is one, must not forbid it. A table without
  // a part depends on the store alone.
  return answerBool(workspace_->store().canWrite() && !(part() && part()->isReadOnly()), can);
}
// Editing belongs to the workspace as a whole, so the answer is the same for each of its tables.
HRESULT TableObject::IsBeingEdited(VARIANT_BOOL* editing) { return workspace_->IsBeingEdited(editing); }

HRESULT TableObject::get_ObjectClassID(std::int32_t* id) {
  return answer([&] { return answerValue(info()->id, id); });
}
HRESULT TableObject::get_AliasName(BSTR* alias) {
  return answer([&] {
    const auto table = info();
    // A table without an alias shows its name, so the answer alone doesn't tell whether an alias
    // was set.
    return answerText(table->alias.empty() ? table->name : table->alias, alias);
  });
}
HRESULT TableObject::get_RelationshipClasses(qiroRelRole role, IEnumRelationshipClass** classes) {
  if (!classes) return E_POINTER;
  *classes = nullptr;
  return answer([&] {
    return enumerate<IEnumRelationshipClass>(relationshipsOf(*workspace_, info()->name, role))
        .copyTo(classes);
  });
}

HRESULT TableObject::get_ShapeType(qiroGeometryType* type) {
  return answer([&] { return answerValue(RowLayout(info()).shape.type, type); });
}
HRESULT TableObject::get_FeatureType(qiroFeatureType* type) {
  return answer([&] { return answerValue(info()->featureType, type); });
}
HRESULT TableObject::get_ShapeFieldName(BSTR* name) {
  return answer([&] {
    // One description is held for both the index and the field list, so the index fits the list
    // even if the store changes meanwhile. The test for a negative index must come before the cast
    // to an unsigned one.
    const auto table = info();
    return answerText(
        table->shape < 0 ? std::wstring() : table->fields[static_cast<std::size_t>(table->shape)].name, name);
  });
}
// Shapes here carry no fields of area and length.
HRESULT TableObject::get_AreaField(IField** field) { return ComPtr<IField>().copyTo(field); }
HRESULT TableObject::get_LengthField(IField** field) { return ComPtr<IField>().copyTo(field); }

HRESULT TableObject::get_FeatureDataset(IFeatureDataset** dataset) {
  if (!dataset) return E_POINTER;
  *dataset = nullptr;
  return answer([&]() -> HRESULT {
    const auto table = info();
    // A table outside any feature dataset is no error: the caller gets S_OK with a null pointer
    // and has to test for it.
    return table->featureDataset.empty()
               ? S_OK
               : workspace_->OpenFeatureDataset(table->featureDataset.c_str(), dataset);
  });
}

}  // namespace qiro
