/*
 * Looks elements up by name and then reads them by index, so their order in the XML does not
 * matter. The readers share found(), which keeps a missing element (S_FALSE) apart from one that
 * is there but cannot be read (a failure).
 */
#include "src/values/xmlelements.h"

namespace qiro {
namespace {
// Whether the element is there; its index then.
bool found(IXMLSerializeData* data, const wchar_t* name, std::int32_t& index) {
  // S_FALSE is a success code too, so SUCCEEDED would not do here.
  return data->Find(name, &index) == S_OK && index >= 0;
}
}  // namespace

HRESULT ReadXmlString(IXMLSerializeData* data, const wchar_t* name, String& target) {
  // Emptied before the search, so that no old text survives a missing or unreadable element.
  target.Empty();
  std::int32_t index = -1;
  if (!found(data, name, index)) return S_FALSE;
  BString text;
  RETURN_IF_FAILED(data->GetText(index, text.out()));
  target = text.c_str();
  return S_OK;
}

HRESULT ReadXmlInteger(IXMLSerializeData* data, const wchar_t* name, std::int32_t* target) {
  std::int32_t index = -1;
  return found(data, name, index) ? data->GetInteger(index, target) : S_FALSE;
}

HRESULT ReadXmlBoolean(IXMLSerializeData* data, const wchar_t* name, VARIANT_BOOL* target) {
  std::int32_t index = -1;
  return found(data, name, index) ? data->GetBoolean(index, target) : S_FALSE;
}

HRESULT ReadXmlTypedObject(IXMLSerializeData* data, const wchar_t* name, const wchar_t* typeName,
                           ComPtr<IUnknown>& target) {
  target.reset();
  std::int32_t index = -1;
  return found(data, name, index) ? data->GetObject(index, c_xml_ns_qiro, typeName, target.out()) : S_FALSE;
}

HRESULT AddXmlObject(IXMLSerializeData* data, const wchar_t* name, IUnknown* object) {
  // A null object leaves no element, which reads back as null.
  return object ? data->AddObject(name, object) : S_OK;
}

}  // namespace qiro
