// Values of layers and tables that know their rows themselves: those that a toolbox or a result has stored name the
// data, the condition and the ids, and the map may have another layer of their name by now.
#pragma once

#include "platform/gp/value.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// Whether the layer or table shows what the value knows. True for values that only have a name.
bool isMeantBy(const PackageRun& run, IGPValue* value, IUnknown* layer);

// Where the data lies that a layer's value has found, whose text is a name. Empty for none.
String pathBehindName(IGPValue* value);

// For the time before the value's data is copied: what its condition needs of that.
void recordNeedsOfRows(PackageRun& run, IGPValue* value);

// The value for a layer or table that is copied already, under the name by which it is found there. It knows the
// copied data itself, so that nothing else of that name is taken for it; joins and points of a table are known to the layer
// alone.
ComPtr<IGPValue> valueOfPacked(PackageRun& run, const ComPtr<IGPValue>& source, IUnknown* packed,
                               const String& name, bool isOfStep);

// `packed` names the copy of the data. Answers a value that shows the rows of `source` in it.
ComPtr<IGPValue> withRowsOf(PackageRun& run, const ComPtr<IGPValue>& source, const ComPtr<IGPValue>& packed);

}  // namespace qiro::consolidation
