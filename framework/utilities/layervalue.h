// Layers and table views as values.
#pragma once

#include "platform/com/comptr.h"
#include "platform/text/string.h"

namespace qiro {

struct IDataElement;
struct IFIDSet;
struct IGPValue;

// A value that carries the layer, its data, query, selection and field information.
ComPtr<IGPValue> valueOfLayer(IUnknown* layerOrTable);

// What a value itself knows of its data: an element that it is, or has.
ComPtr<IDataElement> elementIn(IGPValue* value);

// The condition that a value has; empty for none.
String conditionOf(IGPValue* value);
// The selected rows that a value means, null for all. Its layer knows whether they are gone, and finds them in a table
// that was renamed.
ComPtr<IFIDSet> selectedRowsOf(IGPValue* value);

// The layer or table view that a value has. Where a tool has made it, others may have been selected there since: then a
// copy with the rows that the value means. A script only names what it is given, and gets those of a selection that has ended
// in the map, too; who selects in the layer does so where the map shows it.
ComPtr<IUnknown> layerAsMeant(IGPValue* value, bool isForScript = false);

}  // namespace qiro
