// Where the data behind a parameter's value lies.
#pragma once

#include "platform/geodatabase/place.h"
#include "platform/gp/utilities.h"

namespace qiro {

// A layer, or the name of one, stands for its dataset; a variable for its value. Nowhere for an empty value.
Place placeOfValue(IGPUtilities& utilities, IGPValue* value);

}  // namespace qiro
