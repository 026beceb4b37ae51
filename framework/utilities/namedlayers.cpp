#include "framework/utilities/namedlayers.h"

#include "framework/utilities/catalog.h"
#include "framework/utilities/currentmap.h"
#include "framework/utilities/givenlayers.h"
#include "framework/utilities/gputilities.h"
#include "framework/utilities/knownlayers.h"
#include "framework/utilities/layervalue.h"
#include "framework/utilities/valuebynow.h"
#include "platform/carto/layerrows.h"
#include "platform/carto/layerwords.h"
#include "platform/carto/mapoftools.h"
#include "platform/com/clone.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/changedtables.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/reader.h"
#include "platform/geodatabase/replaceddata.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/saidname.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "qiro/toolbase/namingrun.h"

namespace qiro {
namespace {

bool isName(const String& words, const String& name, bool hasOwner) {
  return name.CompareNoCase(words) == 0 ||
         (hasOwner && words.Find(L'.') < 0 && name.EndsWithNoCase((L"." + words).view()));
}

// Data has more than one name: "lots" is "lots.shp" too, and on a server "public.lots". What lies there says whether one of
// these is meant.
bool isLongerName(const String& words, const KnownLayer& layer, const String& name, const Place& data) {
  const bool isAlike = words.Find(L'.') >= 0 && (words.StartsWithNoCase((name + L".").view()) ||
                                                 words.EndsWithNoCase((L"." + name).view()) ||
                                                 name.EndsWithNoCase((L"." + words).view()));
  return isAlike && layer.hasDataAt(identityOf(data ? data : placeNamed(words)));
}

bool isNameOf(const String& words, const KnownLayer& layer, const Place& data) {
  const String name = nameOfLayer(layer.object.get());
  return isName(words, name, layer.hasOwner) ||
         nameIn(told(layer.object.get(), &ILayerWords::get_Words)) == words ||
         isLongerName(words, layer, name, data);
}

// Who logs in as somebody else sees what that one may see.
bool hasSameLogin(const KnownLayer& layer, const Place& place) {
  return loginAt(place) == loginAt(placeBehind(layer.object.get()));
}

// Folders may have "lots" beside "LOTS".
bool isOtherFile(const String& words, const String& name) {
  return words != name && words.CompareNoCase(name) == 0 &&
         identityOf(placeNamed(words)) != identityOf(placeNamed(name));
}

// In another workspace than the layer was made in, data of its own that is called so goes first. What merely lies
// in the current folder does not.
bool isOtherDataMeant(const KnownLayer& layer, const String& words) {
  const Place here = currentPlace();
  const bool isMadeHere =
      layer.workspace && layer.workspace == here && loginAt(layer.workspace) == loginAt(here);
  if (isMadeHere && !isOtherFile(words, nameOfLayer(layer.object.get()))) return false;
  const Place meant = placeNamed(words);
  const bool isOwn =
      identityOf(meant) == identityOf(placeBehind(layer.object.get())) && hasSameLogin(layer, meant);
  return meant && !meant.name().IsEmpty() && !isOwn && meant.isIn(here);
}

// Whoever opens a map means its layers from then on, and none of that name that he has used before.
bool isHiddenByMap(const KnownLayer& layer, const String& words) {
  return layer.made < whenMapWasOpened() && (applicationLayer(words) || applicationTable(words));
}

// What a tool has made answers to its name alone: a path means the data, and all of it. `data`: where it is known.
bool answersTo(const KnownLayer& layer, const String& words, const Place& data = {}) {
  if (!layer.isMade)
    return nameOfLayer(layer.object.get()).CompareNoCase(words) == 0 && !isHiddenByMap(layer, words) &&
           shows(layer.object.get(), data);
  const String name = nameIn(words);
  if (name.IsEmpty() || !isNameOf(name, layer, data)) return false;
  if (data ? !shows(layer.object.get(), data) || !hasSameLogin(layer, data) : isOtherDataMeant(layer, name))
    return false;
  const auto own = dataOf(layer.object.get());
  return own && !isReplaced(own.get());
}

enum class Origin { application, tool };

// A run that only names what its caller has selected works on a copy: what it selects there is its own matter.
template <class Kind>
ComPtr<Kind> find(const String& words, Origin origin, const Place& data = {}) {
  for (const Known& each : newestKnown()) {
    if (each->isMade != (origin == Origin::tool)) continue;
    const auto found = query<Kind>(each->object);
    if (!found || !answersTo(*each, words, data)) continue;
    if (each->isEnded) return nullptr;
    const auto copy = each->isMade && !each->isOfRunHere() ? cloneOf(each->object) : nullptr;
    return copy ? query<Kind>(copyForRunHere(each, copy)->object) : found;
  }
  return nullptr;
}

template <class Kind>
ComPtr<Kind> ofMap(const ComPtr<Kind>& found) {
  return query<Kind>(GivenLayers::asKnownHere(query<IUnknown>(found)));
}

// What a tool has written where it works is meant by its name from then on.
void giveNameTo(const Place& output) {
  if (!output || output.name().IsEmpty()) return;
  const String whole = output.name();
  const String name = output.isInFolder() ? FileSystemPath(whole).GetBaseName()
                      : hasOwner(output)  ? whole.Mid(whole.ReverseFind(L'.') + 1)
                                          : whole;
  if (identityOf(placeNamed(name)) != identityOf(output)) return;  // it lies elsewhere, and has a path
  endPrecedence(
      [&](const KnownLayer& each) { return isName(name, nameOfLayer(each.object.get()), each.hasOwner); });
}

}  // namespace

void takeNameInMap(IGPValue* value) {
  const auto object = layerObjectOf(value);
  const auto layer = query<IGPLayer>(value);
  const std::vector<Known> known = newestKnown();
  const auto own = std::ranges::find_if(
      known, [&](const Known& each) { return isSameObject(each->object.get(), object.get()); });
  if (object && layer && own != known.end() && (*own)->isEnded)
    layer->put_NameString(nameInMap(object.get())), keepLayerObject(value, object.get());
}

// It means the rows that are selected when the tool ends, also where that has named it "Town\\Dots".
static ComPtr<IGPValue> handedOut(const ValuePart& part) {
  const auto value = query<IGPLayer>(part.value) ? inputByNow(part.value, part.type.get()) : part.value;
  if (value != part.value) keepLayerObject(value.get(), layerMeantBy(value.get()).get());
  return takeNameInMap(value.get()), value;
}

void leaveNamesToMap(const std::vector<Known>& before, IArray* parameters) {
  for (const Known& each : newestKnown()) {
    IUnknown* const layer = each->object.get();
    const auto isIt = [&](const Known& other) {
      return !other->isEnded && isSameObject(other->object.get(), layer);
    };
    if (each->thread == workingThread() && std::ranges::none_of(before, isIt) &&
        nameInMap(layer) != nameOfLayer(layer))
      endKnown(each);
  }
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPValue> value;
    if (!isOutput(parameter.get())) continue;
    GPFunctionBase::UnpackGPValue(parameter.get(), value.out());
    if (!value || changeMembers(value.get(), handedOut)) continue;
    if (const auto own = handedOut({value, nullptr}); own != value)
      GPFunctionBase::PackGPValue(own.get(), parameter.get());
  }
}

Place placeNamed(const String& words) {
  const auto found = existingName(words, currentWorkspace());
  return found ? Place::of(found.get()) : Place();
}

// What a script was given goes first, then what an application has named. Who works for another map means nothing else.
template <class Kind>
static ComPtr<Kind> known(const String& words, const Place& data,
                          ComPtr<Kind> (*applicationItem)(const String& name, const Place& data)) {
  if (MapOfTools::ofThread()) return applicationItem(words, data);
  const auto given = query<Kind>(GivenLayers::find(words));
  if (given && shows(query<IUnknown>(given).get(), data)) return given;
  auto found = find<Kind>(words, Origin::application, data);
  if (!found) found = ofMap(applicationItem(words, data));
  return found ? found : find<Kind>(words, Origin::tool, data);
}
ComPtr<ILayer> knownLayer(const String& words, const Place& data) {
  return known<ILayer>(words, data, applicationLayer);
}
ComPtr<IStandaloneTable> knownTable(const String& words, const Place& data) {
  return known<IStandaloneTable>(words, data, applicationTable);
}

bool removeLayerNamed(const String& words, const Place& data) {
  if (const auto object = find<IUnknown>(words, Origin::application, data))
    return removeKnownLayer(object.get());
  // What it hid does not come back: nobody who ends a selection expects an older one.
  return removeKnown([&](const KnownLayer& each) { return each.isMade && answersTo(each, words, data); });
}

void forgetSelectionsOfOutputs(IArray* parameters) {
  const auto layers = newestKnown();
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    qiroGPParameterType need = qiroGPParameterTypeRequired;
    ComPtr<IGPValue> value;
    if (!isOutput(parameter.get()) || FAILED(parameter->get_ParameterType(&need)) ||
        need == qiroGPParameterTypeDerived || !told(parameter, &IGPParameter::get_Enabled))
      continue;
    GPFunctionBase::UnpackGPValue(parameter.get(), value.out());
    if (!query<IDETable>(value)) continue;
    GivenLayers::noteWritten(textOf(value.get()));
    if (layers.empty()) continue;
    const Place output = placeNamed(textOf(value.get()));
    const std::wstring place = identityOf(output);
    giveNameTo(output);
    for (const Known& layer : layers)
      if (layer->isMade && layer->hasDataAt(place)) dropKnown(layer);  // a result may still mean the old rows
  }
}

// "Town\Dots" for the dots in that group. A text that a script was given means nothing to anybody else.
ComPtr<IGPValue> valueOfNamed(IUnknown* layerOrTable, const String& words) {
  auto value = valueOfLayer(layerOrTable);
  if (GivenLayers::find(words)) return value;
  keepWords(value.get(), words);
  // A stored value has its text alone, and other groups may have a layer of that name.
  const auto layer = query<IGPLayer>(value);
  if (layer && words.EndsWithNoCase((L"\\" + textOf(value.get())).view())) layer->put_NameString(words);
  return value;
}

// Who names a layer of the open map means what is selected there when a tool runs. What a tool itself names, for its run or
// within it, may be its result: that goes on meaning the rows of then, and so does what a script was given.
static ComPtr<IGPValue> valueByName(IUnknown* layerOrTable, const String& words) {
  auto value = valueOfNamed(layerOrTable, words);
  if (ChangedTables::isOn() || NamingRun::isOn() || !isInOpenMap(layerOrTable)) return value;
  auto* const own = dynamic_cast<GPValue*>(value.get());
  const bool hasRows = query<IGPFeatureLayer>(value) || query<IGPTableView>(value);
  if (!own || !hasRows || own->meant().words.IsEmpty()) return value;
  GPValue::Meant meant = own->meant();
  meant.isNamed = true;
  return own->keepMeant(std::move(meant)), value;
}

HRESULT GPUtilities::FindLayer(const wchar_t* name, ILayer** layer, IGPValue** value) {
  if (layer) *layer = nullptr;
  if (value) *value = nullptr;
  const auto found = knownLayer(name);
  if (!found) return S_OK;
  if (layer) RETURN_IF_FAILED(found.copyTo(layer));
  return value ? valueByName(query<IUnknown>(found).get(), name).copyTo(value) : S_OK;
}
HRESULT GPUtilities::FindTableView(const wchar_t* name, IUnknown** table, IGPValue** value) {
  if (table) *table = nullptr;
  if (value) *value = nullptr;
  auto found = query<IUnknown>(knownTable(name));
  if (!found) found = query<IUnknown>(knownLayer(name));
  if (!found) return S_OK;
  if (table) RETURN_IF_FAILED(found.copyTo(table));
  return value ? valueByName(found.get(), name).copyTo(value) : S_OK;
}
HRESULT GPUtilities::FindMapLayer(const wchar_t* name, ILayer** layer) {
  return knownLayer(name).copyTo(layer);
}
HRESULT GPUtilities::FindMapTable(const wchar_t* name, IStandaloneTable** table) {
  return knownTable(name).copyTo(table);
}
HRESULT GPUtilities::RemoveLayer(const wchar_t* name) { return removeLayerNamed(name) ? S_OK : S_FALSE; }

}  // namespace qiro
