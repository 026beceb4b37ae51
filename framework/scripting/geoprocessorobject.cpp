// The geoprocessor as scripts see it: "gp.workspace = …", "gp.Buffer_analysis(…)", "gp.GetMessages()".
//
// Names are the object's own members first (those in the table below), then environment settings, then
// tools. A name keeps the number that it was given while the object lives.
#include "framework/scripting/scriptmembers.h"
#include "framework/scripting/scriptresult.h"
#include "framework/tools/runningsettings.h"
#include "platform/com/answer.h"
#include "platform/com/classid.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/keptworkspaces.h"
#include "platform/gp/scripting.h"
#include "platform/gp/scriptobject.h"
#include "platform/text/errortext.h"
#include "platform/text/stringarray.h"
#include "qiro/scripting/describedata.h"
#include "qiro/scripting/listofscript.h"

namespace qiro {
namespace {

// An argument that is left out reads as empty text, since the preset stays when nothing is taken.
const wchar_t* textAt(members::Arguments& arguments, std::size_t index) {
  const wchar_t* text = L"";
  members::take(arguments, index, text);
  return text;
}
// The caller chooses what stands for an argument that is left out, so a default can differ from 0,
// as the 100 and the 1 of SetProgressor do.
std::int32_t numberAt(const members::Arguments& arguments, std::size_t index, std::int32_t missing) {
  return members::converted(arguments, index, VT_I4, &VARIANT::lVal, missing);
}

using members::Arguments;
using members::member;
using members::property;
using Script = GpScriptBase;

// A message of the catalogue is known by its number or its key, and comes behind its type.
bool hasNumber(const Arguments& arguments) { return arguments.size() > 1 && arguments[1].isNumber(); }
// The number is cast as it comes, without a check of its range; without one the message is
// informative.
qiroGPMessageType typeOf(const Arguments& arguments) {
  return static_cast<qiroGPMessageType>(numberAt(arguments, 0, qiroGPMessageTypeInformative));
}

// Adds the function to the description, which can be handed out without it: members::all() copies
// the base part alone.
struct Member : members::Description {
  members::Call call;
};

// The place in this table makes the number of a member: AddMessage, at index 0, is 1, and
// AddWarning is 2. "takes" is null for a property and an empty text for a method without
// arguments, which usageOf shows as "MessageCount" and "ClearMessages()". Names count too: those
// that start with "List" keep the workspace open between calls, and CalledTools::isTool denies
// every name found here.
constexpr Member kMembers[] = {
    // Messages
    {{L"AddMessage", L"text", L"Adds a message to those of the tool that runs the script."},
     [](Script& s, Arguments& a, VARIANT*) { return s.AddMessage(textAt(a, 0), 0); }},
    {{L"AddWarning", L"text", L"Adds a warning."},
     [](Script& s, Arguments& a, VARIANT*) { return s.AddWarning(textAt(a, 0), 0); }},
    {{L"AddError", L"text", L"Adds an error: the tool counts as failed."},
     [](Script& s, Arguments& a, VARIANT*) { return s.AddError(textAt(a, 0), 0); }},
    {{L"AddMessage1Args", L"type, message, value",
      L"Adds a message of the catalogue, by its number or its key, with a value in it. The type is 0, for a warning 50, for an error 100."},
     [](Script& s, Arguments& a, VARIANT*) {
       // Two overloads stand behind one name: (50, 12, "x") goes by the number 12, (50, "key",
       // "x") by the key. Both read the value as text, and one that is left out is empty.
       return hasNumber(a) ? s.AddMessage1Args(typeOf(a), numberAt(a, 1, 0), textAt(a, 2))
                           : s.AddMessage1Args(typeOf(a), textAt(a, 1), textAt(a, 2));
     }},
    {{L"AddMessage2Args", L"type, message, first, second", L"The same with two values."},
     [](Script& s, Arguments& a, VARIANT*) {
       // The choice depends on the second argument alone; the two values behind it are texts
       // either way.
       return hasNumber(a) ? s.AddMessage2Args(typeOf(a), numberAt(a, 1, 0), textAt(a, 2), textAt(a, 3))
                           : s.AddMessage2Args(typeOf(a), textAt(a, 1), textAt(a, 2), textAt(a, 3));
     }},
    {{L"AddReturnMessage", L"index", L"Adds a message of the last run."}, member<&Script::AddReturnMessage>},
    {{L"GetMessages", L"[severity]",
      L"The messages of the last run as text: all, with 1 its warnings, with 2 its errors."},
     member<&Script::GetMessages>},
    {{L"GetMessage", L"index", L"One of them; the first is 0."}, member<&Script::GetMessage>},
    {{L"GetSeverity", L"index", L"Its severity, 0 to 2."}, member<&Script::GetSeverity>},
    {{L"GetReturnCode", L"index", L"Its number."}, member<&Script::GetReturnCode>},
    {{L"MessageCount", nullptr, L"How many messages the last run has left."},
     member<&Script::get_MessageCount>},
    {{L"MaxSeverity", nullptr, L"The highest severity of the last run."}, member<&Script::get_MaxSeverity>},
    {{L"ClearMessages", L"", L"Forgets them."}, member<&Script::ClearMessages>},
    {{L"GetLastErrorText", L"", L"What was wrong with the last name that was asked for."},
     [](Script& s, Arguments&, VARIANT* result) { return Variant(s.GetLastErrorText()).copyTo(result); }},
    // Settings
    {{L"ClearEnvironment", L"setting", L"Sets a setting back to what it is at first."},
     [](Script& s, Arguments& a, VARIANT*) { return s.ClearProperty(textAt(a, 0)); }},
    {{L"ResetEnvironments", L"", L"Sets all of them back, after LoadSettings to those of its file."},
     member<&Script::ResetEnvironments>},
    {{L"SaveSettings", L"file", L"Writes the settings that hold for the script."},
     member<&Script::SaveSettings>},
    {{L"LoadSettings", L"file",
      L"Takes them back: what was not set when they were written is not set afterwards."},
     member<&Script::LoadSettings>},
    {{L"OverwriteOutput", nullptr, L"Whether tools may replace data; can be set, as the next five."},
     property<&Script::get_OverwriteOutput, &Script::put_OverwriteOutput>},
    {{L"AddOutputsToMap", nullptr,
      L"Whether outputs join the open map. This flag and the next three are kept for tools of yours."},
     property<&Script::get_AddOutputsToMap, &Script::put_AddOutputsToMap>},
    {{L"TemporaryMapLayers", nullptr, L"Whether they leave it when the script ends."},
     property<&Script::get_TemporaryMapLayers, &Script::put_TemporaryMapLayers>},
    {{L"LogHistory", nullptr, L"Whether runs are noted in the history."},
     property<&Script::get_LogHistory, &Script::put_LogHistory>},
    {{L"AddCommandLineToolToResult", nullptr, L"Whether results know the tools that Command has run."},
     property<&Script::get_AddCommandLineToolToResult, &Script::put_AddCommandLineToolToResult>},
    {{L"ScriptVersion", nullptr,
      L"From 9.25 on extents come as objects with XMin, YMin, XMax and YMax, before as texts."},
     property<&Script::get_ScriptVersion, &Script::put_ScriptVersion>},
    {{L"CreateRandomNumberGenerator", L"seed, [type]",
      L"A value for the setting randomGenerator, of the type ACM599, STANDARD_C or MERSENNE_TWISTER."},
     [](Script&, Arguments& a, VARIANT* result) {
       // Without a place for the result the generator is still made, so a wrong seed or type fails
       // in either case, and is then released on return. Variant holds a reference of its own, so
       // the object outlives "made".
       ComPtr<IGPRandomNumberGenerator> made;
       const HRESULT hr = Script::CreateRandomNumberGenerator(numberAt(a, 0, 0), textAt(a, 1), made.out());
       return FAILED(hr) || !result ? hr : Variant(query<IUnknown>(made).get()).copyTo(result);
     }},
    {{L"IsScriptTool", nullptr, L"Whether a program that has started the script does the work for it."},
     member<&Script::get_IsScriptTool>},
    // Data
    {{L"Exists", L"data, [type]", L"Whether there is such data. Fails while others keep it locked."},
     member<&Script::Exists>},
    {{L"TestSchemaLock", L"data",
      L"TRUE when its fields can be changed now, FALSE when others use it, ERROR when nobody can tell."},
     member<&Script::TestSchemaLock>},
    {{L"RefreshCatalog", L"folder", L"Looks again for what others have changed there."},
     member<&Script::RefreshCatalog>},
    {{L"Describe", L"data, [type]", L"What the data is; see below."}, member<&Script::Describe>},
    {{L"ListFields", L"data, [pattern], [type]", L"Its fields."}, member<&Script::ListFields>},
    {{L"ListIndexes", L"data, [pattern]", L"Its indexes."}, member<&Script::ListIndexes>},
    {{L"SearchCursor", L"data, [condition], [system], [fields], [order], [area]", L"Its rows, to read."},
     member<&Script::SearchCursor>},
    {{L"UpdateCursor", L"data, [condition], [system], [fields], [order], [area]",
      L"Its rows, to change and delete."},
     member<&Script::UpdateCursor>},
    {{L"InsertCursor", L"data, [system]", L"A cursor that adds rows."}, member<&Script::InsertCursor>},
    // Lists
    {{L"ListFeatureClasses", L"[pattern], [type], [dataset]",
      L"Feature classes of the workspace, of the type point, line, polygon, multipatch, annotation or all. The pattern is held against whole names, here as in the next three lists: on a server \"*roads*\" finds \"city.gis.roads\", and \"roads*\" does not."},
     member<&Script::ListFeatureClasses>},
    {{L"ListTables", L"[pattern], [type]", L"Its tables, of the type dbase, info or all."},
     member<&Script::ListTables>},
    {{L"ListDatasets", L"[pattern], [type]",
      L"Its datasets, of the type feature, raster, rastercatalog or all."},
     member<&Script::ListDatasets>},
    {{L"ListRasters", L"[pattern], [type]", L"Its rasters, of a format such as tif, or all."},
     member<&Script::ListRasters>},
    {{L"ListWorkspaces", L"[pattern], [type]",
      L"The paths of folders, databases and connections in it: filegdb, access, pld, folder or all."},
     member<&Script::ListWorkspaces>},
    {{L"ListFiles", L"[pattern]", L"The names of its files."}, member<&Script::ListFiles>},
    {{L"ListTools", L"[pattern]", L"The names of all tools, with the aliases of their toolboxes."},
     member<&Script::ListTools>},
    {{L"ListEnvironments", L"[pattern]", L"The names of all settings."}, member<&Script::ListEnvironments>},
    {{L"ListToolboxes", L"[pattern]", L"The toolboxes, with their aliases."}, member<&Script::ListToolboxes>},
    // Names
    {{L"ValidateFieldName", L"name, [workspace]", L"The name as a workspace takes it."},
     member<&Script::ValidateFieldName>},
    {{L"ValidateTableName", L"name, [workspace]", L"The name as a workspace takes it."},
     member<&Script::ValidateTableName>},
    {{L"QualifyFieldName", L"name, [workspace]", L"The name with its database, owner and table."},
     member<&Script::QualifyFieldName>},
    {{L"QualifyTableName", L"name, [workspace]", L"The name with its database and owner."},
     member<&Script::QualifyTableName>},
    {{L"ParseFieldName", L"name, [workspace]",
      L"Database, owner, table and field of a name, separated by commas."},
     member<&Script::ParseFieldName>},
    {{L"ParseTableName", L"name, [workspace]", L"Database, owner and table of a name, separated by commas."},
     member<&Script::ParseTableName>},
    {{L"CreateScratchName", L"[prefix], [suffix], [type], [workspace]", L"A path that is free."},
     member<&Script::CreateScratchName>},
    {{L"CreateUniqueName", L"name, [workspace]",
      L"The path of the name, or of one with a number behind it that is free."},
     member<&Script::CreateUniqueName>},
    // Tools and toolboxes
    {{L"Usage", L"tool", L"What a tool takes."}, member<&Script::Usage>},
    {{L"Command", L"line",
      L"Runs a tool from a line with blanks between its arguments; a table of values stands in brackets, as in (Main 2;Lane 1). The answer is the messages of the run, also when it fails: MaxSeverity tells."},
     member<&Script::Command>},
    {{L"GetParameterName", L"tool, index", L"The name of what a tool takes at a place; the first is 0."},
     member<&Script::GetParameterName>},
    {{L"Toolbox", nullptr, L"The toolbox that is asked first for names without an alias; can be set."},
     property<&Script::get_Toolbox, &Script::put_Toolbox>},
    {{L"AddToolbox", L"file",
      L"Makes the tools of a toolbox known. Of toolboxes with one alias, the last is asked first."},
     [](Script& s, Arguments& a, VARIANT*) { return s.AddToolbox(textAt(a, 0)); }},
    {{L"RemoveToolbox", L"file", L"Forgets them."}, member<&Script::RemoveToolbox>},
    {{L"ParameterCount", nullptr, L"How many parameters the tool has whose script this is."},
     member<&Script::get_ParameterCount>},
    {{L"GetParameterAsText", L"index", L"The value of a parameter; the first is 0."},
     member<&Script::GetParameterAsText>},
    {{L"GetParameterValues", L"index",
      L"A list of the texts in a parameter that takes several values; of a table of values its rows, each such a list. A GPDataTable is one text."},
     member<&Script::GetParameterValues>},
    {{L"SetParameterAsText", L"index, text", L"Hands on what the script has made."},
     member<&Script::SetParameterAsText>},
    {{L"CopyParameter", L"from, to", L"Gives a parameter the value of another one."},
     member<&Script::CopyParameter>},
    {{L"GetSystemEnvironment", L"name", L"A variable of the system."}, member<&Script::GetSystemEnvironment>},
    {{L"GetInstallations", L"", L"The names of all installations of this system, in small letters."},
     [](Script& s, Arguments&, VARIANT* result) {
       // The array is wrapped into a list object because the answer goes to the script as a
       // dispatch object. When the call fails or nobody wants the answer, no list is made.
       ComPtr<IStringArray> products;
       const HRESULT hr = s.GetInstallations(products.out());
       return FAILED(hr) || !result ? hr
                                    : answerDispatch(listOfScript(StringArray(products.get())).get(), result);
     }},
    {{L"GetInstallInfo", L"", L"What is installed; see below."},
     [](Script& s, Arguments&, VARIANT* result) {
       ComPtr<IPropertySet> info;
       const HRESULT hr = s.GetInstallInfo(L"", info.out());
       return FAILED(hr) ? hr : answerDispatch(descriptionOf(info.get()).get(), result);
     }},
    // Progress
    {{L"SetProgressor", L"type, [label], [from], [to], [step]",
      L"Shows progress: \"step\" for a bar that fills, \"default\" for a text alone."},
     [](Script& s, Arguments& a, VARIANT*) {
       // With a type and a label alone the bar runs from 0 to 100 in steps of 1. The defaults hold
       // one by one: with a fourth argument of 20 and no fifth it runs to 20, still by 1.
       return s.SetProgressor(textAt(a, 0), textAt(a, 1), numberAt(a, 2, 0), numberAt(a, 3, 100),
                              numberAt(a, 4, 1));
     }},
    {{L"SetProgressorLabel", L"text", L"What is being done."}, member<&Script::SetProgressorLabel>},
    {{L"SetProgressorPosition", L"[position]", L"How far it is; without a number one step further."},
     [](Script& s, Arguments& a, VARIANT*) { return s.SetProgressorPosition(numberAt(a, 0, -1)); }},
    {{L"ResetProgressor", L"", L"Ends the progress."}, member<&Script::ResetProgressor>},
};

}  // namespace

// Each Member is cut down to its Description, so the functions stay private to this file. The
// unnamed namespace is closed for this one definition because other files call it. Every call
// makes a new vector.
std::vector<members::Description> members::all() { return {std::begin(kMembers), std::end(kMembers)}; }

namespace {

// Members have the numbers from 1 on, names found later those from 1000 on. The table must stay
// below 1000 entries: Invoke tests for a member first, so a member numbered 1000 would hide the
// first name.
constexpr DISPID kFirstName = 1000;  // of settings and tools

// A call comes in two steps: GetIDsOfNames turns a name into a number, and Invoke carries out what
// the number stands for. Members are called through the table. Settings and tools are kept by name
// alone in names_ and looked up again at each call. Failures end in explain, which hands the words
// of the error to the caller.
class GeoprocessorObject final : public Object<IDispatch> {
 public:
  // There is no type information, so callers have to go by names, through GetIDsOfNames and
  // Invoke.
  HRESULT GetTypeInfoCount(UINT* count) override { return count ? (*count = 0, S_OK) : E_POINTER; }
  // The pointer is set to null before the refusal, so that a caller who ignores the result has
  // nothing to release.
  HRESULT GetTypeInfo(UINT, LCID, ITypeInfo** info) override {
    return info ? (*info = nullptr, E_NOTIMPL) : E_POINTER;
  }

  // Only asks what a name is; nothing is run or set here. A name that is neither a member, a
  // setting nor a tool fails with the script object's own explanation, and its number stays
  // DISPID_UNKNOWN.
  HRESULT GetIDsOfNames(REFIID, LPOLESTR* names, UINT count, LCID, DISPID* ids) override {
    if (!names || !ids) return E_POINTER;
    // Done before anything can fail, since COM callers may read the numbers even after an error.
    for (UINT i = 0; i < count; ++i) ids[i] = DISPID_UNKNOWN;
    // More than one name means that the caller wants to pass arguments by name, as the names
    // behind the first are those of arguments.
    if (count != 1) return DISP_E_UNKNOWNNAME;  // arguments have no names
    const String name(names[0]);
    // The table is searched first, so a setting or tool with the name of a member is not reached
    // by that name. Index 0 gives 1, because 0 is DISPID_VALUE, the default member.
    for (std::size_t i = 0; i < std::size(kMembers); ++i) {
      if (name.CompareNoCase(kMembers[i].name) == 0) return ids[0] = static_cast<DISPID>(i + 1), S_OK;
    }
    ComPtr<IGPEnvironment> setting;
    ComPtr<IGPTool> tool;
    // Asked also for names that are known already, because a toolbox may have come or gone since.
    // What is found is dropped again: callName needs it only when the call comes.
    if (FAILED(script_->CheckPropertyMethod(name, setting.out(), tool.out())))
      return reportError(DISP_E_UNKNOWNNAME, script_->GetLastErrorText().view());
    // The spelling that came first is kept, and others that differ in case share its number. If
    // two names are stored, a new third one gets 1000 + 3 - 1 = 1002; asked for again, it is found
    // at index 2 and gets 1002 too.
    const int known = names_.FindNoCase(name.view());
    if (known < 0) names_.Add(name);
    ids[0] = kFirstName + (known < 0 ? names_.GetCount() - 1 : known);
    return S_OK;
  }

  // The order matters: arguments are copied and old error text is dropped before the work starts,
  // outputs go back before the result is judged, and the error text is read last. A number that
  // was never given out ends the call before the listed workspace is touched.
  HRESULT Invoke(DISPID id, REFIID, LCID, WORD flags, DISPPARAMS* params, VARIANT* result,
                 EXCEPINFO* exception, UINT*) override {
    const KeptWorkspaces kept(&recent_);  // an answer to one call looks the same data up many times
    Arguments arguments;
    RETURN_IF_FAILED(takeArguments(params, arguments));
    // Without this, explain could report the words of an earlier failure for one that has none of
    // its own.
    takeErrorText();  // of an earlier call
    const RunningSettings::ForCall ofTool(*script_);
    script_->ShareWorkspace();  // that of the calling thread
    // Numbers run one ahead of the index, so the last member has the size of the table as its
    // number, and the comparison includes it.
    const bool isMember = id > 0 && static_cast<std::size_t>(id) <= std::size(kMembers);
    const bool isName = id >= kFirstName && id - kFirstName < names_.GetCount();
    if (!isMember && !isName) return DISP_E_MEMBERNOTFOUND;
    // Settings and tools pass an empty name, which lets go of the listed workspace before they
    // run.
    keepListedOpen(isMember ? kMembers[id - 1].name : L"");
    const HRESULT hr = answer([&] {
      return isMember ? kMembers[id - 1].call(*script_, arguments, result)
                      : callName(names_[id - kFirstName], flags, arguments, result);
    });
    // Only for settings and tools: members answer through their result alone. It happens after a
    // failure too, so a tool that fails halfway still hands back what its arguments hold by then.
    if (isName && params) giveBack(arguments, *params);
    // Text left by something that failed on the way to a success is dropped. Other success codes,
    // such as S_FALSE, become S_OK.
    if (SUCCEEDED(hr)) return takeErrorText(), S_OK;
    // For a member the fallback text shows how it is called, for a setting or tool its name as
    // first spelled.
    return explain(hr, isMember ? usageOf(kMembers[id - 1]) : names_[id - kFirstName], exception);
  }

 private:
  // Lists in a row read the catalogue once: the workspace stays open until the script does something else.
  void keepListedOpen(const wchar_t* member) {
    // Stays null for members that do not list, and the assignment below then releases the
    // workspace held so far. ListFields and ListIndexes count as lists too, as only the start of
    // the name is compared. With an operations channel set, nothing is held.
    ComPtr<IWorkspace> workspace;
    if (String(member).StartsWith(L"List") && !script_->GetOperationsChannel())
      script_->GetWorkspace(nullptr, workspace.out());
    // The old workspace is released only now, after the new one was fetched. If both are the same,
    // it has not been closed in between, which is what saves reading the catalogue again.
    listed_ = workspace;
    // A workspace that cannot be had is no failure of the call itself; its text must not turn up
    // in the answer.
    takeErrorText();
  }

  // The values themselves, also of arguments that are passed by reference.
  static HRESULT takeArguments(const DISPPARAMS* params, Arguments& arguments) {
    // COM passes arguments last first, so the loop runs backwards: of three, rgvarg[2] is the
    // first and becomes arguments[0]. VariantCopyInd follows references and copies what they point
    // to, so the caller's variables do not change while the call runs. A null params counts as no
    // arguments.
    for (UINT i = params ? params->cArgs : 0; i > 0; --i)
      RETURN_IF_FAILED(VariantCopyInd(arguments.emplace_back().out(), &params->rgvarg[i - 1]));
    return S_OK;
  }
  // Outputs come back through arguments that are passed by reference.
  static void giveBack(const Arguments& arguments, const DISPPARAMS& params) {
    // The places are mirrored as in takeArguments: with three arguments, arguments[0] goes to
    // rgvarg[2] and arguments[2] to rgvarg[0]. This relies on the number of arguments being the
    // same as when they were taken.
    for (std::size_t i = 0; i < arguments.size(); ++i) {
      const VARIANT& target = params.rgvarg[arguments.size() - 1 - i];
      // Two kinds of reference are served, to a VARIANT and to a BSTR. Arguments passed by value
      // or by another kind of reference stay as they are.
      if (target.vt == (VT_VARIANT | VT_BYREF)) arguments[i].copyTo(target.pvarVal);
      if (target.vt == (VT_BSTR | VT_BYREF)) {
        // The caller owns the string in its variable, so the old one is freed before the pointer
        // is replaced; SysFreeString accepts null. The new one is detached, which makes the caller
        // its owner.
        SysFreeString(*target.pbstrVal);
        *target.pbstrVal = BString(arguments[i].text()).detach();
      }
    }
  }

  // The name is resolved anew, since names_ holds text alone: a toolbox that was added or removed
  // after the number was given out has its effect here, and a name that has gone fails. What comes
  // back decides the path, a tool to run or else a setting to write or read.
  HRESULT callName(const String& name, WORD flags, Arguments& arguments, VARIANT* result) {
    ComPtr<IGPEnvironment> setting;
    ComPtr<IGPTool> tool;
    RETURN_IF_FAILED(script_->CheckPropertyMethod(name, setting.out(), tool.out()));
    // The flags are not looked at for a tool: however the caller reaches for it, it is run.
    if (tool) {
      ComPtr<IGeoProcessorResult> run;
      const HRESULT hr = script_->InvokeMethodEx(tool.get(), arguments, nullptr, nullptr, false, run.out());
      // The result is handed over before the outcome is judged, so it is set for a run that fails
      // as well. The success or failure of handing it over does not count.
      if (result) answerDispatch(scriptResultOf(run).get(), result);
      // The words for the script are the messages of the run, not the short text of the error
      // code.
      return SUCCEEDED(hr) ? hr : reportError(hr, messagesOfRun().view());
    }
    // Both ways to assign, by value and by reference, do the same. One value is used, the first;
    // an assignment without any is refused before the setting is touched.
    if (flags & (DISPATCH_PROPERTYPUT | DISPATCH_PROPERTYPUTREF))
      return arguments.empty() ? DISP_E_BADPARAMCOUNT : script_->PutProperty(setting.get(), arguments[0]);
    // Reading a setting changes nothing, so without a place for the value there is nothing to do
    // and the call succeeds.
    return result ? script_->GetProperty(setting.get(), result) : S_OK;
  }

  // Asked without a severity. If the messages cannot be had, the text is empty and the failure
  // itself goes unreported.
  String messagesOfRun() const {
    BString text;
    script_->GetMessages(nullptr, text.out());
    return text.c_str();
  }

  // "Exists" gives "Exists(data, [type])", a property such as "MaxSeverity" its bare name.
  static String usageOf(const Member& member) {
    return member.takes ? String::formatted(L"%s(%s)", String(member.name), String(member.takes))
                        : String(member.name);
  }

  // The script's exception has the words of what failed.
  static HRESULT explain(HRESULT hr, const String& name, EXCEPINFO* exception) {
    // Taking the text also clears it, so it is reported once. Where nothing was said, the name has
    // to do, as in "Exists(data, [type]) failed."
    String words = takeErrorText();
    if (words.IsEmpty()) words = String::formatted(L"%s failed.", name);
    // A caller that passes no place for the exception gets the code itself and finds the words in
    // the error info of the thread.
    if (!exception) return reportError(hr, words.view());
    *exception = {};
    // The real code goes here because the return value below is the same for all failures. The
    // other fields were zeroed just before, wCode among them: COM wants either that or scode
    // filled, not both.
    exception->scode = hr;
    // The strings are detached because the caller has to free them, as is the rule for EXCEPINFO.
    exception->bstrSource = BString(L"Qiro GeoProcessor").detach();
    exception->bstrDescription = BString(words).detach();
    // Tells the caller to look into the exception; any other code would make it ignore what was
    // filled in above.
    return DISP_E_EXCEPTION;
  }

  ComPtr<GpScriptBase> script_ = GpScriptBase::GetGpScriptBase();
  // Index i belongs to the number 1000 + i. Names are only added at the end, never removed or
  // sorted, or numbers that callers hold would come to mean something else.
  StringArray names_;
  // Lives as long as the object, while the KeptWorkspaces that uses it is made anew in each
  // Invoke.
  RecentWorkspaces recent_;
  // Null unless the last valid call was one of a "List" member that got its workspace.
  ComPtr<IWorkspace> listed_;
};

// Registers the class when the module's statics are set up, by its class id and by the name under
// which scripts ask for it. Changing that name would break scripts that create the object by it.
const ClassRegistration registration =
    registerClass<GeoprocessorObject>(CLSID_GeoprocessorObject, L"qiroGeoprocessing.GpDispatch");

}  // namespace
}  // namespace qiro
