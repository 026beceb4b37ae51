// Which layer or table view answers to a name: one that a script was given, of those that this process knows
// (knownlayers.h), or of the application's map.
//
// All answer to their names, those that a tool made in one workspace unless another has data that is called so,
// or something of the name was written since. A path always means the data itself, and all of its rows.
#pragma once

#include "framework/utilities/knownlayers.h"
#include "platform/com/comptr.h"
#include "platform/geodatabase/place.h"
#include "platform/text/string.h"

namespace qiro {

struct IArray;
struct IGPValue;
struct ILayer;
struct IStandaloneTable;

// Null for none. Who knows the data says where it lies: of all that have the name, one that shows this is meant.
ComPtr<ILayer> knownLayer(const String& words, const Place& data = {});
ComPtr<IStandaloneTable> knownTable(const String& words, const Place& data = {});
// The value of such a layer or table. It keeps the words by which it was asked for.
ComPtr<IGPValue> valueOfNamed(IUnknown* layerOrTable, const String& words);
bool removeLayerNamed(const String& words, const Place& data = {});  // a layer or a table

// What is there under these words; nowhere when nothing is.
Place placeNamed(const String& words);

// "Town\\Dots" becomes the text of a layer's value where the name alone means the map's own layer.
void takeNameInMap(IGPValue* value);
// What a tool selects in a group has the layer's name as long as the tool runs that the program has started. Then the map's own
// layer has it again, and outputs say where theirs is. `before`: what the program knew.
void leaveNamesToMap(const std::vector<Known>& before, IArray* parameters);

// A tool has written new data: its name means that, and what was selected in data that is no more is forgotten.
void forgetSelectionsOfOutputs(IArray* parameters);

}  // namespace qiro
