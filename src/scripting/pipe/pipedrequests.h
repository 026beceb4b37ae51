// The one form that most requests to the host have: some items go, one object comes back.
#pragma once

#include "qiro/scripting/gpscriptbase.h"

namespace qiro {

template <class T, class... Items>
HRESULT GpScriptBase::askForObject(PipeOperation operation, ComPtr<T>& object, const Items&... items) {
  HRESULT written = S_OK;
  std::uint32_t status = 0;
  m_operations->clear();
  ((written = SUCCEEDED(written) ? m_operations->add(items) : written), ...);
  RETURN_IF_FAILED(written);
  const HRESULT hr = askForStatus(operation, status);
  if (status == 0) return hr;
  RETURN_IF_FAILED(m_operations->readBlob());
  RETURN_IF_FAILED(m_operations->take(object));
  return hr;
}

}  // namespace qiro
