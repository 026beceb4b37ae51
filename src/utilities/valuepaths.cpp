#include "src/utilities/valuepaths.h"

#include "platform/com/array.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/parameter.h"
#include "platform/gp/servicevalues.h"
#include "platform/gp/tables.h"
#include "platform/gp/toolbox.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

class ValuePaths {
 public:
  ValuePaths(const PathChange& change, const TextChange& changeText)
      : newPath_(change), newText_(changeText) {}

  // The first kind that fits decides.
  void change(IGPValue* value) const {
    if (value && newText_ && changeText(*value)) return;
    if (const auto variable = query<IGPVariable>(value)) return changeVariable(variable.get());
    if (const auto list = query<IGPMultiValue>(value)) return changeList(list.get());
    if (const auto table = query<IGPValueTable>(value)) return changeTable(table.get());
    if (query<IGPPathlessValue>(value)) return changeStored(query<IGPStoredPath>(value).get());
    if (const auto element = query<IDataElement>(value)) return changeElement(element.get());
    if (const auto layer = query<IGPLayer>(value)) return changeLayer(layer.get());
    if (const auto view = query<IGPTableView>(value)) {
      ComPtr<IDETable> element;
      view->get_DETable(element.out());
      changeElement(query<IDataElement>(element).get());
      return changeName(view.get());
    }
    if (const auto mapping = query<IGPFieldMapping>(value)) return changeMapping(mapping.get());
    changeStored(query<IGPStoredPath>(value).get());
  }

 private:
  // Whether the value is a text, or has an address.
  bool changeText(IGPValue& value) const {
    BString text;
    ComPtr<IGDSData> data;
    const auto string = query<IGPString>(&value);
    const auto rows = query<IGPRecordSetUrl>(&value);
    if (const auto file = query<IGPDataFile>(&value)) file->get_Data(data.out());
    if (const auto raster = query<IGPRasterData>(&value)) raster->get_Data(data.out());
    if (string && string->get_Value(text.out()) == S_OK) string->put_Value(newText_(text.c_str()));
    if (rows && rows->get_URL(text.out()) == S_OK) rows->put_URL(newText_(text.c_str()));
    if (data && data->get_URL(text.out()) == S_OK) data->put_URL(newText_(text.c_str()));
    return string || rows || data;
  }

  // A variable hands out copies, so what was changed is given back.
  void changeVariable(IGPVariable* variable) const {
    const auto list = query<IGPVariableList>(variable);
    std::int32_t kind = 0, count = 0;
    if (list) list->get_Kind(&kind), list->get_Count(&count);
    for (std::int32_t i = 0; kind && i < count; ++i) {
      ComPtr<IGPValue> item;
      if (FAILED(list->get_Value(i, item.out())) || !item) continue;
      change(item.get());
      list->Replace(i, item.get());
    }
    ComPtr<IGPValue> value;
    if (!kind && SUCCEEDED(variable->get_Value(value.out())) && value) {
      change(value.get());
      variable->putref_Value(value.get());
    }
    changeStored(query<IGPVariablePath>(variable).get());
  }

  void changeList(IGPMultiValue* list) const {
    std::int32_t count = 0;
    list->get_Count(&count);
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IGPValue> value;
      if (SUCCEEDED(list->get_Value(i, value.out()))) change(value.get());
    }
  }

  void changeTable(IGPValueTable* table) const {
    std::int32_t count = 0;
    table->get_RecordCount(&count);
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IArray> record;
      if (FAILED(table->GetRecord(i, record.out()))) continue;
      for (const auto& value : elementsOf<IGPValue>(record)) change(value.get());
    }
  }

  void changeElement(IDataElement* element) const {
    BString path;
    if (!element || FAILED(element->get_CatalogPath(path.out()))) return;
    const NewPath changed = newPath_(path.c_str());
    if (!changed.path.IsEmpty()) element->put_CatalogPath(changed.path);
    ComPtr<IArray> children;
    if (changed.withChildren) element->get_Children(children.out());
    for (const auto& child : elementsOf<IGPValue>(children)) change(child.get());
  }

  void changeLayer(IGPLayer* layer) const {
    ComPtr<IDataElement> element;
    layer->get_DataElement(element.out());
    changeElement(element.get());
    // A feature layer keeps what its data was before its fields were chosen.
    ComPtr<IDEFeatureClass> before;
    if (const auto features = query<IGPFeatureLayerImpl>(layer)) features->get_OriginalDE(before.out());
    changeElement(query<IDataElement>(before).get());
    changeName(layer);
    ComPtr<IArray> children;
    if (const auto group = query<IGPCompositeLayer>(layer)) group->get_Children(children.out());
    for (const auto& child : elementsOf<IGPValue>(children)) change(child.get());
  }

  // Layers and tables are named by a map, or by the path of a layer file or a dataset.
  template <class Named>
  void changeName(Named* value) const {
    BString name;
    if (FAILED(value->get_NameString(name.out()))) return;
    const NewPath changed = newPath_(name.c_str());
    if (!changed.path.IsEmpty()) value->put_NameString(changed.path);
  }

  // Each field map names the tables that its fields come from, and the mapping lists all of them.
  void changeMapping(IGPFieldMapping* mapping) const {
    std::int32_t count = 0, inputs = 0;
    mapping->get_FieldMapCount(&count);
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IGPFieldMap> map;
      if (FAILED(mapping->GetFieldMap(i, map.out())) || !map) continue;
      map->get_InputFieldCount(&inputs);
      for (std::int32_t input = 0; input < inputs; ++input) {
        ComPtr<IGPValue> table;
        if (SUCCEEDED(map->get_InputTable(input, table.out()))) change(table.get());
      }
      mapping->ReplaceFieldMap(i, map.get());
    }
    const auto all = query<IGPFieldMappingInputs>(mapping);
    ComPtr<IArray> tables;
    if (!all || FAILED(all->get_Inputs(tables.out()))) return;
    for (const auto& table : elementsOf<IDataElement>(tables)) changeElement(table.get());
    all->putref_Inputs(tables.get());
  }

  template <class HasPath>
  void changeStored(HasPath* stored) const {
    BString path;
    if (!stored || FAILED(stored->get_Path(path.out()))) return;
    const NewPath changed = newPath_(path.c_str());
    if (!changed.path.IsEmpty()) stored->put_Path(changed.path);
  }

  const PathChange& newPath_;
  const TextChange& newText_;
};

}  // namespace

void changePaths(IGPValue* value, const PathChange& change) { changePaths(value, change, nullptr); }

void changePaths(IGPValue* value, const PathChange& change, const TextChange& changeText) {
  ValuePaths(change, changeText).change(value);
}

}  // namespace qiro
