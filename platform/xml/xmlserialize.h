// Objects as XML: each writes its state as child elements, by name, and reads them back. An
// element that is missing is no error; the index from Find tells it apart.
#pragma once

#include "platform/com/variant.h"

namespace qiro {

// The namespace of the type names of this system's objects.
extern const wchar_t* const c_xml_ns_qiro;

struct IXMLSerializeData : IUnknown {
  static constexpr GUID iid = "{C8545045-6615-48E3-AF27-52A0E5FC35E2}"_guid;
  // The type of the element being written.
  virtual HRESULT SetTypeName(const wchar_t* name) = 0;
  virtual HRESULT SetTypeNamespace(const wchar_t* uri) = 0;
  // Child elements, in call order.
  virtual HRESULT AddText(const wchar_t* name, const wchar_t* value) = 0;
  virtual HRESULT AddInteger(const wchar_t* name, std::int32_t value) = 0;
  virtual HRESULT AddDouble(const wchar_t* name, double value) = 0;
  virtual HRESULT AddBoolean(const wchar_t* name, VARIANT_BOOL value) = 0;
  virtual HRESULT AddObject(const wchar_t* name, IUnknown* object) = 0;
  virtual HRESULT AddVariant(const wchar_t* name, const VARIANT& value) = 0;
  // Reading: S_OK and the index of the first child with the name; S_FALSE and -1 when missing.
  virtual HRESULT Find(const wchar_t* name, std::int32_t* index) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT GetName(std::int32_t index, BSTR* name) = 0;
  virtual HRESULT GetText(std::int32_t index, BSTR* value) = 0;
  virtual HRESULT GetInteger(std::int32_t index, std::int32_t* value) = 0;
  virtual HRESULT GetDouble(std::int32_t index, double* value) = 0;
  virtual HRESULT GetBoolean(std::int32_t index, VARIANT_BOOL* value) = 0;
  // Makes the object from the element's own type; the names given serve an element without one.
  virtual HRESULT GetObject(std::int32_t index, const wchar_t* typeNamespace, const wchar_t* typeName,
                            IUnknown** object) = 0;
  virtual HRESULT GetVariant(std::int32_t index, VARIANT* value) = 0;
};

struct IXMLSerialize : IUnknown {
  static constexpr GUID iid = "{C8545046-6615-48E3-AF27-52A0E5FC35E2}"_guid;
  virtual HRESULT Serialize(IXMLSerializeData* data) = 0;
  virtual HRESULT Deserialize(IXMLSerializeData* data) = 0;
};

// Makes a class creatable from its XML type name; a static object beside the class.
class XmlTypeRegistration {
 public:
  XmlTypeRegistration(const wchar_t* typeName, REFCLSID classId,
                      const wchar_t* typeNamespace = c_xml_ns_qiro);
};

}  // namespace qiro
