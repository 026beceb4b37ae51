/*
 * Brings the data at a path into the package and answers where it lies there. packData first
 * settles what needs no copy, then looks among the earlier answers, and only a new path reaches
 * packNewData. That one tells from the element and the opened dataset what it has to do with, and
 * hands it to the function for folders and workspaces, bands, relationship classes, datasets or
 * files. A band leads back to packData for its raster. Data that cannot be found throws, and no
 * answer is remembered for it.
 */
#include "src/consolidation/toolboxes/packdata.h"

#include "platform/com/answer.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/relationship.h"
#include "platform/raster/rasterdataset.h"
#include "platform/text/filesystempath.h"
#include "src/consolidation/copydata.h"
#include "src/consolidation/datadecisions.h"
#include "src/consolidation/foldercopies.h"
#include "src/consolidation/mentions.h"
#include "src/consolidation/privateplaces.h"
#include "src/consolidation/scripts/programparts.h"
#include "src/consolidation/source.h"
#include "src/consolidation/toolboxes/handedon.h"
#include "src/consolidation/toolboxes/maplayers.h"
#include "src/consolidation/warnings.h"

namespace qiro::consolidation {

String placeOfMissing(const PackageRun& run, const String& path) {
  // Keeps the geodatabase with its content: "C:/data/town.gdb/roads" has the folder "C:/data" and
  // ends in "/missing/town.gdb/roads". The slash is added only where the folder has kept it, as at
  // the root of a drive.
  const String database = GPCatalogPath(path).GetDatabase();
  const String folder = FileSystemPath(database.IsEmpty() ? path : database).GetPath();
  const String name = path.Mid(folder.GetLength());
  return run.folders.release() + L"/missing" + (name.StartsWith(L"/") ? name : L"/" + name);
}

namespace {

String pathOf(const ComPtr<IDataElement>& element) {
  BString path;
  if (element) check(element->get_CatalogPath(path.out()));
  return path.c_str();
}

// Null for a file that is no data.
ComPtr<IUnknown> datasetAt(const PackageRun& run, const String& path) {
  const KeptError quiet;
  ComPtr<IUnknown> opened;
  run.utilities->OpenDatasetFromPath(path, opened.out());
  return opened;
}

// Null for what is not there. A connection is described without asking its server: null where that does not
// answer.
ComPtr<IDataElement> elementAt(const PackageRun& run, const String& path) {
  ComPtr<IDataElement> element;
  run.utilities->MakeDataElement(path, nullptr, element.out());
  const bool isConnection = query<IDEWorkspace>(element) && hasConnectionFile(path);
  // The element alone does not prove that the server is there, so the connection is opened, too.
  if (isConnection) return datasetAt(run, path) ? element : nullptr;
  // A connection finds tables by their short names, too.
  const auto found = element || !hasConnectionFile(path) ? nullptr : query<IDataset>(datasetAt(run, path));
  if (found) {
    ComPtr<IName> name;
    check(found->get_FullName(name.out()));
    // The element is made from the full name, so it no longer depends on the short one that was
    // written.
    check(run.utilities->MakeDataElementFromName(name.get(), element.out()));
  }
  return element;
}

String leadToServer(PackageRun& run, const String& path) {
  if (!GPCatalogPath(path).GetDatabase().IsEmpty())  // services are never copied
    warn(L"'" + path + L"' cannot be reached now. The package has no copy, but a connection to its server.");
  return run.connectionFiles.pathInPackage(path, run.folders.folderFor(path));
}

// Also all of a server that does not answer.
bool isLeftToServer(const PackageRun& run, const String& path) {
  const String database = GPCatalogPath(path).GetDatabase();
  const auto workspace = hasConnectionFile(database) ? workspaceAt(run, database) : nullptr;
  // A server that answers is judged by the options. Without a workspace the connection file alone
  // decides.
  return workspace ? staysOnServer(run.options, *workspace) : hasConnectionFile(path);
}

String packWhole(PackageRun& run, const String& path, IDataElement& folder) {
  // Only folders are tested for a user's home; geodatabases are copied in any case.
  if (!query<IDEFolder>(&folder) || !holdsHome(path)) return pathOf(copyWorkspace(run, folder));
  warn(L"The folder '" + path + L"' has all files of a user. They do not come along.");
  return placeOfMissing(run, path);
}

String packBand(PackageRun& run, const FileSystemPath& band) {
  // The raster goes through packData, so several bands of it share one copy. The name of the band
  // is put behind it again, unless there is no copy.
  const String raster = packData(run, band.GetPath());
  return raster.IsEmpty() ? raster : raster + L"/" + band.GetFile();
}

String packFile(PackageRun& run, IDataElement& file) {
  const String copy = pathOf(copyFileData(run, file));
  // Only a copy in the package is searched for paths that it mentions.
  if (run.folders.hold(copy)) warnOfMentionsIn(run, copy);
  return copy;
}

String packDataset(PackageRun& run, const ComPtr<IDataset>& dataset) {
  const Packed packed = copyData(run, dataset);
  // A path in the answer goes first. The dataset is asked for its place only if there is none.
  if (!packed.path.IsEmpty()) return packed.path;
  const String copy = packed.dataset ? catalogPathOf(packed.dataset.get()) : String();
  // A list of paths is a table, too.
  const bool isText = copy.EndsWithNoCase(L".txt") || copy.EndsWithNoCase(L".csv");
  if (isText && run.folders.arePlacesKept() && run.folders.hold(copy)) warnOfMentionsIn(run, copy);
  return copy;
}

// It follows its classes at the end, and is no data of its own to copy.
String packClassesOf(PackageRun& run, const String& path, IRelationshipClass& relationship) {
  ComPtr<IObjectClass> origin, destination;
  ComPtr<IWorkspace> workspace;
  BString name;
  check(relationship.get_OriginClass(origin.out()));
  check(relationship.get_DestinationClass(destination.out()));
  check(query<IDataset>(&relationship)->get_Workspace(workspace.out()));
  check(query<IDataset>(&relationship)->get_Name(name.out()));
  const String copy = packDataset(run, query<IDataset>(origin));
  // The destination is packed for its own sake. The answer below follows the copy of the origin
  // alone.
  packDataset(run, query<IDataset>(destination));
  const String database = GPCatalogPath(copy).GetDatabase();
  // If the origin was not copied into the package, the relationship is still found where it was.
  if (!run.folders.hold(database)) return path;
  const bool isOnServer = hasConnectionFile(database);
  return database + L"/" + (isOnServer ? String(name.c_str()) : ownName(*workspace, name.c_str()));
}

String packNewData(PackageRun& run, const String& path) {
  // This has to come before the copying, which must know by then what the map needs of the data.
  recordNeedsOfMap(run);
  const auto element = elementAt(run, path);
  // What earlier tools make does not exist yet and is no failure, so this is asked before a
  // missing element counts as one.
  if (!element && isMadeByTools(run, path) && !isLeftToServer(run, path)) return placeToBeMade(run, path);
  if (!element && hasConnectionFile(path)) return leadToServer(run, path);
  if (!element) throw Failure{E_FAIL, L"'" + path.str() + L"' does not exist or cannot be opened."};
  if (query<IDEWorkspace>(element) || query<IDEFolder>(element)) return packWhole(run, path, *element);
  const auto opened = datasetAt(run, path);
  if (query<IRasterBand>(opened)) return packBand(run, FileSystemPath(path));
  // Has to be asked before IDataset, which a relationship class has as well: packDataset would
  // else take it for data to copy.
  if (const auto relationship = query<IRelationshipClass>(opened))
    return packClassesOf(run, path, *relationship);
  const auto dataset = query<IDataset>(opened);
  return dataset ? packDataset(run, dataset) : packFile(run, *element);
}

}  // namespace

String packData(PackageRun& run, const String& path) {
  if (isKeptByReference(run, path)) return path;
  if (const String there = placeThatCame(run, path); !there.IsEmpty()) return there;
  if (!mayBringData(run, path)) return placeOfMissing(run, path);
  const auto known = run.tools.data.find(path.str());
  // A path stays among the shown ones only while all its uses are shown. A use that is not shown
  // removes it even if the data is packed already, and a later shown one does not bring it back,
  // because the known copy is returned before the insertion.
  if (!run.inHand.isShown) run.tools.shown.erase(path.str());
  if (known != run.tools.data.end()) return known->second;
  if (run.inHand.isShown) run.tools.shown.insert(path.str());
  const String copy = packNewData(run, path);
  // An empty answer is not remembered, so the next use of the path tries again.
  if (!copy.IsEmpty()) run.tools.data.emplace(path.str(), copy);
  return copy;
}

}  // namespace qiro::consolidation
