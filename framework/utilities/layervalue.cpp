/*
 * Turns map layers and standalone tables into geoprocessing values, and reads the data, condition
 * and selected rows of such values back. valueOfLayer picks a value class by the kind of layer,
 * copies name, data element, field information, query and selection into it, and keeps the layer
 * object with it. selectedRowsOf later fetches that object to compare the stored rows with the
 * present ones. Groups recurse through addMembers, so a group becomes a tree of values.
 * MakeValueOfLayer exposes the conversion through COM.
 */
#include "framework/utilities/layervalue.h"

#include "framework/utilities/elements.h"
#include "framework/utilities/gputilities.h"
#include "framework/utilities/namedlayers.h"
#include "platform/carto/layerkinds.h"
#include "platform/carto/layerrows.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/replaceddata.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/rastervalues.h"
#include "platform/text/told.h"

namespace qiro {
namespace {

// Layers of features and table views are filled through the same operations under two interfaces.
template <class Value>
void fill(Value* value, IUnknown* source) {
  const auto info = told(source, &IFieldInfoHolder::get_FieldInfo);
  if (info) value->putref_FieldInfo(info.get());
  const LayerRows rows = rowsOf(source);
  value->put_WhereClause(rows.where);
  value->putref_FIDSet(rows.ids.get());
}

void addMembers(IGPCompositeLayer& value, IUnknown* group) {
  const auto members = query<ICompositeLayer>(group);
  for (const ComPtr<ILayer>& member : elementsOf(members)) {
    // Members go through valueOfLayer again, so a group inside a group gets a composite value with
    // members of its own.
    if (member) value.Add(query<IGPLayer>(valueOfLayer(query<IUnknown>(member).get())).get());
  }
}

}  // namespace

ComPtr<IDataElement> elementIn(IGPValue* value) {
  auto element = query<IDataElement>(value);
  ComPtr<IDETable> table;
  // A layer's answer is written over the element that the value is itself; a table view is asked
  // only while no element is known.
  if (const auto layer = query<IGPLayer>(value)) layer->get_DataElement(element.out());
  if (const auto view = query<IGPTableView>(value); view && !element) view->get_DETable(table.out());
  return table ? query<IDataElement>(table) : element;
}

String conditionOf(IGPValue* value) {
  const String ofLayer = told(value, &IGPFeatureLayer::get_WhereClause);
  return ofLayer.IsEmpty() ? told(value, &IGPTableView::get_WhereClause) : ofLayer;
}

ComPtr<IFIDSet> selectedRowsOf(IGPValue* value) {
  auto ids = told(value, &IGPFeatureLayer::get_FIDSet);
  if (const auto view = query<IGPTableView>(value); view && !ids) view->get_FIDSet(ids.out());
  // Without stored rows the layer is not asked. Its present rows are returned only where one of
  // the two sets counts as replaced; a selection that merely differs leaves the stored rows in
  // force.
  const auto layer = ids ? layerObjectOf(value) : nullptr;
  const auto now = layer ? rowsOf(layer.get()).ids : nullptr;
  return now && (areReplaced(now.get()) || areReplaced(ids.get())) ? now : ids;
}

ComPtr<IGPValue> valueOfLayer(IUnknown* object) {
  if (!object) return nullptr;
  const auto element = elementOfData(dataOf(object).get());

  if (const auto layer = query<ILayer>(object)) {
    const bool features = static_cast<bool>(query<IFeatureLayer>(object));
    // The first match decides: group, then features, then raster; a layer that is none of these
    // gets the general class.
    const auto value = create<IGPLayer>(query<IGroupLayer>(object)    ? CLSID_GPGroupLayer
                                        : features                    ? CLSID_GPFeatureLayer
                                        : query<IRasterLayer>(object) ? CLSID_GPRasterLayer
                                                                      : CLSID_GPLayer);
    if (!value) return nullptr;
    value->put_NameString(nameOfLayer(object));
    if (element) value->putref_DataElement(element.get());
    // The new value is asked for its interfaces instead of testing the layer again, so each step
    // runs only where the chosen class supports it.
    if (const auto own = query<IGPFeatureLayer>(value)) fill(own.get(), object);
    if (const auto raster = query<IGPRasterLayer>(value)) raster->putref_Layer(object);
    if (const auto group = query<IGPCompositeLayer>(value)) addMembers(*group, object);
    keepLayerObject(query<IGPValue>(value).get(), object);
    return query<IGPValue>(value);
  }
  const auto value = create<IGPTableView>(CLSID_GPTableView);
  if (!value) return nullptr;
  value->put_NameString(nameOfLayer(object));
  if (const auto table = query<IDETable>(element)) value->putref_DETable(table.get());
  fill(value.get(), object);
  keepLayerObject(query<IGPValue>(value).get(), object);
  return query<IGPValue>(value);
}

HRESULT GPUtilities::MakeValueOfLayer(IUnknown* object, IGPValue** value) {
  if (!object || !value) return E_POINTER;
  // An object that is neither layer nor standalone table leads to a null value, not to a guess at
  // a table view.
  const bool ofMap = query<ILayer>(object) || query<IStandaloneTable>(object);
  const auto made = ofMap ? valueOfLayer(object) : nullptr;
  takeNameInMap(made.get());
  return made.copyTo(value);
}

}  // namespace qiro
