// Layers and documents of a toolbox that a server will run: they are pointed at the server's own data, where
// they stand.
#include "platform/carto/layerkinds.h"
#include "platform/carto/map.h"
#include "platform/carto/repointing.h"
#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/com/runningtracker.h"
#include "platform/text/filesystempath.h"
#include "src/consolidation/documentcopies.h"
#include "src/consolidation/maps/documents.h"
#include "src/consolidation/maps/layercopy.h"
#include "src/consolidation/maps/pictures.h"
#include "src/consolidation/packagefolders.h"
#include "src/consolidation/swizzle.h"
#include "src/utilities/report.h"

namespace qiro::consolidation {
namespace {

// By their names alone: the publisher's data is not on the server.
void swizzleNames(PackageRun& run, IUnknown* layer) {
  check(repointNames(
      layer, [&](IName* name, qiroDataLink) { return swizzleWorkspace(run, name, true) ? S_OK : S_FALSE; }));
}

void swizzleMapDocument(PackageRun& run, const String& path) {
  const auto document = openedMapDocument(path);
  for (const ComPtr<IMap>& map : elementsOf(document)) {
    for (const auto& layer : layersOf(map).layers) swizzleLayer(run, *layer);
    const auto collection = query<IStandaloneTableCollection>(map);
    for (const ComPtr<IStandaloneTable>& table : elementsOf(collection)) {
      swizzleDataLayer(run, *query<IDataLayer>(table));
    }
  }
  eachPicture(*document, [&](const String& picture) { return swizzledPath(run, picture).value_or(L""); });
  check(document->Save(VARIANT_TRUE, VARIANT_FALSE));
}

void swizzleLayerFile(PackageRun& run, const String& path) {
  ComPtr<ILayer> layer;
  check(openLayerFile(path, layer.out()));
  swizzleLayer(run, *layer);
  check(saveLayerFile(layer.get(), path));  // the old file stays until the new one is whole
}

}  // namespace

void swizzleLayer(PackageRun& run, ILayer& layer) {
  const auto own = unwrapped(ComPtr<ILayer>(&layer));
  if (query<IClosedComposite>(&layer) || query<ILeftAloneLayer>(own)) return;
  RunningTracker::goOn();
  swizzleNames(run, own.get());
  if (query<IUnwalkedComposite>(&layer)) return;
  const auto members = query<ICompositeLayer>(&layer);
  for (const ComPtr<ILayer>& member : elementsOf(members))
    if (member) swizzleLayer(run, *member);
}

void swizzleDataLayer(PackageRun& run, IDataLayer& layer) {
  const auto other = query<ILayer>(&layer);
  other ? swizzleLayer(run, *other) : swizzleNames(run, &layer);
}

void swizzleDocument(PackageRun& run, const String& path) {
  if (!isToolboxs(run, path))
    return warn(L"'" + path + L"' lies outside of the toolbox's folder: it still names its own data.");
  path.EndsWithNoCase(L".lyr") ? swizzleLayerFile(run, path) : swizzleMapDocument(run, path);
}

}  // namespace qiro::consolidation
