#include "framework/utilities/knownlayers.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "framework/utilities/catalog.h"
#include "framework/utilities/currentmap.h"
#include "framework/utilities/elements.h"
#include "framework/utilities/gputilities.h"
#include "platform/carto/layerkinds.h"
#include "platform/carto/layerrows.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/selection.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/rastervalues.h"

namespace qiro {
namespace {

std::mutex mutex;
// Never destroyed: at the end of the process the data behind the layers may be gone before the list is.
std::vector<ComPtr<IUnknown>>& known = *new std::vector<ComPtr<IUnknown>>;

template <class Kind>
ComPtr<Kind> find(const String& name) {
  const std::lock_guard lock(mutex);
  for (const auto& object : known) {
    if (const auto found = query<Kind>(object); found && nameOfLayer(object.get()).CompareNoCase(name) == 0)
      return found;
  }
  return nullptr;
}

template <class Kind>
std::vector<ComPtr<Kind>> all() {
  const std::lock_guard lock(mutex);
  std::vector<ComPtr<Kind>> found;
  for (const auto& object : known)
    if (auto item = query<Kind>(object)) found.push_back(std::move(item));
  return found;
}

void add(IUnknown* object) {
  const String name = nameOfLayer(object);
  const std::lock_guard lock(mutex);
  std::erase_if(known, [&](const auto& other) { return nameOfLayer(other.get()).CompareNoCase(name) == 0; });
  known.emplace_back(object);
}

// Layers of features and table views are filled through the same operations under two interfaces.
template <class Value>
void fill(Value* value, IUnknown* source) {
  ComPtr<IGPFieldInfo> info;
  if (const auto holder = query<IFieldInfoHolder>(source)) holder->get_FieldInfo(info.out());
  if (info) value->putref_FieldInfo(info.get());
  const LayerRows rows = rowsOf(source);
  value->put_WhereClause(rows.where);
  value->putref_FIDSet(rows.ids.get());
}

void addMembers(IGPCompositeLayer& value, IUnknown* group) {
  const auto members = query<ICompositeLayer>(group);
  std::int32_t count = 0;
  if (members) members->get_Count(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<ILayer> member;
    if (SUCCEEDED(members->get_Layer(i, member.out())) && member)
      value.Add(query<IGPLayer>(valueOfLayer(query<IUnknown>(member).get())).get());
  }
}

}  // namespace

void addKnownLayer(ILayer* layer) { add(query<IUnknown>(layer).get()); }
void addKnownTable(IStandaloneTable* table) { add(query<IUnknown>(table).get()); }
bool removeKnownLayer(const String& name) {
  const std::lock_guard lock(mutex);
  return std::erase_if(known, [&](const auto& object) {
           return nameOfLayer(object.get()).CompareNoCase(name) == 0;
         }) > 0;
}
ComPtr<ILayer> knownLayer(const String& name) {
  const auto found = find<ILayer>(name);
  return found ? found : applicationLayer(name);
}
ComPtr<IStandaloneTable> knownTable(const String& name) {
  const auto found = find<IStandaloneTable>(name);
  return found ? found : applicationTable(name);
}
std::vector<ComPtr<ILayer>> knownLayers() { return all<ILayer>(); }
std::vector<ComPtr<IStandaloneTable>> knownTables() { return all<IStandaloneTable>(); }

ComPtr<IGPValue> valueOfLayer(IUnknown* object) {
  if (!object) return nullptr;
  const auto dataset = query<IDataset>(dataOf(object));
  ComPtr<IName> name;
  if (dataset) dataset->get_FullName(name.out());
  const auto element = elementOfName(name.get());

  if (const auto layer = query<ILayer>(object)) {
    const bool features = static_cast<bool>(query<IFeatureLayer>(object));
    const auto value = create<IGPLayer>(query<IGroupLayer>(object)    ? CLSID_GPGroupLayer
                                        : features                    ? CLSID_GPFeatureLayer
                                        : query<IRasterLayer>(object) ? CLSID_GPRasterLayer
                                                                      : CLSID_GPLayer);
    if (!value) return nullptr;
    value->put_NameString(nameOfLayer(object));
    if (element) value->putref_DataElement(element.get());
    if (const auto own = query<IGPFeatureLayer>(value)) fill(own.get(), object);
    if (const auto raster = query<IGPRasterLayer>(value)) raster->putref_Layer(object);
    if (const auto group = query<IGPCompositeLayer>(value)) addMembers(*group, object);
    return query<IGPValue>(value);
  }
  const auto value = create<IGPTableView>(CLSID_GPTableView);
  if (!value) return nullptr;
  value->put_NameString(nameOfLayer(object));
  if (const auto table = query<IDETable>(element)) value->putref_DETable(table.get());
  fill(value.get(), object);
  return query<IGPValue>(value);
}

HRESULT GPUtilities::FindLayer(const wchar_t* name, ILayer** layer, IGPValue** value) {
  if (layer) *layer = nullptr;
  if (value) *value = nullptr;
  const auto found = knownLayer(name);
  if (!found) return S_OK;
  if (layer) RETURN_IF_FAILED(found.copyTo(layer));
  return value ? valueOfLayer(query<IUnknown>(found).get()).copyTo(value) : S_OK;
}
HRESULT GPUtilities::FindTableView(const wchar_t* name, IUnknown** table, IGPValue** value) {
  if (table) *table = nullptr;
  if (value) *value = nullptr;
  auto found = query<IUnknown>(knownTable(name));
  if (!found) found = query<IUnknown>(knownLayer(name));
  if (!found) return S_OK;
  if (table) RETURN_IF_FAILED(found.copyTo(table));
  return value ? valueOfLayer(found.get()).copyTo(value) : S_OK;
}
HRESULT GPUtilities::FindMapLayer(const wchar_t* name, ILayer** layer) {
  return knownLayer(name).copyTo(layer);
}
HRESULT GPUtilities::FindMapTable(const wchar_t* name, IStandaloneTable** table) {
  return knownTable(name).copyTo(table);
}
HRESULT GPUtilities::AddLayer(ILayer* layer) { return layer ? (addKnownLayer(layer), S_OK) : E_POINTER; }
HRESULT GPUtilities::AddTable(IStandaloneTable* table) {
  return table ? (addKnownTable(table), S_OK) : E_POINTER;
}
HRESULT GPUtilities::RemoveLayer(const wchar_t* name) { return removeKnownLayer(name) ? S_OK : S_FALSE; }
HRESULT GPUtilities::MakeValueOfLayer(IUnknown* object, IGPValue** value) {
  if (!object || !value) return E_POINTER;
  const bool ofMap = query<ILayer>(object) || query<IStandaloneTable>(object);
  return (ofMap ? valueOfLayer(object) : nullptr).copyTo(value);
}
HRESULT GPUtilities::SaveLayerFile(ILayer* layer, const wchar_t* path) { return saveLayerFile(layer, path); }
HRESULT GPUtilities::OpenLayerFile(const wchar_t* path, ILayer** layer) {
  return openLayerFile(fullPath(path), layer);
}

}  // namespace qiro
