// Objects that can be written as XML, in files of their own.
#pragma once

#include "platform/com/bstr.h"
#include "platform/com/comptr.h"

namespace qiro::GeoprocessingUtil {

// An object that cannot be written leaves the file as it was.
void WriteObjectToXmlFile(IUnknown* object, const wchar_t* file);
HRESULT ReadObjectFromXmlFile(const wchar_t* file, IUnknown** object);

// Lists the types of all objects that can be read back, each with name, namespace and class id. S_FALSE, and
// no file, when one of them has no class.
HRESULT WriteXMLSupport(const wchar_t* file);

// The text with "_" for every character that a name in a document cannot have. Its caller frees it.
HRESULT ReplaceReservedChars(const wchar_t* text, BSTR* result);

}  // namespace qiro::GeoprocessingUtil
