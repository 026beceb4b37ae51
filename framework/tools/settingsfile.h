// Environment settings in a file.
#pragma once

#include "platform/gp/environment.h"

namespace qiro {

HRESULT saveSettings(IGPEnvironmentManager* environments, const wchar_t* path);
// Takes the settings of the file over, one by one; the others stay.
HRESULT loadSettings(IGPEnvironmentManager* environments, const wchar_t* path);

}  // namespace qiro
