// Workspaces: their datasets.
#include "platform/geodatabase/workspace/workspaceobject.h"

#include <algorithm>
#include <filesystem>
#include <regex>

#include "platform/com/classid.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/files/shapefiletable.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/keptworkspaces.h"
#include "platform/geodatabase/ownmemory.h"
#include "platform/geodatabase/replacement.h"
#include "platform/geodatabase/schema/fieldobject.h"
#include "platform/geodatabase/store/replacednames.h"
#include "platform/geodatabase/table/owndeletions.h"
#include "platform/geodatabase/workspace/changes.h"
#include "platform/geodatabase/workspace/featuredataset.h"
#include "platform/geodatabase/workspace/fullname.h"
#include "platform/geodatabase/workspace/relationshipobject.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/os/forks.h"
#include "platform/os/workingthread.h"
#include "platform/text/filesystempath.h"

namespace qiro {
namespace {

// Letter case counts in their keys, as it does for files.
using OpenWorkspaces = std::map<WorkspaceObject::Key, WorkspaceObject*>;
// The list holds plain pointers and keeps no workspace alive. It is read and changed under
// sharedObjectsMutex, and an entry must go before its object does.
OpenWorkspaces& openWorkspaces() {
  static auto& workspaces = *new OpenWorkspaces;  // stays: programs may end with open cursors
  return workspaces;
}

// A child that goes on without a program of its own opens what it needs anew: connections, and what is known
// of their files, are its parent's. What lies in memory it has for itself.
void leaveToParent() {
  // Only the entries go; the objects themselves are left alone, and a later openWorkspace in the
  // child finds nothing and opens anew.
  std::erase_if(openWorkspaces(),
                [](const auto& known) { return known.second->store().type() != qiroInMemoryWorkspace; });
}
[[maybe_unused]] const bool isPrepared = atFork(AtFork::openWorkspaces, {.inChild = leaveToParent});

// A static inside a function, so that a registration in another file may run before the statics of
// this one are set up. While it is null, workspaces are made without a part.
MakeWorkspacePart& partMaker() {
  static MakeWorkspacePart maker = nullptr;
  return maker;
}

// Opens the datasets of a list one after the other; those that are gone are passed over.
class DatasetEnumeration final : public Object<IEnumDataset> {
 public:
  // The list is a snapshot: datasets added later do not show up. The reference to the workspace
  // keeps it open for as long as the enumeration lives.
  DatasetEnumeration(ComPtr<WorkspaceObject> workspace, std::vector<store::DatasetInfo> datasets)
      : workspace_(std::move(workspace)), datasets_(std::move(datasets)) {}

  HRESULT Next(IDataset** dataset) override {
    if (!dataset) return E_POINTER;
    *dataset = nullptr;
    while (next_ < datasets_.size()) {
      // The position moves on before opening, so a dataset that fails is not tried again. Of three
      // where the second is gone, Next gives the first, then the third, then S_FALSE; the failure
      // itself is dropped.
      const HRESULT result =
          answer([&] { return workspace_->openDataset(datasets_[next_++]).copyTo(dataset); });
      if (*dataset) return result;
    }
    return S_FALSE;
  }
  HRESULT Reset() override {
    next_ = 0;
    return S_OK;
  }

 private:
  ComPtr<WorkspaceObject> workspace_;
  std::vector<store::DatasetInfo> datasets_;
  std::size_t next_ = 0;
};

}  // namespace

// Guards the list of open workspaces and each workspace's list of tables. It must be recursive:
// tableRenamed calls tableGone with the lock already held.
std::recursive_mutex& sharedObjectsMutex() {
  static auto& mutex = *new std::recursive_mutex;  // outlives objects that are released at the very end
  return mutex;
}

// Makes different spellings of one path the same key. "in_memory", in whatever letter case, is no
// path and gets the key of memory instead.
std::wstring workspaceKey(std::wstring_view path) {
  return equalNoCase(path, L"in_memory") ? keyOfMemory() : canonicalPath(path);
}

ComPtr<WorkspaceObject> WorkspaceObject::findOpen(const Key& key) {
  const std::lock_guard lock(sharedObjectsMutex());
  const auto known = openWorkspaces().find(key);
  // The reference is taken before the lock is let go, as the list itself holds none.
  return ComPtr<WorkspaceObject>(known == openWorkspaces().end() ? nullptr : known->second);
}

// The one that is open, if it still lies where the path leads, and the path leads there in the same way.
ComPtr<WorkspaceObject> WorkspaceObject::findOpen(const Key& key, std::wstring_view path) {
  // True if just one of the two paths is a link. An empty path, as of a server, never counts as
  // another way.
  const auto isByOtherWay = [&](WorkspaceObject& known) {
    return !path.empty() && isLink(path) != isLink(known.store().path());
  };
  auto known = findOpen(key);
  if (known && isByOtherWay(*known)) {
    // The own reference must go first, or the workspace would survive the release. If nobody else
    // holds it, the second search finds nothing and the caller opens it by the path given; if
    // somebody does, it is shared after all.
    known.reset();
    KeptWorkspaces::release();  // kept for speed alone
    known = findOpen(key);
  }
  if (!known || !known->store().isInPlace()) return nullptr;
  // Here the link leads to a workspace opened by its real path. The link is noted, and Delete
  // refuses as long as it is there.
  if (isLink(path) && isByOtherWay(*known)) {
    const std::lock_guard lock(sharedObjectsMutex());
    known->otherPath_ = path;
  }
  return known;
}

ComPtr<IWorkspace> openWorkspace(std::wstring_view key,
                                 const std::function<std::shared_ptr<store::WorkspaceStore>()>& open,
                                 std::wstring_view path, SharedBy sharedBy) {
  // The second half of the key is the thread for workspaces that threads do not share, and 0 for
  // the others, so one path can be listed once for each thread.
  const WorkspaceObject::Key place(key, sharedBy == SharedBy::thread ? workingThread() : 0);
  auto workspace = WorkspaceObject::findOpen(place, path);
  if (!workspace) {
    // The store is opened without the lock, so another thread may list the same place in the
    // meantime. That is why the list is looked at again below.
    const auto opened = make<WorkspaceObject>(open());
    const std::lock_guard lock(sharedObjectsMutex());
    // A missing key gets a null entry here, which counts as not opened. An entry whose files are
    // no longer in place is overwritten.
    WorkspaceObject*& known = openWorkspaces()[place];
    const bool wasOpenedMeanwhile = known && known->store().isInPlace();  // by another thread
    // If another thread came first, its workspace is returned and the one just opened is dropped.
    // The key is noted because Delete needs it to list the workspace again.
    if (!wasOpenedMeanwhile) known = opened.get(), opened->key_ = place;
    workspace = ComPtr<WorkspaceObject>(known);
  }
  const ComPtr<IWorkspace> found(workspace);
  KeptWorkspaces::keep(found);
  // Done on every call, also when the workspace was already open.
  Replacement::endAbandoned(found.get(), Tidying::ofThisMachine);
  return found;
}

bool isWorkspaceOpen(std::wstring_view path) {
  // A workspace held by nothing but this cache would otherwise be reported as open.
  KeptWorkspaces::release();  // kept for speed alone
  const std::lock_guard lock(sharedObjectsMutex());
  const std::wstring key = workspaceKey(path);
  // Only the path half of the key is compared, so a workspace opened for any one thread counts.
  return std::ranges::any_of(openWorkspaces(), [&](const auto& known) { return known.first.first == key; });
}

// Whoever holds the workspace can go on using it. It is only found no more, so the next
// openWorkspace makes a new object.
void forgetWorkspace(std::wstring_view path) {
  KeptWorkspaces::release();
  const std::lock_guard lock(sharedObjectsMutex());
  std::erase_if(openWorkspaces(),
                [key = workspaceKey(path)](const auto& known) { return known.first.first == key; });
}
void forgetWorkspace(IWorkspace& workspace) {
  KeptWorkspaces::release();
  const std::lock_guard lock(sharedObjectsMutex());
  // The cast is needed to compare like with like: the address of the interface within the object
  // may differ from that of the object.
  std::erase_if(openWorkspaces(),
                [&](const auto& known) { return static_cast<IWorkspace*>(known.second) == &workspace; });
}

// Workspaces made before this runs stay without a part, as the constructor asks for the maker just
// once.
WorkspacePartRegistration::WorkspacePartRegistration(MakeWorkspacePart make) { partMaker() = make; }

// The maker gets this workspace while its constructor is still running, so it must not rely on a
// finished object.
WorkspaceObject::WorkspaceObject(std::shared_ptr<store::WorkspaceStore> store)
    : store_(std::move(store)), part_(partMaker() ? partMaker()(*this) : nullptr) {}

WorkspaceObject::~WorkspaceObject() = default;
// Takes no lock itself; Delete calls it with sharedObjectsMutex held.
void WorkspaceObject::leaveList() {
  std::erase_if(openWorkspaces(), [&](const auto& known) { return known.second == this; });
}

// Hides the interfaces the store cannot serve, so that a caller can learn from the query what a
// workspace is able to do. For instance, a folder denies ISQLSyntax, and a store without
// transactions denies IWorkspaceEdit. A new interface that depends on the store needs its
// condition here.
HRESULT WorkspaceObject::QueryInterface(REFIID id, void** out) {
  const bool hidden =
      (!store_->isDatabase() &&
       (id == ISQLSyntax::iid || id == IWorkspaceDomains::iid || id == IDatabaseCompact::iid ||
        id == ISpatialIndexWorkspace::iid || id == IAnnotationWorkspace::iid ||
        id == IWorkspaceExtensionManager::iid || id == IWorkspaceKeptProperties::iid)) ||
      (!store_->hasTransactions() &&
       (id == IWorkspaceEdit::iid || id == IWorkspaceTransaction::iid ||
        id == IWorkspaceTransactionOptions::iid || id == IWorkspaceClaims::iid)) ||
      (!store_->server() && (id == IDatabaseConnectionInfo::iid || id == IDatabaseUserInfo::iid ||
                             id == IDatabaseWorkspace::iid || id == IWorkspaceQualifier::iid)) ||
      (id == IFileGeodatabaseWorkspace::iid && store_->factory() != CLSID_FileGeodatabaseWorkspaceFactory);
  if (hidden && out) {
    *out = nullptr;
    return E_NOINTERFACE;
  }
  return Object::QueryInterface(id, out);
}

bool WorkspaceObject::QueryExtra(REFIID id, void** out) {
  *out = part_ ? part_->ask(id) : nullptr;
  return *out != nullptr;
}

ComPtr<TableObject> WorkspaceObject::findOpenTable(std::wstring_view name) {
  const std::lock_guard lock(sharedObjectsMutex());
  const auto known = tables_.find(name);
  return ComPtr<TableObject>(known == tables_.end() ? nullptr : known->second);
}
ComPtr<TableObject> WorkspaceObject::listTable(const std::wstring& name, const ComPtr<TableObject>& table) {
  const std::lock_guard lock(sharedObjectsMutex());
  // An earlier entry of that name is replaced. The list keeps a plain pointer, so the reference
  // given back is what keeps the table alive.
  return tables_[name] = table.get(), table;
}

ComPtr<TableObject> WorkspaceObject::openTable(std::wstring_view name) {
  // Held from the search to the listing, so that two threads cannot make two objects for one
  // table. The call further down enters again with the lock held.
  const std::lock_guard turn(opening_);
  if (auto known = findOpenTable(name)) {
    const bool isInPlace = known->store().isInPlace();
    if (isInPlace && known->info()->name == name) return known;
    // A table still in place but called otherwise by now is listed under its present name; one no
    // longer in place is dropped. Either way the search goes on with the name asked for.
    isInPlace ? tableRenamed(known.get()) : void(letGoOfTable(name));  // or its new name was undone
  }
  const std::size_t dot = name.rfind(L'.');
  std::shared_ptr<store::TableStore> found;
  try {
    found = store_->openTable(name);
  } catch (const Failure&) {
    // Only a database without a server tries again with the last part: "gis.owner.roads" becomes
    // "roads". That has no dot, so a second failure is final.
    if (dot == std::wstring_view::npos || !store_->isDatabase() || store_->server()) throw;
    if (store::isReplaced(*store_, name)) throw;  // what is called like its end is another one
    return openTable(name.substr(dot + 1));       // "database.owner.table"
  }
  // It may be open under its own name: letter case and the extension of a file need not be given.
  const std::wstring own = found->info()->name;
  // If "ROADS" was asked for and the store calls it "roads", the object already open as "roads" is
  // given and the new store is dropped.
  if (auto known = findOpenTable(own); known && known->store().isInPlace()) return known;
  return listTable(own, make<TableObject>(ComPtr<WorkspaceObject>(this), std::move(found)));
}

ComPtr<TableObject> WorkspaceObject::openEvents(TableObject& table, const store::CoordinateFields& fields,
                                                const ComPtr<ISpatialReference>& reference,
                                                std::function<ComPtr<IName>()> makeName) {
  const std::lock_guard turn(opening_);
  // No table can be called like that.
  std::wstring key = store::EventTable::nameFor(table.info()->name);
  // The key joins all that tells one event table from another. Fields X and Y with the code 4326
  // of EPSG add "|X|Y|EPSG4326"; a reference without a code adds its whole definition.
  for (const std::wstring& field : fields) key += L"|" + field;
  const auto place = store::describeReference(reference.get());
  key += L"|" + (place.code ? place.organization + std::to_wstring(place.code) : place.definition);
  const bool isJoin = query<IRelQueryTable>(static_cast<ITable*>(&table)) != nullptr;
  // Joins with the same key are told apart by their full names, and each one that differs adds
  // another "|" to the key. The loop ends at a match or at the first key that is free or whose
  // table is no longer in place.
  for (;; key += L'|') {
    const auto known = findOpenTable(key);
    ComPtr<IName> name;
    if (!known || !known->store().isInPlace()) break;
    if (!isJoin) return known;
    // Two tables may be joined by one key and by another: the joins are called the same.
    check(known->get_FullName(name.out()));
    if (isEqualObject(name.get(), makeName().get())) return known;
  }
  return listTable(key, make<TableObject>(ComPtr<WorkspaceObject>(this),
                                          std::make_shared<store::EventTable>(
                                              table.sharedStore(), fields, reference, std::move(makeName))));
}

void WorkspaceObject::tableGone(TableObject* table) {
  const std::lock_guard lock(sharedObjectsMutex());
  // Searched by object and not by name, since the table may have been renamed since it was listed.
  std::erase_if(tables_, [&](const auto& entry) { return entry.second == table; });
}

void WorkspaceObject::tableRenamed(TableObject* table) {
  const std::wstring name = table->info()->name;
  const std::lock_guard lock(sharedObjectsMutex());
  // The old entry goes first, so the table ends up under its new name alone.
  tableGone(table);
  tables_[name] = table;
}

void WorkspaceObject::takePlace(const std::wstring& draft, const std::wstring& name,
                                const std::wstring& aside) {
  // Asked before the store changes, while the name still belongs to the table being replaced. With
  // a name to set it aside under, its files are left alone.
  const std::vector<std::wstring> files =
      part_ && aside.empty() ? part_->filesOf(name) : std::vector<std::wstring>();
  store_->takePlace(draft, name, aside);
  if (aside.empty()) noteChange(*this, name);
  // Both names are let go, so the next openTable makes an object for what now lies there instead
  // of giving the old one.
  letGoOfTable(name);
  letGoOfTable(draft);
  // Last, so that a failure in the store leaves the files in place.
  if (!files.empty()) part_->removeFiles(files);
}

ComPtr<TableObject> WorkspaceObject::letGoOfTable(std::wstring_view name) {
  const std::lock_guard lock(sharedObjectsMutex());
  const auto known = tables_.find(name);
  if (known == tables_.end()) return nullptr;
  // Keeps the table alive while its entries go and hands it to the caller, who may drop it or go
  // on with it.
  const ComPtr<TableObject> table(known->second);
  std::erase_if(tables_, [&](const auto& entry) { return entry.second == table.get(); });
  return table;
}

std::vector<store::DatasetInfo> WorkspaceObject::allDatasets() {
  std::vector<store::DatasetInfo> result = store_->datasets();
  if (part_) part_->list(result);
  // Datasets set aside during a replacement are still stored, but must not show up in lists.
  std::erase_if(result, [](const store::DatasetInfo& dataset) { return Replacement::isAside(dataset.name); });
  return result;
}

std::vector<store::DatasetInfo> WorkspaceObject::datasetsNamed(std::wstring_view name) {
  std::vector<store::DatasetInfo> result = store_->datasetsNamed(name);
  if (part_) part_->listNamed(name, result);
  std::erase_if(result, [](const store::DatasetInfo& dataset) { return Replacement::isAside(dataset.name); });
  return result;
}

std::unique_ptr<store::AsideDataset> WorkspaceObject::setAside(const store::DatasetInfo& dataset) {
  // Rasters are the part's business if there is one; everything else is set aside by the store.
  return part_ && dataset.type == qiroDTRasterDataset ? part_->setAside(dataset)
                                                      : store_->setAside(dataset.name);
}

void WorkspaceObject::removeTables(std::wstring_view name, qiroDatasetType type) {
  std::vector<std::wstring> files;
  const auto collect = [&](const std::wstring& table) {
    std::ranges::move(part_->filesOf(table), std::back_inserter(files));
  };
  if (part_ && type == qiroDTFeatureDataset) {
    // The members must be listed before the removal, as afterwards nothing tells which tables the
    // feature dataset held. Relationship classes have no files to collect.
    for (const store::DatasetInfo& member : datasets(qiroDTAny, name)) collect(member.name);
  } else if (part_ && type != qiroDTRelationshipClass) {
    collect(std::wstring(name));
  }
  store_->remove(name, type);
  Replacement::tableGone(this, name);
  noteChange(*this, std::wstring(name));
  if (!files.empty()) part_->removeFiles(files);
}

std::vector<store::DatasetInfo> WorkspaceObject::datasets(qiroDatasetType type,
                                                          std::wstring_view featureDataset) {
  // To find the rasters of a folder its files are read: who wants other datasets passes them by.
  const bool needsNoRasters = !store_->isDatabase() && type != qiroDTAny && type != qiroDTRasterDataset;
  std::vector<store::DatasetInfo> result = needsNoRasters ? store_->datasets() : allDatasets();
  const std::wstring container = fullNameOf(*store_, featureDataset);
  std::erase_if(result, [&](const store::DatasetInfo& dataset) {
    const bool wanted =
        type == qiroDTAny || type == dataset.type ||
        (type == qiroDTGeo && (dataset.type == qiroDTFeatureClass || dataset.type == qiroDTFeatureDataset));
    // The container must match even for qiroDTAny, so members of a feature dataset are listed only
    // for that one. qiroDTGeo stands for feature classes and feature datasets together.
    return !wanted || !equalNoCase(dataset.featureDataset, container);
  });
  return result;
}

ComPtr<IDataset> WorkspaceObject::openDataset(const store::DatasetInfo& dataset) {
  switch (dataset.type) {
    case qiroDTFeatureDataset:
      return make<FeatureDatasetObject>(ComPtr<WorkspaceObject>(this), dataset.name);
    case qiroDTRelationshipClass:
      return query<IDataset>(openRelationship(*this, dataset.name));
    case qiroDTRasterDataset:
    case qiroDTRasterBand:
    case qiroDTRasterCatalog:
      if (!part_) throw Failure{E_INVALIDARG, L"'" + store_->path() + L"' holds no rasters."};
      return part_->open(dataset);
    default:
      // Tables and feature classes are opened alike, as one object; OpenFeatureClass finds out by
      // a query whether it has shapes.
      return ComPtr<IDataset>(openTable(dataset.name).get());
  }
}

ComPtr<IDataset> WorkspaceObject::openUnseen(const store::DatasetInfo& dataset) {
  const bool isRaster = part_ && dataset.type == qiroDTRasterDataset;
  return isRaster ? part_->openUnseen(dataset) : openDataset(dataset);
}

ComPtr<IDatasetName> WorkspaceObject::nameOf(const store::DatasetInfo& dataset) {
  ComPtr<IName> name;
  check(get_FullName(name.out()));
  return makeDatasetName(query<IWorkspaceName>(name).get(), dataset);
}

HRESULT WorkspaceObject::get_PathName(BSTR* path) { return answerText(store_->path(), path); }

HRESULT WorkspaceObject::get_WorkspaceFactory(IWorkspaceFactory** factory) {
  return create<IWorkspaceFactory>(store_->factory()).copyTo(factory);
}

HRESULT WorkspaceObject::get_ConnectionProperties(IPropertySet** properties) {
  if (const store::ServerInfo* server = store_->server())
    return cloneOf(server->connection.get()).copyTo(properties);
  const auto set = create<IPropertySet>(CLSID_PropertySet);
  if (!set) return E_FAIL;
  RETURN_IF_FAILED(set->SetProperty(L"DATABASE", Variant(std::wstring_view(store_->path()))));
  return set.copyTo(properties);
}

HRESULT WorkspaceObject::get_Datasets(qiroDatasetType type, IEnumDataset** list) {
  if (!list) return E_POINTER;
  *list = nullptr;
  return answer(
      [&] { return make<DatasetEnumeration>(ComPtr<WorkspaceObject>(this), datasets(type)).copyTo(list); });
}

HRESULT WorkspaceObject::get_DatasetNames(qiroDatasetType type, IEnumDatasetName** names) {
  if (!names) return E_POINTER;
  *names = nullptr;
  return answer([&] {
    std::vector<ComPtr<IDatasetName>> list;
    // Names are made without opening the datasets, so one that cannot be opened is listed too.
    for (const store::DatasetInfo& dataset : datasets(type)) list.push_back(nameOf(dataset));
    return enumerate<IEnumDatasetName>(std::move(list)).copyTo(names);
  });
}

HRESULT WorkspaceObject::IsDirectory(VARIANT_BOOL* directory) {
  return answerBool(store_->type() == qiroFileSystemWorkspace, directory);
}

HRESULT WorkspaceObject::Exists(VARIANT_BOOL* exists) {
  std::error_code error;
  // Memory and servers without a path have no file to look for and count as existing. For the
  // others the error code keeps exists from throwing, and a failure means no.
  const bool isNoFile = store_->type() == qiroInMemoryWorkspace || store_->path().empty();
  return answerBool(isNoFile || std::filesystem::exists(toSystemPath(store_->path()), error), exists);
}

// In which tables only the database knows: the geodatabase itself is named.
static bool changesRows(const wchar_t* statement) {
  // The word must open the text or follow a semicolon: "select 1; DELETE FROM a" matches, a column
  // called "update" in mid-statement does not. "with" is there because it may introduce an insert,
  // update or delete.
  static const std::wregex change(L"(^|;)\\s*(with|insert|update|delete|replace|merge|truncate|drop)\\b",
                                  std::regex::icase);
  return std::regex_search(statement, change);
}

HRESULT WorkspaceObject::ExecuteSQL(const wchar_t* statement) {
  if (!statement) return E_POINTER;
  return answer([&] {
    noteStatement(*store_);
    store_->execute(statement);
    // Reached only if the statement succeeded. For "C:\data\town.gdb" the change is noted under
    // "town.gdb".
    if (changesRows(statement)) noteChange(*this, FileSystemPath(store_->path().c_str()).GetFile().str());
  });
}

HRESULT WorkspaceObject::OpenTable(const wchar_t* name, ITable** table) {
  if (!name || !table) return E_POINTER;
  *table = nullptr;
  return answer([&] { return openTable(name).copyTo(table); });
}

HRESULT WorkspaceObject::OpenFeatureClass(const wchar_t* name, IFeatureClass** featureClass) {
  if (!name || !featureClass) return E_POINTER;
  *featureClass = nullptr;
  return answer([&] {
    const auto found = query<IFeatureClass>(openTable(name));
    // The query gives null for a table that has no feature class interface.
    if (!found) throw Failure{E_INVALIDARG, L"'" + std::wstring(name) + L"' is a table without shapes."};
    return found.copyTo(featureClass);
  });
}

HRESULT WorkspaceObject::OpenFeatureDataset(const wchar_t* name, IFeatureDataset** dataset) {
  if (!name || !dataset) return E_POINTER;
  *dataset = nullptr;
  return answer([&] {
    for (const store::DatasetInfo& known : datasetsNamed(name)) {
      // Datasets of other types may answer to the same name, so the type is checked before
      // opening.
      if (known.type == qiroDTFeatureDataset)
        return query<IFeatureDataset>(openDataset(known)).copyTo(dataset);
    }
    throw Failure{STG_E_FILENOTFOUND, L"There is no feature dataset '" + std::wstring(name) + L"'."};
  });
}

HRESULT WorkspaceObject::OpenRelationshipClass(const wchar_t* name, IRelationshipClass** relationship) {
  if (!name || !relationship) return E_POINTER;
  *relationship = nullptr;
  return answer([&] { return openRelationship(*this, name).copyTo(relationship); });
}

HRESULT WorkspaceObject::get_BrowseName(BSTR* name) {
  if (store_->path().empty() && store_->server()) return get_ConnectedDatabase(name);
  // The extension is dropped: "town.gdb" gives "town".
  return answerText(fromUtf8(toSystemPath(store_->path()).stem().string()), name);
}
HRESULT WorkspaceObject::put_BrowseName(const wchar_t*) { return E_NOTIMPL; }

HRESULT WorkspaceObject::get_FullName(IName** name) {
  if (!name) return E_POINTER;
  *name = nullptr;
  return answer([&] {
    const auto made = makeWorkspaceName(store_->path(), store_->factory());
    if (store_->path().empty() && store_->server()) {  // the connection alone leads back
      ComPtr<IPropertySet> connection;
      check(get_ConnectionProperties(connection.out()));
      check(query<IWorkspaceName>(made)->putref_ConnectionProperties(connection.get()));
    }
    return made.copyTo(name);
  });
}

HRESULT WorkspaceObject::get_Category(BSTR* category) {
  ComPtr<IWorkspaceFactory> factory;
  RETURN_IF_FAILED(get_WorkspaceFactory(factory.out()));
  return factory ? factory->get_WorkspaceDescription(VARIANT_FALSE, category) : answerText(L"", category);
}
HRESULT WorkspaceObject::get_Workspace(IWorkspace** workspace) {
  return ComPtr<IWorkspace>(this).copyTo(workspace);
}

HRESULT WorkspaceObject::Copy(const wchar_t*, IWorkspace*, IDataset**) {
  return reportError(E_NOTIMPL, L"A workspace is copied by its factory.");
}
HRESULT WorkspaceObject::Rename(const wchar_t*) {
  return reportError(E_NOTIMPL, L"A workspace that is open cannot be renamed.");
}
// It is found no more before its files go: a new workspace may take the place while somebody holds this one.
HRESULT WorkspaceObject::Delete() {
  return answer([&] {
    {
      // The tests and the leaving of the list share one lock, so nobody can find the workspace or
      // list a table between them. The removal itself runs without it.
      const std::lock_guard lock(sharedObjectsMutex());
      if (!tables_.empty())
        throw Failure{E_ACCESSDENIED, L"A table of '" + store_->path() + L"' is still in use."};
      // It is for the caller to know whether he means a link or what it leads to.
      if (!otherPath_.empty())
        throw Failure{E_ACCESSDENIED,
                      L"'" + store_->path() + L"' is open as '" + otherPath_ +
                          L"' too, and one of them is a link. Close it, or delete it by its path."};
      // A workspace in memory keeps its entry and can still be found after its contents are gone.
      if (store_->type() != qiroInMemoryWorkspace) leaveList();
    }
    // Stands around the whole removal: done() is reached only on success, and after a failure the
    // object is destroyed without it.
    const WholeRemoval removal(store_->path());
    try {
      store_->removeAll();
    } catch (...) {
      const std::lock_guard lock(sharedObjectsMutex());
      // The files were not all removed, so the workspace is to be found again. try_emplace leaves
      // the entry alone if another workspace has taken the key meanwhile.
      openWorkspaces().try_emplace(key_, this);
      throw;
    }
    removal.done();
    KeptWorkspaces::release();
  });
}

}  // namespace qiro
