#include "framework/utilities/knownlayers.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "framework/utilities/catalog.h"
#include "framework/utilities/elements.h"
#include "platform/carto/layerrows.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/selection.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/layervalues.h"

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
ComPtr<ILayer> knownLayer(const String& name) { return find<ILayer>(name); }
ComPtr<IStandaloneTable> knownTable(const String& name) { return find<IStandaloneTable>(name); }

ComPtr<IGPValue> valueOfLayer(IUnknown* object) {
  if (!object) return nullptr;
  const auto dataset = query<IDataset>(dataOf(object));
  ComPtr<IName> name;
  if (dataset) dataset->get_FullName(name.out());
  const auto element = elementOfName(name.get());

  if (const auto layer = query<ILayer>(object)) {
    const bool features = static_cast<bool>(query<IFeatureLayer>(object));
    const auto value = create<IGPLayer>(query<IGroupLayer>(object) ? CLSID_GPGroupLayer
                                        : features                 ? CLSID_GPFeatureLayer
                                                                   : CLSID_GPLayer);
    if (!value) return nullptr;
    value->put_NameString(nameOfLayer(object));
    if (element) value->putref_DataElement(element.get());
    if (const auto own = query<IGPFeatureLayer>(value)) fill(own.get(), object);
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

}  // namespace qiro
