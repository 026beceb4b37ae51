// What the steps of a model make under names that they were given: no step whose output nobody has named gets one of these,
// be it long before them.
//
//   claimNamesOfOutputs(steps, settings);   // when the model's variables have their values; `settings` of its run alone
#pragma once

#include <span>

#include "platform/gp/environment.h"
#include "platform/gp/result.h"

namespace qiro {

void claimNamesOfOutputs(std::span<const ComPtr<IMdProcess>> steps, IGPEnvironmentManager* settings);

}  // namespace qiro
