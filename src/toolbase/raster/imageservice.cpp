// Image services as inputs: the paths of the data behind them.
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/name.h"
#include "platform/raster/rasterutil.h"
#include "platform/text/string.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {

// There are no names of services yet, so none can be looked up.
HRESULT GPFunctionBase::GetImageServiceDataPath(IName* name, BSTR* dataPath, bool) {
  if (!dataPath) return E_POINTER;
  return name ? E_FAIL : E_POINTER;
}

HRESULT GPFunctionBase::GetImageServiceDataPath(const wchar_t* path, BSTR* dataPath) {
  return answerText(path ? path : L"", dataPath);
}

HRESULT GPFunctionBase::Download(const wchar_t* url, const wchar_t*) {
  return reportError(E_NOTIMPL,
                     L"'" + String(url).str() + L"' cannot be fetched: there is no client for portals.");
}

}  // namespace qiro
