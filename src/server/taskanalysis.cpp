#include "qiro/server/taskanalysis.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/gp/analysis.h"
#include "platform/text/errortext.h"
#include "platform/text/variantvalue.h"

namespace qiro::GeoprocessingUtil {
namespace {

constexpr const wchar_t* kOptions[] = {L"Package",    L"ToolMessages", L"OutputAsMapService",
                                       L"ConvertPLD", L"Runtime",      L"ByRef"};

ComPtr<IPropertySet> optionsOf(bool package, bool runtime, bool convert, bool outputAsMapService) {
  ComPtr<IPropertySet> options;
  SetAnalyzerProps(package, true, outputAsMapService, convert, runtime, options.out());
  return options;
}

ComPtr<IArray> toolsOf(IGPToolbox& toolbox) {
  const auto list = create<IArray>(CLSID_Array);
  ComPtr<IEnumGPTool> tools;
  check(toolbox.get_Tools(tools.out()));
  if (!list || !tools) throw E_FAIL;
  check(tools->Reset());
  for (const ComPtr<IGPTool>& tool : elementsOf(tools)) check(list->Add(tool.get()));
  return list;
}

void analyze(IGPToolbox& tasks, bool package, bool runtime, bool convert, IAnalyzerFindings& findings) {
  const auto runner = create<ITaskAnalyzerRunner>(CLSID_TaskAnalyzerRunner);
  if (!runner) throw E_FAIL;
  const auto select = [&](REFCLSID analyzer) {
    check(runner->SelectAnalyzer(makeUid(analyzer).get(), makeUid(CLSID_NULL).get()));
  };
  const auto tools = toolsOf(tasks);
  const auto options = optionsOf(package, runtime, convert, false);
  select(CLSID_ToolboxAnalyzer);
  check(runner->AnalyzeToolbox(&tasks, 0, options.get(), &findings));
  select(CLSID_ToolAnalyzer);
  check(runner->AnalyzeTools(tools.get(), 0, options.get(), &findings));
  if (!runtime) return;
  select(CLSID_RuntimeToolAnalyzer);
  check(runner->AnalyzeTools(tools.get(), 0, optionsOf(package, runtime, convert, true).get(), &findings));
}

// Whether there is an error among them.
bool report(IAnalyzerFindings& findings, IGPMessages& messages) {
  bool hasErrors = false;
  std::int32_t count = 0;
  check(findings.get_Count(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IAnalyzerFinding> finding;
    std::int32_t kind = qiroFindingInformation;
    BString text;
    check(findings.get_Item(i, finding.out()));
    if (!finding) continue;
    finding->get_Text(text.out()), finding->get_Kind(&kind);
    if (kind == qiroFindingError) {
      messages.AddError(0, text);
      hasErrors = true;
    } else if (kind == 1 || kind == 2 || kind == 4) {
      messages.AddWarning(text);
    } else {
      messages.AddMessage(text);
    }
  }
  return hasErrors;
}

}  // namespace

void SetAnalyzerProps(bool package, bool toolMessages, bool outputAsMapService, bool convert, bool runtime,
                      IPropertySet** options) {
  const auto set = create<IPropertySet>(CLSID_PropertySet);
  if (!options || !set) return;
  const wchar_t* const* name = kOptions;
  for (const bool value : {package, toolMessages, outputAsMapService, convert, runtime})
    set->SetProperty(*name++, Variant(value));
  set.copyTo(options);
}

void GetAnalyzerProps(IPropertySet* options, bool* package, bool* toolMessages, bool* outputAsMapService,
                      bool* convert, bool* runtime, bool* byReference) {
  const wchar_t* const* name = kOptions;
  for (bool* const flag : {package, toolMessages, outputAsMapService, convert, runtime, byReference}) {
    Variant value;
    if (options && flag) options->GetProperty(*name, value.out());
    if (flag) *flag = value.vt == VT_BOOL && value.boolVal == VARIANT_TRUE;
    ++name;
  }
}

HRESULT AnalyzeTasksForExecution(IGPToolbox* tasks, bool package, bool runtime, bool convert,
                                 IGPMessages* messages, bool* hasErrors) {
  if (!tasks || !messages || !hasErrors) return E_POINTER;
  const auto findings = create<IAnalyzerFindings>(CLSID_AnalyzerFindings);
  *hasErrors = false;
  HRESULT analyzed = answer([&] {
    if (!findings) throw E_FAIL;
    analyze(*tasks, package, runtime, convert, *findings);
  });
  String reason = FAILED(analyzed) ? takeErrorText() : String();
  // What was found until then is told, too.
  const HRESULT told = answer([&] { *hasErrors = findings && report(*findings, *messages); });
  if (SUCCEEDED(analyzed) && FAILED(told)) analyzed = told, reason = takeErrorText();
  if (FAILED(analyzed)) {
    messages->AddError(analyzed, L"The tools could not be examined to the end. " + reason);
    *hasErrors = true;
  }
  return S_OK;
}

}  // namespace qiro::GeoprocessingUtil
