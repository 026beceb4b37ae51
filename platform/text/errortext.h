// The words that a failed call left for this thread.
#pragma once

#include "platform/com/errorinfo.h"
#include "platform/text/bstring.h"
#include "platform/text/string.h"

namespace qiro {

// Takes them away; empty when there are none.
inline String takeErrorText() {
  ComPtr<IErrorInfo> error;
  BString text;
  if (GetErrorInfo(0, error.out()) == S_OK && error) error->GetDescription(text.out());
  return text.c_str();
}

// Leaves these words, unless the failed call has left its own.
inline HRESULT explain(HRESULT code, std::wstring_view words) {
  const String told = takeErrorText();
  return reportError(code, told.IsEmpty() ? words : told.view());
}

}  // namespace qiro
