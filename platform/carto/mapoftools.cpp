#include "platform/carto/mapoftools.h"

#include <mutex>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"

namespace qiro {
namespace {

const OfCaller<const ComPtr<IMap>> mapOfThread;

std::mutex mutex;
// Never destroyed: at the end of the process the data behind its layers may be gone before it is.
ComPtr<IMap>& mapOfApplication = *new ComPtr<IMap>;

// Layers are no map's own: here they are those of the document still.
template <class Layers, class Tables>
void addAll(IMap& map, const Layers& layers, const Tables& tables) {
  const auto collection = query<IStandaloneTableCollection>(&map);
  for (const ComPtr<ILayer>& layer : layers)
    if (layer) check(map.AddLayer(layer.get()));
  for (const ComPtr<IStandaloneTable>& table : tables)
    if (table) check(collection->Add(table.get()));
}

std::shared_ptr<const ComPtr<IMap>> shared(const ComPtr<IMap>& map) {
  return std::make_shared<const ComPtr<IMap>>(map);
}
std::shared_ptr<const ComPtr<IMap>> mapOf(IMapDocument& document) {
  const auto all = create<IMap>(CLSID_Map);
  for (const ComPtr<IMap>& map : elementsOf(&document))
    addAll(*all, elementsOf(map), elementsOf(query<IStandaloneTableCollection>(map)));
  return shared(all);
}
std::shared_ptr<const ComPtr<IMap>> mapOf(IArray* layers, IArray* tables) {
  const auto all = create<IMap>(CLSID_Map);
  addAll(*all, elementsOf<ILayer>(layers), elementsOf<IStandaloneTable>(tables));
  return shared(all);
}

}  // namespace

ComPtr<IMap> MapOfTools::ofThread() {
  const auto* const map = mapOfThread.get();
  return map ? *map : nullptr;
}

ComPtr<IMap> MapOfTools::ofApplication() {
  const std::lock_guard lock(mutex);
  return mapOfApplication;
}
void MapOfTools::putOfApplication(IMap* map) {
  ComPtr<IMap> before(map);  // goes behind the lock, with its layers
  const std::lock_guard lock(mutex);
  std::swap(before, mapOfApplication);
}
void MapOfTools::close(IMap* map) {
  if (map && isSameObject(ofApplication().get(), map)) putOfApplication(nullptr);
}

MapOfTools::Part::Part(IMapDocument& document) : scope_(mapOfThread, mapOf(document)) {}
MapOfTools::Part::Part(IArray* layers, IArray* tables) : scope_(mapOfThread, mapOf(layers, tables)) {}

}  // namespace qiro
