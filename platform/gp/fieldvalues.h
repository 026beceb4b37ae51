// Fields as parameter values: one field, and which fields of a layer are seen under which names.
#pragma once

#include "platform/gp/value.h"

namespace qiro {

struct IDETable;
struct IField;
struct IFields;
struct IWorkspace;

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

}  // namespace qiro
