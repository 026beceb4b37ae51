// Layers and standalone tables on their way into a package: the data that they show is copied, and they are
// pointed at the copy, with all that names its fields.
//
//   const ClonedLayer clone = cloneLayer(run, layer, map);
//   packLayer(run, layer, clone.layer, map);
//
// Groups are packed with all of their members. `map` is the one that the layer belongs to, and may be null.
#pragma once

#include <functional>
#include <vector>

#include "platform/carto/map.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

struct ClonedLayer {
  ComPtr<ILayer> layer;        // null for a layer that cannot be copied
  bool isReplacement = false;  // another kind of layer, which stands for the old one
};
ClonedLayer cloneLayer(PackageRun& run, const ComPtr<ILayer>& layer, IMap* map);

// `source` is only read. Both may be layers of the same document, one a clone of the other.
void packLayer(PackageRun& run, const ComPtr<ILayer>& source, const ComPtr<ILayer>& copy, IMap* map);
void packTable(PackageRun& run, const ComPtr<IStandaloneTable>& source, const ComPtr<IStandaloneTable>& copy);

// The layers of a document. Each is pointed at its copied data where it stands; one that has to be replaced
// is, at its place; one that never goes into packages, or cannot, is left out and named at the end.
struct DocumentLayers {
  std::vector<ComPtr<ILayer>> layers;
  std::function<void(ILayer* layer)> leaveOut;
  std::function<void(ILayer* old, ILayer* other)> replace;
};
DocumentLayers layersOf(const ComPtr<IMap>& map);
DocumentLayers layersOf(const ComPtr<IGlobeDocument>& globe);
void packLayers(PackageRun& run, const DocumentLayers& layers, IMap* map);

// The layer inside of one that only wraps it.
ComPtr<ILayer> unwrapped(const ComPtr<ILayer>& layer);
// Kinds that packages of schemas do not take.
bool isRefusedInSchemas(IUnknown* layer);

}  // namespace qiro::consolidation
