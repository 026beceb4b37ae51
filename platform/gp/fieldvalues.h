// Fields as parameter values: one field, and which fields of a layer are seen under which names.
#pragma once

#include "platform/gp/value.h"

namespace qiro {

struct IDETable;
struct IDataElement;
struct IField;
struct IFields;
struct IWorkspace;

// A field as a value. It answers IField too; only its name is known when it was made from a text.
struct IGPField : IUnknown {
  static constexpr GUID iid = "{560CF8A1-948F-45EF-B533-5212E5573148}"_guid;
  virtual HRESULT get_Field(IField** field) = 0;  // a copy
  virtual HRESULT putref_Field(IField* field) = 0;
};

// A list of field names.
struct IGPFieldNameList : IUnknown {
  static constexpr GUID iid = "{3C5E7A90-4B6D-4E8F-9A1C-0B2D3F4E5A01}"_guid;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT get_Name(std::int32_t index, BSTR* name) = 0;
  virtual HRESULT put_Name(std::int32_t index, const wchar_t* name) = 0;
  virtual HRESULT AddName(const wchar_t* name) = 0;
};

// Entries stand in the order of the output. A lookup answers S_FALSE and -1 when absent.
struct IGPFieldInfo : IUnknown {
  static constexpr GUID iid = "{B4893C59-ECE5-4B2D-AB4A-540ABC813789}"_guid;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT get_FieldName(std::int32_t index, BSTR* name) = 0;
  virtual HRESULT get_NewName(std::int32_t index, BSTR* name) = 0;
  virtual HRESULT put_NewName(std::int32_t index, const wchar_t* name) = 0;
  virtual HRESULT get_Visible(std::int32_t index, VARIANT_BOOL* visible) = 0;
  virtual HRESULT put_Visible(std::int32_t index, VARIANT_BOOL visible) = 0;
  virtual HRESULT get_SplitRule(std::int32_t index, std::int32_t* rule) = 0;  // 1: values are split by ratio
  virtual HRESULT put_SplitRule(std::int32_t index, std::int32_t rule) = 0;
  virtual HRESULT get_SourceFieldIndex(std::int32_t index, std::int32_t* field) = 0;  // -1: by name
  virtual HRESULT AddField(const wchar_t* name, const wchar_t* newName, VARIANT_BOOL visible,
                           std::int32_t splitRule) = 0;
  virtual HRESULT RemoveField(std::int32_t index) = 0;
  virtual HRESULT FindByFieldName(const wchar_t* name, std::int32_t* index) = 0;
  virtual HRESULT FindByNewName(const wchar_t* name, std::int32_t* index) = 0;
  // One visible entry for every field of a table element.
  virtual HRESULT Initialize(IDETable* table, IGPFieldInfo* previous) = 0;
};
inline constexpr CLSID CLSID_GPFieldInfo = "{2ECE5CD7-8567-44C7-A6A3-C86FAF2B5550}"_guid;

enum qiroGPFieldMapMergeRule : std::int32_t {
  qiroGPFieldMapMergeRuleNone = 0,
  qiroGPFieldMapMergeRuleMin = 1,
  qiroGPFieldMapMergeRuleMax = 2,
  qiroGPFieldMapMergeRuleStdDev = 3,
  qiroGPFieldMapMergeRuleMean = 4,
  qiroGPFieldMapMergeRuleMedian = 5,
  qiroGPFieldMapMergeRuleSum = 6,
  qiroGPFieldMapMergeRuleJoin = 7,
  qiroGPFieldMapMergeRuleFirst = 8,
  qiroGPFieldMapMergeRuleLast = 9,
  qiroGPFieldMapMergeRuleMode = 10,
  qiroGPFieldMapMergeRuleCount = 11,
  qiroGPFieldMapMergeRuleRange = 12,
};

// What a field info made from a field mapping says more, an entry at a time.
struct IGPFieldInfoMapping : IUnknown {
  static constexpr GUID iid = "{3C5E7A90-4B6D-4E8F-9A1C-0B2D3F4E5A02}"_guid;
  virtual HRESULT get_MergeRule(std::int32_t index, qiroGPFieldMapMergeRule* rule) = 0;
  virtual HRESULT put_MergeRule(std::int32_t index, qiroGPFieldMapMergeRule rule) = 0;
  virtual HRESULT get_JoinDelimiter(std::int32_t index, BSTR* delimiter) = 0;
  virtual HRESULT put_JoinDelimiter(std::int32_t index, const wchar_t* delimiter) = 0;
  virtual HRESULT get_TextRange(std::int32_t index, std::int32_t* start, std::int32_t* end) = 0;
  virtual HRESULT put_TextRange(std::int32_t index, std::int32_t start, std::int32_t end) = 0;
  virtual HRESULT get_Alias(std::int32_t index, BSTR* alias) = 0;
};

// Entries whose fields come out as whole numbers, whatever they are in the input.
struct IGPFieldInfoType : IUnknown {
  static constexpr GUID iid = "{84FB8C99-6A38-460F-9209-65F2C2D90ABC}"_guid;
  virtual HRESULT get_AsLongInteger(std::int32_t index, VARIANT_BOOL* whole) = 0;
  virtual HRESULT put_AsLongInteger(std::int32_t index, VARIANT_BOOL whole) = 0;
};

// A list of fields with all that they say of themselves, for new tables.
struct IGPFieldsValue : IUnknown {
  static constexpr GUID iid = "{18BEDD73-1703-4650-9E28-F9F37929C091}"_guid;
  virtual HRESULT get_Fields(IFields** fields) = 0;
  virtual HRESULT putref_Fields(IFields* fields) = 0;
};

// One field of an output, and the fields of the inputs that fill it.
struct IGPFieldMap : IUnknown {
  static constexpr GUID iid = "{F0D8D682-B4B2-448A-B48C-55F0BEEE83C4}"_guid;
  virtual HRESULT get_OutputField(IField** field) = 0;
  virtual HRESULT putref_OutputField(IField* field) = 0;
  virtual HRESULT get_MergeRule(qiroGPFieldMapMergeRule* rule) = 0;
  virtual HRESULT put_MergeRule(qiroGPFieldMapMergeRule rule) = 0;
  virtual HRESULT get_JoinDelimiter(BSTR* delimiter) = 0;
  virtual HRESULT put_JoinDelimiter(const wchar_t* delimiter) = 0;
  virtual HRESULT get_InputFieldCount(std::int32_t* count) = 0;
  virtual HRESULT get_InputFieldName(std::int32_t index, BSTR* name) = 0;
  virtual HRESULT put_InputFieldName(std::int32_t index, const wchar_t* name) = 0;
  // A table element; changing its text points the map to other data.
  virtual HRESULT get_InputTable(std::int32_t index, IGPValue** table) = 0;
  // The characters that are taken of a text, counted from 0; -1 and -1 for all.
  virtual HRESULT get_TextRange(std::int32_t index, std::int32_t* start, std::int32_t* end) = 0;
  virtual HRESULT put_TextRange(std::int32_t index, std::int32_t start, std::int32_t end) = 0;
  virtual HRESULT AddInputField(const wchar_t* catalogPath, const wchar_t* name) = 0;
  virtual HRESULT RemoveInputField(std::int32_t index) = 0;
  virtual HRESULT FindInputField(const wchar_t* catalogPath, const wchar_t* name, std::int32_t* index) = 0;
};
// IGPFieldMap, IGPValue, IClone, IPersistStream, IXMLSerialize
inline constexpr CLSID CLSID_GPFieldMap = "{97644A51-3C73-4DF4-AE7D-AF257E4BF7D3}"_guid;

// The fields of an output that is made from one or several inputs.
struct IGPFieldMapping : IUnknown {
  static constexpr GUID iid = "{7EE8D0E1-D24A-4FC5-9053-678AED37EA8D}"_guid;
  // One map for every field name of the tables; `workspace` may be null.
  virtual HRESULT Initialize(IArray* tables, IWorkspace* workspace) = 0;
  virtual HRESULT Reset() = 0;
  virtual HRESULT get_Fields(IFields** fields) = 0;  // the output fields
  virtual HRESULT get_FieldMapCount(std::int32_t* count) = 0;
  virtual HRESULT GetFieldMap(std::int32_t index, IGPFieldMap** map) = 0;  // shared
  virtual HRESULT ReplaceFieldMap(std::int32_t index, IGPFieldMap* map) = 0;
  virtual HRESULT AddFieldMap(IGPFieldMap* map) = 0;
  virtual HRESULT RemoveFieldMap(std::int32_t index) = 0;
  virtual HRESULT FindFieldMap(const wchar_t* outputField, std::int32_t* index) = 0;  // -1 when missing
};
struct IGPFieldMappingInputs : IUnknown {
  static constexpr GUID iid = "{C58567DB-4B63-4B78-9C05-E83AFE8ADA04}"_guid;
  virtual HRESULT get_Inputs(IArray** tables) = 0;  // of IDETable
  virtual HRESULT putref_Inputs(IArray* tables) = 0;
  virtual HRESULT get_OutputElement(IDataElement** element) = 0;  // a table with the output fields
  virtual HRESULT AddInput(IDETable* table) = 0;                  // its fields join the maps that are there
};

inline constexpr CLSID CLSID_GPField = "{5B5A1B5B-7C2E-4C0E-8F65-0A3D0C1B7F40}"_guid;
inline constexpr CLSID CLSID_GPFieldNameList = "{FF3B8F27-6EA7-499E-8902-3F19198BB3CA}"_guid;
inline constexpr CLSID CLSID_GPFields = "{C04C88A6-2467-47CD-BA92-95864183135A}"_guid;
inline constexpr CLSID CLSID_GPFieldMapping = "{85DAB06C-70FE-430C-AB3F-AC264A1AB0B5}"_guid;

}  // namespace qiro
