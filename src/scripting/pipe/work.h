// Where the work of a script is done: by its host, where it has one that works for it, else here.
#pragma once

#include "qiro/scripting/gpscriptbase.h"
#include "qiro/scripting/scriptwork.h"

namespace qiro {

template <PipeOperation kOperation, class... Arguments>
HRESULT GpScriptBase::work(Arguments&&... arguments) {
  constexpr auto kAsked = kFunction<kOperation>;
  if (hasHost()) {
    const HRESULT hr = askHost(*m_operations, kOperation, kAsked, arguments...);
    RETURN_IF_FAILED(checkHost());
    return hr;
  }
  if (!m_utilities) return E_FAIL;
  ScriptWork own(m_utilities, m_geoProcessor);
  return own.call(kAsked, arguments...);
}

}  // namespace qiro
