#include "framework/utilities/knownlayers.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <vector>

#include "framework/utilities/catalog.h"
#include "framework/utilities/currentmap.h"
#include "framework/utilities/elements.h"
#include "framework/utilities/givenlayers.h"
#include "framework/utilities/gputilities.h"
#include "platform/carto/layerkinds.h"
#include "platform/carto/layerrows.h"
#include "platform/carto/layerwords.h"
#include "platform/carto/mapoftools.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/reader.h"
#include "platform/geodatabase/replaceddata.h"
#include "platform/geodatabase/selection.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/messages.h"
#include "platform/gp/rastervalues.h"
#include "platform/gp/valueparts.h"
#include "platform/os/workingthread.h"
#include "platform/server/environment.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// In which order layers were made and the workspace was set.
std::atomic<std::uint64_t> lastEvent = 0;
thread_local std::uint64_t workspaceSet = 0;

struct KnownLayer {
  ComPtr<IUnknown> object;  // a layer or table
  bool isMade = false;      // by a tool
  std::wstring place;       // where the data of such a one lay then
  bool hasOwner = false;
  std::int32_t run = GivenLayers::numberOfRun();  // within which it is known
  bool isEnded = false;                           // for that run; whoever started it still has the layer
  // Where the tool worked: there the name means this layer, whatever else is called so, until a tool writes
  // something of that name, or the workspace is set again.
  std::optional<String> workspace;
  std::uint64_t made = ++lastEvent;
  std::weak_ptr<const void> request;
  bool isOfRequest = false;
  std::thread::id thread = workingThread();

  bool isOver() const { return isOfRequest && request.expired(); }
};
using Known = std::shared_ptr<const KnownLayer>;

std::mutex mutex;
// Never destroyed: at the end of the process the data behind the layers may be gone before the list is.
std::vector<Known>& known = *new std::vector<Known>;

String wordsOfLayer(IUnknown* object) { return told(object, &ILayerWords::get_Words); }

bool isOfRunHere(const Known& layer) { return layer->run == GivenLayers::numberOfRun(); }

// What one request has made is none of another's, and what a run has made is none of its caller's.
std::vector<Known> newestFirst() {
  const auto request = ServerRequestScope::life();
  std::vector<Known> found, over;  // those go when the list is free for others
  const std::lock_guard lock(mutex);
  for (auto each = known.rbegin(); each != known.rend(); ++each) {
    if ((*each)->isOver())
      over.push_back(*each);
    else if (GivenLayers::isWithin((*each)->run) &&
             (!(*each)->isOfRequest || (*each)->request.lock() == request))
      found.push_back(*each);
  }
  if (!over.empty()) std::erase_if(known, [](const Known& each) { return each->isOver(); });
  return found;
}

// What is there under these words; nowhere when nothing is.
Place placeOfWords(const String& words) {
  const auto found = existingName(words, currentWorkspace());
  return found ? Place::of(found.get()) : Place();
}
std::wstring identityOf(const Place& place) { return place ? place.identity() : std::wstring(); }
Place placeBehind(IUnknown* object) {
  const auto name = told(object, &IDataLayer::get_DataSourceName);
  const auto data = name ? nullptr : dataOf(object);
  return name ? Place::of(name.get()) : data ? Place::of(data.get()) : Place();
}
std::wstring placeOfData(IUnknown* object) { return identityOf(placeBehind(object)); }

// It may have been renamed since. Data that lay elsewhere is not opened for the question.
bool hasDataAt(const KnownLayer& layer, const std::wstring& place) {
  return !place.empty() && (!layer.isMade || layer.place == place) &&
         placeOfData(layer.object.get()) == place;
}

// Data of servers has the names of its database and owner in front. Elsewhere "my.roads" is one name.
bool hasOwner(const Place& place) {
  const FileSystemPath path(place ? place.path() : String());
  return place && !place.isInFolder() && path.GetBaseName() == path.GetFile();
}
bool isName(const String& words, const String& name, bool hasOwner) {
  return name.CompareNoCase(words) == 0 ||
         (hasOwner && words.Find(L'.') < 0 && name.EndsWithNoCase((L"." + words).view()));
}
bool isPath(const String& words) { return words.Find(L'/') >= 0 || words.Find(L'\\') >= 0; }

// In another workspace than the layer was made in, data of its own that is called so goes first. What merely lies
// in the current folder does not.
bool isOtherDataMeant(const KnownLayer& layer, const String& words) {
  const String workspace = currentWorkspace();
  if (layer.workspace == workspace && layer.made > workspaceSet) return false;
  const Place meant = placeOfWords(words), own = placeBehind(layer.object.get());
  // Who logs in as somebody else sees what that one may see.
  const bool isOther = identityOf(meant) != identityOf(own) || loginAt(meant) != loginAt(own);
  return meant && !meant.name().IsEmpty() && isOther &&
         (workspace.IsEmpty() || meant.isIn(Place::at(workspace, L"")));
}

// What a tool has made answers to its name alone: a path means the data, and all of it.
bool answersTo(const KnownLayer& layer, const String& words) {
  const String name = nameOfLayer(layer.object.get());
  if (!layer.isMade) return name.CompareNoCase(words) == 0;
  if (isPath(words) || (!isName(words, name, layer.hasOwner) && words != wordsOfLayer(layer.object.get())))
    return false;
  if (isOtherDataMeant(layer, words)) return false;
  const auto data = dataOf(layer.object.get());
  return data && !isReplaced(data.get());
}

enum class Origin { application, tool };

// Names go on meaning to the run what they meant to its caller.
Known addForRunHere(const Known& ofCaller, const ComPtr<IUnknown>& object, bool isEnded) {
  const auto own = std::make_shared<KnownLayer>(*ofCaller);
  own->object = object, own->isEnded = isEnded;
  own->run = GivenLayers::numberOfRun(), own->thread = workingThread();
  const std::lock_guard lock(mutex);
  const auto place = std::ranges::find(known, ofCaller);
  known.insert(place == known.end() ? place : place + 1, own);
  return own;
}

// A run that only names what its caller has selected works on a copy: what it selects there is its own matter.
template <class Kind>
ComPtr<Kind> find(const String& words, Origin origin) {
  for (const Known& each : newestFirst()) {
    if (each->isMade != (origin == Origin::tool)) continue;
    const auto found = query<Kind>(each->object);
    if (!found || !answersTo(*each, words)) continue;
    if (each->isEnded) return nullptr;
    const auto copy = each->isMade && !isOfRunHere(each) ? cloneOf(each->object) : nullptr;
    return copy ? query<Kind>(addForRunHere(each, copy, false)->object) : found;
  }
  return nullptr;
}

template <class Kind>
std::vector<ComPtr<Kind>> all() {
  std::vector<ComPtr<Kind>> found;
  const auto objects = newestFirst();
  for (auto each = objects.rbegin(); each != objects.rend(); ++each)
    if (auto item = query<Kind>((*each)->object); item && !(*each)->isEnded) found.push_back(std::move(item));
  return found;
}

void letGo(const Known& layer) {
  const auto holder = query<ILayerWords>(layer->object);
  if (holder && layer->isMade && layer->thread == workingThread()) holder->LetGoOfData();
}

// Layers that nobody knows by name any more. A script may still hold them: they close their data, behind the lock.
struct Gone {
  std::vector<Known> layers;
  ~Gone() { std::ranges::for_each(layers, letGo); }
};

// Takes the place of what the same run knows by that name, in the same data.
void add(const Known& layer) {
  IUnknown* const object = layer->object.get();
  const String name = nameOfLayer(object);
  Gone gone;
  for (const Known& other : newestFirst())
    if (other->run == layer->run &&
        (isSameObject(other->object.get(), object) ||
         (nameOfLayer(other->object.get()).CompareNoCase(name) == 0 && other->isMade == layer->isMade &&
          other->request.lock() == layer->request.lock() &&
          (!layer->isMade || placeOfData(other->object.get()) == placeOfData(object)))))
      gone.layers.push_back(other);
  const std::lock_guard lock(mutex);
  std::erase_if(
      known, [&](const Known& other) { return std::ranges::find(gone.layers, other) != gone.layers.end(); });
  known.push_back(layer);
}

void add(IUnknown* object) {
  const String words = wordsOfLayer(object);
  const auto layer = std::make_shared<KnownLayer>();
  layer->object = object;
  layer->isMade = !words.IsEmpty();
  const auto request = ServerRequestScope::life();
  layer->request = request;
  layer->isOfRequest = request != nullptr;
  if (layer->isMade) {
    const Place place = placeBehind(object);
    layer->place = identityOf(place), layer->hasOwner = hasOwner(place);
    layer->workspace = currentWorkspace();
  }
  add(layer);
}

bool remove(const Known& layer) {
  Gone gone;
  const std::lock_guard lock(mutex);
  std::erase_if(known, [&](const Known& other) {
    const bool isIt = other->run == layer->run && isSameObject(other->object.get(), layer->object.get());
    if (isIt) gone.layers.push_back(other);
    return isIt;
  });
  return !gone.layers.empty();
}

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
    if (member) value.Add(query<IGPLayer>(valueOfLayer(query<IUnknown>(member).get())).get());
  }
}

// "46 of 241 rows of 'lots' are selected."
void tellOfSelection(IGPValue* value, IGPMessages* messages) {
  std::int32_t selected = 0, all = 0;
  if (selectedRowsOf(value)) {
    const KeptError quiet;
    ComPtr<ITable> table;
    ComPtr<IQueryFilter> filter;  // selected rows may be gone by now
    if (FAILED(create<IGPUtilities>(CLSID_GPUtilities)->DecodeTableView(value, table.out(), filter.out())) ||
        FAILED(table->RowCount(nullptr, &all)) || FAILED(table->RowCount(filter.get(), &selected)))
      return;
    messages->AddMessage(
        String::formatted(L"%d of %d rows of '%s' are selected.", selected, all, textOf(value)));
    return;
  }
  if (!query<IDETable>(value) && !query<IGPLayer>(value) && !query<IGPTableView>(value)) return;
  if (layerObjectOf(value)) return;
  const auto layers = newestFirst();
  const std::wstring place = layers.empty() ? std::wstring() : identityOf(placeOfWords(textOf(value)));
  for (const Known& layer : layers) {
    const auto& object = layer->object;
    if (layer->isEnded || !layer->isMade || !hasDataAt(*layer, place)) continue;
    const auto selection = selectionOf(object.get());
    if (!selection) continue;
    const wchar_t* const reason = areReplaced(idSetOf(selection.get()).get())
                                      ? L"All rows of '%s' are used. What was selected in the layer '%s' "
                                        L"went when its data was written anew."
                                      : L"All rows of '%s' are used. The selection in the layer '%s' counts "
                                        L"when the layer is given.";
    messages->AddWarning(String::formatted(reason, textOf(value), nameOfLayer(object.get())));
    return;
  }
}

// Tools say in words of their own that they cannot use such an input.
void tellOfReplacedData(IGPValue* value, IGPMessages* messages) {
  try {
    refuseReplaced(selectedRowsOf(value).get());
  } catch (const Failure& failure) {
    messages->AddError(failure.code, failure.words.c_str());
  }
}

// What a tool has written where it works is meant by its name from then on.
void giveNameTo(const Place& output) {
  if (!output || output.name().IsEmpty()) return;
  const String whole = output.name();
  const String name = output.isInFolder() ? FileSystemPath(whole).GetBaseName()
                      : hasOwner(output)  ? whole.Mid(whole.ReverseFind(L'.') + 1)
                                          : whole;
  if (identityOf(placeOfWords(name)) != identityOf(output)) return;  // it lies elsewhere, and has a path
  const std::lock_guard lock(mutex);
  for (Known& each : known) {
    if (!each->workspace || !isName(name, nameOfLayer(each->object.get()), each->hasOwner)) continue;
    auto without = std::make_shared<KnownLayer>(*each);
    without->workspace.reset();
    each = std::move(without);
  }
}

// A run ends for itself alone what its caller has selected.
template <class Condition>
bool removeKnown(Condition isMeant) {
  bool isGone = false;
  for (const Known& each : newestFirst()) {
    if (!isMeant(each)) continue;
    if (each->isEnded) break;
    isGone = true;
    if (isOfRunHere(each)) {
      remove(each);
    } else {
      addForRunHere(each, each->object, true);
      break;
    }
  }
  return isGone;
}

void forEachInput(IArray* parameters, IGPMessages* messages, void (*tell)(IGPValue*, IGPMessages*)) {
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPValue> value;
    if (!isInput(parameter.get())) continue;
    GPFunctionBase::UnpackGPValue(parameter.get(), value.out());
    for (const ValuePart& part : membersOf(value.get())) tell(part.value.get(), messages);
  }
}

}  // namespace

void noteWorkspaceSet() { workspaceSet = ++lastEvent; }

void addKnownLayer(ILayer* layer) { add(query<IUnknown>(layer).get()); }
void addKnownTable(IStandaloneTable* table) { add(query<IUnknown>(table).get()); }
bool removeKnownLayer(const String& words) {
  if (const auto object = find<IUnknown>(words, Origin::application)) return removeKnownLayer(object.get());
  // What it hid does not come back: nobody who ends a selection expects an older one.
  return removeKnown([&](const Known& each) { return each->isMade && answersTo(*each, words); });
}
bool removeKnownLayer(IUnknown* object) {
  return removeKnown([&](const Known& each) { return isSameObject(each->object.get(), object); });
}

void handOnKnownLayer(IUnknown* object) {
  for (const Known& each : newestFirst()) {
    if (!isOfRunHere(each) || each->isEnded || !isSameObject(each->object.get(), object)) continue;
    const auto layer = std::make_shared<KnownLayer>(*each);
    layer->run = GivenLayers::numberOfCaller(), layer->thread = workingThread();
    if (layer->workspace) layer->workspace = currentWorkspace(), layer->made = ++lastEvent;
    return add(layer);
  }
}
void forgetKnownLayers(std::int32_t run) {
  Gone gone;
  const std::lock_guard lock(mutex);
  std::erase_if(known, [&](const Known& each) {
    if (each->run == run) gone.layers.push_back(each);
    return each->run == run;
  });
}

// What a script was given goes first, then what an application has named. Who works for another map means nothing else.
ComPtr<ILayer> knownLayer(const String& words) {
  if (MapOfTools::ofThread()) return applicationLayer(words);
  if (auto given = query<ILayer>(GivenLayers::find(words))) return given;
  auto layer = find<ILayer>(words, Origin::application);
  if (!layer) layer = applicationLayer(words);
  return layer ? layer : find<ILayer>(words, Origin::tool);
}
ComPtr<IStandaloneTable> knownTable(const String& words) {
  if (MapOfTools::ofThread()) return applicationTable(words);
  if (auto given = query<IStandaloneTable>(GivenLayers::find(words))) return given;
  auto table = find<IStandaloneTable>(words, Origin::application);
  if (!table) table = applicationTable(words);
  return table ? table : find<IStandaloneTable>(words, Origin::tool);
}

ComPtr<IFIDSet> selectedRowsOf(IGPValue* value) {
  auto ids = told(value, &IGPFeatureLayer::get_FIDSet);
  if (const auto view = query<IGPTableView>(value); view && !ids) view->get_FIDSet(ids.out());
  const auto layer = ids ? layerObjectOf(value) : nullptr;
  const auto now = layer ? rowsOf(layer.get()).ids : nullptr;
  return now && (areReplaced(now.get()) || areReplaced(ids.get())) ? now : ids;
}

void tellOfSelections(IArray* parameters, IGPMessages* messages) {
  forEachInput(parameters, messages, tellOfSelection);
}
void tellOfReplacedData(IArray* parameters, IGPMessages* messages) {
  forEachInput(parameters, messages, tellOfReplacedData);
}

void forgetSelectionsOfOutputs(IArray* parameters) {
  const auto layers = newestFirst();
  if (layers.empty()) return;
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    qiroGPParameterType need = qiroGPParameterTypeRequired;
    ComPtr<IGPValue> value;
    if (!isOutput(parameter.get()) || FAILED(parameter->get_ParameterType(&need)) ||
        need == qiroGPParameterTypeDerived)
      continue;
    GPFunctionBase::UnpackGPValue(parameter.get(), value.out());
    if (!query<IDETable>(value)) continue;
    const Place output = placeOfWords(textOf(value.get()));
    const std::wstring place = identityOf(output);
    giveNameTo(output);
    for (const Known& layer : layers)
      if (layer->isMade && hasDataAt(*layer, place)) remove(layer);  // a result may still mean the old rows
  }
}
std::vector<ComPtr<ILayer>> knownLayers() { return all<ILayer>(); }
std::vector<ComPtr<IStandaloneTable>> knownTables() { return all<IStandaloneTable>(); }

void letGoOfKnownData() { std::ranges::for_each(newestFirst(), letGo); }

ComPtr<IGPValue> valueOfLayer(IUnknown* object) {
  if (!object) return nullptr;
  const auto element = elementOfData(dataOf(object).get());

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

// It keeps the words by which it was asked for: "Town\Dots" for the dots in that group. A text that a script was
// given means nothing to anybody else.
static ComPtr<IGPValue> valueOfNamed(IUnknown* object, const wchar_t* name) {
  auto value = valueOfLayer(object);
  if (!GivenLayers::find(name)) keepWords(value.get(), name);
  return value;
}

HRESULT GPUtilities::FindLayer(const wchar_t* name, ILayer** layer, IGPValue** value) {
  if (layer) *layer = nullptr;
  if (value) *value = nullptr;
  const auto found = knownLayer(name);
  if (!found) return S_OK;
  if (layer) RETURN_IF_FAILED(found.copyTo(layer));
  return value ? valueOfNamed(query<IUnknown>(found).get(), name).copyTo(value) : S_OK;
}
HRESULT GPUtilities::FindTableView(const wchar_t* name, IUnknown** table, IGPValue** value) {
  if (table) *table = nullptr;
  if (value) *value = nullptr;
  auto found = query<IUnknown>(knownTable(name));
  if (!found) found = query<IUnknown>(knownLayer(name));
  if (!found) return S_OK;
  if (table) RETURN_IF_FAILED(found.copyTo(table));
  return value ? valueOfNamed(found.get(), name).copyTo(value) : S_OK;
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
  if (!layer) return E_POINTER;
  ComPtr<ILayer> opened;
  RETURN_IF_FAILED(openedLayerFile(fullPath(path), opened));
  return opened.copyTo(layer);
}

}  // namespace qiro
