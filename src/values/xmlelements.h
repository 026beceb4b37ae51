// Reading and writing the XML elements of values: by name, a missing element being no error.
//
//   RETURN_IF_FAILED(ReadXmlString(data, kXmlName, name_));
//   RETURN_IF_FAILED(ReadXmlObject(data, L"Extent", L"Extent", extent_));
//
// All answer S_FALSE for a missing element. A text or an object is emptied then; numbers and
// booleans keep what they were.
#pragma once

#include "platform/text/bstring.h"
#include "platform/xml/xmlserialize.h"

namespace qiro {

// Element names that several values share.
inline constexpr const wchar_t* kXmlWhereClause = L"WhereClause";
inline constexpr const wchar_t* kXmlFIDSet = L"FIDSet";
inline constexpr const wchar_t* kXmlErrorCode = L"ErrorCode";
inline constexpr const wchar_t* kXmlDataTypeName = L"GPDataTypeName";
inline constexpr const wchar_t* kXmlValue = L"GPValue";
inline constexpr const wchar_t* kXmlCategory = L"Category";
inline constexpr const wchar_t* kXmlDisplayName = L"DisplayName";
inline constexpr const wchar_t* kXmlName = L"Name";
inline constexpr const wchar_t* kXmlDataElement = L"DataElement";
inline constexpr const wchar_t* kXmlExtent = L"Extent";
inline constexpr const wchar_t* kXmlNameString = L"Namestring";
inline constexpr const wchar_t* kXmlAlwaysReset = L"AlwaysReset";
inline constexpr const wchar_t* kXmlMetadata = L"Metadata";
inline constexpr const wchar_t* kXmlClassId = L"CLSID";
inline constexpr const wchar_t* kXmlDescription = L"Description";
inline constexpr const wchar_t* kXmlDataType = L"DataType";

HRESULT ReadXmlString(IXMLSerializeData* data, const wchar_t* name, String& target);
HRESULT ReadXmlInteger(IXMLSerializeData* data, const wchar_t* name, std::int32_t* target);
HRESULT ReadXmlBoolean(IXMLSerializeData* data, const wchar_t* name, VARIANT_BOOL* target);
HRESULT ReadXmlTypedObject(IXMLSerializeData* data, const wchar_t* name, const wchar_t* typeName,
                           ComPtr<IUnknown>& target);
template <class T>
HRESULT ReadXmlObject(IXMLSerializeData* data, const wchar_t* name, const wchar_t* typeName,
                      ComPtr<T>& target) {
  ComPtr<IUnknown> object;
  const HRESULT hr = ReadXmlTypedObject(data, name, typeName, object);
  if (SUCCEEDED(hr)) target = query<T>(object);
  return hr;
}

// Writes an object element unless there is no object.
HRESULT AddXmlObject(IXMLSerializeData* data, const wchar_t* name, IUnknown* object);

}  // namespace qiro
