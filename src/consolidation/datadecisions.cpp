#include "src/consolidation/datadecisions.h"

#include <utility>

#include "platform/com/answer.h"
#include "platform/com/classid.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/connection.h"
#include "platform/geodatabase/transfer.h"
#include "platform/gp/toolbox.h"
#include "platform/os/files.h"
#include "platform/text/catalogpath.h"
#include "platform/text/dataformats.h"
#include "platform/text/filesystempath.h"
#include "platform/text/told.h"
#include "src/consolidation/connectionfiles.h"
#include "src/consolidation/workspacekinds.h"

namespace qiro::consolidation {
namespace {

ComPtr<IWorkspaceName> workspaceOf(IName* name) {
  auto workspace = query<IWorkspaceName>(name);
  if (const auto dataset = query<IDatasetName>(name)) dataset->get_WorkspaceName(workspace.out());
  return workspace;
}

// Of a file that is no dataset: the folder that it lies in.
ComPtr<IWorkspaceName> folderOf(IName* name) {
  return query<IFileName>(name) ? query<IWorkspaceName>(Place::of(name).holder().workspaceName()) : nullptr;
}

struct Keeper {
  qiroWorkspaceType type = qiroFileSystemWorkspace;
  CLSID factory = CLSID_NULL;
  const WorkspaceKind* kind = nullptr;
};
Keeper keeperOf(IWorkspaceName* workspace) {
  Keeper keeper;
  ComPtr<IWorkspaceFactory> factory;
  ComPtr<IUID> id;
  if (!workspace) return keeper;
  workspace->get_Type(&keeper.type);
  if (SUCCEEDED(workspace->get_WorkspaceFactory(factory.out())) && factory &&
      SUCCEEDED(factory->get_ClassID(id.out())))
    keeper.factory = guidOf(id.get());
  keeper.kind = workspaceKindOf(keeper.factory);
  return keeper;
}

thread_local bool isForOthers = false, isFoundByScript = false;

bool hasRegistry() {
  VARIANT_BOOL available = VARIANT_FALSE;
  const auto registry = create<IDataStoreRegistry>(CLSID_DataStoreRegistry);
  return registry && SUCCEEDED(registry->get_IsAvailable(&available)) && available;
}

bool isRegistered(IWorkspaceName* workspace) {
  if (isForOthers || (isFoundByScript && keeperOf(workspace).type != qiroRemoteDatabaseWorkspace)) return false;
  const KeptError quiet;
  VARIANT_BOOL available = VARIANT_FALSE, registered = VARIANT_FALSE;
  const auto registry = create<IDataStoreRegistry>(CLSID_DataStoreRegistry);
  return workspace && registry && SUCCEEDED(registry->get_IsAvailable(&available)) && available &&
         SUCCEEDED(registry->IsRegistered(query<IName>(workspace).get(), &registered)) && registered;
}

}  // namespace

PackageForOthers::PackageForOthers() : outer_(std::exchange(isForOthers, true)) {}
PackageForOthers::~PackageForOthers() { isForOthers = outer_; }

FoundByScript::FoundByScript(bool isFound) : outer_(std::exchange(isFoundByScript, isFound)) {}
FoundByScript::~FoundByScript() { isFoundByScript = outer_; }
bool FoundByScript::isPacked() { return isFoundByScript; }

bool isInDataStore(IName* name, bool notThroughConnectionFile) {
  if (!name || query<IGPToolName>(name)) return false;
  if (const auto place = told(name, &ILocatorName::get_LocatorWorkspaceName))
    return isInDataStore(place.get(), notThroughConnectionFile);
  auto workspace = workspaceOf(name);
  if (!workspace) workspace = folderOf(name);
  if (!isRegistered(workspace.get())) return false;
  BString path;
  workspace->get_PathName(path.out());
  return !notThroughConnectionFile || keeperOf(workspace.get()).type != qiroRemoteDatabaseWorkspace ||
         !FileExists(path.view());
}

bool isSupportedOnServer(IName* name) {
  const auto dataset = query<IDatasetName>(name);
  const auto workspace = dataset ? workspaceOf(name) : nullptr;
  const Keeper keeper = keeperOf(workspace.get());
  return !keeper.kind || keeper.kind->isReadByServers;
}

bool isUnsupported(IName* name) {
  qiroDatasetType type = qiroDTAny;
  const auto dataset = query<IDatasetName>(name);
  return dataset && SUCCEEDED(dataset->get_Type(&type)) && type == qiroDTLasDataset;
}

CopyDecision decideForPublishing(const Options& options, IName* name) {
  if (options.isOfflinePackage()) return {true, true};
  if (isInDataStore(name, false)) return {false, false};
  if (options.schemaOnly) return {true, true};
  const Keeper keeper = keeperOf(workspaceOf(name).get());
  const bool isTin = keeper.factory == CLSID_TinWorkspaceFactory;
  if (options.preserveAllForPublishing) return {!isTin, true};

  CopyDecision copies{options.copyDataA, options.copyDataB};
  const bool isSupported = isSupportedOnServer(name);
  const bool isInFolder = keeper.type == qiroFileSystemWorkspace;
  if (!options.skipServerSupportTests) {
    if (!copies.local && !isSupported) return {true, copies.remote};
    const bool goesAsFiles = keeper.kind && keeper.kind->goesAsFiles;
    if (copies.local && isInFolder && goesAsFiles) return {false, copies.remote};
    if (!copies.remote && !isSupported) return {true, true};
  }
  const bool staysFiles = isTin || keeper.factory == CLSID_TextFileWorkspaceFactory ||
                          (keeper.factory == CLSID_ShapefileWorkspaceFactory && query<ISubDatasetName>(name));
  if (copies.local)
    copies.local = !(isInFolder && staysFiles);
  else
    copies.local = !isSupported;
  return copies;
}

bool staysOnServer(const Options& options, IWorkspace& workspace) {
  ComPtr<IName> name;
  auto type = qiroFileSystemWorkspace;
  check(workspace.get_Type(&type));
  if (type != qiroRemoteDatabaseWorkspace) return false;
  check(query<IDataset>(&workspace)->get_FullName(name.out()));
  return options.keepAllByReference || isInDataStore(name.get(), false) ||
         !decideForPublishing(options, name.get()).remote;
}

bool staysWithServer(const PackageRun& run, const String& path) {
  const DataFormatKind format = formatOf(path.view()).kind;
  const bool namesData = format == DataFormatKind::document || format == DataFormatKind::program ||
                         endOfConnectionFile(path) > 0;
  if (namesData || path.IsEmpty() || isFoundByScript || run.folders.hold(path)) return false;
  if (run.options.keepAllByReference) return true;
  if (isForOthers || !hasRegistry()) return false;
  // What is not there yet belongs to its folder.
  const String database = GPCatalogPath(path).GetDatabase();
  String place = database.IsEmpty() ? path : database;
  while (place.GetLength() > 1 && !FileExists(place.view())) place = FileSystemPath(place).GetPath();
  const KeptError quiet;
  ComPtr<IName> name;
  ComPtr<IWorkspace> folder;  // that of a plain one stands for the files in it
  if (database.IsEmpty() && isFolder(place.view()))
    create<IWorkspaceFactory>(CLSID_ShapefileWorkspaceFactory)->OpenFromFile(place, 0, folder.out());
  if (folder)
    query<IDataset>(folder)->get_FullName(name.out());
  else
    run.utilities->GetNameForPath(place, name.out());
  return isInDataStore(name.get(), true);
}

bool noteKept(PackageRun& run, const String& path) {
  if (run.tools.kept.contains(path.str())) return true;
  const KeptError quiet;
  ComPtr<IUnknown> opened;
  ComPtr<IName> name;
  run.utilities->OpenDatasetFromPath(path, opened.out());
  if (!opened && !FileExists(path.view())) return false;
  run.tools.kept.insert(path.str());
  const auto dataset = query<IWorkspace>(opened) ? nullptr : query<IDataset>(opened);
  if (dataset && SUCCEEDED(dataset->get_FullName(name.out()))) isKeptByReference(run, name.get());
  return true;
}

bool isKeptByReference(PackageRun& run, IName* name) {
  const auto locator = told(name, &ILocatorName::get_LocatorWorkspaceName);
  if ((!locator && !query<IDatasetName>(name)) || query<IGPToolName>(name)) return false;
  const auto keep = [&] {
    if (run.keptByReference) check(run.keptByReference->Add(name));
    return true;
  };
  const auto workspace = workspaceOf(locator ? locator.get() : name);
  const bool isRemote = keeperOf(workspace.get()).type == qiroRemoteDatabaseWorkspace;
  if (run.options.keepAllByReference && run.keptByReference && (isRemote || !isFoundByScript)) return keep();
  if (!isRegistered(workspace.get())) return false;
  return !(isRemote && run.options.noRemoteDatabaseReference) && keep();
}

}  // namespace qiro::consolidation
