#include "framework/utilities/knownlayers.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "framework/utilities/catalog.h"
#include "framework/utilities/elements.h"
#include "platform/carto/layer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/selection.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/layervalues.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

std::mutex mutex;
std::vector<ComPtr<IUnknown>> known;

String nameOf(IUnknown* object) {
  BString name;
  if (const auto layer = query<ILayer>(object)) {
    layer->get_Name(name.out());
  } else if (const auto table = query<IStandaloneTable>(object)) {
    table->get_Name(name.out());
  }
  return name.c_str();
}

template <class Kind>
ComPtr<Kind> find(const String& name) {
  const std::lock_guard lock(mutex);
  for (const auto& object : known) {
    if (const auto found = query<Kind>(object); found && nameOf(object.get()).CompareNoCase(name) == 0)
      return found;
  }
  return nullptr;
}

void add(IUnknown* object) {
  const String name = nameOf(object);
  const std::lock_guard lock(mutex);
  std::erase_if(known, [&](const auto& other) { return nameOf(other.get()).CompareNoCase(name) == 0; });
  known.emplace_back(object);
}

ComPtr<IFIDSet> selectedIds(IUnknown* object) {
  ComPtr<ISelectionSet> selection;
  ComPtr<IFIDSet> ids;
  if (const auto layer = query<ILayerSelection>(object)) {
    layer->get_SelectionSet(selection.out());
  } else if (const auto table = query<ITableSelection>(object)) {
    table->get_SelectionSet(selection.out());
  }
  std::int32_t count = 0;
  if (!selection || FAILED(selection->get_Count(&count)) || count == 0) return nullptr;
  ComPtr<IEnumIDs> all;
  if (FAILED(selection->get_IDs(all.out())) || !all) return nullptr;
  ids = create<IFIDSet>(CLSID_FIDSet);
  for (std::int32_t id = 0; ids && all->Next(&id) == S_OK && id >= 0;) ids->Add(id);
  return ids;
}

String definitionOf(IUnknown* object) {
  BString text;
  if (const auto layer = query<ILayerDefinition>(object)) {
    layer->get_DefinitionExpression(text.out());
  } else if (const auto table = query<ITableDefinition>(object)) {
    table->get_DefinitionExpression(text.out());
  }
  return text.c_str();
}

ComPtr<IUnknown> dataOf(IUnknown* object) {
  ComPtr<IFeatureClass> features;
  ComPtr<ITable> rows;
  if (const auto layer = query<IFeatureLayer>(object))
    return layer->get_FeatureClass(features.out()), query<IUnknown>(features);
  if (const auto table = query<IStandaloneTable>(object)) table->get_Table(rows.out());
  return query<IUnknown>(rows);
}

// Layers of features and table views are filled through the same operations under two interfaces.
template <class Value>
void fill(Value* value, IUnknown* source) {
  ComPtr<IGPFieldInfo> info;
  if (const auto holder = query<IFieldInfoHolder>(source)) holder->get_FieldInfo(info.out());
  if (info) value->putref_FieldInfo(info.get());
  value->put_WhereClause(definitionOf(source));
  if (const auto ids = selectedIds(source)) value->putref_FIDSet(ids.get());
}

}  // namespace

void addKnownLayer(ILayer* layer) { add(query<IUnknown>(layer).get()); }
void addKnownTable(IStandaloneTable* table) { add(query<IUnknown>(table).get()); }
bool removeKnownLayer(const String& name) {
  const std::lock_guard lock(mutex);
  return std::erase_if(known,
                       [&](const auto& object) { return nameOf(object.get()).CompareNoCase(name) == 0; }) > 0;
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
    value->put_NameString(nameOf(object));
    if (element) value->putref_DataElement(element.get());
    if (const auto own = query<IGPFeatureLayer>(value)) fill(own.get(), object);
    return query<IGPValue>(value);
  }
  const auto value = create<IGPTableView>(CLSID_GPTableView);
  if (!value) return nullptr;
  value->put_NameString(nameOf(object));
  if (const auto table = query<IDETable>(element)) value->putref_DETable(table.get());
  fill(value.get(), object);
  return query<IGPValue>(value);
}

}  // namespace qiro
