// XmlPropertySet: a document of named values, such as the metadata of a dataset or tool.
//
// As a property set its names are the paths of elements below the root, matched without regard to
// letter case: "dataIdInfo/idPurp". Setting a property makes the elements that are missing.
//
//   const auto metadata = create<IPropertySet>(CLSID_XmlPropertySet);
//   query<IPersistStreamInit>(metadata)->InitNew();
//   metadata->SetProperty(L"dataIdInfo/idPurp", Variant(L"Shows the roads"));
//   query<IXmlPropertySet>(metadata)->SaveAsFile(L"", L"", L"", path);
#pragma once

#include "platform/com/propertyset.h"
#include "platform/com/stream.h"

namespace qiro {

struct IXmlPropertySet : IUnknown {
  static constexpr GUID iid = "{22125AC9-B5F4-4721-B84E-18340CADD301}"_guid;
  virtual HRESULT GetXml(BSTR* xml) = 0;
  // Replaces the whole document; a text that is none changes nothing.
  virtual HRESULT SetXml(const wchar_t* xml) = 0;
  // Writes the document, or what an XSLT style sheet makes of it. Header and footer are put around the
  // style sheet's result.
  virtual HRESULT SaveAsFile(const wchar_t* styleSheet, const wchar_t* header, const wchar_t* footer,
                             const wchar_t* path) = 0;
};

// An element of a document. It stays good whatever becomes of the document.
struct IXmlElement : IUnknown {
  static constexpr GUID iid = "{2A40CDEA-2EC1-42D6-B1B8-F94126A32CD0}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_Text(BSTR* text) = 0;
};

struct IXmlPropertySetTree : IUnknown {
  static constexpr GUID iid = "{1E53DEAB-1808-4E27-9B6F-34BB746302D0}"_guid;
  virtual HRESULT get_Root(IXmlElement** root) = 0;
  // Replaces what the element holds by the value's text.
  virtual HRESULT SetElementValue(IXmlElement* element, const VARIANT& value) = 0;
  // Adds a child before the one at `index`; -1 is behind the last.
  virtual HRESULT AddElement(const wchar_t* name, IXmlElement* parent, std::int32_t index,
                             IXmlElement** element) = 0;
  // "xml" stands for the declaration, which every document has anyway.
  virtual HRESULT SetProcessingInstruction(const wchar_t* target, const wchar_t* text) = 0;
};

// What has metadata of its own, such as a tool or a toolbox.
struct IMetadata : IUnknown {
  static constexpr GUID iid = "{5C1F8C3E-9A0B-4C55-8E3C-2B6D7F4A9E10}"_guid;
  virtual HRESULT get_Metadata(IPropertySet** metadata) = 0;  // may be null
  virtual HRESULT putref_Metadata(IPropertySet* metadata) = 0;
  // Brings the parts up to date that follow from the thing itself.
  virtual HRESULT Update(std::int32_t action, std::int32_t interval) = 0;
};

// Makes metadata ready to be shown from a folder of temporary files.
struct IMetadataViewPrepare : IUnknown {
  static constexpr GUID iid = "{01700025-EF62-47E3-BD1E-7A47D0696541}"_guid;
  virtual HRESULT PrepareView(const wchar_t* folder, VARIANT* files) = 0;
};

// IPropertySet, IXmlPropertySet, IXmlPropertySetTree, IMetadataViewPrepare, IPersistStreamInit, IClone.
// A stream may also hold a plain XML document: it is read to its end.
inline constexpr CLSID CLSID_XmlPropertySet = "{99F50761-C137-11D2-9F83-00C04F8ED211}"_guid;

}  // namespace qiro
