// The parameters of the script tool that is running: the geoprocessor's, where it runs any.
#include "platform/com/errorinfo.h"
#include "platform/os/files.h"
#include "platform/os/process.h"
#include "qiro/scripting/gpscriptbase.h"

namespace qiro {

ComPtr<IGeoprocessorScriptParameters> GpScriptBase::scriptParameters(HRESULT& hr) const {
  const auto parameters = query<IGeoprocessorScriptParameters>(m_geoProcessor);
  hr = parameters ? S_OK : reportError(E_FAIL, L"No script tool is running.");
  return parameters;
}

HRESULT GpScriptBase::get_ParameterCount(std::int32_t* count) {
  if (!count) return E_POINTER;
  *count = 0;
  const auto parameters = query<IGeoprocessorScriptParameters>(m_geoProcessor);
  return parameters ? parameters->get_ParameterCount(count) : S_OK;
}
HRESULT GpScriptBase::GetParameter(std::int32_t index, IGPValue** value) {
  if (!value) return E_POINTER;
  *value = nullptr;
  HRESULT hr = S_OK;
  ComPtr<IUnknown> found;
  if (const auto parameters = scriptParameters(hr)) hr = parameters->GetParameter(index, found.out());
  if (found) query<IGPValue>(found).copyTo(value);
  return hr;
}
HRESULT GpScriptBase::SetParameter(std::int32_t index, IGPValue* value) {
  HRESULT hr = S_OK;
  const auto parameters = scriptParameters(hr);
  return parameters ? parameters->SetParameter(index, value) : hr;
}
HRESULT GpScriptBase::GetParameterAsText(std::int32_t index, BSTR* text) {
  HRESULT hr = S_OK;
  const auto parameters = scriptParameters(hr);
  return parameters ? parameters->GetParameterAsText(index, text) : hr;
}
HRESULT GpScriptBase::SetParameterAsText(std::int32_t index, const wchar_t* text) {
  HRESULT hr = S_OK;
  const auto parameters = scriptParameters(hr);
  return parameters ? parameters->SetParameterAsText(index, text) : hr;
}
HRESULT GpScriptBase::CopyParameter(std::int32_t from, std::int32_t to) {
  HRESULT hr = S_OK;
  const auto parameters = scriptParameters(hr);
  return parameters ? parameters->CopyParameter(from, to) : hr;
}
HRESULT GpScriptBase::GetSystemEnvironment(const wchar_t* name, BSTR* value) {
  if (const auto parameters = query<IGeoprocessorScriptParameters>(m_geoProcessor))
    return parameters->GetSystemEnvironment(name, value);
  std::wstring text;
  const bool found = name && readEnvironment(toUtf8(name).c_str(), text);
  return answerText(found ? text : std::wstring(), value);
}
HRESULT GpScriptBase::get_IsScriptTool(VARIANT_BOOL* is) { return answerBool(m_proxyOperations, is); }

}  // namespace qiro
