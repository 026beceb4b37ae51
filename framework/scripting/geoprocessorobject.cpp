// The geoprocessor as scripts see it: "gp.workspace = …", "gp.Buffer_analysis(…)", "gp.GetMessages()".
//
// Names are the object's own members first (those in the table below), then environment settings, then
// tools. A name keeps the number that it was given while the object lives.
#include <vector>

#include "framework/scripting/scriptresult.h"
#include "platform/com/answer.h"
#include "platform/com/classid.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/gp/scripting.h"
#include "platform/gp/scriptobject.h"
#include "platform/text/errortext.h"
#include "platform/text/stringarray.h"
#include "qiro/scripting/gpscriptbase.h"
#include "qiro/support/dispatch.h"

namespace qiro {
namespace {

using Arguments = std::vector<Variant>;  // in the order of the call

const wchar_t* textAt(Arguments& arguments, std::size_t index) {
  if (index >= arguments.size() ||
      FAILED(VariantChangeType(&arguments[index], &arguments[index], 0, VT_BSTR)))
    return L"";
  return arguments[index].bstrVal ? arguments[index].bstrVal : L"";
}
std::int32_t numberAt(Arguments& arguments, std::size_t index, std::int32_t missing = 0) {
  Variant number(index < arguments.size() ? arguments[index] : Variant());
  return number.isEmpty() || FAILED(number.ChangeType(VT_I4)) ? missing : number.lVal;
}
VARIANT* variantAt(Arguments& arguments, std::size_t index) {
  return index < arguments.size() ? &arguments[index] : nullptr;
}
HRESULT give(HRESULT hr, const BString& text, VARIANT* result) {
  return FAILED(hr) || !result ? hr : Variant(text).copyTo(result);
}

template <class T>
HRESULT give(HRESULT hr, const ComPtr<T>& object, VARIANT* result) {
  return FAILED(hr) || !result ? hr : answerDispatch(object.get(), result);
}

template <auto kOpen>
HRESULT openCursor(GpScriptBase& script, Arguments& a, VARIANT* result) {
  ComPtr<IGpEnumObject> rows;
  return give((script.*kOpen)(variantAt(a, 0), variantAt(a, 1), variantAt(a, 2), variantAt(a, 3),
                              variantAt(a, 4), variantAt(a, 5), rows.out()),
              rows, result);
}

// A property of the script itself: read without an argument, written with one.
template <auto kGet, auto kPut>
HRESULT property(GpScriptBase& script, Arguments& a, VARIANT* result) {
  if (!a.empty()) return (script.*kPut)(a[0].number());
  double value = 0;
  const HRESULT hr = (script.*kGet)(&value);
  return FAILED(hr) ? hr : Variant(value).copyTo(result);
}

struct Member {
  const wchar_t* name;
  HRESULT (*call)(GpScriptBase& script, Arguments& arguments, VARIANT* result);
};

constexpr Member kMembers[] = {
    {L"AddMessage", [](GpScriptBase& s, Arguments& a, VARIANT*) { return s.AddMessage(textAt(a, 0), 0); }},
    {L"AddWarning", [](GpScriptBase& s, Arguments& a, VARIANT*) { return s.AddWarning(textAt(a, 0), 0); }},
    {L"AddError", [](GpScriptBase& s, Arguments& a, VARIANT*) { return s.AddError(textAt(a, 0), 0); }},
    {L"AddReturnMessage",
     [](GpScriptBase& s, Arguments& a, VARIANT*) { return s.AddReturnMessage(numberAt(a, 0)); }},
    {L"GetMessages",
     [](GpScriptBase& s, Arguments& a, VARIANT* result) {
       BString text;
       return give(s.GetMessages(variantAt(a, 0), text.out()), text, result);
     }},
    {L"GetMessage",
     [](GpScriptBase& s, Arguments& a, VARIANT* result) {
       BString text;
       return give(s.GetMessage(numberAt(a, 0), text.out()), text, result);
     }},
    {L"GetSeverity",
     [](GpScriptBase& s, Arguments& a, VARIANT* result) {
       std::int32_t severity = 0;
       const HRESULT hr = s.GetSeverity(numberAt(a, 0), &severity);
       return FAILED(hr) ? hr : Variant(severity).copyTo(result);
     }},
    {L"GetReturnCode",
     [](GpScriptBase& s, Arguments& a, VARIANT* result) {
       std::int32_t code = 0;
       const HRESULT hr = s.GetReturnCode(numberAt(a, 0), &code);
       return FAILED(hr) ? hr : Variant(code).copyTo(result);
     }},
    {L"MessageCount",
     [](GpScriptBase& s, Arguments&, VARIANT* result) {
       std::int32_t count = 0;
       s.get_MessageCount(&count);
       return Variant(count).copyTo(result);
     }},
    {L"MaxSeverity",
     [](GpScriptBase& s, Arguments&, VARIANT* result) {
       std::int32_t severity = 0;
       s.get_MaxSeverity(&severity);
       return Variant(severity).copyTo(result);
     }},
    {L"ClearEnvironment",
     [](GpScriptBase& s, Arguments& a, VARIANT*) { return s.ClearProperty(textAt(a, 0)); }},
    {L"ResetEnvironments", [](GpScriptBase& s, Arguments&, VARIANT*) { return s.ResetEnvironments(); }},
    {L"Exists",
     [](GpScriptBase& s, Arguments& a, VARIANT* result) {
       VARIANT_BOOL exists = VARIANT_FALSE;
       const HRESULT hr = s.Exists(variantAt(a, 0), variantAt(a, 1), &exists);
       return FAILED(hr) ? hr : Variant(exists != VARIANT_FALSE).copyTo(result);
     }},
    {L"TestSchemaLock",
     [](GpScriptBase& s, Arguments& a, VARIANT* result) {
       BString answer;
       return give(s.TestSchemaLock(textAt(a, 0), answer.out()), answer, result);
     }},
    {L"Describe",
     [](GpScriptBase& s, Arguments& a, VARIANT* result) {
       ComPtr<IGpDescribeData> data;
       return give(s.Describe(variantAt(a, 0), variantAt(a, 1), data.out()), data, result);
     }},
    {L"ListFields",
     [](GpScriptBase& s, Arguments& a, VARIANT* result) {
       ComPtr<IGpEnumObject> list;
       return give(s.ListFields(variantAt(a, 0), variantAt(a, 1), variantAt(a, 2), list.out()), list, result);
     }},
    {L"ListIndexes",
     [](GpScriptBase& s, Arguments& a, VARIANT* result) {
       ComPtr<IGpEnumObject> list;
       return give(s.ListIndexes(variantAt(a, 0), variantAt(a, 1), list.out()), list, result);
     }},
    {L"SearchCursor", openCursor<&GpScriptBase::SearchCursor>},
    {L"UpdateCursor", openCursor<&GpScriptBase::UpdateCursor>},
    {L"InsertCursor",
     [](GpScriptBase& s, Arguments& a, VARIANT* result) {
       ComPtr<IGpEnumObject> rows;
       return give(s.InsertCursor(variantAt(a, 0), variantAt(a, 1), rows.out()), rows, result);
     }},
    {L"ListTools",
     [](GpScriptBase& s, Arguments& a, VARIANT* result) {
       BString names;
       return give(s.GetGeoProcessor()->ListTools(textAt(a, 0), names.out()), names, result);
     }},
    {L"Usage",
     [](GpScriptBase& s, Arguments& a, VARIANT* result) {
       BString usage;
       return give(s.GetGeoProcessor()->GetToolUsage(textAt(a, 0), usage.out()), usage, result);
     }},
    {L"ScriptVersion", property<&GpScriptBase::get_ScriptVersion, &GpScriptBase::put_ScriptVersion>},
    {L"SetProgressor",
     [](GpScriptBase& s, Arguments& a, VARIANT*) {
       return s.SetProgressor(textAt(a, 0), textAt(a, 1), numberAt(a, 2), numberAt(a, 3, 100),
                              numberAt(a, 4, 1));
     }},
    {L"SetProgressorLabel",
     [](GpScriptBase& s, Arguments& a, VARIANT*) { return s.SetProgressorLabel(textAt(a, 0)); }},
    {L"SetProgressorPosition",
     [](GpScriptBase& s, Arguments& a, VARIANT*) { return s.SetProgressorPosition(numberAt(a, 0, -1)); }},
    {L"ResetProgressor", [](GpScriptBase& s, Arguments&, VARIANT*) { return s.ResetProgressor(); }},
};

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
    Arguments arguments;
    RETURN_IF_FAILED(takeArguments(params, arguments));
    takeErrorText();  // of an earlier call
    const bool isMember = id > 0 && static_cast<std::size_t>(id) <= std::size(kMembers);
    const bool isName = id >= kFirstName && id - kFirstName < names_.GetCount();
    if (!isMember && !isName) return DISP_E_MEMBERNOTFOUND;
    const HRESULT hr = answer([&] {
      return isMember ? kMembers[id - 1].call(*script_, arguments, result)
                      : callName(names_[id - kFirstName], flags, arguments, result);
    });
    if (isName && params) giveBack(arguments, *params);
    if (SUCCEEDED(hr)) return takeErrorText(), S_OK;
    return explain(hr, isMember ? String(kMembers[id - 1].name) : names_[id - kFirstName], exception);
  }

 private:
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
};

const ClassRegistration registration =
    registerClass<GeoprocessorObject>(CLSID_GeoprocessorObject, L"qiroGeoprocessing.GpDispatch");

}  // namespace
}  // namespace qiro
