// What a workspace keeps for a table under names of its own: drawings, settings of its kind.
#pragma once

#include <string_view>

#include "platform/geodatabase/table.h"

namespace qiro {

// Whether something of it says what it says by a field.
bool needsField(ITable& table, std::wstring_view field);
// A copy in the same workspace takes the place of its source: it gets all of it under the same names, and the source
// has none any more.
void handOverKeptObjects(ITable& source, ITable& copy);

}  // namespace qiro
