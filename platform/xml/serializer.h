// Whole documents of serialized objects, for files, streams and texts.
//
//   String xml;
//   RETURN_IF_FAILED(objectToXml(value, L"Value", xml));
//   RETURN_IF_FAILED(objectFromXml(xml, copy.out()));
//
// An object written twice in one document stands there once, with an id, and is referred to
// afterwards. Reading follows no external entity, opens no file or address, and limits depth.
#pragma once

#include "platform/text/string.h"
#include "platform/xml/xmlserialize.h"

namespace qiro {

HRESULT objectToXml(IUnknown* object, const wchar_t* elementName, String& xml);
HRESULT objectFromXml(const String& xml, IUnknown** object);

// The same in the bytes of a document (UTF-8), as files hold it.
HRESULT objectToXmlBytes(IUnknown* object, const wchar_t* elementName, std::string& bytes);
HRESULT objectFromXmlBytes(std::string_view bytes, IUnknown** object);

}  // namespace qiro
