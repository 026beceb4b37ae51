// The geoprocessor as scripts see it: "gp.workspace = …", "gp.Buffer_analysis(…)", "gp.GetMessages()".
//
// Names are the object's own members first (those in the table below), then environment settings, then
// tools. A name keeps the number that it was given while the object lives.
#include "framework/scripting/scriptmembers.h"
#include "framework/scripting/scriptresult.h"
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

namespace qiro {
namespace {

const wchar_t* textAt(members::Arguments& arguments, std::size_t index) {
  const wchar_t* text = L"";
  members::take(arguments, index, text);
  return text;
}
std::int32_t numberAt(const members::Arguments& arguments, std::size_t index, std::int32_t missing) {
  return members::converted(arguments, index, VT_I4, &VARIANT::lVal, missing);
}

using members::Arguments;
using members::member;
using members::property;
using Script = GpScriptBase;

struct Member {
  const wchar_t* name;
  members::Call call;
};

constexpr Member kMembers[] = {
    // Messages
    {L"AddMessage", [](Script& s, Arguments& a, VARIANT*) { return s.AddMessage(textAt(a, 0), 0); }},
    {L"AddWarning", [](Script& s, Arguments& a, VARIANT*) { return s.AddWarning(textAt(a, 0), 0); }},
    {L"AddError", [](Script& s, Arguments& a, VARIANT*) { return s.AddError(textAt(a, 0), 0); }},
    {L"AddReturnMessage", member<&Script::AddReturnMessage>},
    {L"GetMessages", member<&Script::GetMessages>},
    {L"GetMessage", member<&Script::GetMessage>},
    {L"GetSeverity", member<&Script::GetSeverity>},
    {L"GetReturnCode", member<&Script::GetReturnCode>},
    {L"MessageCount", member<&Script::get_MessageCount>},
    {L"MaxSeverity", member<&Script::get_MaxSeverity>},
    {L"GetLastErrorText",
     [](Script& s, Arguments&, VARIANT* result) { return Variant(s.GetLastErrorText()).copyTo(result); }},
    // Settings
    {L"ClearEnvironment", [](Script& s, Arguments& a, VARIANT*) { return s.ClearProperty(textAt(a, 0)); }},
    {L"ResetEnvironments", member<&Script::ResetEnvironments>},
    {L"SaveSettings", member<&Script::SaveSettings>},
    {L"LoadSettings", member<&Script::LoadSettings>},
    {L"OverwriteOutput", property<&Script::get_OverwriteOutput, &Script::put_OverwriteOutput>},
    {L"AddOutputsToMap", property<&Script::get_AddOutputsToMap, &Script::put_AddOutputsToMap>},
    {L"TemporaryMapLayers", property<&Script::get_TemporaryMapLayers, &Script::put_TemporaryMapLayers>},
    {L"LogHistory", property<&Script::get_LogHistory, &Script::put_LogHistory>},
    {L"ScriptVersion", property<&Script::get_ScriptVersion, &Script::put_ScriptVersion>},
    {L"IsScriptTool", member<&Script::get_IsScriptTool>},
    // Data
    {L"Exists", member<&Script::Exists>},
    {L"TestSchemaLock", member<&Script::TestSchemaLock>},
    {L"RefreshCatalog", member<&Script::RefreshCatalog>},
    {L"Describe", member<&Script::Describe>},
    {L"ListFields", member<&Script::ListFields>},
    {L"ListIndexes", member<&Script::ListIndexes>},
    {L"SearchCursor", member<&Script::SearchCursor>},
    {L"UpdateCursor", member<&Script::UpdateCursor>},
    {L"InsertCursor", member<&Script::InsertCursor>},
    // Lists
    {L"ListFeatureClasses", member<&Script::ListFeatureClasses>},
    {L"ListTables", member<&Script::ListTables>},
    {L"ListDatasets", member<&Script::ListDatasets>},
    {L"ListRasters", member<&Script::ListRasters>},
    {L"ListWorkspaces", member<&Script::ListWorkspaces>},
    {L"ListFiles", member<&Script::ListFiles>},
    {L"ListTools", member<&Script::ListTools>},
    {L"ListEnvironments", member<&Script::ListEnvironments>},
    {L"ListToolboxes", member<&Script::ListToolboxes>},
    // Names
    {L"ValidateFieldName", member<&Script::ValidateFieldName>},
    {L"ValidateTableName", member<&Script::ValidateTableName>},
    {L"QualifyFieldName", member<&Script::QualifyFieldName>},
    {L"QualifyTableName", member<&Script::QualifyTableName>},
    {L"ParseFieldName", member<&Script::ParseFieldName>},
    {L"ParseTableName", member<&Script::ParseTableName>},
    {L"CreateScratchName", member<&Script::CreateScratchName>},
    {L"CreateUniqueName", member<&Script::CreateUniqueName>},
    // Tools and toolboxes
    {L"Usage", member<&Script::Usage>},
    {L"Command", member<&Script::Command>},
    {L"GetParameterName", member<&Script::GetParameterName>},
    {L"Toolbox", property<&Script::get_Toolbox, &Script::put_Toolbox>},
    {L"AddToolbox", [](Script& s, Arguments& a, VARIANT*) { return s.AddToolbox(textAt(a, 0)); }},
    {L"RemoveToolbox", member<&Script::RemoveToolbox>},
    {L"ParameterCount", member<&Script::get_ParameterCount>},
    {L"GetParameterAsText", member<&Script::GetParameterAsText>},
    {L"SetParameterAsText", member<&Script::SetParameterAsText>},
    {L"CopyParameter", member<&Script::CopyParameter>},
    {L"GetSystemEnvironment", member<&Script::GetSystemEnvironment>},
    {L"GetInstallInfo",
     [](Script& s, Arguments&, VARIANT* result) {
       ComPtr<IPropertySet> info;
       const HRESULT hr = s.GetInstallInfo(L"", info.out());
       return FAILED(hr) ? hr : answerDispatch(descriptionOf(info.get()).get(), result);
     }},
    // Progress
    {L"SetProgressor",
     [](Script& s, Arguments& a, VARIANT*) {
       return s.SetProgressor(textAt(a, 0), textAt(a, 1), numberAt(a, 2, 0), numberAt(a, 3, 100),
                              numberAt(a, 4, 1));
     }},
    {L"SetProgressorLabel", member<&Script::SetProgressorLabel>},
    {L"SetProgressorPosition",
     [](Script& s, Arguments& a, VARIANT*) { return s.SetProgressorPosition(numberAt(a, 0, -1)); }},
    {L"ResetProgressor", member<&Script::ResetProgressor>},
};

}  // namespace

std::vector<const wchar_t*> members::names() {
  std::vector<const wchar_t*> all;
  for (const Member& each : kMembers) all.push_back(each.name);
  return all;
}

namespace {

constexpr DISPID kFirstName = 1000;  // of settings and tools

class GeoprocessorObject final : public Object<IDispatch> {
 public:
  HRESULT GetTypeInfoCount(UINT* count) override { return count ? (*count = 0, S_OK) : E_POINTER; }
  HRESULT GetTypeInfo(UINT, LCID, ITypeInfo** info) override {
    return info ? (*info = nullptr, E_NOTIMPL) : E_POINTER;
  }

  HRESULT GetIDsOfNames(REFIID, LPOLESTR* names, UINT count, LCID, DISPID* ids) override {
    if (!names || !ids) return E_POINTER;
    for (UINT i = 0; i < count; ++i) ids[i] = DISPID_UNKNOWN;
    if (count != 1) return DISP_E_UNKNOWNNAME;  // arguments have no names
    const String name(names[0]);
    for (std::size_t i = 0; i < std::size(kMembers); ++i) {
      if (name.CompareNoCase(kMembers[i].name) == 0) return ids[0] = static_cast<DISPID>(i + 1), S_OK;
    }
    ComPtr<IGPEnvironment> setting;
    ComPtr<IGPTool> tool;
    if (FAILED(script_->CheckPropertyMethod(name, setting.out(), tool.out())))
      return reportError(DISP_E_UNKNOWNNAME, script_->GetLastErrorText().view());
    const int known = names_.FindNoCase(name.view());
    if (known < 0) names_.Add(name);
    ids[0] = kFirstName + (known < 0 ? names_.GetCount() - 1 : known);
    return S_OK;
  }

  HRESULT Invoke(DISPID id, REFIID, LCID, WORD flags, DISPPARAMS* params, VARIANT* result,
                 EXCEPINFO* exception, UINT*) override {
    const KeptWorkspaces kept(&recent_);  // an answer to one call looks the same data up many times
    Arguments arguments;
    RETURN_IF_FAILED(takeArguments(params, arguments));
    takeErrorText();            // of an earlier call
    script_->ShareWorkspace();  // that of the calling thread
    const bool isMember = id > 0 && static_cast<std::size_t>(id) <= std::size(kMembers);
    const bool isName = id >= kFirstName && id - kFirstName < names_.GetCount();
    if (!isMember && !isName) return DISP_E_MEMBERNOTFOUND;
    keepListedOpen(isMember ? kMembers[id - 1].name : L"");
    const HRESULT hr = answer([&] {
      return isMember ? kMembers[id - 1].call(*script_, arguments, result)
                      : callName(names_[id - kFirstName], flags, arguments, result);
    });
    if (isName && params) giveBack(arguments, *params);
    if (SUCCEEDED(hr)) return takeErrorText(), S_OK;
    return explain(hr, isMember ? String(kMembers[id - 1].name) : names_[id - kFirstName], exception);
  }

 private:
  // Lists in a row read the catalogue once: the workspace stays open until the script does something else.
  void keepListedOpen(const wchar_t* member) {
    ComPtr<IWorkspace> workspace;
    if (String(member).StartsWith(L"List") && !script_->GetOperationsChannel())
      script_->GetWorkspace(nullptr, workspace.out());
    listed_ = workspace;
    takeErrorText();
  }

  // The values themselves, also of arguments that are passed by reference.
  static HRESULT takeArguments(const DISPPARAMS* params, Arguments& arguments) {
    for (UINT i = params ? params->cArgs : 0; i > 0; --i)
      RETURN_IF_FAILED(VariantCopyInd(arguments.emplace_back().out(), &params->rgvarg[i - 1]));
    return S_OK;
  }
  // Outputs come back through arguments that are passed by reference.
  static void giveBack(const Arguments& arguments, const DISPPARAMS& params) {
    for (std::size_t i = 0; i < arguments.size(); ++i) {
      const VARIANT& target = params.rgvarg[arguments.size() - 1 - i];
      if (target.vt == (VT_VARIANT | VT_BYREF)) arguments[i].copyTo(target.pvarVal);
      if (target.vt == (VT_BSTR | VT_BYREF)) {
        SysFreeString(*target.pbstrVal);
        *target.pbstrVal = BString(arguments[i].text()).detach();
      }
    }
  }

  HRESULT callName(const String& name, WORD flags, Arguments& arguments, VARIANT* result) {
    ComPtr<IGPEnvironment> setting;
    ComPtr<IGPTool> tool;
    RETURN_IF_FAILED(script_->CheckPropertyMethod(name, setting.out(), tool.out()));
    if (tool) {
      ComPtr<IGeoProcessorResult> run;
      const HRESULT hr = script_->InvokeMethodEx(tool.get(), arguments, nullptr, nullptr, false, run.out());
      if (result) answerDispatch(scriptResultOf(run).get(), result);
      return SUCCEEDED(hr) ? hr : reportError(hr, messagesOfRun().view());
    }
    if (flags & (DISPATCH_PROPERTYPUT | DISPATCH_PROPERTYPUTREF))
      return arguments.empty() ? DISP_E_BADPARAMCOUNT : script_->PutProperty(setting.get(), arguments[0]);
    return result ? script_->GetProperty(setting.get(), result) : S_OK;
  }

  String messagesOfRun() const {
    BString text;
    script_->GetMessages(nullptr, text.out());
    return text.c_str();
  }

  // The script's exception has the words of what failed.
  static HRESULT explain(HRESULT hr, const String& name, EXCEPINFO* exception) {
    String words = takeErrorText();
    if (words.IsEmpty()) words = String::formatted(L"%s failed.", name);
    if (!exception) return reportError(hr, words.view());
    *exception = {};
    exception->scode = hr;
    exception->bstrSource = BString(L"Qiro GeoProcessor").detach();
    exception->bstrDescription = BString(words).detach();
    return DISP_E_EXCEPTION;
  }

  ComPtr<GpScriptBase> script_ = GpScriptBase::GetGpScriptBase();
  StringArray names_;
  RecentWorkspaces recent_;
  ComPtr<IWorkspace> listed_;
};

const ClassRegistration registration =
    registerClass<GeoprocessorObject>(CLSID_GeoprocessorObject, L"qiroGeoprocessing.GpDispatch");

}  // namespace
}  // namespace qiro
