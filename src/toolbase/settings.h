// Environment settings as values.
#pragma once

#include "platform/gp/environment.h"

namespace qiro {

// The value of a setting; null when there is none.
ComPtr<IGPValue> settingValue(IGPEnvironmentManager* environments, const wchar_t* name);
// The same, and null when it is empty.
ComPtr<IGPValue> filledSetting(IGPEnvironmentManager* environments, const wchar_t* name);

}  // namespace qiro
