// Objects that scripts hand to tools, as values: an open dataset or the name of one, a coordinate system, an
// envelope, the result of another run.
#pragma once

#include "platform/gp/datatype.h"
#include "platform/gp/value.h"

namespace qiro {

// `type` is what the value is for; it may be null. Null for an object that stands for no value.
ComPtr<IGPValue> valueOfObject(IUnknown* object, IGPDataType* type);

// What can go to another process in place of an open dataset: its name. Other objects stay what they are.
ComPtr<IUnknown> travellingForm(IUnknown* object);

}  // namespace qiro
