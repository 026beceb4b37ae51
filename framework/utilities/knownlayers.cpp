/*
 * Keeps one list, oldest first, of the layers and tables that names can mean, and shows each run
 * and server request its own part of it. Readers work on a snapshot from newestKnown, which also
 * throws out entries whose request or map is gone. A listed entry is not changed but replaced, so
 * a snapshot can be read without the lock. removeKnown hides a caller's layer behind an ended copy
 * and leaves the original alone. At the end of a run handOnKnownLayer has to come before
 * forgetKnownLayers, because it looks for the run's own entries.
 */
#include "framework/utilities/knownlayers.h"

#include <algorithm>
#include <atomic>
#include <mutex>

#include "framework/utilities/currentmap.h"
#include "framework/utilities/givenlayers.h"
#include "framework/utilities/gputilities.h"
#include "platform/carto/layerkinds.h"
#include "platform/carto/layerrows.h"
#include "platform/carto/layerwords.h"
#include "platform/geodatabase/place.h"
#include "platform/os/files.h"
#include "platform/os/workingthread.h"
#include "platform/server/environment.h"
#include "platform/text/told.h"

namespace qiro {
namespace {

// Guards the list below. It is not recursive: whoever holds it must not call newestKnown or
// another function here that locks.
std::mutex mutex;
// Never destroyed: at the end of the process the data behind the layers may be gone before the list is.
std::vector<Known>& known = *new std::vector<Known>;

std::wstring placeOfData(IUnknown* object) { return identityOf(placeBehind(object)); }

template <class Kind>
std::vector<ComPtr<Kind>> all() {
  std::vector<ComPtr<Kind>> found;
  // The snapshot is newest first, so it is walked backwards to give the order of arrival. Ended
  // entries are left out, and so are objects that lack the wanted interface.
  const auto objects = newestKnown();
  for (auto each = objects.rbegin(); each != objects.rend(); ++each)
    if (auto item = query<Kind>((*each)->object); item && !(*each)->isEnded) found.push_back(std::move(item));
  return found;
}

void letGo(const Known& layer) {
  const auto holder = query<ILayerWords>(layer->object);
  // Only the thread that is on record for a made layer closes its data; on another thread the
  // layer is merely released.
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
  // A run that makes "roads" from A and then "Roads" from B keeps both, since the data differ;
  // making it from A again replaces the first. For an application's layers the name, run and
  // request decide alone. The same object is replaced whatever it is called now.
  for (const Known& other : newestKnown())
    if (other->run == layer->run &&
        (isSameObject(other->object.get(), object) ||
         (nameOfLayer(other->object.get()).CompareNoCase(name) == 0 && other->isMade == layer->isMade &&
          other->request.lock() == layer->request.lock() &&
          (!layer->isMade || placeOfData(other->object.get()) == placeOfData(object)))))
      gone.layers.push_back(other);
  // Locked only now, because newestKnown takes the same mutex. Being declared earlier, "gone" is
  // destroyed after the lock is released, so data close while the list is free.
  const std::lock_guard lock(mutex);
  std::erase_if(
      known, [&](const Known& other) { return std::ranges::find(gone.layers, other) != gone.layers.end(); });
  known.push_back(layer);
}

void add(IUnknown* object) {
  const String words = told(object, &ILayerWords::get_Words);
  const auto layer = std::make_shared<KnownLayer>();
  layer->object = object;
  layer->isMade = !words.IsEmpty();
  const auto request = ServerRequestScope::life();
  layer->request = request;
  // Needed beside the weak pointer: one that was never set reports itself expired, too, and the
  // entry would be over at once.
  layer->isOfRequest = request != nullptr;
  // A made layer is never tied to a map, so closing the map does not end it.
  layer->isOfMap = !layer->isMade && isInOpenMap(object);
  if (layer->isMade) {
    const Place place = placeBehind(object);
    layer->place = identityOf(place), layer->hasOwner = hasOwner(place);
    layer->workspace = currentPlace();
  }
  add(layer);
}

// Names go on meaning to the run what they meant to its caller.
Known addForRunHere(const Known& ofCaller, const ComPtr<IUnknown>& object, bool isEnded) {
  const auto own = std::make_shared<KnownLayer>(*ofCaller);
  own->object = object, own->isEnded = isEnded;
  own->run = GivenLayers::numberOfRun(), own->thread = workingThread();
  const std::lock_guard lock(mutex);
  const auto place = std::ranges::find(known, ofCaller);
  // Right behind the caller's entry, so that the copy is met first when read from the newest, yet
  // later layers keep their precedence: [A, B] becomes [A, own A, B], read as B, own A, A. If the
  // caller's entry is no longer listed, the copy goes to the end as the newest.
  known.insert(place == known.end() ? place : place + 1, own);
  return own;
}

}  // namespace

// Begins at 1. No two calls get the same number, whatever their threads, so numbers can be
// compared across the process.
std::uint64_t nextEvent() {
  static std::atomic<std::uint64_t> last = 0;
  return ++last;
}

std::wstring identityOf(const Place& place) { return place ? place.identity() : std::wstring(); }
Place placeBehind(IUnknown* object) {
  // The name of the data source is preferred; the data themselves are asked for only where there
  // is none.
  const auto name = told(object, &IDataLayer::get_DataSourceName);
  const auto data = name ? nullptr : dataOf(object);
  return name ? Place::of(name.get()) : data ? Place::of(data.get()) : Place();
}
bool shows(IUnknown* object, const Place& data) {
  // The data are compared as well, for layers whose source name gives another place than the data
  // do.
  return !data || placeBehind(object) == data || Place::of(dataOf(object).get()) == data;
}
Place currentPlace() {
  const String workspace = currentWorkspace();
  return Place::at(workspace.IsEmpty() ? String(currentDirectory()) : workspace, L"");
}
bool hasOwner(const Place& place) {
  const FileSystemPath path(place ? place.path() : String());
  return place && !place.isInFolder() && path.GetBaseName() == path.GetFile();
}

KnownLayer::KnownLayer() : run(GivenLayers::numberOfRun()), thread(workingThread()) {}
// An entry with neither flag is never over: it stays until it is removed or its run is forgotten.
bool KnownLayer::isOver() const {
  return (isOfRequest && request.expired()) || (isOfMap && !isInOpenMap(object.get()));
}
bool KnownLayer::isOfRunHere() const { return run == GivenLayers::numberOfRun(); }
bool KnownLayer::hasDataAt(const std::wstring& identity) const {
  // The recorded place is compared first, which spares made layers with other data the lookup. An
  // empty identity matches nothing; otherwise all layers without data would match each other.
  return !identity.empty() && (!isMade || place == identity) && placeOfData(object.get()) == identity;
}

// What one request has made is none of another's, and what a run has made is none of its caller's.
std::vector<Known> newestKnown() {
  std::vector<Known> found, over;
  {
    const std::lock_guard lock(mutex);
    found.assign(known.rbegin(), known.rend());
  }
  // Maps are asked, and layers go, while the list is free for others.
  std::erase_if(found, [&](const Known& each) { return each->isOver() && (over.push_back(each), true); });
  if (!over.empty()) {
    const std::lock_guard lock(mutex);
    std::erase_if(known, [&](const Known& each) { return std::ranges::find(over, each) != over.end(); });
  }
  const auto request = ServerRequestScope::life();
  // An entry from outside any request is visible within requests, too; one from a request only to
  // threads that work for the same request.
  std::erase_if(found, [&](const Known& each) {
    return !GivenLayers::isWithin(each->run) || (each->isOfRequest && each->request.lock() != request);
  });
  return found;
}

Known copyForRunHere(const Known& ofCaller, const ComPtr<IUnknown>& copy) {
  return addForRunHere(ofCaller, copy, false);
}

void addKnownLayer(ILayer* layer) { add(query<IUnknown>(layer).get()); }
void addKnownTable(IStandaloneTable* table) { add(query<IUnknown>(table).get()); }

bool dropKnown(const Known& layer) {
  Gone gone;
  const std::lock_guard lock(mutex);
  // Goes by run and object, not by entry, so an entry that has been replaced since the caller's
  // snapshot is still found.
  std::erase_if(known, [&](const Known& other) {
    const bool isIt = other->run == layer->run && isSameObject(other->object.get(), layer->object.get());
    if (isIt) gone.layers.push_back(other);
    return isIt;
  });
  return !gone.layers.empty();
}

void endKnown(const Known& layer) {
  // Dropped first, then listed again as ended for the run of this thread. If nothing was dropped,
  // no mark is left.
  if (dropKnown(layer)) addForRunHere(layer, layer->object, true);
}

bool removeKnown(const std::function<bool(const KnownLayer&)>& isMeant) {
  bool isGone = false;
  for (const Known& each : newestKnown()) {
    if (!isMeant(*each)) continue;
    // An ended entry hides the older ones, so the search stops. With two own "roads" and one of
    // the caller, the first call drops both and marks the caller's; a second call meets the mark
    // and returns false.
    if (each->isEnded) break;
    isGone = true;
    if (each->isOfRunHere()) {
      dropKnown(each);
    } else {
      addForRunHere(each, each->object, true);
      break;
    }
  }
  return isGone;
}

bool removeKnownLayer(IUnknown* object) {
  return removeKnown([&](const KnownLayer& each) { return isSameObject(each.object.get(), object); });
}

// Reaches the entries of all runs. The condition is called under the lock, so it must not use
// functions that lock the list. Entries are replaced by copies because snapshots may still share
// the old ones.
void endPrecedence(const std::function<bool(const KnownLayer&)>& isMeant) {
  const std::lock_guard lock(mutex);
  for (Known& each : known) {
    if (!each->workspace || !isMeant(*each)) continue;
    auto without = std::make_shared<KnownLayer>(*each);
    without->workspace = {};
    each = std::move(without);
  }
}

void handOnKnownLayer(IUnknown* object) {
  for (const Known& each : newestKnown()) {
    if (!each->isOfRunHere() || each->isEnded || !isSameObject(each->object.get(), object)) continue;
    const auto layer = std::make_shared<KnownLayer>(*each);
    // The copy is listed for the caller, where add lets it displace what answers to the same
    // there. The workspace and the event are renewed only if the name still had precedence; once
    // lost, it does not come back.
    layer->run = GivenLayers::numberOfCaller(), layer->thread = workingThread();
    if (layer->workspace) layer->workspace = currentPlace(), layer->made = nextEvent();
    return add(layer);
  }
}
void forgetKnownLayers(std::int32_t run) {
  // Declared before the lock so that the layers close their data after it is released.
  Gone gone;
  const std::lock_guard lock(mutex);
  std::erase_if(known, [&](const Known& each) {
    if (each->run == run) gone.layers.push_back(each);
    return each->run == run;
  });
}

void copyKnownLayers(std::int32_t run,
                     const std::function<ComPtr<IUnknown>(const ComPtr<IUnknown>&)>& copyOf) {
  std::vector<Known> copies;
  for (const Known& each : newestKnown()) {
    const auto copy = std::make_shared<KnownLayer>(*each);
    copy->object = copyOf(each->object);
    copy->run = run, copy->thread = workingThread();
    // A copy lies in no open map; with the flag kept, the next newestKnown would throw it out.
    copy->isOfMap = false;
    copies.push_back(copy);
  }
  const std::lock_guard lock(mutex);
  // The copies were gathered newest first and go in reversed, so the other run finds them in the
  // same order. Ended marks are copied along, and names that were ended stay so.
  known.insert(known.end(), copies.rbegin(), copies.rend());
}

std::vector<ComPtr<ILayer>> knownLayers() { return all<ILayer>(); }
std::vector<ComPtr<IStandaloneTable>> knownTables() { return all<IStandaloneTable>(); }

HRESULT GPUtilities::AddLayer(ILayer* layer) { return layer ? (addKnownLayer(layer), S_OK) : E_POINTER; }
HRESULT GPUtilities::AddTable(IStandaloneTable* table) {
  return table ? (addKnownTable(table), S_OK) : E_POINTER;
}

}  // namespace qiro
