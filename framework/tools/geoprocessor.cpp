// The geoprocessor: one set of environments and toolboxes, and every way to run a tool with them.
#include <algorithm>
#include <map>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "framework/environment/setvalues.h"
#include "framework/tools/process.h"
#include "framework/tools/pythontoolbox.h"
#include "framework/tools/result.h"
#include "framework/tools/runsalong.h"
#include "framework/tools/settingsfile.h"
#include "framework/tools/toolboxes.h"
#include "framework/tools/toolrun.h"
#include "framework/tools/toolusage.h"
#include "framework/utilities/meantvalue.h"
#include "platform/com/answer.h"
#include "platform/com/caller.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/errorinfo.h"
#include "platform/com/variantarray.h"
#include "platform/gp/arguments.h"
#include "platform/gp/callbacks.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/utilities.h"
#include "platform/gp/valuetext.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/workingthread.h"
#include "platform/text/told.h"

namespace qiro {
namespace {

// The status of a result whose tool has not ended.
constexpr HRESULT kStillRunning = static_cast<HRESULT>(0x8000000A);

// FindTool answers S_FALSE with a null tool when it finds nothing, and this turns that into a
// failure the caller can read. The text ends with what toolboxProblems() has to say, as a toolbox
// that could not be read may be why the name is unknown.
HRESULT refuseTool(const wchar_t* name) {
  if (!name) return E_POINTER;
  return reportError(E_INVALIDARG,
                     L"There is no tool '" + std::wstring(name) + L"'." + toolboxProblems().str());
}

// Empty for a toolbox without a file.
std::wstring pathOf(IGPToolbox& toolbox) {
  // AddToolbox, RemoveToolbox and preferredToolboxes compare files by this form, so both sides of
  // a comparison must have gone through canonicalPath.
  const String path = told(&toolbox, &IGPToolbox::get_PathName);
  return path.IsEmpty() ? std::wstring() : canonicalPath(path.view());
}

// A misspelt type is the author's to hear of when he adds the toolbox, not his users' when they call a tool.
HRESULT checkParameters(IGPToolbox& toolbox) {
  // The parameter arrays are thrown away; only whether each tool can make one counts.
  ComPtr<IEnumGPTool> tools;
  RETURN_IF_FAILED(toolbox.get_Tools(tools.out()));
  return answer([&] {
    for (const ComPtr<IGPTool>& tool : elementsOf(tools)) {
      ComPtr<IArray> parameters;
      check(tool->get_ParameterInfo(parameters.out()));
    }
  });
}

// Names become tools in FindTool; Execute by name and Command then go through run(), while Run
// takes a process that already holds its tool. Toolboxes come from two sources: toolboxes_ holds
// those added as objects, and factories() asks for those of loaded libraries on each call. Calls
// that bring no settings or cancel tracker of their own fall back on environments_ and cancel_.
class GeoProcessor final : public Object<IGeoProcessorImpl, IGeoProcessor, IGeoprocessorExecution,
                                         IGeoprocessorCallbackSink, IGeoprocessorCallbacks> {
 public:
  GeoProcessor()
      : environments_(create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager)),
        cancel_(create<ITrackCancel>(CLSID_TrackCancel)),
        utilities_(create<IGPUtilities>(CLSID_GPUtilities)) {}

  HRESULT get_EnvironmentManager(IGPEnvironmentManager** environments) override {
    return environments_.copyTo(environments);
  }
  // Null is refused, so a caller cannot take the settings away, only put others in their place.
  HRESULT putref_EnvironmentManager(IGPEnvironmentManager* environments) override {
    return environments ? (environments_ = environments, S_OK) : E_POINTER;
  }
  HRESULT get_CancelTracker(ITrackCancel** cancel) override { return cancel_.copyTo(cancel); }

  HRESULT FindTool(const wchar_t* name, IGPTool** tool) override {
    if (!tool) return E_POINTER;
    *tool = nullptr;
    // The order decides which tool wins when several share a name: preferred toolboxes, then
    // toolboxes_ from the front, then libraries. The braces copy both lists, so the loop does not
    // walk the member itself. A preferred toolbox from a file is asked a second time in the second
    // list, which changes nothing.
    for (const auto& toolboxes : {preferredToolboxes(), toolboxes_}) {
      for (const auto& toolbox : toolboxes)
        if (const auto found = findTool(name, toolbox.get())) return found.copyTo(tool);
    }
    if (const auto found = findTool(name, factories())) return found.copyTo(tool);
    // Not finding a tool is no failure: S_FALSE passes RETURN_IF_FAILED, so callers must test the
    // pointer as well. The reason is only left behind as error information.
    if (const String reason = toolboxProblems(); !reason.IsEmpty()) reportError(S_FALSE, reason.view());
    return S_FALSE;
  }
  HRESULT Execute(IGPTool* tool, IArray* parameters, ITrackCancel* cancel, IGPMessages** messages) override {
    const auto list = create<IGPMessages>(CLSID_GPMessages);
    if (!list) return E_FAIL;
    const HRESULT hr =
        runTool(tool, parameters, cancel ? cancel : cancel_.get(), environments_.get(), list.get());
    // The messages are handed out before hr is returned, so a caller whose tool failed still gets
    // to read why.
    if (messages) RETURN_IF_FAILED(list.copyTo(messages));
    return hr;
  }
  HRESULT Run(IMdProcess* process, ITrackCancel* cancel, IGPEnvironmentManager* environments,
              VARIANT_BOOL async, IGeoProcessorResult** result) override;
  // The status of the result is itself the return value. A tool that failed therefore looks like a
  // failed call, and one still running answers kStillRunning, which is a failure code too.
  HRESULT GetTaskStatus(IGeoProcessorResult* result) override {
    std::int32_t status = S_OK;
    if (!result) return E_POINTER;
    RETURN_IF_FAILED(result->get_Status(&status));
    return status;
  }
  HRESULT Command(const wchar_t* command, BSTR* result) override;

  HRESULT ListTools(const wchar_t* pattern, BSTR* names) override;
  HRESULT ListEnvironments(const wchar_t* pattern, BSTR* names) override;
  HRESULT ListToolboxes(const wchar_t* pattern, BSTR* names) override;
  HRESULT GetToolUsage(const wchar_t* name, BSTR* usage) override {
    ComPtr<IGPTool> tool;
    RETURN_IF_FAILED(FindTool(name, tool.out()));
    if (!tool) return refuseTool(name);
    return answerText(usageOf(tool.get()).view(), usage);
  }
  HRESULT GetParameterUsage(IGPParameter* parameter, BSTR* usage) override {
    return answerText(usageOf(parameter).view(), usage);
  }

  HRESULT get_Toolbox(BSTR* name) override { return answerText(preferred_.view(), name); }
  // Nothing is looked up here. The name is matched anew at each FindTool, so it may be set before
  // its toolbox is added.
  HRESULT put_Toolbox(const wchar_t* name) override { return preferred_ = name, S_OK; }
  HRESULT AddToolboxFile(const wchar_t* path) override {
    if (!path) return E_POINTER;
    // A library does not enter toolboxes_: once loaded, its toolboxes are found through
    // functionFactories().
    if (String(path).EndsWithNoCase(L".so")) {
      RETURN_IF_FAILED(loadToolboxLibrary(path));
      // RemoveToolbox only notes the class of a library's factory in removed_. Without striking it
      // out here, a library that is added again would stay hidden.
      for (const auto& factory : functionFactories())
        if (isOfLibrary(factory.get(), path)) std::erase(removed_, classOf(factory.get()));
      return S_OK;
    }
    ComPtr<IGPToolbox> toolbox;
    RETURN_IF_FAILED(OpenToolbox(path, toolbox.out()));
    // Both checks come before AddToolbox, so a toolbox that fails one leaves the list as it was.
    if (String(path).EndsWithNoCase(L".pyt")) {
      RETURN_IF_FAILED(checkParameters(*toolbox));
      RETURN_IF_FAILED(answer([&] { return requireFunctions(*toolbox), S_OK; }));
    }
    return AddToolbox(toolbox.get());
  }
  // One that is added again takes the place of what was read before. Of those with one alias, as copies of a project
  // have, the last is asked first: a script that has just added it means its tools.
  HRESULT AddToolbox(IGPToolbox* toolbox) override {
    if (!toolbox) return E_POINTER;
    const std::wstring file = pathOf(*toolbox);
    const String alias = told(toolbox, &IGPToolbox::get_Alias);
    // A toolbox without a file is the same as no other; without the test for empty, adding one
    // would erase every other that has no file.
    const auto isSame = [&](const auto& each) { return !file.empty() && pathOf(*each) == file; };
    // The place is that of the first toolbox with the same file or the same alias. With A (alias
    // x) and B (alias y) in the list, a new C with alias y gets index 1, and the order becomes A,
    // C, B. Reading A again gives index 0: the old A goes and the new one stands before B. Without
    // a match the index is the size, and the toolbox goes to the end.
    const auto place = std::ranges::find_if(toolboxes_, [&](const auto& each) {
      return isSame(each) || alias.CompareNoCase(told(each, &IGPToolbox::get_Alias)) == 0;
    });
    // Kept as a number because erase_if invalidates the iterator. It stays in range: what is
    // erased has the same file, and no such toolbox stands before the first match.
    const auto index = place - toolboxes_.begin();
    std::erase_if(toolboxes_, isSame);
    toolboxes_.emplace(toolboxes_.begin() + index, toolbox);
    return S_OK;
  }
  // By its name, its alias or its file, as it was added.
  HRESULT RemoveToolbox(const wchar_t* name) override {
    if (!name) return E_POINTER;
    // A name or alias need not be unique, and all toolboxes that answer to it are removed
    // together.
    const auto isCalled = [&](const auto& toolbox) {
      BString own, alias;
      toolbox->get_Name(own.out()), toolbox->get_Alias(alias.out());
      return own.CompareNoCase(name) == 0 || alias.CompareNoCase(name) == 0;
    };
    const std::wstring file = fileOf(name);
    auto removed = std::erase_if(toolboxes_, [&](const auto& toolbox) {
      return isCalled(toolbox) || (!file.empty() && pathOf(*toolbox) == file);
    });
    // factories() returns a list of its own, so removed_ may grow during the loop. It leaves out
    // what was removed before, so removing a library a second time does not count and ends in the
    // error below.
    for (const auto& factory : factories())
      if (isCalled(factory) || isOfLibrary(factory.get(), name))
        removed_.push_back(classOf(factory.get())), ++removed;
    if (removed > 0) return S_OK;
    return reportError(E_INVALIDARG, L"There is no toolbox '" + std::wstring(name) + L"' to remove.");
  }
  // Opens without adding: the toolbox is found by FindTool only after AddToolbox. AddToolboxFile
  // and fileOf both build on this.
  HRESULT OpenToolbox(const wchar_t* path, IGPToolbox** toolbox) override {
    if (!toolbox) return E_POINTER;
    *toolbox = nullptr;
    ComPtr<IUnknown> opened;
    const auto data = query<IGPUtilitiesData>(utilities_);
    if (!data) return E_FAIL;
    RETURN_IF_FAILED(data->OpenToolbox(path, opened.out()));
    return query<IGPToolbox>(opened).copyTo(toolbox);
  }

  HRESULT GetChoices(IArray*, IGPParameter* parameter, IGPCodedValueDomain** choices) override {
    if (!parameter || !choices) return E_POINTER;
    ComPtr<IGPDomain> domain;
    *choices = nullptr;
    RETURN_IF_FAILED(parameter->get_Domain(domain.out()));
    return query<IGPCodedValueDomain>(domain).copyTo(choices);
  }
  // No substitute is ever offered: S_FALSE comes with a null pointer.
  HRESULT SubstituteValue(IGPValue*, IArray*, IGPParameter*, IGPValue** substitute) override {
    return substitute ? (*substitute = nullptr, S_FALSE) : E_POINTER;
  }
  HRESULT OpenLocation(const wchar_t* path, IUnknown** object) override {
    return utilities_ ? utilities_->OpenDatasetFromPath(path, object) : E_FAIL;
  }

  HRESULT AddMessage(IGPMessage* message) override {
    const std::lock_guard lock(mutex_);
    // The list is made with the first message, and made anew with the first one after CleanUp.
    if (!messages_) messages_ = create<IGPMessages>(CLSID_GPMessages);
    return messages_ ? messages_->Add(message) : E_FAIL;
  }
  HRESULT AddCallbackMessage(IGPMessage* message) override {
    // The sink is copied under the lock but called outside it. It may call back into AddMessage or
    // putref_CallbackSink, which take the same mutex, and a std::mutex locked twice by one thread
    // deadlocks. The copy also holds a reference, so the sink lives through the call even if
    // another is put in its place meanwhile.
    const auto sink = [this] {
      const std::lock_guard lock(mutex_);
      return callbackSink_;
    }();
    return sink ? sink->AddCallbackMessage(message) : E_FAIL;
  }
  // Null is allowed and takes the sink away, as Shutdown does.
  HRESULT putref_CallbackSink(IGeoprocessorCallbackSink* sink) override {
    const std::lock_guard lock(mutex_);
    return callbackSink_ = sink, S_OK;
  }
  HRESULT SaveSettings(const wchar_t* file) override { return saveSettings(environments_.get(), file); }
  HRESULT LoadSettings(const wchar_t* file) override { return loadSettings(environments_.get(), file); }
  HRESULT put_Scripting(VARIANT_BOOL) override { return S_OK; }
  HRESULT put_WithinDispatchApplication(VARIANT_BOOL) override { return S_OK; }
  HRESULT get_AddCommandLineToolToResult(VARIANT_BOOL* add) override {
    return answerValue(addToResult_, add);
  }
  HRESULT put_AddCommandLineToolToResult(VARIANT_BOOL add) override { return addToResult_ = add, S_OK; }
  HRESULT CleanUp() override { return messages_.reset(), S_OK; }
  // The settings, the preferred name and the removed libraries stay, and so do the toolboxes of
  // loaded libraries, which are not in toolboxes_.
  HRESULT Shutdown() override { return toolboxes_.clear(), putref_CallbackSink(nullptr), CleanUp(); }

  HRESULT GetEnvironment(const wchar_t* name, VARIANT* value) override {
    ComPtr<IGPEnvironment> setting;
    RETURN_IF_FAILED(findSetting(name, setting));
    return environments_->GetEnvironmentValue(setting.get(), value);
  }
  HRESULT SetEnvironment(const wchar_t* name, const VARIANT& value) override {
    ComPtr<IGPEnvironment> setting;
    RETURN_IF_FAILED(findSetting(name, setting));
    return environments_->SetEnvironmentValue(setting.get(), value);
  }
  HRESULT Execute(const wchar_t* name, IVariantArray* values, ITrackCancel* cancel,
                  IGeoProcessorResult** result) override;
  // This and the five below ask flags() on each call rather than keep the interface, since
  // putref_EnvironmentManager can exchange the object behind it.
  HRESULT get_OverwriteOutput(VARIANT_BOOL* value) override { return flags()->get_OverwriteOutput(value); }
  HRESULT put_OverwriteOutput(VARIANT_BOOL value) override { return flags()->put_OverwriteOutput(value); }
  HRESULT get_AddOutputsToMap(VARIANT_BOOL* value) override { return flags()->get_AddOutputsToMap(value); }
  HRESULT put_AddOutputsToMap(VARIANT_BOOL value) override { return flags()->put_AddOutputsToMap(value); }
  HRESULT get_LogHistory(VARIANT_BOOL* value) override { return flags()->get_LogHistory(value); }
  HRESULT put_LogHistory(VARIANT_BOOL value) override { return flags()->put_LogHistory(value); }

  HRESULT CreateValue(IGPValue*, const wchar_t* text, IGPParameter* parameter, IGPValue** value) override {
    if (!parameter || !value) return E_POINTER;
    ComPtr<IGPDataType> type;
    ComPtr<IGPDomain> domain;
    *value = nullptr;
    RETURN_IF_FAILED(parameter->get_DataType(type.out()));
    // The answer is not checked: a parameter need not have a domain, and then the text is read by
    // valueOfText alone.
    parameter->get_Domain(domain.out());
    // Choices come first, so that a text naming one gives the value of that choice and not merely
    // a value read from the text.
    if (const auto chosen = codedValue(domain.get(), text)) return chosen.copyTo(value);
    const HRESULT hr = valueOfText(parameter, text, value);
    if (FAILED(hr) || !*value) return FAILED(hr) ? hr : E_INVALIDARG;
    // S_FALSE says that a value was made but is none of the choices. With the choices MILES and
    // METERS, "FEET" finds no coded value and, if it can be read as a value, comes back with
    // S_FALSE. A multivalue answers S_OK instead, as its text can be a list and need not equal a
    // single choice.
    return query<IGPCodedValueDomain>(domain) && !query<IGPMultiValueType>(type) ? S_FALSE : S_OK;
  }
  HRESULT get_CanRunAsync(VARIANT_BOOL* can) override { return answerValue(VARIANT_TRUE, can); }
  HRESULT get_KeepsProcess(VARIANT_BOOL* keeps) override { return answerValue(VARIANT_TRUE, keeps); }

 private:
  // Found as when it was added; one that is gone since then has its path.
  std::wstring fileOf(const wchar_t* toolbox) {
    const KeptError quiet;
    ComPtr<IGPToolbox> opened;
    // The result is left unchecked on purpose of the fallback below: RemoveToolbox passes names
    // and aliases here as well as paths, so that nothing opens is an ordinary case.
    OpenToolbox(toolbox, opened.out());
    const String path = told(opened, &IGPToolbox::get_PathName);
    return canonicalPath(path.IsEmpty() ? std::wstring_view(toolbox) : path.view());
  }
  // Removal is remembered by class and not by pointer, because the factories are asked for anew on
  // each call.
  static CLSID classOf(IGPFunctionFactory* factory) {
    CLSID classId{};
    factory->get_CLSID(&classId);
    return classId;
  }
  // The toolboxes of libraries that were not removed.
  FunctionFactories factories() const {
    auto all = functionFactories();
    // Only the copy is filtered; the libraries remain loaded and registered.
    std::erase_if(all, [&](const auto& factory) {
      return std::find(removed_.begin(), removed_.end(), classOf(factory.get())) != removed_.end();
    });
    return all;
  }
  // Those with the alias that is asked first, of files and of libraries, or the one in that file.
  std::vector<ComPtr<IGPToolbox>> preferredToolboxes() const {
    if (preferred_.IsEmpty()) return {};
    auto all = toolboxes_;
    for (const auto& factory : factories()) all.push_back(toolboxOf(factory.get()));
    // A toolbox stays if either its alias or its file matches; only one that fails both is
    // dropped. Those of files stand before those of libraries, as they were put in that order.
    std::erase_if(all, [&](const auto& toolbox) {
      return told(toolbox, &IGPToolbox::get_Alias).CompareNoCase(preferred_) != 0 &&
             pathOf(*toolbox) != canonicalPath(preferred_.view());
    });
    return all;
  }
  ComPtr<IGPEnvironmentManagerSettings> flags() const {
    return query<IGPEnvironmentManagerSettings>(environments_);
  }
  // A lookup can succeed and still find nothing, so the null setting is made an error here and
  // GetEnvironment and SetEnvironment need not test for it.
  HRESULT findSetting(const wchar_t* name, ComPtr<IGPEnvironment>& setting) {
    RETURN_IF_FAILED(environments_->FindEnvironment(name, setting.out()));
    return setting
               ? S_OK
               : reportError(E_INVALIDARG, L"There is no environment setting '" + String(name).str() + L"'.");
  }
  HRESULT run(IGPTool* tool, std::span<const Variant> values, ITrackCancel* cancel,
              IGeoProcessorResult** result);

  ComPtr<IGPEnvironmentManager> environments_;
  ComPtr<ITrackCancel> cancel_;
  ComPtr<IGPUtilities> utilities_;
  // The order is the order of search, and AddToolbox relies on it to let the latest of one alias
  // win.
  std::vector<ComPtr<IGPToolbox>> toolboxes_;
  std::vector<CLSID> removed_;  // toolboxes of libraries, which stay loaded
  String preferred_;
  VARIANT_BOOL addToResult_ = VARIANT_TRUE;
  // Taken to add messages and to read or set the sink, but not held while the sink is called.
  std::mutex mutex_;
  ComPtr<IGPMessages> messages_;
  ComPtr<IGeoprocessorCallbackSink> callbackSink_;
};

// The value of the first output is what a tool returns.
Variant returnValueOf(IArray* parameters) {
  // The order of the parameters decides: with an input and two outputs, the text of the first
  // output is returned and the second is left to the result's parameters. A tool without outputs
  // gives an empty Variant.
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    if (isOutput(parameter.get())) return Variant(textOf(told(parameter, &IGPParameter::get_Value).get()));
  }
  return {};
}

// Serves both a tool that has ended, with its own status, and one about to start, with
// kStillRunning. It returns null when the result object cannot be created, which Run tests for.
ComPtr<IGeoProcessorResult> makeResult(HRESULT hr, IGPTool* tool, IArray* parameters, IGPMessages* messages,
                                       const ComPtr<IMdProcess>& process) {
  const auto result = create<IGeoProcessorResultEdit>(CLSID_GeoProcessorResult);
  if (!result) return nullptr;
  result->put_Status(hr);
  result->put_ReturnValue(returnValueOf(parameters));
  result->putref_Tool(tool);
  result->putref_Parameters(parameters);
  result->putref_Messages(messages);
  query<IGeoProcessorResultProcess>(result)->putref_Process(process.get());
  return query<IGeoProcessorResult>(result);
}

HRESULT GeoProcessor::run(IGPTool* tool, std::span<const Variant> values, ITrackCancel* cancel,
                          IGeoProcessorResult** result) {
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  ComPtr<IArray> parameters;
  if (!messages) return E_FAIL;
  return answer([&] {
    // Taken before the tool starts, so that the process in the result tells the settings the run
    // began with. Without a result nobody would read them, and none are taken.
    const auto settings = result ? settingsOfRun(environments_.get()) : nullptr;  // the tool may change them
    const HRESULT hr = runWithValues(tool, values, cancel ? cancel : cancel_.get(), environments_.get(),
                                     messages.get(), parameters);
    // Made for a failed run too, so that the caller can read its status and messages. The failure
    // itself is still returned after it.
    if (result)
      check(makeResult(hr, tool, parameters.get(), messages.get(),
                       processOfRun(tool, parameters.get(), messages.get(), settings.get()))
                .copyTo(result));
    return hr;
  });
}

HRESULT GeoProcessor::Execute(const wchar_t* name, IVariantArray* values, ITrackCancel* cancel,
                              IGeoProcessorResult** result) {
  // Cleared before anything can fail, so that a caller who ignores the error holds no stale
  // pointer.
  if (result) *result = nullptr;
  ComPtr<IGPTool> tool;
  std::vector<Variant> given;
  std::int32_t count = 0;
  RETURN_IF_FAILED(FindTool(name, tool.out()));
  if (!tool) return refuseTool(name);
  if (values) RETURN_IF_FAILED(values->get_Count(&count));
  // Without an array the count stays 0 and the tool is run with no values. Each Variant is added
  // first and filled in place, so the values are ours before the run starts.
  for (std::int32_t i = 0; i < count; ++i) {
    given.emplace_back();
    RETURN_IF_FAILED(values->get_Element(i, given.back().out()));
  }
  return run(tool.get(), given, cancel, result);
}

// "CountFeatures /data/roads.shp 'LANES > 2'"
HRESULT GeoProcessor::Command(const wchar_t* command, BSTR* answer) {
  ComPtr<IGPTool> tool;
  String name;
  std::vector<Variant> given;
  // In the example the name is CountFeatures, and the quotes keep LANES > 2 together as one value
  // beside the path.
  if (!splitCommand(command, name, given)) return E_INVALIDARG;
  RETURN_IF_FAILED(FindTool(name, tool.out()));
  if (!tool) return refuseTool(name);
  // Needed even though the caller does not get it: run() hands out the messages only through a
  // result.
  ComPtr<IGeoProcessorResult> result;
  const HRESULT hr = run(tool.get(), given, nullptr, result.out());
  const auto messages = told(result, &IGeoProcessorResult::get_Messages);
  // The text is that of the messages, not the return value of the tool. It is given before hr is
  // returned, so a failed command still tells what happened.
  RETURN_IF_FAILED(answerText(told(messages, &IGPMessage::get_Description).view(), answer));
  return hr;
}

// The result has a process of its own: the caller may change his, and run it with other settings.
ComPtr<IMdProcess> recordOf(IMdProcess* process, IGPTool* tool, IArray* parameters, IGPMessages* messages,
                            IGPEnvironmentManager* settings) {
  // Parameters, messages and settings are those of this run; only the name and the text are
  // carried over from the caller's process, where it has them.
  const auto record = processOfRun(tool, parameters, messages, settingsOfRun(settings).get());
  BString name, text;
  const auto element = query<IMdProcessElement>(process);
  const auto words = query<IMdProcessText>(process);
  if (element && SUCCEEDED(element->get_Name(name.out())))
    check(query<IMdProcessElement>(record)->put_Name(name));
  if (words && SUCCEEDED(words->get_Text(text.out()))) check(query<IMdProcessText>(record)->put_Text(text));
  return record;
}

HRESULT GeoProcessor::Run(IMdProcess* process, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                          VARIANT_BOOL async, IGeoProcessorResult** result) {
  if (!process || !result) return E_POINTER;
  *result = nullptr;
  return answer([&]() -> HRESULT {
    ComPtr<IGPTool> tool;
    ComPtr<IGPEnvironmentManager> own;
    const auto messages = create<IGPMessages>(CLSID_GPMessages);
    RETURN_IF_FAILED(process->get_Tool(tool.out()));
    RETURN_IF_FAILED(process->get_EnvironmentManager(own.out()));
    if (!tool || !messages) return E_FAIL;
    // The settings passed in come before those of the geoprocessor, and the process's own, if it
    // has any, are then combined with them.
    ComPtr<IGPEnvironmentManager> settings(environments ? environments : environments_.get());
    if (own) settings = settingsWithin(settings.get(), own.get());
    const auto parameters = parametersOfRun(*process);
    // A run in the background works on one array while the caller looks at another, so that he
    // does not read values the tool is just changing. A run that is waited for needs no second
    // one.
    const auto shown = async ? parametersOfRun(*process) : parameters;
    if (async) {
      if (shown != parameters) takeOwnValues(parameters.get());  // else they are the call's, not of our kind
      // Done on the calling thread, before the run begins, so that a value which cannot be taken
      // fails this call rather than the run later.
      RETURN_IF_FAILED(takeAsMeant(parameters.get(), settings.get()));
      settings = allSettingsOf(settings);  // the caller goes on changing them
    }
    if (!settings) return E_FAIL;
    const ComPtr<ITrackCancel> tracker(cancel ? cancel : cancel_.get());
    const auto resultWith = [&](const ComPtr<IArray>& values) {
      return makeResult(kStillRunning, tool.get(), values.get(), messages.get(),
                        recordOf(process, tool.get(), values.get(), messages.get(), settings.get()));
    };
    // For a run that is waited for, both are one object. Otherwise begun goes to the caller at
    // once with the shown values, and made holds those the tool works on.
    const auto made = resultWith(parameters), begun = async ? resultWith(shown) : made;
    if (!made || !begun) return E_FAIL;
    // Attached before the start, so that messages can be read from the process while the tool
    // runs.
    if (const auto keeper = query<IMdProcessMessages>(process)) keeper->putref_Messages(messages.get());

    // Everything is captured by value and counted, as a background run outlives this call. The
    // copy of the tool is made here too, while the lambda is built on the calling thread, not when
    // it is run.
    const auto run = [tool = async ? toolToRunAlong(tool) : tool, parameters, tracker, settings, messages] {
      return runOnce(tool.get(), parameters.get(), tracker.get(), settings.get(), messages.get());
    };
    // Writes the outcome into made and the outputs into the caller's process. It returns hr
    // unchanged, so the waiting path can pass it straight on.
    const auto finish = [call = ComPtr<IMdProcess>(process), parameters, made](HRESULT hr) {
      const auto edit = query<IGeoProcessorResultEdit>(made);
      edit->put_Status(hr);
      edit->put_ReturnValue(returnValueOf(parameters.get()));
      takeOutputs(*call, parameters.get());
      return hr;
    };
    // Handed out before the tool starts, so the caller has a result even when a run he waits for
    // fails.
    RETURN_IF_FAILED(begun.copyTo(result));
    if (!async) return finish(run());
    // Caller() is captured on the calling thread and taken up by Part on the other before the tool
    // runs. The worker does not call finish itself but leaves it to becomesWhenAsked. The S_OK
    // below only says that the run was started; its outcome is read from the result.
    runAlong(tracker, [caller = Caller(), run, finish, made, begun] {
      const Caller::Part part(caller);
      const HRESULT hr = run();
      becomesWhenAsked(*begun, made, [finish, hr] { finish(hr); });
    });
    return S_OK;
  });
}

// Names that match, separated by ",".
class NameList {
 public:
  // Both pointers are borrowed, so a list must not outlive the call that made it.
  NameList(IGPUtilities* utilities, const wchar_t* pattern) : utilities_(utilities), pattern_(pattern) {}
  void add(const String& name) {
    // Whatever is not S_OK leaves the name out, a failed comparison as well as a plain mismatch.
    if (name.IsEmpty() || utilities_->MatchesWildCard(pattern_, name) != S_OK) return;
    if (!names_.IsEmpty()) names_ += L',';
    names_ += name;
  }
  HRESULT answer(BSTR* out) const { return answerText(names_.view(), out); }

 private:
  IGPUtilities* utilities_;
  const wchar_t* pattern_;
  String names_;
};

// Tools as "Name_alias", the form that finds them whatever else is installed.
void addTools(NameList& list, IGPToolbox* toolbox) {
  // The pattern is held against the whole form: a tool Clip with alias edit is listed as
  // Clip_edit, which "Clip*" matches and "Clip" does not. Without an alias it is plain Clip.
  ComPtr<IEnumGPTool> tools;
  BString alias;
  toolbox->get_Alias(alias.out());
  if (FAILED(toolbox->get_Tools(tools.out())) || !tools) return;
  // A toolbox that breaks off hides no tools of the others.
  for (ComPtr<IGPTool> tool; tools->Next(tool.out()) == S_OK && tool;) {
    BString name;
    tool->get_Name(name.out());
    list.add(alias.IsEmpty() ? String(name.c_str()) : String(name.c_str()) + L"_" + alias.c_str());
  }
}

HRESULT GeoProcessor::ListTools(const wchar_t* pattern, BSTR* names) {
  NameList list(utilities_.get(), pattern);
  // Files first, then libraries, as FindTool searches them; the preferred toolbox does not change
  // the order here.
  for (const auto& toolbox : toolboxes_) addTools(list, toolbox.get());
  for (const auto& factory : factories()) addTools(list, toolboxOf(factory.get()).get());
  return list.answer(names);
}

HRESULT GeoProcessor::ListEnvironments(const wchar_t* pattern, BSTR* names) {
  NameList list(utilities_.get(), pattern);
  ComPtr<IArray> settings;
  // Failing to get the settings fails the call, while a single setting that cannot tell its name
  // is merely skipped.
  RETURN_IF_FAILED(environments_->GetEnvironments(settings.out()));
  for (const auto& setting : elementsOf<IGPEnvironment>(settings)) {
    BString name;
    if (setting && SUCCEEDED(setting->get_Name(name.out()))) list.add(name.c_str());
  }
  return list.answer(names);
}

HRESULT GeoProcessor::ListToolboxes(const wchar_t* pattern, BSTR* names) {
  NameList list(utilities_.get(), pattern);
  const auto add = [&](IGPToolbox* toolbox) {
    BString name, alias;
    toolbox->get_Name(name.out()), toolbox->get_Alias(alias.out());
    // A toolbox Editing with alias edit is listed as Editing(edit), and the pattern must match
    // that whole form.
    list.add(alias.IsEmpty() ? String(name.c_str()) : String(name.c_str()) + L"(" + alias.c_str() + L")");
  };
  for (const auto& toolbox : toolboxes_) add(toolbox.get());
  for (const auto& factory : factories()) add(toolboxOf(factory.get()).get());
  return list.answer(names);
}

// The scripts of a thread share one geoprocessor; the first who asks owns it.
class SharedGeoProcessor final : public Object<IGeoprocessorFactory> {
 public:
  HRESULT GetGeoprocessor(IGeoProcessorImpl** geoprocessor) override {
    // Declared before the lock and so destroyed after it: the old geoprocessor is let go when the
    // mutex is free again, and whatever its release sets off cannot block on it.
    ComPtr<IGeoProcessorImpl> left;  // by a thread that has ended: its settings may be another client's
    const std::lock_guard lock(mutex());
    OfThread& mine = shared()[std::this_thread::get_id()];
    // The system may give the id of an ended thread to a new one, so the id alone does not prove
    // whose entry this is. If the number kept beside it differs from ownThread(), the entry is
    // emptied and marked as this thread's, and a geoprocessor is made below.
    if (mine.thread != ownThread()) left = std::exchange(mine, {ownThread(), nullptr}).geoprocessor;
    const bool first = !mine.geoprocessor;
    if (first)
      mine.geoprocessor = create<IGeoProcessorImpl>(CLSID_GeoProcessor), owner_ = std::this_thread::get_id();
    RETURN_IF_FAILED(mine.geoprocessor.copyTo(geoprocessor));
    // S_FALSE tells the caller that he is the first of this thread and has a new geoprocessor;
    // later ones get S_OK and the same object.
    return first ? S_FALSE : S_OK;
  }
  HRESULT Shutdown() override {
    const std::lock_guard lock(mutex());
    // Only the entry of the owner goes; those of other threads stay. Erasing an id that has no
    // entry does nothing, so a second call is harmless.
    return shared().erase(owner_), S_OK;
  }

 private:
  struct OfThread {
    std::uint64_t thread = 0;
    ComPtr<IGeoProcessorImpl> geoprocessor;
  };

  // Static, as is the map, so that every factory object reaches the same geoprocessors; owner_
  // alone belongs to the single factory. Being local to the functions, they are made at first use
  // and do not depend on the order in which statics are initialised.
  static std::mutex& mutex() {
    static std::mutex instance;
    return instance;
  }
  static std::map<std::thread::id, OfThread>& shared() {
    static std::map<std::thread::id, OfThread> instance;
    return instance;
  }

  std::thread::id owner_;  // also when it ends elsewhere
};

// Initialising these two constants is what registers the classes. SharedGeoProcessor creates its
// geoprocessors through the class id and so depends on the first.
const ClassRegistration geoprocessorClass =
    registerClass<GeoProcessor>(CLSID_GeoProcessor, L"qiro.GeoProcessor");
const ClassRegistration sharedClass =
    registerClass<SharedGeoProcessor>(CLSID_SharedGeoProcessor, L"qiro.SharedGeoProcessor");

}  // namespace
}  // namespace qiro
