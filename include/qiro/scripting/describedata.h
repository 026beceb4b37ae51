// One property of a value or a data element, as the object itself answers it: lists as arrays, fields as
// fields.
#pragma once

#include "platform/com/dispatch.h"
#include "platform/com/variant.h"

namespace qiro {

// S_FALSE for a property that the object does not have.
HRESULT describeData(IUnknown* described, const wchar_t* property, VARIANT* value);

// The object through which scripts ask for the properties of a value, a data element or a property set.
ComPtr<IDispatch> descriptionOf(IUnknown* described);

// Whether such an object describes data, and no data at all has a property of the name.
bool isMisspelled(IUnknown* description, const wchar_t* property);

}  // namespace qiro
