// Where the data behind a parameter's value, or a description, lies.
#pragma once

#include "platform/geodatabase/place.h"
#include "platform/gp/utilities.h"

namespace qiro {

// A layer, or the name of one, stands for its dataset; a variable for its value. Nowhere for an empty value.
Place placeOfValue(IGPUtilities& utilities, IGPValue* value);
// The same for what a tool reads: of a layer file that is its data.
Place placeOfInput(IGPUtilities& utilities, IGPValue* value);
// What is described, be it there or not yet.
Place placeOfElement(IDataElement& element, IGPUtilities& utilities);

}  // namespace qiro
