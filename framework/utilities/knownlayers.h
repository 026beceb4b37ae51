// The list of the layers and table views that this process knows by name: what tools made, and what an application
// put there. All threads share it. Which of them a name means is decided in namedlayers.h.
//
// What a tool has made for a request of a server is known to that request alone, and ends with it. So does what the
// script of a tool, or a model, makes for itself: it is known within that run, and only what the run hands out stays.
// What its caller has selected keeps its name there, and stays as it is.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "platform/com/comptr.h"
#include "platform/geodatabase/place.h"
#include "platform/os/workingthread.h"
#include "platform/text/string.h"

namespace qiro {

struct ILayer;
struct IStandaloneTable;

// In which order layers were made and maps opened.
std::uint64_t nextEvent();

struct KnownLayer {
  ComPtr<IUnknown> object;  // a layer or table
  bool isMade = false;      // by a tool
  std::wstring place;       // where the data of such a one lay then
  bool hasOwner = false;    // in the name of that data
  std::int32_t run;         // within which it is known
  bool isEnded = false;     // for that run; whoever started it still has the layer
  // Where the tool worked: there the name means this layer, whatever else is called so, until a tool writes
  // something of that name. Then it is nowhere.
  Place workspace;
  std::uint64_t made = nextEvent();
  std::weak_ptr<const void> request;
  bool isOfRequest = false;
  bool isOfMap = false;  // in which an application has it: known as long as it is there
  ThreadNumber thread;

  KnownLayer();  // of the run and thread that ask

  bool isOver() const;
  bool isOfRunHere() const;
  // It may have been renamed since. Data that lay elsewhere is not opened for the question.
  bool hasDataAt(const std::wstring& identity) const;
};
using Known = std::shared_ptr<const KnownLayer>;

// What this thread may know.
std::vector<Known> newestKnown();

// Adding one takes the place of another that answers to the same.
void addKnownLayer(ILayer* layer);
void addKnownTable(IStandaloneTable* table);
bool removeKnownLayer(IUnknown* object);
// The newest that are meant, of this run. A run ends for itself alone what its caller has selected.
bool removeKnown(const std::function<bool(const KnownLayer&)>& isMeant);
// For all runs that this one has not started.
bool dropKnown(const Known& layer);
// Its name means the application's item from now on.
void endKnown(const Known& layer);
// Names go on meaning to the run what they meant to its caller, in a copy of its own.
Known copyForRunHere(const Known& ofCaller, const ComPtr<IUnknown>& copy);
// They no longer have their names before other data, wherever they were made.
void endPrecedence(const std::function<bool(const KnownLayer&)>& isMeant);

// By the run that this thread works for, to whoever started it; nothing for other layers.
void handOnKnownLayer(IUnknown* object);
void forgetKnownLayers(std::int32_t run);
// All that this thread may know becomes known within another run, as copies.
void copyKnownLayers(std::int32_t run,
                     const std::function<ComPtr<IUnknown>(const ComPtr<IUnknown>&)>& copyOf);
// In the order in which they came, without the application's.
std::vector<ComPtr<ILayer>> knownLayers();
std::vector<ComPtr<IStandaloneTable>> knownTables();

Place currentPlace();  // in which names are looked for: the workspace of this thread, or the current folder
// Data of servers has the names of its database and owner in front. Elsewhere "my.roads" is one name.
bool hasOwner(const Place& place);
std::wstring identityOf(const Place& place);  // empty for nowhere
Place placeBehind(IUnknown* layerOrTable);
bool shows(IUnknown* layerOrTable, const Place& data);  // true for all where that is nowhere

}  // namespace qiro
