// What people wrote about a dataset, from its metadata document.
#pragma once

#include "platform/com/comptr.h"
#include "platform/com/variant.h"

namespace qiro {

// S_FALSE, with the value untouched, for a property that is no documentation, and for data without a
// document; an empty text for what the document leaves out.
HRESULT describeDocumentation(IUnknown* dataset, const wchar_t* property, VARIANT* value);
bool isDocumentation(const wchar_t* property);

}  // namespace qiro
