// The field that a text means which names it with more or less than its list does: "NAME", "lots.NAME",
// "town.dbo.lots.NAME". Names may have points of their own: "Petal.Length" is not "Sepal.Length".
#pragma once

#include "platform/geodatabase/fields.h"
#include "platform/text/string.h"

namespace qiro {

// The whole name counts first, then the longest end that both have; the first of equals. -1 for none.
std::int32_t meantField(IFields& fields, const String& name);

}  // namespace qiro
