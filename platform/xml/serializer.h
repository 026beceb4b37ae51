// Whole documents of serialized objects, for files, streams and texts.
//
//   String xml;
//   RETURN_IF_FAILED(objectToXml(value, L"Value", xml));
//   RETURN_IF_FAILED(objectFromXml(xml, copy.out()));
//
// An object written twice in one document stands there once, with an id, and is referred to
// afterwards. Reading follows no external entity, opens no file or address, and limits depth.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/com/propertyset.h"
#include "platform/com/stream.h"
#include "platform/text/string.h"
#include "platform/xml/xmlserialize.h"

namespace qiro {

HRESULT objectToXml(IUnknown* object, const wchar_t* elementName, String& xml);
HRESULT objectFromXml(const String& xml, IUnknown** object);

// The same in the bytes of a document, as files hold it: written in UTF-8, read in the encoding that
// the document names unless another one is given.
HRESULT objectToXmlBytes(IUnknown* object, const wchar_t* elementName, std::string& bytes);
HRESULT objectFromXmlBytes(std::string_view bytes, IUnknown** object, const char* encoding = nullptr);

// The types that objects can be read back by.
struct XmlType {
  std::wstring name;
  std::wstring typeNamespace;
  CLSID classId;
};
std::vector<XmlType> registeredXmlTypes();

// Serialization by objects, for callers that have streams.
//
//   writer->WriteTo(stream);
//   serializer->WriteObject(writer, nullptr, 0, L"Settings", L"", object);
struct IXmlWriter : IUnknown {
  static constexpr GUID iid = "{5F50E520-1278-4C7A-937C-AE5874548431}"_guid;
  virtual HRESULT WriteTo(IStream* stream) = 0;
  virtual HRESULT get_Stream(IStream** stream) = 0;
};
inline constexpr CLSID CLSID_XmlWriter = "{105A5345-85F8-4B27-A1D2-5D2262C6D27E}"_guid;

struct IXmlReader : IUnknown {
  static constexpr GUID iid = "{D405F844-8057-4DF4-B2DA-DF25DEDEBF4C}"_guid;
  virtual HRESULT ReadFrom(IStream* stream) = 0;
  virtual HRESULT get_Stream(IStream** stream) = 0;
};
inline constexpr CLSID CLSID_XmlReader = "{B853965E-FD52-4ED2-80C2-F0E27A2C6E8A}"_guid;

struct IXmlSerializer : IUnknown {
  static constexpr GUID iid = "{DEA199D0-371C-4955-844C-B67705E1EDB2}"_guid;
  // One document with the object. Properties, flags and namespace change nothing here; an element
  // without a name is called "Object".
  virtual HRESULT WriteObject(IXmlWriter* writer, IPropertySet* properties, std::int32_t flags,
                              const wchar_t* elementName, const wchar_t* elementNamespace,
                              IUnknown* object) = 0;
  // Reads the document that the rest of the stream holds.
  virtual HRESULT ReadObject(IXmlReader* reader, IPropertySet* properties, std::int32_t flags,
                             IUnknown** object) = 0;
};
inline constexpr CLSID CLSID_XmlSerializer = "{4FE5C28E-35E6-403F-8431-E16B1F99AE4E}"_guid;

}  // namespace qiro
