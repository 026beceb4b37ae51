// Layers and documents of a toolbox that a server will run: they are pointed at the server's own data, where
// they stand.
#include "platform/carto/layerkinds.h"
#include "platform/carto/map.h"
#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/text/filesystempath.h"
#include "qiro/support/texthelpers.h"
#include "src/consolidation/documentcopies.h"
#include "src/consolidation/maps/documents.h"
#include "src/consolidation/maps/layercopy.h"
#include "src/consolidation/maps/layerkindtests.h"
#include "src/consolidation/maps/pictures.h"
#include "src/consolidation/packagefolders.h"
#include "src/consolidation/swizzle.h"
#include "src/utilities/report.h"

namespace qiro::consolidation {
namespace {

template <class Item>
ComPtr<Item> unchanged(Item& item) {
  ComPtr<IUnknown> clone;
  check(CloneObject(&item, clone.out()));
  return query<Item>(clone);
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
  const ComPtr<ILayer> own(&layer);
  if (query<IClosedComposite>(own)) return;
  packLayer(run, unchanged(layer), own, nullptr);
}

void swizzleDataLayer(PackageRun& run, IDataLayer& layer) {
  const ComPtr<IDataLayer> own(&layer);
  if (const auto table = query<IStandaloneTable>(own)) packTable(run, unchanged(*table), table);
  if (const auto other = query<ILayer>(own)) swizzleLayer(run, *other);
}

void swizzleDocument(PackageRun& run, const String& path) {
  if (!isToolboxs(run, path))
    return warn(L"'" + path + L"' lies outside of the toolbox's folder: it still names its own data.");
  path.EndsWithNoCase(L".lyr") ? swizzleLayerFile(run, path) : swizzleMapDocument(run, path);
}

}  // namespace qiro::consolidation
