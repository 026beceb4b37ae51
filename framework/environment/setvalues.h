// The settings that were given to a manager explicitly: they are what it says to those who take them over.
#pragma once

#include <vector>

#include "platform/gp/environment.h"

namespace qiro {

std::vector<ComPtr<IGPEnvironment>> setValuesOf(IGPEnvironmentManager* settings);
// Copies them; the others stay as `to` has them.
void takeSetValues(IGPEnvironmentManager* from, IGPEnvironmentManager* to);
// Whether outputs may be overwritten, and the like.
HRESULT takeFlags(IGPEnvironmentManager* from, IGPEnvironmentManager* to);

// Settings for a part of a run: what `own` sets goes before what the run has. Both may be null.
ComPtr<IGPEnvironmentManager> settingsWithin(IGPEnvironmentManager* run, IGPEnvironmentManager* own);

// What differs from the defaults in a run, its parents' settings too. Null for null.
ComPtr<IGPEnvironmentManager> settingsOfRun(IGPEnvironmentManager* run);

// A copy of all that holds now, the parents' settings too, for work that goes on by itself. Null when there
// is none.
ComPtr<IGPEnvironmentManager> allSettingsOf(const ComPtr<IGPEnvironmentManager>& settings);

}  // namespace qiro
