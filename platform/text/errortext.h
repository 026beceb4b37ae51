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

}  // namespace qiro
