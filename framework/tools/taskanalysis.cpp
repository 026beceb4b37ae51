// What the analyzers look for: tools that are not installed here or have lost what they run, data that is missing,
// values that are refused, and tools that no server runs.
#include <algorithm>
#include <vector>

#include "framework/tools/toolrun.h"
#include "framework/utilities/faults.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/keptworkspaces.h"
#include "platform/gp/analysis.h"
#include "platform/gp/messages.h"
#include "platform/gp/result.h"
#include "platform/gp/tooledit.h"
#include "platform/gp/valuetext.h"
#include "platform/os/files.h"
#include "platform/text/errortext.h"
#include "platform/text/told.h"
#include "qiro/server/publishing.h"
#include "qiro/server/taskanalysis.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// One finding, fixed once made: its kind and the sentence to show.
class Finding final : public Object<IAnalyzerFinding> {
 public:
  Finding(std::int32_t kind, String text) : kind_(kind), text_(std::move(text)) {}
  HRESULT get_Text(BSTR* text) override { return answerText(text_.view(), text); }
  HRESULT get_Kind(std::int32_t* kind) override { return answerValue(kind_, kind); }

 private:
  const std::int32_t kind_;
  const String text_;
};

// The list that an analyzer is handed and appends to; it keeps the order in which the findings
// were added.
class Findings final : public Object<IAnalyzerFindings> {
 public:
  HRESULT get_Count(std::int32_t* count) override { return answerValue(findings_.size(), count); }
  HRESULT get_Item(std::int32_t index, IAnalyzerFinding** finding) override {
    if (!finding) return E_POINTER;
    *finding = nullptr;
    // The comparison is signed, so a negative index is refused rather than turned into a huge one.
    // The caller's pointer is null by then.
    if (index < 0 || index >= std::ssize(findings_)) return E_INVALIDARG;
    return findings_[static_cast<std::size_t>(index)].copyTo(finding);
  }
  HRESULT Add(std::int32_t kind, const wchar_t* text) override {
    return answer([&] { findings_.push_back(make<Finding>(kind, text)); });
  }

 private:
  std::vector<ComPtr<IAnalyzerFinding>> findings_;
};

String nameOf(IGPTool& tool) { return told(&tool, &IGPTool::get_DisplayName); }

// What a tool runs: its script, or other tools, which may run each other.
class PartsOfTool {
 public:
  // What it cannot run without and is lost, in words.
  static std::vector<String> lost(const ComPtr<IGPTool>& tool) {
    // Each call starts with nothing seen, so a lost script that two analyzed tools share is told
    // for both of them.
    PartsOfTool parts;
    parts.visit(tool);
    return std::move(parts.lost_);
  }

 private:
  // Goes down from a tool to what it runs, depth first, and gathers losses on the way. Null is
  // passed over, so callers need not ask whether a process has a tool.
  void visit(const ComPtr<IGPTool>& tool) {
    ComPtr<IArray> parameters;
    ComPtr<IMdProcess> preset;
    const auto isThis = [&](const ComPtr<IGPTool>& known) { return isSameObject(known, tool); };
    if (!tool || std::ranges::any_of(seen_, isThis)) return;
    // Noted before going further down, which ends circles: if model A runs B and B runs A, the
    // second visit to A returns at once.
    seen_.push_back(tool);
    // The parameters themselves are not used; asking for them shows whether the tool can be used.
    // If not, its error text is the loss, and nothing below it is visited.
    if (FAILED(tool->get_ParameterInfo(parameters.out()))) return lost_.push_back(takeErrorText());
    if (const auto script = query<IGPScriptTool>(tool)) visitScript(*script, nameOf(*tool));
    if (const auto model = query<IGPModelTool>(tool)) visitModel(*model);
    // A task leads on to the one tool of its process. For other tools, and for a task without a
    // process, preset stays null.
    if (const auto task = query<IGPTask>(tool)) check(task->get_Process(preset.out()));
    if (preset) visit(told(preset, &IMdProcess::get_Tool));
  }
  void visitScript(IGPScriptTool& script, const String& name) {
    VARIANT_BOOL isKept = VARIANT_FALSE;  // in its toolbox
    check(script.get_IsEmbedded(&isKept));
    const String file = told(&script, &IGPScriptTool::get_FileName);
    // A script kept in the toolbox needs no file.
    if (isKept || FileExists(file.view())) return;
    lost_.push_back(file.IsEmpty() ? L"The tool '" + name + L"' has no script."
                                   : L"The script '" + file + L"' is not there.");
  }
  void visitModel(IGPModelTool& tool) {
    ComPtr<IToolModel> model;
    ComPtr<IEnumMdProcess> processes;
    check(tool.get_Model(model.out()));
    check(model->get_Processes(processes.out()));
    // The tools of a model may be models, scripts or tasks again, so each goes back through
    // visit().
    for (const ComPtr<IMdProcess>& process : elementsOf(processes))
      visit(told(process, &IMdProcess::get_Tool));
  }

  std::vector<ComPtr<IGPTool>> seen_;
  std::vector<String> lost_;
};

// Warns of a toolbox without tools. It asks for the first tool only, since one is enough.
class ToolboxAnalyzer final : public Object<ITaskAnalyzer> {
 public:
  HRESULT Analyze(IUnknown* toolbox, IPropertySet*, IAnalyzerFindings* findings) override {
    const auto tasks = query<IGPToolbox>(toolbox);
    if (!tasks || !findings) return E_INVALIDARG;
    ComPtr<IEnumGPTool> tools;
    ComPtr<IGPTool> first;
    BString name;
    RETURN_IF_FAILED(tasks->get_Name(name.out()));
    RETURN_IF_FAILED(tasks->get_Tools(tools.out()));
    // No enumerator at all counts as no tools, just like an enumerator that gives nothing.
    if (tools && tools->Next(first.out()) == S_OK) return S_OK;
    return findings->Add(qiroFindingWarning, String::formatted(L"The toolbox '%s' has no tools.", name));
  }
};

// Validates tools as for a run, without running them, and turns what comes up into findings. Each
// text begins with the tool's display name, as the findings of all tools share one list.
class ToolAnalyzer final : public Object<ITaskAnalyzer> {
 public:
  HRESULT Analyze(IUnknown* tools, IPropertySet* options, IAnalyzerFindings* findings) override {
    const auto list = query<IArray>(tools);
    if (!list || !findings) return E_INVALIDARG;
    bool toolMessages = false;
    // Only the option for tool messages is asked for. With it, warnings and plain messages are
    // told as well; errors are told either way.
    GeoprocessingUtil::GetAnalyzerProps(options, nullptr, &toolMessages, nullptr, nullptr, nullptr, nullptr);
    return answer([&] {
      // This needs a name: a temporary would be gone before the loop starts.
      const KeptWorkspaces kept;  // tools of one toolbox mostly name the same server
      for (const auto& tool : elementsOf<IGPTool>(list))
        if (tool) examine(*tool, toolMessages, *findings);
    });
  }

 private:
  static void examine(IGPTool& tool, bool toolMessages, IAnalyzerFindings& findings) {
    ComPtr<IArray> parameters;
    ComPtr<IGPMessages> messages;
    // Fills both the parameters and the messages that the loop below pairs up.
    const HRESULT hr = validateForRun(&tool, parameters, messages);
    if (FAILED(hr)) {
      // Taken before nameOf() calls the tool again.
      const String reason = takeErrorText();
      check(findings.Add(
          qiroFindingError,
          nameOf(tool) + L": " + (reason.IsEmpty() ? String(L"The tool cannot be used.") : reason)));
      // A tool that fails here gets this one error; its parts and parameters are not looked at.
      return;
    }
    for (const String& part : PartsOfTool::lost(ComPtr<IGPTool>(&tool)))
      check(findings.Add(qiroFindingError, nameOf(tool) + L": " + part));
    // Message and parameter belong together by position, so the index moves on for every
    // parameter, also for those whose message is then passed over.
    std::int32_t index = 0;
    for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
      ComPtr<IGPMessage> message;
      if (messages) messages->get_Message(index++, message.out());
      // What users of the tool still have to say is no fault.
      if (message && hasValue(parameter.get()) && !isLeftByRun(parameter.get(), *message))
        take(tool, *message, toolMessages, findings);
    }
  }

  // What its author's own run has made in his scratch workspace: its users have others.
  static bool isLeftByRun(IGPParameter* parameter, IGPMessage& message) {
    constexpr std::int32_t kRasterExistsAlready = 872;
    const std::int32_t code = told(&message, &IGPMessage::get_ErrorCode);
    // Both the code and the place must fit. With kExistsAlready, a value "%scratchGDB%/result" is
    // passed over, while "/data/result" is told as a finding.
    return (code == kExistsAlready || code == kRasterExistsAlready) &&
           textOf(told(parameter, &IGPParameter::get_Value).get()).StartsWithNoCase(L"%scratch");
  }
  static bool hasValue(IGPParameter* parameter) {
    ComPtr<IGPValue> value;
    // Starts as true, so a value counts only if it says itself that it is not empty. A parameter
    // without a value, or one that fails to answer, has none.
    VARIANT_BOOL empty = VARIANT_TRUE;
    if (parameter) GPFunctionBase::UnpackGPValue(parameter, value.out());
    return value && SUCCEEDED(value->IsEmpty(&empty)) && !empty;
  }

  static void take(IGPTool& tool, IGPMessage& message, bool toolMessages, IAnalyzerFindings& findings) {
    BString text;
    VARIANT_BOOL error = VARIANT_FALSE, warning = VARIANT_FALSE;
    check(message.get_Description(text.out()));
    check(message.IsError(&error));
    check(message.IsWarning(&warning));
    // A warning is dropped here unless tool messages are wanted, an error goes on in both cases,
    // and a message without text is of no use to anyone.
    if (text.IsEmpty() || (!error && !toolMessages)) return;
    // A message that claims to be both error and warning counts as an error; one that is neither
    // is information.
    check(findings.Add(error     ? qiroFindingError
                       : warning ? qiroFindingWarning
                                 : qiroFindingInformation,
                       nameOf(tool) + L": " + text.c_str()));
  }
};

// Asks of each tool only whether a server can run it, with no validation of its values. The first
// finding that cannot be added ends the analysis.
class RuntimeToolAnalyzer final : public Object<ITaskAnalyzer> {
 public:
  HRESULT Analyze(IUnknown* tools, IPropertySet*, IAnalyzerFindings* findings) override {
    const auto list = query<IArray>(tools);
    if (!list || !findings) return E_INVALIDARG;
    for (const auto& tool : elementsOf<IGPTool>(list)) {
      if (tool && !GeoprocessingUtil::CanPublishToServer(tool.get()))
        RETURN_IF_FAILED(findings->Add(qiroFindingError, nameOf(*tool) + L": Servers do not run this tool."));
    }
    return S_OK;
  }
};

// Passes tools or a toolbox on to the analyzer chosen before. SelectAnalyzer() must come first, or
// both calls answer E_FAIL. The analyzer has to suit the call: ToolboxAnalyzer refuses an array of
// tools, and the two tool analyzers refuse what is no array, with E_INVALIDARG.
class Runner final : public Object<ITaskAnalyzerRunner> {
 public:
  HRESULT AnalyzeTools(IArray* tools, std::int32_t, IPropertySet* options,
                       IAnalyzerFindings* findings) override {
    return analyzer_ ? analyzer_->Analyze(tools, options, findings) : E_FAIL;
  }
  HRESULT AnalyzeToolbox(IGPToolbox* toolbox, std::int32_t, IPropertySet* options,
                         IAnalyzerFindings* findings) override {
    return analyzer_ ? analyzer_->Analyze(toolbox, options, findings) : E_FAIL;
  }
  HRESULT SelectAnalyzer(IUID* analyzer, IUID*) override {
    // The former analyzer is given up even if the new one cannot be made, so a later analysis
    // fails instead of running the wrong checks.
    analyzer_ = create<ITaskAnalyzer>(guidOf(analyzer));
    return analyzer_ ? S_OK : REGDB_E_CLASSNOTREG;
  }

 private:
  ComPtr<ITaskAnalyzer> analyzer_;
};

// Gives the list, the analyzers and the runner their class ids. SelectAnalyzer() makes an analyzer
// from such an id.
const ClassRegistration registrations[] = {
    registerClass<Findings>(CLSID_AnalyzerFindings, L"qiro.AnalyzerFindings"),
    registerClass<ToolboxAnalyzer>(CLSID_ToolboxAnalyzer, L"qiro.ToolboxAnalyzer"),
    registerClass<ToolAnalyzer>(CLSID_ToolAnalyzer, L"qiro.ToolAnalyzer"),
    registerClass<RuntimeToolAnalyzer>(CLSID_RuntimeToolAnalyzer, L"qiro.RuntimeToolAnalyzer"),
    registerClass<Runner>(CLSID_TaskAnalyzerRunner, L"qiro.TaskAnalyzerRunner"),
};

}  // namespace
}  // namespace qiro
