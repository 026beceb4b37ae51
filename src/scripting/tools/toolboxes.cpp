// The toolboxes that tools are looked up in.
#include "platform/gp/toolbox.h"
#include "platform/text/errortext.h"
#include "qiro/scripting/gpscriptbase.h"

namespace qiro {

// Without a geoprocessor the answer is E_FAIL and the name is left as the caller had it.
HRESULT GpScriptBase::get_Toolbox(BSTR* name) {
  return m_geoProcessor ? m_geoProcessor->get_Toolbox(name) : E_FAIL;
}
HRESULT GpScriptBase::put_Toolbox(const wchar_t* name) {
  return m_geoProcessor ? m_geoProcessor->put_Toolbox(name) : E_FAIL;
}
HRESULT GpScriptBase::AddToolbox(const wchar_t* path) {
  // The path is built into the message below, and a std::wstring must not be made from null.
  if (!path) return E_POINTER;
  const HRESULT hr = m_geoProcessor ? m_geoProcessor->AddToolboxFile(path) : E_FAIL;
  // A success code is passed on unchanged. The explanation also covers the E_FAIL for a missing
  // geoprocessor.
  return SUCCEEDED(hr) ? hr : explain(hr, L"'" + std::wstring(path) + L"' is no toolbox.");
}
// Takes a toolbox that is already open, so there is no path to name in an explanation and the
// failure goes back bare.
HRESULT GpScriptBase::AddToolbox(IGPToolbox* toolbox) {
  return m_geoProcessor ? m_geoProcessor->AddToolbox(toolbox) : E_FAIL;
}
HRESULT GpScriptBase::RemoveToolbox(const wchar_t* name) {
  return m_geoProcessor ? m_geoProcessor->RemoveToolbox(name) : E_FAIL;
}
HRESULT GpScriptBase::OpenToolbox(const wchar_t* path, IGPToolbox** toolbox) {
  return m_geoProcessor ? m_geoProcessor->OpenToolbox(path, toolbox) : E_FAIL;
}

}  // namespace qiro
