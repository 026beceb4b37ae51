/*
 * Decides whether data is copied into the package or left where it lies. A name is first traced to
 * its workspace, whose type, factory and registration with the data store feed the answers. Two
 * flags, one pair for each thread, are set by guard objects and make registered data count as not
 * registered. Questions about paths go by the geodatabase or folder around them, and their answers
 * are remembered in `run.tools`, so the registry is not asked again for each neighbour.
 */
#include "src/consolidation/datadecisions.h"

#include <utility>

#include "platform/com/answer.h"
#include "platform/com/classid.h"
#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/datafiles/dataformats.h"
#include "platform/geodatabase/connection.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/transfer.h"
#include "platform/gp/toolbox.h"
#include "platform/os/files.h"
#include "platform/text/filesystempath.h"
#include "platform/text/told.h"
#include "src/consolidation/connectionfiles.h"
#include "src/consolidation/workspacekinds.h"

namespace qiro::consolidation {
namespace {

// A workspace name answers for itself and a dataset name for the workspace it is in. Any other
// name, such as that of a plain file, gives null.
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
// Null is allowed and gives the defaults: a file system workspace without factory or kind. Callers
// therefore treat data without a known workspace like data in a folder.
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

bool comesWithScript(IWorkspaceName* workspace) {
  return isFoundByScript && keeperOf(workspace).type != qiroRemoteDatabaseWorkspace;
}

// Null without a server.
ComPtr<IDataStoreRegistry> registry() {
  VARIANT_BOOL available = VARIANT_FALSE;
  const auto stores = create<IDataStoreRegistry>(CLSID_DataStoreRegistry);
  return stores && SUCCEEDED(stores->get_IsAvailable(&available)) && available ? stores : nullptr;
}

bool isRegistered(IWorkspaceName* workspace) {
  const KeptError quiet;
  VARIANT_BOOL registered = VARIANT_FALSE;
  // The flags are looked at first, so that the registry is not even created where its answer would
  // not count.
  const auto stores = workspace && !isForOthers && !comesWithScript(workspace) ? registry() : nullptr;
  return stores && SUCCEEDED(stores->IsRegistered(query<IName>(workspace).get(), &registered)) && registered;
}

bool namesData(const String& path) {
  for (const wchar_t* const ending : {L".py", L".pyw", L".pyt", L".tbx"})
    if (path.EndsWithNoCase(ending)) return true;
  return formatOf(path.view()).kind == DataFormatKind::document || endOfConnectionFile(path) > 0;
}

// The geodatabase or folder that a path leads into. What is not there yet belongs to the folder that will have it.
String holderOf(const String& path) {
  const String database = GPCatalogPath(path).GetDatabase();
  if (FileExists(database.view())) return database;
  // Climbs until a folder exists: for "/data/new/roads.shp", where only "/data" is there, it
  // passes "/data/new" and ends at "/data". The length test stops it at the root.
  String folder = path;
  while (folder.GetLength() > 1 && !isFolder(folder.view())) folder = FileSystemPath(folder).GetPath();
  return folder;
}

// Does not look at the thread's flags itself. The caller must do so first, since it remembers this
// answer for later calls.
bool hasServer(const PackageRun& run, const String& holder) {
  const KeptError quiet;
  ComPtr<IName> name;
  VARIANT_BOOL registered = VARIANT_FALSE;
  const auto stores = registry();
  if (!stores) return false;
  if (GPCatalogPath(holder).GetDatabase().IsEmpty())
    name = makeWorkspaceName(holder.view(), CLSID_ShapefileWorkspaceFactory);
  else
    run.utilities->GetNameForPath(holder, name.out());
  return SUCCEEDED(stores->IsRegistered(name.get(), &registered)) && registered;
}

}  // namespace

// The former value is put back at the end, so guards may be nested but must end in reverse order.
PackageForOthers::PackageForOthers() : outer_(std::exchange(isForOthers, true)) {}
PackageForOthers::~PackageForOthers() { isForOthers = outer_; }

FoundByScript::FoundByScript(bool isFound) : outer_(std::exchange(isFoundByScript, isFound)) {}
FoundByScript::~FoundByScript() { isFoundByScript = outer_; }

bool isInDataStore(IName* name, bool notThroughConnectionFile) {
  if (!name || query<IGPToolName>(name)) return false;
  // A locator has no dataset workspace of its own, so the workspace that holds it is asked
  // instead.
  if (const auto place = told(name, &ILocatorName::get_LocatorWorkspaceName))
    return isInDataStore(place.get(), notThroughConnectionFile);
  auto workspace = workspaceOf(name);
  if (!workspace) workspace = folderOf(name);
  if (!isRegistered(workspace.get())) return false;
  BString path;
  workspace->get_PathName(path.out());
  // Reached only with a registered workspace, which is therefore not null. When the flag is set, a
  // remote database whose path is an existing file fails all three tests.
  return !notThroughConnectionFile || keeperOf(workspace.get()).type != qiroRemoteDatabaseWorkspace ||
         !FileExists(path.view());
}

bool isSupportedOnServer(IName* name) {
  const auto dataset = query<IDatasetName>(name);
  const auto workspace = dataset ? workspaceOf(name) : nullptr;
  const Keeper keeper = keeperOf(workspace.get());
  // A kind that is not listed counts as supported, and so does a name that is no dataset.
  return !keeper.kind || keeper.kind->isReadByServers;
}

bool isUnsupported(IName* name) {
  qiroDatasetType type = qiroDTAny;
  const auto dataset = query<IDatasetName>(name);
  return dataset && SUCCEEDED(dataset->get_Type(&type)) && type == qiroDTLasDataset;
}

// The first rule that fits wins, so the order matters: an offline package copies even registered
// data, while otherwise registration outweighs `schemaOnly` and the options below.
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
    // Local copying is on here, since the first test has returned otherwise. With local on, remote
    // off and an unsupported kind, both become true.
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
  // Registration is asked separately because the decision for an offline package says "copy"
  // before it looks at the registry.
  return options.keepAllByReference || isInDataStore(name.get(), false) ||
         !decideForPublishing(options, name.get()).remote;
}

bool staysWithServer(PackageRun& run, const String& path) {
  if (FileSystemPath(path).IsRelative() || namesData(path) || run.folders.hold(path)) return false;
  // Must come before the lookup below, or an answer that holds only for this guard would be
  // remembered for the whole run.
  if (isForOthers) return false;
  if (run.options.keepAllByReference) return true;
  const auto [known, isNew] = run.tools.holders.try_emplace(holderOf(path).str());
  if (isNew) known->second = hasServer(run, known->first);
  return known->second;
}

bool isKeptByReference(PackageRun& run, IName* name) {
  const auto locator = told(name, &ILocatorName::get_LocatorWorkspaceName);
  if ((!locator && !query<IDatasetName>(name)) || query<IGPToolName>(name)) return false;
  // Notes the name as a side effect, so it may be called only once the answer is certain to be
  // yes.
  const auto keep = [&] {
    if (run.keptByReference) check(run.keptByReference->Add(name));
    return true;
  };
  const auto workspace = workspaceOf(locator ? locator.get() : name);
  if (run.options.keepAllByReference && run.keptByReference && !comesWithScript(workspace.get()))
    return keep();
  if (!isRegistered(workspace.get())) return false;
  const bool isRemote = keeperOf(workspace.get()).type == qiroRemoteDatabaseWorkspace;
  // A registered remote database that the options refuse ends the expression before `keep()`, and
  // its name is not noted.
  return !(isRemote && run.options.noRemoteDatabaseReference) && keep();
}

bool isKeptByReference(PackageRun& run, const String& path) {
  if (isFoundByScript || !staysWithServer(run, path)) return false;
  // A path that was kept before is not opened again, which also keeps its name from being noted
  // twice.
  if (run.tools.kept.contains(path.str())) return true;
  const KeptError quiet;
  ComPtr<IUnknown> opened;
  ComPtr<IName> name;
  run.utilities->OpenDatasetFromPath(path, opened.out());
  // This no is not remembered, so a file that appears later at the same path is still found.
  if (!opened && !FileExists(path.view())) return false;
  run.tools.kept.insert(path.str());
  const auto dataset = query<IWorkspace>(opened) ? nullptr : query<IDataset>(opened);
  // Called only to note the name; its answer is ignored, as the path has already decided. A whole
  // workspace is not noted.
  if (dataset && SUCCEEDED(dataset->get_FullName(name.out()))) isKeptByReference(run, name.get());
  return true;
}

}  // namespace qiro::consolidation
