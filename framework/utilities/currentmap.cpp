// The map that tools work with: the application's, or the layers and tables that this process knows.
#include "framework/utilities/currentmap.h"

#include <algorithm>
#include <atomic>

#include "framework/utilities/catalog.h"
#include "framework/utilities/gputilities.h"
#include "framework/utilities/knownlayers.h"
#include "platform/carto/layerkinds.h"
#include "platform/carto/layerrows.h"
#include "platform/carto/mapoftools.h"
#include "platform/carto/renderer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/errorinfo.h"
#include "platform/com/valueobject.h"
#include "platform/text/told.h"

namespace qiro {
namespace {

// Names are looked for in what the map gives: a layer that cannot be read keeps no other from being found.
// Calls `visit` for the layer and everything in it, until it answers true.
template <class Visit>
bool eachLayer(const ComPtr<ILayer>& layer, Visit visit) {
  // The layer itself comes before its members, and the first true ends the walk at every depth. So
  // a visitor that answers false collects, and one that answers true has found what it wanted.
  if (visit(layer)) return true;
  const auto group = query<ICompositeLayer>(layer);
  // A layer that is no group gets here with a null `group`; the count has to be 0 then, as the
  // body uses the pointer unchecked.
  for (std::int32_t i = 0; i < told(group, &ICompositeLayer::get_Count); ++i) {
    ComPtr<ILayer> member;
    if (SUCCEEDED(group->get_Layer(i, member.out())) && member && eachLayer(member, visit)) return true;
  }
  return false;
}

template <class Item>
HRESULT itemAt(const std::vector<ComPtr<Item>>& items, std::int32_t index, Item** item) {
  if (!item) return E_POINTER;
  *item = nullptr;
  // With two items, 0 and 1 are answered; -1 and 2 are E_INVALIDARG and leave a null item.
  if (index < 0 || static_cast<std::size_t>(index) >= items.size()) return E_INVALIDARG;
  return items[static_cast<std::size_t>(index)].copyTo(item);
}

// What is added here becomes known to all tools, and the other way round.
class KnownLayersMap final : public Object<IMap, IStandaloneTableCollection> {
 public:
  HRESULT get_Name(BSTR* name) override { return answerText(L"Layers", name); }
  HRESULT put_Name(const wchar_t*) override { return E_NOTIMPL; }
  HRESULT get_LayerCount(std::int32_t* count) override { return answerValue(knownLayers().size(), count); }
  HRESULT get_Layer(std::int32_t index, ILayer** layer) override {
    return itemAt(knownLayers(), index, layer);
  }
  HRESULT get_Layers(const IID* kind, VARIANT_BOOL recursive, IEnumLayer** layers) override {
    return answer([&] {
      std::vector<ComPtr<ILayer>> found;
      const auto take = [&](const ComPtr<ILayer>& layer) {
        ComPtr<IUnknown> other;
        // The interface works as the filter: a layer is taken when it answers to `kind`, and
        // without a kind they all are.
        if (!kind || SUCCEEDED(layer->QueryInterface(*kind, other.outVoid()))) found.push_back(layer);
        // True ends eachLayer right after the known layer itself, so members of groups stay out;
        // the loop below still goes on to the next known layer.
        return !recursive;
      };
      for (const auto& layer : knownLayers()) eachLayer(layer, take);
      return enumerate<IEnumLayer, ILayer>(std::move(found)).copyTo(layers);
    });
  }
  HRESULT AddLayer(ILayer* layer) override { return layer ? (addKnownLayer(layer), S_OK) : E_POINTER; }
  HRESULT DeleteLayer(ILayer* layer) override { return remove(layer, knownLayers()); }
  HRESULT get_ReferenceScale(double* scale) override { return answerValue(0.0, scale); }

  HRESULT get_Count(std::int32_t* count) override { return answerValue(knownTables().size(), count); }
  HRESULT get_Table(std::int32_t index, IStandaloneTable** table) override {
    return itemAt(knownTables(), index, table);
  }
  HRESULT Add(IStandaloneTable* table) override { return table ? (addKnownTable(table), S_OK) : E_POINTER; }
  HRESULT Remove(IStandaloneTable* table) override { return remove(table, knownTables()); }

 private:
  template <class Item>
  static HRESULT remove(Item* item, const std::vector<ComPtr<Item>>& known) {
    if (!item) return E_POINTER;
    // COM may hand out different pointers for different interfaces of one object, so the pointers
    // are not compared directly.
    const auto isItem = [&](const auto& other) { return isSameObject(other.get(), item); };
    // Layers and tables both leave through removeKnownLayer, so the list is looked at first: what
    // is not in the one asked is refused and nothing is removed.
    if (std::ranges::none_of(known, isItem)) return E_INVALIDARG;
    return removeKnownLayer(query<IUnknown>(item).get()) ? S_OK : E_INVALIDARG;
  }
};

String pathOfData(ILayer* layer) {
  const auto name = told(layer, &IDataLayer::get_DataSourceName);
  return name ? catalogPathOf(name.get()) : String();
}

// The symbology is a renderer itself, or that of a layer.
template <class Renderer, class Layer>
ComPtr<Renderer> rendererIn(IUnknown* symbology) {
  auto renderer = query<Renderer>(symbology);
  // For a layer given as symbology, its renderer is what counts. It is passed through copyOrSame
  // below, as that layer may go on using its own.
  if (const auto layer = query<Layer>(symbology)) layer->get_Renderer(renderer.out());
  return copyOrSame(renderer);
}

template <class Item>
bool hasName(const ComPtr<Item>& item, const String& name) {
  BString own;
  return item && SUCCEEDED(item->get_Name(own.out())) && name.CompareNoCase(own) == 0;
}

// Which layer or table a name means: one whose data is gone only where no other one is called so.
template <class Item>
class Meant {
 public:
  // Only a reference is kept: the Place must outlive this object. Here it is the parameter of the
  // function that does the search.
  explicit Meant(const Place& data) : data_(data) {}
  bool isThis(const ComPtr<Item>& item, const String& name) {
    // The name is compared first, so data is asked about only for layers that are called so.
    if (!hasName(item, name) || !shows(query<IUnknown>(item).get(), data_)) return false;
    const KeptError quiet;
    // Who uses data that is out of reach for now hears why.
    if (told(item, &Item::get_Valid) || lookForData(query<IUnknown>(item).get()) != S_FALSE) return true;
    // The data is gone: the first such item is remembered, and false lets the search go on to
    // others of that name. Callers take it when their whole search has found nothing else.
    if (!withoutData_) withoutData_ = item;
    return false;
  }
  const ComPtr<Item>& withoutData() const { return withoutData_; }

 private:
  const Place& data_;
  ComPtr<Item> withoutData_;  // the first
};

// "Transport\\Roads" is the layer "Roads" of the group "Transport".
ComPtr<ILayer> layerAt(const ComPtr<ILayer>& layer, const String& path, Meant<ILayer>& meant) {
  // The whole text is tried as a name before it is split, so a layer with a backslash in its own
  // name is found too.
  if (meant.isThis(layer, path)) return layer;
  const auto group = query<ICompositeLayer>(layer);
  BString name;
  std::int32_t count = 0;
  ComPtr<ILayer> found;
  if (!group || FAILED(layer->get_Name(name.out()))) return nullptr;
  // The backslash belongs to the prefix, or a group "Trans" would match "Transport\\Roads". For
  // the group "Transport" the prefix has 10 characters, and Mid(10) leaves "Roads" for the
  // members.
  const String folder = String(name.c_str()) + L"\\";
  // Where the path does not begin with this group, the count stays 0 and no member is asked.
  if (path.StartsWithNoCase(folder.view())) group->get_Count(&count);
  for (std::int32_t i = 0; i < count && !found; ++i) {
    ComPtr<ILayer> member;
    if (SUCCEEDED(group->get_Layer(i, member.out())) && member)
      found = layerAt(member, path.Mid(folder.GetLength()), meant);
  }
  return found;
}

// Without those in groups.
std::vector<ComPtr<ILayer>> ownLayersOf(IMap* map) {
  // The list holds its own references, so the layers stay alive while callers walk through them.
  // `map` may be null, as applicationMap answers that where there is no map.
  std::vector<ComPtr<ILayer>> layers;
  for (std::int32_t i = 0; i < told(map, &IMap::get_LayerCount); ++i) {
    ComPtr<ILayer> layer;
    if (SUCCEEDED(map->get_Layer(i, layer.out())) && layer) layers.push_back(layer);
  }
  return layers;
}

// With the groups that it is in; empty where it is not there.
String pathWithin(const ComPtr<ILayer>& layer, IUnknown* wanted) {
  const String name = nameOfLayer(query<IUnknown>(layer).get());
  // The path is put together on the way back: "Dots" is answered here, and its group "Town" makes
  // "Town\\Dots" of it. As empty means not found, a wanted layer without a name counts as not
  // there.
  if (isSameObject(layer.get(), wanted)) return name;
  const auto group = query<ICompositeLayer>(layer);
  String path;
  for (std::int32_t i = 0; i < told(group, &ICompositeLayer::get_Count) && path.IsEmpty(); ++i) {
    ComPtr<ILayer> member;
    if (SUCCEEDED(group->get_Layer(i, member.out())) && member) path = pathWithin(member, wanted);
  }
  return path.IsEmpty() ? path : name + L"\\" + path;
}

// 0 until putref_Map is called for the first time. Atomic, so that one thread can read it while
// another puts a map.
std::atomic<std::uint64_t> mapOpened = 0;

}  // namespace

std::uint64_t whenMapWasOpened() { return mapOpened; }

ComPtr<IMap> applicationMap() {
  auto own = MapOfTools::ofThread();
  // Null when neither is set, which callers have to expect.
  return own ? own : MapOfTools::ofApplication();
}

bool isInOpenMap(IUnknown* object) {
  // Not applicationMap(), which would prefer the map of this thread.
  const auto map = MapOfTools::ofApplication();
  const auto tables = query<IStandaloneTableCollection>(map);
  const auto isIt = [&](const auto& item) { return isSameObject(item.get(), object); };
  for (const auto& layer : ownLayersOf(map.get()))
    if (eachLayer(layer, isIt)) return true;
  for (std::int32_t i = 0; i < told(tables, &IStandaloneTableCollection::get_Count); ++i) {
    ComPtr<IStandaloneTable> table;
    if (SUCCEEDED(tables->get_Table(i, table.out())) && isIt(table)) return true;
  }
  return false;
}

ComPtr<ILayer> applicationLayer(const String& name, const Place& data) {
  const std::vector<ComPtr<ILayer>> own = ownLayersOf(applicationMap().get());
  // Both rounds share it, so what it remembers as without data is the first met in either of them.
  Meant<ILayer> meant(data);
  ComPtr<ILayer> found;
  // First round: own layers by name, and layers in groups by their path from the top. With an own
  // "Dots" and another in the group "Town", "Dots" gives the own one and "Town\\Dots" the other.
  for (const auto& layer : own)
    if ((found = layerAt(layer, name, meant))) return found;
  // Second round: the bare name at any depth, for a layer in a group that is asked for without its
  // path.
  const auto take = [&](const ComPtr<ILayer>& each) {
    if (meant.isThis(each, name)) found = each;
    return static_cast<bool>(found);
  };
  for (const auto& layer : own)
    if (eachLayer(layer, take)) return found;
  return meant.withoutData();
}

ComPtr<IStandaloneTable> applicationTable(const String& name, const Place& data) {
  const auto tables = query<IStandaloneTableCollection>(applicationMap());
  Meant<IStandaloneTable> meant(data);
  for (std::int32_t i = 0; i < told(tables, &IStandaloneTableCollection::get_Count); ++i) {
    ComPtr<IStandaloneTable> table;
    if (SUCCEEDED(tables->get_Table(i, table.out())) && meant.isThis(table, name)) return table;
  }
  return meant.withoutData();
}

String nameInMap(IUnknown* object) {
  const String name = nameOfLayer(object);
  // What the bare name leads to now, which may be another layer than `object`.
  const auto meant = applicationLayer(name);
  bool isOwn = false;
  String path;
  for (const auto& layer : ownLayersOf(applicationMap().get())) {
    isOwn = isOwn || isSameObject(layer.get(), meant.get());
    // The first place where the object is found stays, even if it is in the map more than once.
    if (path.IsEmpty()) path = pathWithin(layer, object);
  }
  isOwn = isOwn && !query<ICompositeLayer>(meant);
  // The path is tried before it is given out: with two groups "Town" it could lead to another
  // layer, and then the bare name is answered. Where no own layer takes "Dots", the bare name is
  // answered as well, also for a layer in a group.
  return isOwn && isSameObject(applicationLayer(path).get(), object) ? path : name;
}

HRESULT GPUtilities::get_Map(IMap** map) {
  const auto own = applicationMap();
  // A new object at each call without a map, but all of them show the same layers, as they keep
  // none themselves.
  return own ? own.copyTo(map) : answer([&] { return make<KnownLayersMap>().copyTo(map); });
}
// Who gives back what get_Map has answered without an application's map has none again.
HRESULT GPUtilities::putref_Map(IMap* map) {
  // Moves on at every call, also when the same map is put again.
  mapOpened = nextEvent();
  return MapOfTools::putOfApplication(dynamic_cast<KnownLayersMap*>(map) ? nullptr : map), S_OK;
}

HRESULT GPUtilities::get_Layers(IArray** layers) {
  return answer([&]() -> HRESULT {
    ComPtr<IMap> map;
    const auto list = create<IArray>(CLSID_Array);
    // Not applicationMap(): without a map, the layers that the process knows are listed.
    RETURN_IF_FAILED(get_Map(map.out()));
    for (const ComPtr<ILayer>& layer : elementsOf(map)) RETURN_IF_FAILED(list->Add(layer.get()));
    return list.copyTo(layers);
  });
}

HRESULT GPUtilities::get_StandaloneTables(IArray** tables) {
  return answer([&]() -> HRESULT {
    ComPtr<IMap> map;
    const auto list = create<IArray>(CLSID_Array);
    RETURN_IF_FAILED(get_Map(map.out()));
    for (const ComPtr<IStandaloneTable>& table : elementsOf(query<IStandaloneTableCollection>(map)))
      RETURN_IF_FAILED(list->Add(table.get()));
    return list.copyTo(tables);
  });
}

HRESULT GPUtilities::FindLayerByPath(const wchar_t* path, ILayer* group, ILayer** layer) {
  if (!group || !layer) return E_POINTER;
  *layer = nullptr;
  return answer([&] {
    const String wanted = fullPath(path);
    ComPtr<ILayer> found;
    // The group itself is asked first, then its members at any depth; the first match ends the
    // walk.
    eachLayer(group, [&](const ComPtr<ILayer>& each) {
      if (pathOfData(each.get()) == wanted) found = each;
      return static_cast<bool>(found);
    });
    return found.copyTo(layer);
  });
}

HRESULT GPUtilities::MakeValueFromLayer(ILayer* layer, IGPValue** value) {
  return MakeValueOfLayer(layer, value);
}

HRESULT GPUtilities::MakeLayer(IGPValue* value, const wchar_t* name, IUnknown* symbology, ILayer** layer) {
  if (!value || !layer) return E_POINTER;
  *layer = nullptr;
  ComPtr<ILayer> known;
  RETURN_IF_FAILED(DecodeLayer(value, known.out()));
  // The value stands for no layer: no error, but nothing is made either.
  if (!known) return S_FALSE;
  // One that the process knows stays as it is.
  const auto made = copyOrSame(known);
  // A null or empty name leaves the layer called as it was.
  if (name && *name) RETURN_IF_FAILED(made->put_Name(name));
  const auto features = query<IGeoFeatureLayer>(made);
  const auto raster = query<IRasterLayer>(made);
  // Symbology of the other kind is passed over without an error: a raster renderer changes nothing
  // on a feature layer, and the layer is still answered.
  if (const auto drawing = rendererIn<IFeatureRenderer, IGeoFeatureLayer>(symbology); features && drawing)
    RETURN_IF_FAILED(features->putref_Renderer(drawing.get()));
  if (const auto drawing = rendererIn<IRasterRenderer, IRasterLayer>(symbology); raster && drawing)
    RETURN_IF_FAILED(raster->putref_Renderer(drawing.get()));
  return made.copyTo(layer);
}

}  // namespace qiro
