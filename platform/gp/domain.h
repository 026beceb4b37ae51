// Domains: the values that a parameter accepts.
#pragma once

#include "platform/gp/value.h"

namespace qiro {

struct IFields;
enum qiroFieldType : std::int32_t;
enum qiroGeometryType : std::int32_t;

struct IGPDomain : IUnknown {
  static constexpr GUID iid = "{0948F56F-9A99-4672-959E-3519F5676ADD}"_guid;
  // S_OK for a member, S_FALSE for none; the message's type is 0 when the value is accepted.
  // `message` may be null.
  virtual HRESULT MemberOf(IGPValue* value, IGPMessage** message) = 0;
};

// A list of choices offered beside a domain. It has no operations of its own here.
struct IGPChoiceList : IUnknown {
  static constexpr GUID iid = "{9B1E5D0C-27E3-4E5B-8F4A-6C7B2A9D3E01}"_guid;
};

struct IGPCodedValueDomain : IUnknown {
  static constexpr GUID iid = "{41DC44A0-D2EB-11D5-933F-0080C71A3226}"_guid;
  virtual HRESULT AddCode(IGPValue* value, const wchar_t* name) = 0;
  virtual HRESULT AddStringCode(const wchar_t* text, const wchar_t* name) = 0;
  virtual HRESULT get_CodeCount(std::int32_t* count) = 0;
  virtual HRESULT get_Value(std::int32_t index, IGPValue** value) = 0;
  virtual HRESULT get_Name(std::int32_t index, BSTR* name) = 0;
  virtual HRESULT FindName(IGPValue* value, BSTR* name) = 0;  // empty when it is no code
  virtual HRESULT Empty() = 0;
};
inline constexpr CLSID CLSID_GPCodedValueDomain = "{A11E0871-6607-4BD4-87D0-35E0189AEE59}"_guid;

struct IGPRangeDomain : IUnknown {
  static constexpr GUID iid = "{9B1E5D0C-27E3-4E5B-8F4A-6C7B2A9D3E02}"_guid;
  virtual HRESULT get_MinValue(IGPValue** value) = 0;
  virtual HRESULT putref_MinValue(IGPValue* value) = 0;
  virtual HRESULT get_MaxValue(IGPValue** value) = 0;
  virtual HRESULT putref_MaxValue(IGPValue* value) = 0;
};
inline constexpr CLSID CLSID_GPRangeDomain = "{ADDDE180-3922-48F7-87C8-342FFAE41161}"_guid;

// One domain a column of a value table.
struct IGPCompositeDomain : IUnknown {
  static constexpr GUID iid = "{7B64E034-8B4B-4896-8E9C-2C4D2B4F51F3}"_guid;
  virtual HRESULT get_Domain(std::int32_t index, IGPDomain** domain) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT AddDomain(IGPDomain* domain) = 0;
};
inline constexpr CLSID CLSID_GPCompositeDomain = "{4D2C1B3A-8F6E-4B7D-A0C5-9E1F2D3C4B02}"_guid;
// The part of a domain that belongs to an index; null when it is not divided.
inline ComPtr<IGPDomain> partOf(IGPDomain* domain, std::int32_t index) {
  ComPtr<IGPDomain> part;
  if (const auto parts = query<IGPCompositeDomain>(domain)) parts->get_Domain(index, part.out());
  return part;
}

struct IGPFileDomain : IUnknown {
  static constexpr GUID iid = "{137CBD70-2B0B-4549-AA65-B0490D774EA0}"_guid;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT get_FileType(std::int32_t index, BSTR* extension) = 0;  // without the dot
  virtual HRESULT AddType(const wchar_t* extension) = 0;
};
inline constexpr CLSID CLSID_GPFileDomain = "{4D2C1B3A-8F6E-4B7D-A0C5-9E1F2D3C4B03}"_guid;

// Fields of the types that a parameter takes; without types every field is accepted.
struct IGPFieldDomain : IUnknown {
  static constexpr GUID iid = "{638026F2-F9C4-4A39-A6C6-6932A0D51FE3}"_guid;
  virtual HRESULT AddType(qiroFieldType type) = 0;
  virtual HRESULT RemoveType(qiroFieldType type) = 0;
  virtual HRESULT get_TypeCount(std::int32_t* count) = 0;
  virtual HRESULT get_Type(std::int32_t index, qiroFieldType* type) = 0;
  virtual HRESULT AddBlockedName(const wchar_t* name) = 0;
  // The fields that the domain admits for a value that has fields, in their order.
  virtual HRESULT get_Fields(IGPValue* value, IFields** fields) = 0;
  // Names that are accepted though no field is called so ("NONE").
  virtual HRESULT AddExtraName(const wchar_t* name) = 0;
  virtual HRESULT get_ExtraNames(IStringArray** names) = 0;
  // The value whose fields are meant; null for none.
  virtual HRESULT putref_Source(IGPValue* value) = 0;
};
struct IGPFieldDomainOfRasters : IUnknown {
  static constexpr GUID iid = "{B94013BD-8E40-4DCF-AC8B-29807F15D3BF}"_guid;
  // The cells of a raster without a table count as a field.
  virtual HRESULT put_AcceptsCells(VARIANT_BOOL accepts) = 0;
};
inline constexpr CLSID CLSID_GPFieldDomain = "{D7FFAFF1-5990-4828-8263-AA93C1C0BD6A}"_guid;

// Filters for choosing data, made from a domain.
struct IGxFilterInfo : IUnknown {
  static constexpr GUID iid = "{9B1E5D0C-27E3-4E5B-8F4A-6C7B2A9D3E04}"_guid;
  virtual HRESULT get_OpenGxObjectFilters(IArray** filters) = 0;
  virtual HRESULT get_SaveGxObjectFilters(IArray** filters) = 0;
};

}  // namespace qiro
