// One property of a value or a data element, as the object itself answers it: lists as arrays, fields as
// fields.
#pragma once

#include "platform/com/comptr.h"
#include "platform/com/variant.h"

namespace qiro {

// S_FALSE for a property that the object does not have.
HRESULT describeData(IUnknown* described, const wchar_t* property, VARIANT* value);

}  // namespace qiro
