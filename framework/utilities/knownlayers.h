// The layers and table views that this process knows by name: what tools made, and what an application
// put there. All threads share them.
//
// All answer to their names, those that a tool made in one workspace unless another has data that is called so,
// or something of the name was written since. A path always means the data itself, and all of its rows. What a tool has made for a request of
// a server is known to that request alone, and ends with it. So does what the script of a tool, or a model, makes for
// itself: it is known within that run, and only what the run hands out stays. What its caller has selected keeps its
// name there, and stays as it is.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/com/comptr.h"
#include "platform/text/string.h"

namespace qiro {

struct IArray;
struct IFIDSet;
struct IGPMessages;
struct IGPValue;
struct ILayer;
struct IStandaloneTable;

// Adding one takes the place of another that answers to the same.
void addKnownLayer(ILayer* layer);
void addKnownTable(IStandaloneTable* table);
bool removeKnownLayer(const String& words);  // a layer or a table
bool removeKnownLayer(IUnknown* object);
// Also those of the application's map.
ComPtr<ILayer> knownLayer(const String& words);
ComPtr<IStandaloneTable> knownTable(const String& words);
// By the run that this thread works for, to whoever started it; nothing for other layers.
void handOnKnownLayer(IUnknown* object);
void forgetKnownLayers(std::int32_t run);
// In the order in which they came, without the application's.
std::vector<ComPtr<ILayer>> knownLayers();
std::vector<ComPtr<IStandaloneTable>> knownTables();
// Between two runs those of tools have no file open.
void letGoOfKnownData();

// The selected rows that a value means, null for all. Its layer knows whether they are gone, and finds them in a table
// that was renamed.
ComPtr<IFIDSet> selectedRowsOf(IGPValue* value);

// A value that carries the layer, its data, query, selection and field information.
ComPtr<IGPValue> valueOfLayer(IUnknown* layerOrTable);

// Names mean the data of the workspace that was just set for this thread, and layers only where it has none.
void noteWorkspaceSet();

// Says how many rows of their data the values of a tool's inputs are, where that is a selection, and where
// one does not count.
void tellOfSelections(IArray* parameters, IGPMessages* messages);
// Says why a tool could not use its inputs, where their data was written anew since rows of it were selected.
void tellOfReplacedData(IArray* parameters, IGPMessages* messages);
// What was selected in data that is no more, since a tool has written new data there, is forgotten.
void forgetSelectionsOfOutputs(IArray* parameters);

}  // namespace qiro
