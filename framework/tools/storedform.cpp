/*
 * Changes the paths in values, parameters, choices and settings: to relative ones in a copy that
 * is to be written, and back to full ones in place after reading. The same helpers walk both ways,
 * and the caller hands them the matching pair of functions, one for values and one for plain path
 * texts. All depends on the thread's current StorageFolder. While that is empty, storedForm
 * returns the very object it was given and findPaths does nothing, so a result of storedForm must
 * not be taken for a copy.
 */
#include "framework/tools/storedform.h"

#include "framework/environment/setvalues.h"
#include "framework/parameters/variables.h"
#include "framework/utilities/namedlayers.h"
#include "platform/carto/layerkinds.h"
#include "platform/carto/mapoftools.h"
#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/place.h"
#include "platform/gp/choices.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/storagefolder.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "platform/text/bstring.h"
#include "platform/text/told.h"
#include "qiro/utilities/storedpaths.h"

namespace qiro {
namespace {

using Change = void (*)(const String& folder, IGPValue* value);

// Masks and their like are texts, and say where data lies all the same.
void changeValues(IGPEnvironmentManager* settings, Change change, String (*path)(const String&)) {
  for (const auto& setting : setValuesOf(settings)) {
    ComPtr<IGPValue> value;
    BString own;
    check(setting->get_Value(value.out()));
    if (value) change(StorageFolder::current(), value.get());
    const auto text = query<IGPString>(value);
    if (text) check(text->get_Value(own.out()));
    // For a value that is no text, `own` is empty and the result goes unused. A text is put back
    // only if its path came out different.
    if (const String changed = path(own.c_str()); text && changed != own.c_str())
      check(text->put_Value(changed));
  }
}

void changeChoices(IGPDomain* domain, Change change) {
  // Changes the values that the domain hands out, so whoever stores must pass a domain of his own.
  for (const auto& value : choicesIn(domain)) change(StorageFolder::current(), value.get());
}

void changeParameter(IGPParameter* parameter, Change change, String (*path)(const String&)) {
  ComPtr<IGPValue> value;
  ComPtr<IGPDomain> domain;
  BString symbology;
  check(parameter->get_Value(value.out()));
  check(parameter->get_Domain(domain.out()));
  if (value) change(StorageFolder::current(), value.get());
  changeChoices(domain.get(), change);
  const auto drawn = query<IGPParameter3>(parameter);
  // An empty path is left alone, so that a parameter without a layer file does not get one.
  if (drawn && SUCCEEDED(drawn->get_SymbologyLayer(symbology.out())) && !symbology.IsEmpty())
    check(query<IGPParameterEdit3>(parameter)->put_SymbologyLayer(path(symbology.c_str())));
}

// Where the value says itself that its rows lie, and some do.
Place placeIn(IGPValue* value) {
  // A table view is asked for its table first, and all else for the data element of a layer. The
  // place counts only if data is found there; otherwise the answer is an empty Place.
  const auto table = told(value, &IGPTableView::get_DETable);
  const auto element = table ? query<IDataElement>(table) : told(value, &IGPLayer::get_DataElement);
  const Place place = Place::at(told(element, &IDataElement::get_CatalogPath), L"");
  return place && place.kind() != DataKind::nothing ? place : Place();
}

// Who reads values beside the layers that they were made with, as those of stored results, has them mean these,
// whatever has their names in other maps.
void findLayers(IGPValue* value) {
  if (!value || !MapOfTools::ofThread()) return;
  if (!query<IGPLayer>(value) && !query<IGPTableView>(value)) {
    // The callback hands back the same member that it was given. It serves to visit each one, so
    // that a list of two layers leads to two further calls of findLayers.
    const auto find = [](const ValuePart& part) { return findLayers(part.value.get()), part.value; };
    // The parts of a variable are walked only where changeMembers reports no change.
    if (!changeMembers(value, find) && query<IGPVariable>(value)) changeParts(value, find);
    return;
  }
  const String name = textOf(value);
  const Place own = placeIn(value);
  // Layers are tried before tables. If neither is known, the value stays as it was read.
  auto found = query<IUnknown>(knownLayer(name, own));
  if (!found) found = query<IUnknown>(knownTable(name, own));
  if (found) keepLayerObject(value, found.get());
}

}  // namespace

ComPtr<IGPValue> storedForm(const ComPtr<IGPValue>& value) {
  if (StorageFolder::current().IsEmpty() || !value) return value;
  // A variable is not copied here, but left to copyOfVariable in the next step.
  const auto copy = query<IGPVariable>(value) ? value : copyOrSame(value);
  const auto own = exchangeVariables(copy, copyOfVariable);
  GeoprocessingUtil::ConvertToRelativePath(StorageFolder::current(), own.get());
  return own;
}

ComPtr<IGPEnvironmentManager> storedForm(const ComPtr<IGPEnvironmentManager>& settings) {
  if (StorageFolder::current().IsEmpty() || !settings) return settings;
  // changeValues works in place, so it gets settings made for this purpose and the caller's keep
  // their full paths.
  const auto own = settingsWithin(nullptr, settings.get());
  changeValues(own.get(), GeoprocessingUtil::ConvertToRelativePath, StorageFolder::stored);
  return own;
}

ComPtr<IGPParameter> storedForm(const ComPtr<IGPParameter>& parameter) {
  if (StorageFolder::current().IsEmpty()) return parameter;
  const auto own = cloneOf(parameter);
  ComPtr<IGPValue> value;
  check(own->get_Value(value.out()));
  // Has to precede changeParameter, which fetches the value again and changes it in place: a
  // variable still shared with the caller would get the relative path too.
  if (value)
    check(query<IGPParameterEdit>(own)->putref_Value(exchangeVariables(value, copyOfVariable).get()));
  changeParameter(own.get(), GeoprocessingUtil::ConvertToRelativePath, StorageFolder::stored);
  return own;
}

ComPtr<IGPDomain> storedForm(const ComPtr<IGPDomain>& choices) {
  if (StorageFolder::current().IsEmpty() || !choices) return choices;
  const auto own = copyOrSame(choices);
  changeChoices(own.get(), GeoprocessingUtil::ConvertToRelativePath);
  return own;
}
void findPaths(IGPDomain* choices) {
  if (choices && !StorageFolder::current().IsEmpty())
    changeChoices(choices, GeoprocessingUtil::ConvertToFullPath);
}

void findPaths(IGPParameter* parameter) {
  if (!parameter || StorageFolder::current().IsEmpty()) return;
  changeParameter(parameter, GeoprocessingUtil::ConvertToFullPath, StorageFolder::found);
  // Only after the paths are full again, because placeIn looks for the data at the path that the
  // value names.
  findLayers(told(parameter, &IGPParameter::get_Value).get());
}

void findPaths(IGPValue* value) {
  if (!value || StorageFolder::current().IsEmpty()) return;
  GeoprocessingUtil::ConvertToFullPath(StorageFolder::current(), value);
  findLayers(value);
}

void findPaths(IGPEnvironmentManager* settings) {
  if (!settings || StorageFolder::current().IsEmpty()) return;
  changeValues(settings, GeoprocessingUtil::ConvertToFullPath, StorageFolder::found);
  // A second pass, once changeValues has gone through all settings, for those whose values are
  // layers or tables or contain some.
  for (const auto& setting : setValuesOf(settings))
    findLayers(told(setting, &IGPEnvironment::get_Value).get());
}

}  // namespace qiro
