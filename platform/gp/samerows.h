// A layer's value, or a table view's, may have rows of its own: a condition, or ids. Whoever puts another path in the place
// of its text gives it these as well, since without them it means all rows.
#pragma once

#include "platform/com/comptr.h"
#include "platform/text/string.h"

namespace qiro {

struct IGPValue;

bool hasOwnRows(IGPValue* value);

// The value for such rows at the path; null for a value without any, which is known by its text alone.
ComPtr<IGPValue> sameRowsAt(const ComPtr<IGPValue>& value, const String& path);

// The same value for data in another place: with such rows, and the name by which somebody has said it.
ComPtr<IGPValue> movedTo(const String& path, const ComPtr<IGPValue>& value);

}  // namespace qiro
