/*
 * Copies layers and tables of the open map for the stored result. packWhatShows finds them by the
 * place of their data and hands them to packMapLayer and packMapTable, which copy each source
 * once, pack its data if asked to, and list source and copy in run.tools. From these lists
 * packedLayers and packedTables make what goes along. LayersOfDocument swaps the lists for empty
 * ones while it lives, so the same functions serve a document.
 */
#include "src/consolidation/toolboxes/maplayers.h"

#include <algorithm>
#include <limits>
#include <optional>
#include <utility>

#include "platform/carto/layerrows.h"
#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/place.h"
#include "platform/gp/layerobjects.h"
#include "platform/text/told.h"
#include "src/consolidation/maps/layercopy.h"
#include "src/consolidation/maps/needs.h"
#include "src/consolidation/privateplaces.h"
#include "src/utilities/report.h"

namespace qiro::consolidation {
namespace {

constexpr std::int32_t kLayerNotValid = 966;

String nameOf(ILayer& layer) {
  BString name;
  check(layer.get_Name(name.out()));
  return name.c_str();
}

// Behind all others when the map does not have it.
std::int32_t placeInMap(const PackageRun& run, IUnknown* layer) {
  const auto layers = told(run.utilities, &IGPUtilitiesMap::get_Layers);
  std::int32_t place = 0;
  for (const auto& each : elementsOf<IUnknown>(layers)) {
    if (isSameObject(each.get(), layer)) return place;
    ++place;
  }
  // The largest number there is, so that the sort in packedLayers puts such a layer last.
  return std::numeric_limits<std::int32_t>::max();
}

ComPtr<IUnknown> copyOf(const std::vector<ToolState::MapItem>& items, IUnknown* source) {
  // Objects are compared, not names: two layers called "Roads" have a copy each.
  for (const auto& item : items)
    if (isSameObject(item.source.get(), source)) return item.copy;
  return nullptr;
}

ComPtr<IMap> openMap(const PackageRun& run) { return told(run.utilities, &IGPUtilitiesMap::get_Map); }

// "In\Deep\" for a layer within two groups; nothing for one that is not among these.
std::optional<String> groupsAround(IUnknown* layer, const std::vector<ComPtr<ILayer>>& among) {
  // An empty text means that the layer stands at the top, and no value that it is not found;
  // withGroups treats both alike. The names are put together on the way back from the depth:
  // "Deep\" first, then "In\" before it.
  for (const auto& each : among) {
    if (isSameObject(query<IUnknown>(each).get(), layer)) return String();
    std::vector<ComPtr<ILayer>> members;
    if (const auto group = query<IGroupLayer>(each))
      for (const ComPtr<ILayer>& member : elementsOf(query<ICompositeLayer>(group)))
        members.push_back(member);
    const auto inner = groupsAround(layer, members);
    if (!inner) continue;
    const String own = nameOf(*each);
    return own.IsEmpty() ? *inner : own + L"\\" + *inner;  // nobody can say a group without a name
  }
  return {};
}

// A value that was stored has the layer's own name alone.
String withGroups(const ComPtr<IMap>& map, const ComPtr<ILayer>& layer, const String& name) {
  std::vector<ComPtr<ILayer>> layers;
  // A name with a backslash tells its groups already and must not get them twice.
  if (!map || name.Find(L'\\') >= 0) return name;
  for (const ComPtr<ILayer>& each : elementsOf(map)) layers.push_back(each);
  return groupsAround(query<IUnknown>(layer).get(), layers).value_or(String()) + name;
}

ComPtr<IArray> listOf(const std::vector<ToolState::MapItem>& items) {
  const auto list = create<IArray>(CLSID_Array);
  for (const auto& item : items) check(list->Add(item.copy.get()));
  return list;
}

String freeName(const std::vector<ToolState::MapItem>& items, const String& name) {
  // isTaken looks at the name as it stands in each round. With "Roads" and "roads_1" taken,
  // "Roads" turns into "Roads_1" and then into "Roads_2".
  String free = name;
  const auto isTaken = [&](const ToolState::MapItem& item) {
    return nameOfLayer(item.copy.get()).CompareNoCase(free) == 0;
  };
  for (int i = 1; std::ranges::any_of(items, isTaken); ++i) free = String::formatted(L"%s_%d", name, i);
  return free;
}

template <class T>
bool shows(T& item, const Place& data) {
  VARIANT_BOOL valid = VARIANT_FALSE;
  // What has lost its data shows nothing, whatever place it still names.
  if (FAILED(item.get_Valid(&valid)) || !valid) return false;
  Place own = Place::of(&item);
  if (!own)
    own = Place::of(told(&item, &IDataLayer::get_DataSourceName).get());  // layers of rasters are no datasets
  return own == data;
}

// Also inside of groups. Null for none.
ComPtr<ILayer> layerShowing(IMap& map, const Place& data) {
  const KeptError quiet;
  ComPtr<IEnumLayer> layers;
  // VARIANT_TRUE asks for the layers within groups as well. A call that fails counts as a map
  // without such layers.
  if (FAILED(map.get_Layers(&IDataLayer::iid, VARIANT_TRUE, layers.out()))) return nullptr;
  for (const ComPtr<ILayer>& layer : elementsOf(layers))
    if (shows(*layer, data)) return layer;
  return nullptr;
}
ComPtr<IStandaloneTable> tableShowing(IMap& map, const Place& data) {
  const KeptError quiet;
  const auto tables = query<IStandaloneTableCollection>(&map);
  for (const ComPtr<IStandaloneTable>& table : elementsOf(tables))
    if (shows(*table, data)) return table;
  return nullptr;
}

}  // namespace

ComPtr<ILayer> mapLayer(IGPValue* value) { return layerMeantBy<ILayer>(value); }
ComPtr<IStandaloneTable> mapTable(IGPValue* value) {
  const KeptError quiet;
  const auto table = layerMeantBy<IStandaloneTable>(value);
  VARIANT_BOOL valid = VARIANT_FALSE;
  return table && SUCCEEDED(table->get_Valid(&valid)) && valid ? table : nullptr;
}

void recordNeedsOfMap(PackageRun& run) {
  // The flag is set before the map is asked for, so a run without an open map does not try again.
  // LayersOfDocument clears it, and the needs of a document are recorded on their own.
  if (std::exchange(run.tools.knowsNeedsOfMap, true)) return;
  const auto map = openMap(run);
  if (!map) return;
  for (const ComPtr<ILayer>& layer : elementsOf(map)) {
    recordNeeds(run, layer.get());
  }
  const auto tables = query<IStandaloneTableCollection>(map);
  for (const ComPtr<IStandaloneTable>& table : elementsOf(tables)) {
    recordNeeds(run, table.get());
  }
}

ComPtr<ILayer> packMapLayer(PackageRun& run, const ComPtr<ILayer>& layer, const String& name, bool withData) {
  auto& known = run.tools.layers;
  // A layer that was copied before keeps its first copy as it is: the name and `withData` of later
  // calls change nothing.
  if (const auto copy = copyOf(known, query<IUnknown>(layer).get())) return query<ILayer>(copy);
  VARIANT_BOOL valid = VARIANT_FALSE;
  check(layer->get_Valid(&valid));
  if (!valid) {
    // A document goes along without the results whose data is lost, and a warning names these.
    if (!MapOfTools::ofThread()) report(qiroGPMessageTypeError, kLayerNotValid, nameOf(*layer));
    throw Failure{E_FAIL, L"The layer '" + nameOf(*layer).str() + L"' does not show its data."};
  }
  // Needs of the whole map come before any packing, because other layers may show the same data
  // and need more of it than this one.
  recordNeedsOfMap(run);
  const auto map = openMap(run);
  const ComPtr<ILayer> copy = cloneLayer(run, layer, map.get()).layer;
  if (!copy) throw Failure{E_FAIL, L"The layer '" + nameOf(*layer).str() + L"' cannot be copied."};
  if (withData) packLayer(run, layer, copy, map.get());
  // The free name is sought before the copy is listed, or the copy would be in its own way.
  // Listing comes last, so a copy whose packing throws is not handed to later values.
  check(copy->put_Name(freeName(known, withGroups(map, layer, name))));
  known.push_back({query<IUnknown>(layer), query<IUnknown>(copy), placeInMap(run, layer.get())});
  return copy;
}

ComPtr<IStandaloneTable> packMapTable(PackageRun& run, const ComPtr<IStandaloneTable>& table, bool withData) {
  auto& known = run.tools.tables;
  if (const auto copy = copyOf(known, query<IUnknown>(table).get())) return query<IStandaloneTable>(copy);
  const auto copy = cloneOf(table);
  if (!copy) throw Failure{E_FAIL, L"A table of the map cannot be copied."};
  if (withData) recordNeedsOfMap(run), packTable(run, table, copy);
  // Only the copied tables are compared here: a table may be called like a layer.
  check(copy->put_Name(freeName(known, nameOfLayer(table.get()))));
  known.push_back({query<IUnknown>(table), query<IUnknown>(copy)});
  return copy;
}

void packWhatShows(PackageRun& run, const String& path, const String& parameter, bool withData) {
  const auto map = openMap(run);
  if (!map) return;
  const Place data = Place::at(path, L"");
  const auto layer = layerShowing(*map, data);
  const auto table = tableShowing(*map, data);
  // mayBring is asked only when the data is to come along. Without data the copies are made in any
  // case.
  if ((!layer && !table) || (withData && !mayBring(run, path))) return;
  if (layer) {
    const auto copy = packMapLayer(run, layer, nameOf(*layer), withData);
    if (!parameter.IsEmpty()) run.inHand.parameterLayers.push_back({parameter, query<IUnknown>(copy)});
  }
  if (table) packMapTable(run, table, withData);
}

// The lists of the program's map are set aside, so its copies are neither found nor numbered
// against while the document is packed. Objects of this class have to end in the reverse order of
// their making, since each puts back what it found.
LayersOfDocument::LayersOfDocument(PackageRun& run, IMapDocument& document)
    : run_(run),
      map_(document),
      layers_(std::exchange(run.tools.layers, {})),
      tables_(std::exchange(run.tools.tables, {})),
      knowsNeeds_(std::exchange(run.tools.knowsNeedsOfMap, false)) {}
LayersOfDocument::~LayersOfDocument() {
  // What was listed for the document is dropped here; anything needed of it has to be taken
  // before.
  run_.tools.layers = std::move(layers_), run_.tools.tables = std::move(tables_);
  run_.tools.knowsNeedsOfMap = knowsNeeds_;
}

String nameInPackage(const PackageRun& run, ILayer& copy, const String& before) {
  if (MapOfTools::ofThread()) return before;
  // The copy's name holds its groups: "In\Roads" in the package "Report" gives "Report\In\Roads",
  // which is where packedLayers puts it. Ask before packedLayers runs, for that cuts the groups
  // off the names.
  return (run.packageItemName.IsEmpty() ? String() : run.packageItemName + L"\\") + nameOf(copy);
}

ComPtr<IArray> packedLayers(const PackageRun& run) {
  const auto list = create<IArray>(CLSID_Array);
  // The list is copied for sorting, so the run's own order stays. The layers in it are still the
  // run's copies, and placeInGroups renames them.
  auto items = run.tools.layers;
  if (items.empty()) return list;
  // The sort is stable: layers that the map does not have share the last place and stay in the
  // order of their packing.
  std::ranges::stable_sort(items, {}, &ToolState::MapItem::place);
  const auto group = create<IGroupLayer>(CLSID_GroupLayer);
  for (const auto& item : items) {
    const auto layer = query<ILayer>(item.copy);
    placeInGroups(nameOf(*layer), *layer, group.get(), *list);
  }
  check(group->put_Expanded(VARIANT_FALSE));
  check(query<ILayer>(group)->put_Name(run.packageItemName));
  check(list->Add(group.get()));
  return list;
}
ComPtr<IArray> packedTables(const PackageRun& run) { return listOf(run.tools.tables); }

void placeInGroups(const String& path, ILayer& layer, IGroupLayer* group, IArray& list) {
  // Each call takes one group off the path: for "Results\Roads" the group is "Results", and the
  // next call places "Roads" within it.
  const int end = path.Find(L'\\');
  if (end < 0) {
    check(layer.put_Name(path));
    check(group ? group->Add(&layer) : list.Add(&layer));
    return;
  }
  const String name = path.Left(end);
  std::vector<ComPtr<ILayer>> members;
  for (const ComPtr<ILayer>& member : elementsOf(query<ICompositeLayer>(group))) members.push_back(member);
  if (!group)
    for (const auto& member : elementsOf<ILayer>(&list)) members.push_back(member);
  // The case of letters does not count, so "results\Rivers" joins the group "Results".
  for (const auto& member : members)
    if (const auto inner = query<IGroupLayer>(member); inner && nameOf(*member).CompareNoCase(name) == 0)
      return placeInGroups(path.Mid(end + 1), layer, inner.get(), list);

  const auto made = create<IGroupLayer>(CLSID_GroupLayer);
  check(query<ILayer>(made)->put_Name(name));
  // Once the new group is in its parent, the next path that names it finds it there and makes no
  // second one.
  check(group ? group->Add(query<ILayer>(made).get()) : list.Add(made.get()));
  placeInGroups(path.Mid(end + 1), layer, made.get(), list);
}

}  // namespace qiro::consolidation
