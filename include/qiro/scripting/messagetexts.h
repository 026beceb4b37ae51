// Message texts of scripts: filled with the arguments that a script gave, and the time that one carries.
#pragma once

#include "platform/gp/messages.h"
#include "platform/text/variantvalue.h"

namespace qiro::GeoprocessingUtil {

// Arguments are texts; one whose directive wants a number is read as a number. An empty format gives nothing
// and S_FALSE.
HRESULT GenerateMessage1Args(const wchar_t* format, const wchar_t* argument, BSTR* message);
HRESULT GenerateMessage2Args(const wchar_t* format, const wchar_t* first, const wchar_t* second,
                             BSTR* message);

// The date in "… Tue Mar 05 10:11:12 2013"; false when there is none.
bool ExtractMessageTime(IGPMessage* message, Variant& time, bool unused = false);

}  // namespace qiro::GeoprocessingUtil
