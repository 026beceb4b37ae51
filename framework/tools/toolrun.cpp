/*
 * Runs a tool with its parameters, or only tests them. runTool, runOnce and runWithValues all end
 * in run, which sets up the settings, binds the values, validates them and calls execute; that
 * calls the tool, judges its result and finishes the outputs. Much is done by objects that last
 * for a scope and are undone in reverse order, so moving a declaration changes what happens.
 * Failures come back as HRESULTs, also those that were thrown, and are explained in the caller's
 * messages. validateForRun prepares the values in a similar way and stops after Validate.
 */
#include "framework/tools/toolrun.h"
#include "framework/tools/workingpackage.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <optional>

#include "framework/environment/setvalues.h"
#include "framework/messages/runningmessages.h"
#include "framework/parameters/givenoutputs.h"
#include "framework/tools/clientrun.h"
#include "framework/tools/functiontool.h"
#include "framework/tools/runningsettings.h"
#include "framework/utilities/catalog.h"
#include "framework/utilities/meantvalue.h"
#include "framework/utilities/namedlayers.h"
#include "framework/utilities/selectionmessages.h"
#include "platform/carto/layerwords.h"
#include "platform/carto/mapoftools.h"
#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/errorinfo.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/changedtables.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/keptworkspaces.h"
#include "platform/geodatabase/requestplaces.h"
#include "platform/geometry/chosentransformations.h"
#include "platform/gp/arguments.h"
#include "platform/gp/descriptions.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/result.h"
#include "platform/gp/toolbox.h"
#include "platform/gp/utilities.h"
#include "platform/gp/valuetext.h"
#include "platform/os/files.h"
#include "platform/text/errortext.h"
#include "platform/text/filesystempath.h"
#include "platform/text/told.h"
#include "qiro/copying/transactions.h"
#include "qiro/scripting/objectvalues.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "qiro/toolbase/helpedoutputs.h"
#include "qiro/toolbase/namingrun.h"
#include "qiro/toolbase/replacedoutputs.h"
#include "qiro/toolbase/servicestatus.h"

namespace qiro {
namespace {

// Numbers for AddMessageArgs. Callers pass only the number and its arguments, without a text, so
// another number tells the user something else.
enum Code : std::int32_t {
  kFailedSilently = 582,
  kNoText = 620,
  kInvalidParameters = 622,
  kUnusableObject = 623,
  kTooManyValues = 857
};

// The display name, or the plain name where there is no display name. The result of the second
// call is not looked at, so the label may be empty.
String labelOf(IGPTool* tool) {
  BString label;
  if (FAILED(tool->get_DisplayName(label.out())) || label.IsEmpty()) tool->get_Name(label.out());
  return label.c_str();
}

// Makes the value for one argument. An object has to be one that the parameter's type can use;
// anything else is turned into text, and the parameter reads that. Text that it cannot read is
// kept as a plain string without an error here, so that validation gets to see what was given.
HRESULT valueFor(IGPParameter* parameter, const Variant& given, IGPMessages* messages,
                 ComPtr<IGPValue>& value) {
  const auto refuse = [&](std::int32_t code) {
    BString name;
    parameter->get_Name(name.out());
    GPFunctionBase::AddMessageArgs(qiroGPMessageTypeError, code, messages, name);
    return E_INVALIDARG;
  };
  ComPtr<IGPDataType> type;
  RETURN_IF_FAILED(parameter->get_DataType(type.out()));
  // An object that stands for no value must not pass for an empty one.
  if (given.isObject())
    return (value = valueOfObject(given.object(), type.get())) ? S_OK : refuse(kUnusableObject);
  Variant converted;
  // VARIANT_ALPHABOOL makes a boolean "True" or "False"; without it the text would be "-1" or "0".
  if (FAILED(VariantChangeType(&converted, &given, VARIANT_ALPHABOOL, VT_BSTR))) return refuse(kNoText);
  const String text = converted.text();
  // Compared with S_OK and not tested with SUCCEEDED: S_FALSE, or success without a value, also
  // goes on to the plain string.
  if (valueOfText(parameter, text, value.out()) == S_OK && value) return S_OK;
  const auto plain = create<IGPString>(CLSID_GPString);
  if (!plain) return E_FAIL;
  RETURN_IF_FAILED(plain->put_Value(text));
  value = query<IGPValue>(plain);
  return S_OK;
}

// Lets the tool test its values. Severity 2 is an error: below that, what was found is dropped and
// not passed on. From 2 on, a heading with the tool's label comes first, then each finding that
// has a text, warnings among them, and the answer is E_INVALIDARG.
HRESULT validate(IGPTool* tool, IArray* parameters, IGPEnvironmentManager* environments,
                 IGPMessages* messages) {
  ComPtr<IGPMessages> found;
  RETURN_IF_FAILED(tool->Validate(parameters, VARIANT_TRUE, environments, found.out()));
  if (told(found, &IGPMessages::get_MaxSeverity) < 2) return S_OK;
  GPFunctionBase::AddMessageArgs(qiroGPMessageTypeError, kInvalidParameters, messages, labelOf(tool));
  return answer([&] {
    for (const ComPtr<IGPMessage>& message : elementsOf(found)) {
      BString text;
      // Entries that are missing or have no text would only add empty lines below the heading.
      if (message && SUCCEEDED(message->get_Description(text.out())) && !text.IsEmpty())
        check(messages->Add(message.get()));
    }
    return E_INVALIDARG;
  });
}

// A tool may have said itself that it was cancelled.
void tellOfCancel(IGPTool* tool, IGPMessages* messages) {
  // With no messages the index is -1; if that fails, the code stays 0 and the message is added.
  // Looking at the last code also stops repetition: execute and run both call this for one
  // cancelled run, and what tellOfChanges adds in between carries E_ABORT too.
  std::int32_t count = 0, code = 0;
  ComPtr<IGPMessage> last;
  messages->get_Count(&count);
  if (SUCCEEDED(messages->get_Message(count - 1, last.out())) && last) last->get_ErrorCode(&code);
  if (code != E_ABORT) messages->AddError(E_ABORT, String::formatted(L"%s was cancelled.", labelOf(tool)));
}

// Who runs the tool again has to know: he would have the rows twice.
void tellOfChanges(const ChangedTables& changed, HRESULT hr, IGPMessages* messages) {
  // Joins the names as a sentence does: one gives 'a', two give 'a' and 'b', three give 'a', 'b'
  // and 'c'. With no names nothing is said.
  const std::vector<std::wstring> names = changed.names();
  std::wstring all;
  for (std::size_t i = 0; i < names.size(); ++i)
    all += (i == 0 ? L"'" : i + 1 == names.size() ? L" and '" : L", '") + names[i] + L"'";
  if (!all.empty()) messages->AddError(hr, (L"What has been changed in " + all + L" stays.").c_str());
}

// Adds an error only while the messages hold none, so it can be called again for the same failure:
// run does so after execute. The pending error text is preferred, and the general message stands
// in where there is none.
void explainFailure(HRESULT hr, IGPMessages* messages) {
  if (told(messages, &IGPMessages::get_MaxSeverity) == 2) return;
  const String text = takeErrorText();
  if (text.IsEmpty()) {
    GPFunctionBase::AddMessageArgs(qiroGPMessageTypeError, kFailedSilently, messages);
  } else {
    messages->AddError(hr, text);
  }
}

// Texts in values are meant relative to the run's workspace.
class WorkspaceOfRun {
 public:
  // Remembers the current workspace and sets that of the run. Without environments, or with an
  // empty workspace in them, the current one stays in force; the destructor puts back the
  // remembered one in either case.
  explicit WorkspaceOfRun(IGPEnvironmentManager* environments) {
    if (!utilities_) return;
    utilities_->get_CurrentWorkspace(before_.out());
    const String workspace = environments ? GPFunctionBase::GetCurrentWorkspace(environments) : String();
    if (!workspace.IsEmpty()) utilities_->put_CurrentWorkspace(workspace);
  }
  ~WorkspaceOfRun() {
    if (utilities_) utilities_->put_CurrentWorkspace(before_);
  }
  // A copy would put the earlier workspace back when it ends, while the run still goes on.
  WorkspaceOfRun(const WorkspaceOfRun&) = delete;
  WorkspaceOfRun& operator=(const WorkspaceOfRun&) = delete;

 private:
  ComPtr<IGPUtilities> utilities_ = create<IGPUtilities>(CLSID_GPUtilities);
  BString before_;
};

// Gets fresh parameters from the tool and binds the values to them. The count is tested before
// anything is bound: a tool with four arguments takes three values, but five are refused.
HRESULT fillParameters(IGPTool* tool, std::span<const Variant> values, IGPMessages* messages,
                       ComPtr<IArray>& parameters) {
  RETURN_IF_FAILED(tool->get_ParameterInfo(parameters.out()));
  const std::int32_t expected = argumentCountOf(parameters.get());
  if (std::ssize(values) > expected) {
    GPFunctionBase::AddMessageArgs(qiroGPMessageTypeError, kTooManyValues, messages, 0, expected);
    return E_INVALIDARG;
  }
  return bindArguments(parameters.get(), values, [&](const Argument& argument, ComPtr<IGPValue>& value) {
    // An argument that was left out is no error. It gets S_FALSE and no value, and valueFor, which
    // might refuse it, is not asked.
    if (isLeftOut(argument.given)) return S_FALSE;
    return valueFor(argument.parameter.get(), argument.given, messages, value);
  });
}

// What a run finds around it, from the binding of its values to its end.
struct Surroundings {
  Surroundings(IGPEnvironmentManager* environments, IGPMessages* messages)
      : workspace(environments), settings(environments), running(messages) {}
  // Members are made in this order and undone in reverse, whatever order the constructor lists
  // them in. The workspace is therefore set before the settings and messages are in place, and put
  // back after they are gone.
  KeptWorkspaces kept;
  WorkspaceOfRun workspace;
  RunningSettings settings;
  RunningMessages running;
  // Filled by takeTransformations once the rest stands, and so the first to be undone. It stays
  // empty when there are no settings to read the names from.
  std::optional<ChosenTransformations> transformations;
};

// Empty for the tools of the installation.
String folderOf(IGPTool* tool) {
  // The path of the toolbox without its last part: "C:/data/Roads.tbx" gives "C:/data".
  const String path = told(told(tool, &IGPTool::get_Toolbox), &IGPToolbox::get_PathName);
  return path.IsEmpty() ? String() : String(FileSystemPath(path).GetPath());
}

// A tool of a toolbox file finds what lies beside that as "%packageWorkspace%".
ComPtr<IGPEnvironmentManager> settingsFor(const WorkingPackage& own, IGPEnvironmentManager* environments) {
  // Without a place there is nothing to name, and the caller's manager comes back as it is, null
  // included. What uses the settings later has to expect that.
  if (own.place.IsEmpty()) return ComPtr<IGPEnvironmentManager>(environments);
  const auto settings = settingsWithin(environments, nullptr);
  ComPtr<IGPEnvironment> package;
  check(settings->FindEnvironment(GPEnvConstants::c_packageWorkspace, package.out()));
  check(settings->SetEnvironmentValue(package.get(), Variant(own.place)));
  return settings;
}

// "%packageWorkspace%" in what a caller gives is his own package, and not that of the tool.
void takeInCallersPackage(IArray* parameters, IGPEnvironmentManager* callers) {
  if (!callers) return;
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPValue> value;
    // Only what has been set can come from the caller. The tool's own defaults keep the text,
    // which there means the tool's package.
    if (!told(parameter, &IGPParameter::get_Altered)) continue;
    check(GPFunctionBase::UnpackGPValue(parameter.get(), value.out()));
    // With the caller's package at "C:/mine", "%packageWorkspace%/roads.shp" becomes
    // "C:/mine/roads.shp". This takes the caller's settings, as in those of the run the same word
    // already names the tool's package.
    if (value && textOf(value.get()).FindNoCase(L"%packageWorkspace%") >= 0)
      check(GPFunctionBase::PackGPValue(meantValue(parameter.get(), value.get(), callers).get(),
                                        parameter.get()));
  }
}

void takeTransformations(Surroundings& surroundings, IGPEnvironmentManager* environments) {
  if (!environments) return;
  const String names =
      GPFunctionBase::GetStringEnv(environments, GPEnvConstants::c_geographicTransformations);
  surroundings.transformations.emplace(transformationsNamed(names.view()));
}

HRESULT prepare(IGPTool* tool, IArray* parameters, IGPEnvironmentManager* environments,
                IGPMessages* messages) {
  // Comes before validation, so that the tool tests the values it will run with and not the texts
  // as they were given.
  RETURN_IF_FAILED(takeAsMeant(parameters, environments));
  {
    // Lasts for the validation alone; the braces end it before the rows of cursors are kept.
    const NamingRun naming;
    RETURN_IF_FAILED(validate(tool, parameters, environments, messages));
  }
  return keepRowsOfCursors();
}

// A tool may end well without an output that it has named: who goes on with that has to know.
void tellOfMissingOutputs(IArray* parameters, IGPMessages* messages) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPValue> value;
    VARIANT_BOOL exists = VARIANT_TRUE;
    // Passed over are inputs, disabled parameters and derived outputs, which the caller does not
    // name himself.
    if (!isOutput(parameter.get()) || !told(parameter, &IGPParameter::get_Enabled) ||
        told(parameter, &IGPParameter::get_ParameterType) == qiroGPParameterTypeDerived)
      continue;
    GPFunctionBase::UnpackGPValue(parameter.get(), value.out());
    // Only a filled data element names a place that can be looked up; addresses are left out.
    if (!query<IDataElement>(value) || !isFilled(value.get()) || isAddress(textOf(value.get()))) continue;
    // Only a warning: execute has judged the severity by now, and the run still counts as a
    // success. If Exists itself fails, nothing is said.
    if (SUCCEEDED(utilities->Exists(value.get(), &exists)) && !exists)
      messages->AddWarning(String::formatted(L"The tool has not made '%s': there is nothing at '%s'.",
                                             nameOf(parameter.get()), textOf(value.get())));
  }
}

// Clients get what lies there when the tool has ended. Scratch places are the request's own.
void holdForRequest(IArray* parameters, IGPEnvironmentManager* environments) {
  // Nothing to do unless places are held for a request. The settings are needed too, as they tell
  // the scratch places and the workspace that paths are relative to.
  if (!RequestPlaces::areHeld() || !environments) return;
  const auto isScratch = [&](const String& path) {
    return std::ranges::any_of(std::array{GPEnvConstants::c_scratchFolder, GPEnvConstants::c_scratchGDB},
                               [&](const wchar_t* name) {
                                 const String place = GPFunctionBase::GetStringEnv(environments, name);
                                 // The slash keeps neighbours apart: with "C:/scratch" as the
                                 // place, "C:/scratch/a.shp" is scratch, but "C:/scratch2/a.shp"
                                 // is not.
                                 return !place.IsEmpty() && path.StartsWith((place + L"/").view());
                               });
  };
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPValue> value;
    if (!isOutput(parameter.get())) continue;
    check(GPFunctionBase::UnpackGPValue(parameter.get(), value.out()));
    // An output that is not a data element gets an empty path here and is passed over below.
    const String path = query<IDataElement>(value) ? textOf(value.get()) : String();
    if (!path.IsEmpty() && !isAddress(path) && !isScratch(path))
      RequestPlaces::hold(Place::at(path, GPFunctionBase::GetCurrentWorkspace(environments)));
  }
}

// What was told of the outputs before the run is no description of what is there now. Other programs find a file only by
// the letters that it has: who has asked for "ROADS.SHP" gets "ROADS.shp".
void describeAnew(IArray* parameters) {
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPValue> value;
    if (!isOutput(parameter.get())) continue;
    GPFunctionBase::UnpackGPValue(parameter.get(), value.out());
    const auto element = query<IDataElement>(value);
    if (!element) continue;
    // Marks the description as incomplete, so that it is not taken for one of the data as it is
    // now.
    element->put_FullPropsRetrieved(VARIANT_FALSE);
    const String path = textOf(value.get()), made = fromUtf8(toSystemPath(path.view()).string()).c_str();
    // True only if the two differ in nothing but case: "C:/d/ROADS.SHP" and "C:/d/ROADS.shp" do,
    // while a path in another folder is left alone.
    const bool hasOtherLetters = made != path && made.CompareNoCase(path) == 0;
    if (hasOtherLetters && Place::at(path, L"", DataKind::file).isInFolder()) element->put_CatalogPath(made);
  }
}

// Who serves a tool hears how far it is.
class ReportedProgress {
 public:
  // Keeps `reports_` only if there is a listener and BeginReports answered exactly S_OK. The
  // destructor relies on this: it calls EndReports only for reports that have begun.
  ReportedProgress(ITrackCancel* cancel, IGPEnvironmentManager* environments)
      : reports_(query<IReportsProgress>(cancel)) {
    if (!reports_) return;
    const ServiceStatus status(environments);
    if (!status.listener() || reports_->BeginReports(status.listener()) != S_OK) reports_.reset();
  }
  ~ReportedProgress() {
    if (reports_) reports_->EndReports();
  }
  ReportedProgress(const ReportedProgress&) = delete;
  ReportedProgress& operator=(const ReportedProgress&) = delete;

 private:
  ComPtr<IReportsProgress> reports_;
};

// They ask for themselves what they may.
bool runsOthers(IGPTool* tool) {
  return query<IGPModelTool>(tool) || query<IGPScriptTool>(tool) || query<IGPTask>(tool);
}

// Runs the tool between preparations and tidying up. After the call `hr` is corrected step by
// step, since a tool may return success though it was stopped, reported an error or left edits
// open. Failures do not return early: the outputs are finished and the layers let go in each case,
// and only then is the outcome told.
HRESULT execute(IGPTool* tool, IArray* parameters, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                IGPMessages* messages) {
  const auto start = std::chrono::steady_clock::now();
  messages->AddMessage(String::formatted(L"Running %s...", labelOf(tool)));
  // Asked before `changed` is made, so that the answer is about a run around this one. A tool that
  // runs within another one leaves the map's names to the outer run.
  const bool isOfProgram = !ChangedTables::isOn() && MapOfTools::ofApplication();
  const std::vector<Known> known = isOfProgram ? newestKnown() : std::vector<Known>();
  const ChangedTables changed;  // before `replaced`, which tells it of the outputs that it keeps
  ReplacedOutputs replaced(GPFunctionBase::GetOverwriteOutputs(environments) != VARIANT_FALSE);
  const HelpedOutputs helped(parameters);  // before anybody opens an output
  tellOfSelections(parameters, messages);
  const ReportedProgress reported(cancel, environments);  // before the tool, which is all that it reports
  SetErrorInfo(0, nullptr);                               // what is pending now is not about this tool
  const RunningTracker running(cancel);                   // before all that may wait for others
  // A failure here, thrown or not, keeps the tool from being called, but all the tidying below
  // still takes place.
  HRESULT hr = answer([&] { holdForRequest(parameters, environments); });
  if (SUCCEEDED(hr)) hr = tool->Execute(parameters, cancel, environments, messages);
  if (FAILED(hr)) RunningTracker::noteStop();               // what begins now tidies up
  if (SUCCEEDED(hr) && running.hasStopped()) hr = E_ABORT;  // who was not told to end has done all
  // The severity is that of all the messages, not just the tool's: an error that was there before
  // the call makes the run fail as well. Callers should hand over messages without errors.
  if (SUCCEEDED(hr) && told(messages, &IGPMessages::get_MaxSeverity) == 2)
    hr = E_FAIL;  // whoever reports an error has failed
  // Null for tools that are not made from a function; those have no edits to look after here.
  auto* const ended = dynamic_cast<FunctionTool*>(tool);
  if (SUCCEEDED(hr) && ended && ended->hasOpenEdits())
    hr = reportError(E_FAIL, L"The tool has not ended its edits, and they were undone.");
  // Gets the result with all corrections made, and may change it. From here on `hr` is final, and
  // the tests below rely on that. The edits are ended after it, whether the tool failed or not.
  hr = replaced.finish(hr, messages);
  if (ended) ended->endEdits();
  SUCCEEDED(hr) ? forgetSelectionsOfOutputs(parameters) : tellOfReplacedData(parameters, messages);
  if (SUCCEEDED(hr)) tellOfMissingOutputs(parameters, messages);
  // Also after a failure, as the tool may have changed outputs before it stopped. It follows the
  // search for missing outputs because it can change the path in a value.
  describeAnew(parameters);
  if (isOfProgram) leaveNamesToMap(known, parameters);
  letGoOfLayers();

  const std::chrono::duration<double> taken = std::chrono::steady_clock::now() - start;
  if (hr == E_ABORT) {
    tellOfCancel(tool, messages);
  } else if (FAILED(hr)) {
    explainFailure(hr, messages);
  } else {
    messages->AddMessage(
        String::formatted(L"%s succeeded after %.2f seconds.", labelOf(tool), taken.count()));
  }
  // Must follow explainFailure: this adds an error, and explainFailure says nothing once there is
  // one, so the cause would be lost.
  if (FAILED(hr)) tellOfChanges(changed, hr, messages);
  return hr;
}

// `bind` puts the values into the parameters, where they do not have them yet.
template <class Bind>
HRESULT run(IGPTool* tool, const ComPtr<IArray>& parameters, ITrackCancel* cancel,
            IGPEnvironmentManager* environments, IGPMessages* messages, const Bind& bind) {
  // All the scopes lie inside this call. When something in it fails or throws, they are undone
  // first, and the failure is explained below, after the surroundings have ended.
  const HRESULT ended = answer([&] {
    const String folder = folderOf(tool);
    // A tool of the installation has no folder and gets an empty package, so settingsFor hands
    // back the caller's settings.
    const auto own = folder.IsEmpty() ? WorkingPackage() : workingPackage(folder, environments);
    const auto settings = settingsFor(own, environments);
    Surroundings surroundings(settings.get(), messages);  // behind the settings, which name its workspace
    takeTransformations(surroundings, settings.get());
    Descriptions question;     // before the values: who reads them describes data
    // For runWithValues `parameters` is filled only here, so nothing above this line may read it.
    RETURN_IF_FAILED(bind());  // in the surroundings: texts mean that workspace
    const WithinPackage package(folder, own.place);
    // Each of these finds the values as the one before leaves them.
    const ValuesInWorkingPackage values(parameters.get(), WithinPackage::folder(), settings.get());
    const ModelVariables variables(parameters.get());
    // Has to come before `prepare`, which reads the values with the settings of the tool.
    if (!folder.IsEmpty()) takeInCallersPackage(parameters.get(), environments);
    ClientRun client(tool, parameters.get(), settings.get());
    const auto allowed = settingsForHandedOn(parameters.get(), settings);
    RETURN_IF_FAILED(prepare(tool, parameters.get(), allowed.get(), messages));
    question.pause();
    // Validation uses `allowed` for each tool. For the run itself, models, scripts and tasks get
    // the full settings, to pass on to what they run.
    const auto& meant = runsOthers(tool) ? settings : allowed;
    const HRESULT hr = execute(tool, parameters.get(), cancel, meant.get(), messages);
    // Told only of success: a failed run, an early return or an exception leaves `client` without
    // this call.
    if (SUCCEEDED(hr)) client.succeeded();
    return hr;
  });
  if (ended == E_ABORT) tellOfCancel(tool, messages);
  if (FAILED(ended) && ended != E_ABORT)
    explainFailure(ended, messages);  // also what has failed around the tool's own work
  return ended;
}

// A task tests the values as the framework does, before its tool, which may have tests of its own.
HRESULT addTestOfTask(IArray* parameters, IGPEnvironmentManager* environments, IGPMessages* messages) {
  // The framework's findings go into a list of their own, so that they can be compared with the
  // tool's before any is replaced.
  ComPtr<IGPMessages> ofTask;
  RETURN_IF_FAILED(create<IGPUtilities>(CLSID_GPUtilities)
                       ->InternalValidate(parameters, parameters, VARIANT_FALSE, VARIANT_TRUE, environments,
                                          ofTask.out()));
  // Both lists are read by the index of the parameter. If the framework finds an error at 2 where
  // the tool has none, its message takes that place; if both have errors, the tool's stays.
  // Without messages there is nothing to merge.
  for (std::int32_t i = 0; messages && i < countOf(parameters); ++i) {
    const auto found = told(ofTask, &IGPMessages::get_Message, i);
    if (told(found, &IGPMessage::IsError) &&
        !told(told(messages, &IGPMessages::get_Message, i), &IGPMessage::IsError))
      RETURN_IF_FAILED(messages->Replace(i, found.get()));
  }
  return S_OK;
}

}  // namespace

HRESULT runTool(IGPTool* tool, IArray* parameters, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                IGPMessages* messages) {
  // Differs from runOnce by these two objects. They are made before any value is resolved, and
  // they last until the run has ended and told its outcome.
  const GivenValues given(parameters, GivenValues::Of::inputs);
  const GivenOutputs outputs(parameters);
  return runOnce(tool, parameters, cancel, environments, messages);
}

HRESULT runOnce(IGPTool* tool, IArray* parameters, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                IGPMessages* messages) {
  // These three are needed throughout the run. `cancel` and `environments` are passed on without a
  // test.
  if (!tool || !parameters || !messages) return E_POINTER;
  // The parameters already hold their values, so there is nothing to bind.
  return run(tool, ComPtr<IArray>(parameters), cancel, environments, messages, [] { return S_OK; });
}

HRESULT runWithValues(IGPTool* tool, std::span<const Variant> values, ITrackCancel* cancel,
                      IGPEnvironmentManager* environments, IGPMessages* messages,
                      ComPtr<IArray>& parameters) {
  // The same variable goes to `run` by reference and into the lambda: what fillParameters puts
  // there is what the run goes on with, and what the caller finds afterwards. `tool` and
  // `messages` must not be null.
  return run(tool, parameters, cancel, environments, messages,
             [&] { return fillParameters(tool, values, messages, parameters); });
}

// Tests a tool's values without running it and hands back both the parameters and the findings.
// For a task with a process, it is that process's tool that is tested, with the parameters and
// settings of the process.
HRESULT validateForRun(IGPTool* tool, ComPtr<IArray>& parameters, ComPtr<IGPMessages>& messages) {
  return answer([&] {
    ComPtr<IGPTool> runs(tool);
    ComPtr<IMdProcess> preset;
    ComPtr<IGPEnvironmentManager> own;
    ComPtr<IGeoProcessorImpl> session;
    if (const auto task = query<IGPTask>(tool)) check(task->get_Process(preset.out()));
    // The values are changed below; in a clone that leaves the task's own process as it was.
    if (preset) preset = cloneOf(preset);  // its tool completes the values, as in a run
    if (preset) check(preset->get_Tool(runs.out())), check(preset->get_EnvironmentManager(own.out()));
    // The process may have given no tool. The exception ends up as the result of `answer`.
    if (!runs) throw E_FAIL;
    check(preset ? preset->get_Parameters(parameters.out()) : tool->get_ParameterInfo(parameters.out()));
    check(create<IGeoprocessorFactory>(CLSID_SharedGeoProcessor)->GetGeoprocessor(session.out()));
    const auto environments = told(session, &IGeoProcessorImpl::get_EnvironmentManager);
    // The process's own settings are laid over those of the session, and the package is named on
    // top. The folder comes from `tool`, the task itself, and not from the tool that it runs.
    const auto settings = settingsFor({folderOf(tool)}, settingsWithin(environments.get(), own.get()).get());
    const WorkspaceOfRun workspace(settings.get());
    const GivenValues given(parameters.get(), GivenValues::Of::all);
    // As in `prepare`, the values are resolved before Validate sees them.
    check(takeAsMeant(parameters.get(), settings.get()));
    const auto allowed = settingsForHandedOn(parameters.get(), settings);
    check(runs->Validate(parameters.get(), VARIANT_TRUE, allowed.get(), messages.out()));
    // Comes last, since it replaces entries in the messages that Validate has made.
    return preset ? addTestOfTask(parameters.get(), allowed.get(), messages.get()) : S_OK;
  });
}

}  // namespace qiro
