// The values by which features are drawn and labelled.
#pragma once

#include "platform/geodatabase/cursor.h"
#include "platform/text/variantvalue.h"

namespace qiro {

// The value of a field that a layer names, with or without the name of its table. Throws when the data has no
// such field.
Variant valueByName(IRowBuffer* row, const String& field);

}  // namespace qiro
