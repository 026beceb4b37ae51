// Analyzers look for what stands in the way of running the tools of a toolbox.
//
//   const auto runner = create<ITaskAnalyzerRunner>(CLSID_TaskAnalyzerRunner);
//   const auto findings = create<IAnalyzerFindings>(CLSID_AnalyzerFindings);
//   runner->SelectAnalyzer(makeUid(CLSID_ToolAnalyzer).get(), makeUid(CLSID_NULL).get());
//   runner->AnalyzeTools(tools, 0, options, findings.get());
#pragma once

#include "platform/com/array.h"
#include "platform/com/classid.h"
#include "platform/com/propertyset.h"

namespace qiro {

struct IGPToolbox;

enum qiroFindingKind : std::int32_t {
  qiroFindingError = 0,
  qiroFindingWarning = 1,
  qiroFindingInformation = 3,
};

struct IAnalyzerFinding : IUnknown {
  static constexpr GUID iid = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B5A1}"_guid;
  virtual HRESULT get_Text(BSTR* text) = 0;
  virtual HRESULT get_Kind(std::int32_t* kind) = 0;  // also 2 and 4: warnings
};

// Collects what several runs find.
struct IAnalyzerFindings : IUnknown {
  static constexpr GUID iid = "{6485CA35-8C77-462E-B5C7-849ACD0BC496}"_guid;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT get_Item(std::int32_t index, IAnalyzerFinding** finding) = 0;  // may be null
  virtual HRESULT Add(std::int32_t kind, const wchar_t* text) = 0;
};
inline constexpr CLSID CLSID_AnalyzerFindings = "{6F59C0B8-D33C-486C-97D8-AD86F24B9CF2}"_guid;

// One kind of analysis, by its class id. It is given a toolbox or an array of tools.
struct ITaskAnalyzer : IUnknown {
  static constexpr GUID iid = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B5A2}"_guid;
  virtual HRESULT Analyze(IUnknown* toolboxOrTools, IPropertySet* options, IAnalyzerFindings* findings) = 0;
};
inline constexpr CLSID CLSID_ToolboxAnalyzer = "{B441479D-4FE1-42FB-ABF1-DB4ACCE2EAA5}"_guid;
inline constexpr CLSID CLSID_ToolAnalyzer = "{26E079CD-6FB7-40D3-94F7-ED5438E072C5}"_guid;
inline constexpr CLSID CLSID_RuntimeToolAnalyzer = "{C9B5C3F7-084E-44A5-95B5-35E5826117B1}"_guid;

struct ITaskAnalyzerRunner : IUnknown {
  static constexpr GUID iid = "{5E81CC48-C772-42D1-BB42-5B3784FF9D30}"_guid;
  virtual HRESULT AnalyzeTools(IArray* tools, std::int32_t reserved, IPropertySet* options,
                               IAnalyzerFindings* findings) = 0;
  virtual HRESULT AnalyzeToolbox(IGPToolbox* toolbox, std::int32_t reserved, IPropertySet* options,
                                 IAnalyzerFindings* findings) = 0;
  virtual HRESULT SelectAnalyzer(IUID* analyzer, IUID* reserved) = 0;
};
inline constexpr CLSID CLSID_TaskAnalyzerRunner = "{BD7D261F-BB64-46CA-88E4-DF80248CA6E0}"_guid;

}  // namespace qiro
