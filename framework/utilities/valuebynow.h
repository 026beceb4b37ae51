// A name means what has it now. A value that was made from a name may be older than the layer or table view that answers
// to it by the time it is used.
#pragma once

#include "platform/com/comptr.h"
#include "platform/geodatabase/place.h"

namespace qiro {

struct IGPDataType;
struct IGPValue;

// That layer's value, with its rows, of which a condition of the given one leaves some. A value that knows its layer, its
// data or rows is answered as it is, and so is one whose name no layer has. That of a layer that the user has named has
// the rows that are selected there by now.
ComPtr<IGPValue> valueByNow(const ComPtr<IGPValue>& value);

// The same for an input of that type, where data may have been found by the name, or a layer that is no longer there: one
// of this very data goes first.
ComPtr<IGPValue> inputByNow(const ComPtr<IGPValue>& value, IGPDataType* type);

// What a value knows of its data (fields, extent, cells) may be older than the question that is asked
// (platform/gp/descriptions.h): the value with what lies there now, and with its own rows, condition and field names. As it
// is where nothing does.
ComPtr<IGPValue> describedByNow(const ComPtr<IGPValue>& value, IGPDataType* type);

// A layer's value, whose rows a condition of the given one narrows.
ComPtr<IGPValue> withConditionOf(const ComPtr<IGPValue>& known, IGPValue* value);

// Which layer or table view a value means: its own, else one that answers to its text and shows the data that the value
// knows. Null for none.
ComPtr<IUnknown> layerMeantBy(IGPValue* value);

// Of the data that a value knows, whatever has its name now. Nowhere for what is only a name.
Place placeKnownTo(IGPValue* value);

}  // namespace qiro
