// What one run that makes a package knows, shared by all who work on it. It stays for those who add to the
// package afterwards. Each part is a small class of its own; the work is done by functions that take the
// run, one family a header:
//
//   copydata.h         a dataset, by the road that fits it; everything that is packed comes here
//   packrows.h         rows of tables and feature classes
//   foldercopies.h     folders, files, whole workspaces
//   rastercopies.h     rasters and their catalogs
//   documentcopies.h   maps and layers
//   toolcopies.h       toolboxes and results
//   specialcopies.h    tables in text files, points made from tables, locators
//   auxiliaryfiles.h   what an image service has beside its raster
//   offlinepackage.h   the end of a package that works offline
//
// They throw what fails, and ask RunningTracker whether to go on. What maps and toolboxes need of their own
// goes into a struct of theirs, as a further member here.
#pragma once

#include <map>
#include <set>
#include <vector>

#include "platform/com/array.h"
#include "platform/com/trackcancel.h"
#include "platform/gp/utilities.h"
#include "platform/text/stringarray.h"
#include "src/consolidation/connectionfiles.h"
#include "src/consolidation/copieddatasets.h"
#include "src/consolidation/inhand.h"
#include "src/consolidation/maps/mapstate.h"
#include "src/consolidation/options.h"
#include "src/consolidation/packagefolders.h"
#include "src/consolidation/serverstores.h"
#include "src/consolidation/targets.h"
#include "src/consolidation/toolboxes/toolstate.h"

namespace qiro::consolidation {

// Told when everything else was told.
struct LateWarnings {
  StringArray excludedLayerNames, offlineWarnings;  // 1091
  StringArray schemaOnlyPaths;                      // 1089
  void tell();                                      // and forget
};

// Fields of copies that something names, by the copy's path.
using UsedFields = std::map<String, std::set<String, LessNoCase>, LessNoCase>;

// Which road a dataset took.
struct RouteTaken {
  String source;
  const wchar_t* route;
};

struct PackageRun {
  PackageRun();

  ComPtr<IGPUtilities> utilities;
  Options options;
  PackageFolders folders;
  Targets targets;
  CopiedDatasets copies;
  ConnectionFiles connectionFiles;
  ServerStores stores;             // while a toolbox is pointed at a server's data
  ComPtr<IArray> keptByReference;  // names of data that the server has; null when nobody asks for them
  LateWarnings warnings;
  std::vector<RouteTaken> routes;
  ComPtr<ITrackCancel> tracker;          // for tools that copy something; null when nobody can stop the run
  UsedFields usedFields;                 // of maps that work offline
  std::set<std::wstring> relationships;  // that are in the package, by their sources' places
  std::map<std::wstring, String>
      linkedNames;  // places in the package of data that has its copy elsewhere there
  std::map<std::wstring, String> foldersByName;  // that scripts go through: their places in the package
  MapState maps;
  ToolState tools;
  InHand inHand;  // what is packed now; the others hold for the whole run

  // A package of a folder: what lies below the first folder has its copy at the same place below the second.
  String sourceFolder, targetFolder;
  // What a package of a result, a toolbox or a task is called; empty for others.
  String packageItemName;

  Target& targetOf(const ComPtr<IWorkspace>& source) { return targets.of(source, folders, options); }
};

}  // namespace qiro::consolidation
