// Domains: the values that a field may take, by name and kept with the workspace. Subtypes: groups
// of rows told apart by a code, each with its own defaults and domains.
#pragma once

#include "platform/geodatabase/fields.h"

namespace qiro {

enum qiroDomainType : std::int32_t { qiroDTRange = 1, qiroDTCodedValue = 2, qiroDTString = 3 };

struct IDomain : IUnknown {
  static constexpr GUID iid = "{92D948A8-7A98-4EB2-BCFE-4AD205E24D7B}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT put_Name(const wchar_t* name) = 0;
  virtual HRESULT get_Description(BSTR* description) = 0;
  virtual HRESULT put_Description(const wchar_t* description) = 0;
  virtual HRESULT get_FieldType(qiroFieldType* type) = 0;
  virtual HRESULT put_FieldType(qiroFieldType type) = 0;
  virtual HRESULT get_Type(qiroDomainType* type) = 0;
  virtual HRESULT get_MergePolicy(std::int32_t* policy) = 0;
  virtual HRESULT put_MergePolicy(std::int32_t policy) = 0;
  virtual HRESULT get_SplitPolicy(std::int32_t* policy) = 0;
  virtual HRESULT put_SplitPolicy(std::int32_t policy) = 0;
  virtual HRESULT MemberOf(const VARIANT& value, VARIANT_BOOL* member) = 0;
};

struct ICodedValueDomain : IUnknown {
  static constexpr GUID iid = "{FCB725E2-697F-4549-BEE0-E29152B682B7}"_guid;
  virtual HRESULT get_CodeCount(std::int32_t* count) = 0;
  virtual HRESULT get_Value(std::int32_t index, VARIANT* code) = 0;
  virtual HRESULT get_Name(std::int32_t index, BSTR* name) = 0;
  virtual HRESULT AddCode(const VARIANT& code, const wchar_t* name) = 0;
  virtual HRESULT DeleteCode(const VARIANT& code) = 0;
};

struct IRangeDomain : IUnknown {
  static constexpr GUID iid = "{D2E03071-FFAF-4C6F-8C21-0FACEEA9B404}"_guid;
  virtual HRESULT get_MinValue(VARIANT* value) = 0;
  virtual HRESULT put_MinValue(const VARIANT& value) = 0;
  virtual HRESULT get_MaxValue(VARIANT* value) = 0;
  virtual HRESULT put_MaxValue(const VARIANT& value) = 0;
};

// Each: IDomain, its own interface, IClone, IPersistStream
inline constexpr CLSID CLSID_CodedValueDomain = "{4DD49104-B44B-4741-87A9-72993BE1365F}"_guid;
inline constexpr CLSID CLSID_RangeDomain = "{BBD46B06-F34A-4AAA-A291-649039C630BA}"_guid;

struct IEnumDomain : IUnknown {
  static constexpr GUID iid = "{35F8C338-47EA-4295-B02B-A9874FCD559F}"_guid;
  virtual HRESULT Next(IDomain** domain) = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() = 0;
};

// The domains of a workspace; what comes out is a copy.
struct IWorkspaceDomains : IUnknown {
  static constexpr GUID iid = "{C2637AC0-ECAB-4B69-ADDE-0ED6EC21103E}"_guid;
  virtual HRESULT get_Domains(IEnumDomain** domains) = 0;
  virtual HRESULT get_DomainByName(const wchar_t* name, IDomain** domain) = 0;  // null when unknown
  virtual HRESULT AddDomain(IDomain* domain, std::int32_t* id = nullptr) = 0;   // the name must be free
  virtual HRESULT AlterDomain(IDomain* domain) = 0;
  virtual HRESULT DeleteDomain(const wchar_t* name) = 0;  // refused while a field uses it
};

struct IEnumSubtype : IUnknown {
  static constexpr GUID iid = "{184CC911-514F-40A5-8544-9E83D20014FD}"_guid;
  virtual HRESULT Next(std::int32_t* code, BSTR* name) = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() = 0;
};

// Answered by tables.
struct ISubtypes : IUnknown {
  static constexpr GUID iid = "{667E6DC1-939A-4A50-AB04-27C543976E47}"_guid;
  virtual HRESULT get_HasSubtype(VARIANT_BOOL* has) = 0;
  virtual HRESULT get_SubtypeFieldName(BSTR* name) = 0;  // empty for none
  virtual HRESULT put_SubtypeFieldName(const wchar_t* name) = 0;
  virtual HRESULT get_SubtypeFieldIndex(std::int32_t* index) = 0;  // -1 for none
  virtual HRESULT get_Subtypes(IEnumSubtype** subtypes) = 0;
  virtual HRESULT get_SubtypeName(std::int32_t code, BSTR* name) = 0;
  virtual HRESULT AddSubtype(std::int32_t code, const wchar_t* name) = 0;
  virtual HRESULT DeleteSubtype(std::int32_t code) = 0;
  virtual HRESULT get_DefaultSubtypeCode(std::int32_t* code) = 0;
  virtual HRESULT put_DefaultSubtypeCode(std::int32_t code) = 0;
  virtual HRESULT get_DefaultValue(std::int32_t code, const wchar_t* field, VARIANT* value) = 0;
  virtual HRESULT put_DefaultValue(std::int32_t code, const wchar_t* field, const VARIANT& value) = 0;
  virtual HRESULT get_Domain(std::int32_t code, const wchar_t* field, IDomain** domain) = 0;  // may be null
  virtual HRESULT putref_Domain(std::int32_t code, const wchar_t* field, IDomain* domain) = 0;
};

// Changes of a class that leave its rows alone. Answered by tables.
struct IClassSchemaEdit : IUnknown {
  static constexpr GUID iid = "{74B47F00-7363-4AB7-802D-FEBE76240D7A}"_guid;
  virtual HRESULT AlterDomain(const wchar_t* field, IDomain* domain) = 0;  // null removes it
  virtual HRESULT AlterDefaultValue(const wchar_t* field, const VARIANT& value) = 0;
  virtual HRESULT AlterFieldAliasName(const wchar_t* field, const wchar_t* alias) = 0;
  virtual HRESULT AlterAliasName(const wchar_t* alias) = 0;
  // For who changes many things, subtypes too: what is changed between the two is written and seen at the
  // end. Each change by itself writes all that the table knows of its fields and subtypes.
  virtual HRESULT BeginChanges() = 0;
  virtual HRESULT EndChanges() = 0;
};

}  // namespace qiro
