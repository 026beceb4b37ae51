// All documents of a run: first what they use is recorded, then whole folders are copied that they need, then
// each document is written.
#include "platform/carto/map.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/filecopy.h"
#include "src/consolidation/documentcopies.h"
#include "src/consolidation/maps/documents.h"
#include "src/consolidation/maps/inputs.h"
#include "src/consolidation/maps/layerfiles.h"
#include "src/consolidation/maps/layerkindtests.h"
#include "src/consolidation/maps/offlinedocument.h"
#include "src/consolidation/takeninhand.h"
#include "src/consolidation/warnings.h"

namespace qiro::consolidation {
namespace {

// Of a package that works offline only what it will hold.
bool isWanted(const Options& options, IUnknown* item) {
  // Any other package takes everything. With networkOnly alone, a layer of roads that belongs to
  // no network is left out; with vectorOnly alone, a network layer is, and so is what isRequired
  // names. A table is no layer and falls under the rule for vectors.
  if (!options.isOfflinePackage()) return true;
  const auto layer = query<ILayer>(item);
  const bool isNetwork = layer && (isNetworkAnalysis(layer.get()) || isOfNetwork(layer.get()));
  return isNetwork ? options.networkOnly : options.vectorOnly && !isRequired(item);
}

void recordDocument(PackageRun& run, const String& path) {
  // Opened for reading alone and let go at the end. The document is opened anew when it is
  // written, so nothing done here reaches the copy.
  const auto document = openedMapDocument(path);
  for (const ComPtr<IMap>& map : elementsOf(document)) {
    for (const ComPtr<ILayer>& layer : elementsOf(map)) {
      if (isWanted(run.options, layer.get())) recordInputs(run, layer.get());
    }
    const auto tables = query<IStandaloneTableCollection>(map);
    for (const ComPtr<IStandaloneTable>& table : elementsOf(tables)) {
      if (isWanted(run.options, table.get())) recordInputs(run, table.get());
    }
  }
}

bool isLayerFile(const String& path) { return path.EndsWithNoCase(L".lyr"); }
bool isGlobe(const String& path) { return path.EndsWithNoCase(L".3dd"); }

// Tries the path by opening it in the way its ending asks for, and throws the result away. A
// failure becomes a warning here, so the caller need not tell of it again.
bool isReadable(const String& path) {
  ComPtr<ILayer> layer;
  const HRESULT hr = isLayerFile(path) ? openLayerFile(path, layer.out()) : answer([&] {
    isGlobe(path) ? void(openedGlobeDocument(path)) : void(openedMapDocument(path));
  });
  if (FAILED(hr)) warnOfLoss(path, hr);
  return SUCCEEDED(hr);
}

// Chooses by the ending: ".3dd" is a globe, ".lyr" a layer file, and anything else is taken for a
// map document.
void writeDocument(PackageRun& run, const String& path, const String& target) {
  if (isGlobe(path)) return packGlobeDocument(run, path, target);
  const bool hasTools = !run.options.stagingLayout;  // services have those of their own
  if (!isLayerFile(path)) return packMapDocument(run, path, target, {hasTools, hasTools});
  ComPtr<ILayer> layer;
  check(openLayerFile(path, layer.out()));
  packLayerFile(run, layer, {.source = path, .target = target});
}

}  // namespace

void copyMapDocuments(PackageRun& run, const StringArray& documents, bool withToolboxes, bool withTools) {
  const WithTools tools{withToolboxes, withTools};
  // All documents are recorded before the first is written: a workspace that two of them share is
  // then packed with the needs of both known.
  for (const String& path : documents) recordDocument(run, path);
  RunningTracker::goOn();
  {
    // Copying for all documents together still needs one to stand for them: the first, or an empty
    // path where there is none.
    const WithinDocument here(run, documents.IsEmpty() ? String() : *documents.begin());
    packWorkspacesOfInputs(run);
  }
  for (const String& path : documents) {
    const WithinDocument here(run, path);
    if (run.options.isOfflinePackage())
      packOfflineDocument(run, path, tools);
    else
      packMapDocument(run, path, {}, tools);
  }
}

void copyGlobeDocuments(PackageRun& run, const StringArray& documents) {
  // Recorded in a pass of its own here too, so that writing the first globe already knows the
  // inputs of the last.
  for (const String& path : documents) recordGlobe(run, path);
  for (const String& path : documents) {
    const WithinDocument here(run, path);
    packGlobeDocument(run, path);
  }
}

void copyDocument(PackageRun& run, const String& path, const String& target) {
  // What cannot be opened is not lost: the file comes along unchanged, its data is not packed, and
  // isReadable has warned of it.
  if (!isReadable(path)) return static_cast<void>(copyFile(path.view(), target.view()));
  const WithinDocument here(run, path);
  const KeepingLostLayers keeping(run);
  writeDocument(run, path, target);
}

}  // namespace qiro::consolidation
