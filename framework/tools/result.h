// What a run leaves: its status, the first output's value, and all messages.
#pragma once

#include <functional>

#include "platform/gp/result.h"

namespace qiro {

// For a run beside its caller, who has `begun`: that becomes `made` when he first asks it something behind the end of the
// run. `finish` is called just before, on his thread, since it changes what is his.
void becomesWhenAsked(IGeoProcessorResult& begun, const ComPtr<IGeoProcessorResult>& made,
                      std::function<void()> finish);

}  // namespace qiro
