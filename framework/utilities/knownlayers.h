// The layers and table views that this process knows by name: what tools made, and what an application
// put there. All threads share them.
#pragma once

#include <vector>

#include "platform/com/comptr.h"
#include "platform/text/string.h"

namespace qiro {

struct IGPValue;
struct ILayer;
struct IStandaloneTable;

// Adding one takes the place of another of the same name.
void addKnownLayer(ILayer* layer);
void addKnownTable(IStandaloneTable* table);
bool removeKnownLayer(const String& name);  // a layer or a table
// Also those of the application's map.
ComPtr<ILayer> knownLayer(const String& name);
ComPtr<IStandaloneTable> knownTable(const String& name);
// In the order in which they came, without the application's.
std::vector<ComPtr<ILayer>> knownLayers();
std::vector<ComPtr<IStandaloneTable>> knownTables();

// A value that carries the layer's data, query, selection and field information.
ComPtr<IGPValue> valueOfLayer(IUnknown* layerOrTable);

}  // namespace qiro
