// Where what a script names lies in the package.
#include "platform/com/answer.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/os/files.h"
#include "platform/text/relativepath.h"
#include "src/consolidation/datadecisions.h"
#include "src/consolidation/packagetokens.h"
#include "src/consolidation/privateplaces.h"
#include "src/consolidation/scripts/program.h"
#include "src/consolidation/scripts/programparts.h"
#include "src/consolidation/toolboxes/handedon.h"
#include "src/consolidation/toolboxes/maplayers.h"
#include "src/consolidation/toolboxes/packdata.h"
#include "src/consolidation/warnings.h"

namespace qiro::consolidation {

// The result starts with kPackageWorkspace and has forward slashes: with the release folder
// "/p/v105", "/p/v105/town.gdb/lots" becomes the token followed by "/town.gdb/lots". It is empty
// for a path outside of the release folder, which callers take as "has no place in the package".
String asSeenInPackage(const PackageRun& run, const String& path) {
  String relative;
  if (path == run.folders.release()) return kPackageWorkspace;
  if (!run.folders.hold(path) || !ConvertToRelativePath(run.folders.release(), path, relative)) return {};
  if (relative.StartsWith(L".\\")) relative = relative.Mid(2);
  relative.Replace(L'\\', L'/');
  return String(kPackageWorkspace) + L"/" + relative;
}

// Empty for a plain folder, and for a path that neither exists here nor is made by tools. The
// guard covers the whole call, so packData works with skipServerSupportTests off, and the option
// gets its former value back also when packData throws.
String packPath(PackageRun& run, const String& path) {
  const AsItIs here(run.options);
  if (isPlainFolder(path)) return {};
  return isHere(run, path) || isMadeByTools(run, path) ? packData(run, path) : String();
}

// A text that looks like a path stops no packing.
String Program::placeIfAny(const String& path) {
  String place;
  const HRESULT hr = answer([&] { place = placeOf(path); });
  // A cancelled run has to end here too. Other failures become a warning and leave the place
  // empty.
  if (hr == E_ABORT) throw hr;
  if (FAILED(hr)) warnOfLoss(L"'" + path + L"'", hr);
  return place;
}

// The order of the tests matters: what lies in the package already is returned as it is, then come
// the cases that need no copying of data, and packData comes last for data that exists here. An
// empty result means that the path gets no place.
String Program::placeOf(const String& path) {
  const String kept = run_.folders.placeOf(path), database = GPCatalogPath(path).GetDatabase();
  if (run_.folders.hold(path)) return path;
  const bool isInside = !database.IsEmpty() && database != path;
  if (isInside && FileExists(path.view()) && FileExists(kept.view())) return kept;  // a file of its folder
  // Without kept places there is no layout to follow, so packPath alone decides where the copy
  // goes.
  if (!run_.folders.arePlacesKept()) return packPath(run_, path);
  if (kept.IsEmpty() || holdsHome(path)) return {};
  if (isScript(path) && read_.contains(path.str())) return kept;  // copied with the others
  if (isPlainFolder(path)) return needFolder(kept), bringWhatIsMade(path), kept;
  if (isDatabase(path) && FileExists(path.view())) bringDataOf(path);  // scripts may make it themselves
  if (isDatabase(path)) return placeOfNew(path);
  if (!isHere(run_, path)) {
    const String place = placeOfNew(path);
    // Tools may name the same path later. The entry tells them the place that the script uses, so
    // that both mean the same data.
    if (isMadeByTools(run_, path)) run_.tools.data.emplace(path.str(), place);
    return place;
  }
  if (!run_.options.stagingLayout && mayBring(run_, path)) packWhatShows(run_, path, L"", true);
  const String copy = packData(run_, path);
  // Parts of a shapefile come with it, and "shp/north" may stand for all of them.
  return FileExists(kept.view()) || copy.StartsWith((kept + L".").view()) ? kept : copy;
}

// Besides making the folder it notes it in scriptFolders, where finishScripts looks for those that
// have stayed empty.
void Program::needFolder(const String& folder) {
  if (folder.IsEmpty()) return;
  makeFolder(folder);
  run_.tools.scriptFolders.insert(folder.str());
}

// Of what a script makes: the folder or geodatabase for it has to be there.
String Program::placeOfNew(const String& path) {
  const String database = GPCatalogPath(path).GetDatabase(), kept = run_.folders.placeOf(path);
  // With no geodatabase on the disk, the folder around it, or around the path itself, is what has
  // to exist. It is made in the package if it exists here; the script then creates the rest.
  if (!FileExists(database.view())) {
    const String folder = FileSystemPath(database.IsEmpty() ? path : database).GetPath();
    if (isFolder(folder.view())) needFolder(run_.folders.placeOf(folder));
    return kept;
  }
  // For the geodatabase itself placeOf has called bringDataOf already.
  if (path != database) bringDataOf(database);
  const auto workspace = workspaceAt(run_, database);
  if (run_.folders.hold(database)) return kept;
  // Data that stays on its server is reached through a connection file in the package, and so is
  // data whose server does not answer.
  if (!workspace || staysOnServer(run_.options, *workspace))
    return run_.connectionFiles.pathInPackage(path, run_.folders.folderFor(path), workspace.get());
  // The part behind the geodatabase is carried over: "/town/town.gdb/lots" with the target
  // "/p/new.gdb" gives "/p/new.gdb/lots". For the geodatabase itself that part is empty.
  return run_.targetOf(workspace).workspacePath() + path.Mid(database.GetLength());
}

}  // namespace qiro::consolidation
