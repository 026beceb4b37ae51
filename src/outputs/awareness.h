// Whether the shapes of an output have heights or measures.
#pragma once

#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro::outputs {

// "Enabled" or "Disabled"; any other setting leaves it as it is with the inputs.
inline VARIANT_BOOL awareness(IGPEnvironmentManager* environments, const wchar_t* setting,
                              VARIANT_BOOL ofInputs) {
  const String text = GPFunctionBase::GetStringEnv(environments, setting);
  if (text.CompareNoCase(L"Enabled") == 0) return VARIANT_TRUE;
  return text.CompareNoCase(L"Disabled") == 0 ? VARIANT_FALSE : ofInputs;
}

}  // namespace qiro::outputs
