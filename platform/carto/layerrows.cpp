/*
 * Asks a layer or a table for its definition, selection, data and name through whichever interface
 * the object has. rowsOf puts the first two together: the condition stays text, while the defining
 * selection and the object's own one become a single id set. Nothing is kept between calls, so
 * each answer tells how the object is at that moment.
 */
#include "platform/carto/layerrows.h"

#include "platform/carto/layerkinds.h"
#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/table.h"
#include "platform/raster/raster.h"
#include "platform/raster/rasterdataset.h"
#include "platform/text/bstring.h"
#include "platform/text/told.h"

namespace qiro {
namespace {

// The answer to a question that both kinds know, or nothing.
template <class Layer, class Table, class Answer>
void ask(IUnknown* object, HRESULT (Layer::*ofLayer)(Answer*), HRESULT (Table::*ofTable)(Answer*),
         Answer* answer) {
  // An object with neither interface leaves the answer as the caller set it up, hence the empty
  // strings and null pointers further down.
  if (const auto layer = query<Layer>(object)) {
    (layer.get()->*ofLayer)(answer);
  } else if (const auto table = query<Table>(object)) {
    (table.get()->*ofTable)(answer);
  }
}

ComPtr<ISelectionSet> definingSelection(IUnknown* object) {
  ComPtr<ISelectionSet> selection;
  ask(object, &ILayerDefinition::get_DefinitionSelectionSet, &ITableDefinition::get_DefinitionSelectionSet,
      selection.out());
  return selection;
}

ComPtr<ISelectionSet> ownSelection(IUnknown* object) {
  ComPtr<ISelectionSet> selection;
  // Starts as true, so an object without ILayerSelectionUse is taken to show its own selection.
  VARIANT_BOOL counts = VARIANT_TRUE;
  if (const auto choice = query<ILayerSelectionUse>(object)) choice->get_UsesLayerSelection(&counts);
  if (counts)
    ask(object, &ILayerSelection::get_SelectionSet, &ITableSelection::get_SelectionSet, selection.out());
  return selection;
}

}  // namespace

LayerRows rowsOf(IUnknown* layer) {
  const auto defined = definingSelection(layer), selected = ownSelection(layer);
  LayerRows rows{definitionOf(layer), idSetOf(selected ? selected.get() : defined.get())};
  // With both there, only the common ids count: selected 2, 5, 9 and defined 5, 9, 12 give 5, 9.
  if (selected && defined) {
    ComPtr<IFIDSet> both;
    query<IFIDSetOperations>(rows.ids)->Intersect(idSetOf(defined.get()).get(), both.out());
    rows.ids = both;
  }
  return rows;
}

ComPtr<ISelectionSet> selectionOf(IUnknown* layer) {
  const auto selected = ownSelection(layer);
  return selected ? selected : definingSelection(layer);
}

String definitionOf(IUnknown* layer) {
  BString text;
  ask(layer, &ILayerDefinition::get_DefinitionExpression, &ITableDefinition::get_DefinitionExpression,
      text.out());
  return text.c_str();
}

ComPtr<IUnknown> dataOf(IUnknown* layer) {
  // A feature layer gives its class, a raster layer the dataset behind its raster; whatever else
  // comes is asked as a standalone table.
  if (const auto own = query<IFeatureLayer>(layer))
    return query<IUnknown>(told(own, &IFeatureLayer::get_FeatureClass));
  if (const auto own = query<IRasterLayer>(layer))
    return query<IUnknown>(told(told(own, &IRasterLayer::get_Raster), &IRaster::get_RasterDataset));
  return query<IUnknown>(told(layer, &IStandaloneTable::get_Table));
}

String nameOfLayer(IUnknown* layer) {
  BString name;
  ask(layer, &ILayer::get_Name, &IStandaloneTable::get_Name, name.out());
  return name.c_str();
}

}  // namespace qiro
