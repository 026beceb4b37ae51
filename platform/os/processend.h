// When another process ends, also one that was not started here.
//
//   awaitEndOf(process, isNotNeeded);   // at once where the system cannot tell
#pragma once

#include <atomic>

#include "platform/os/handle.h"

namespace qiro {

// Or until somebody sets `isOver`.
void awaitEndOf(DWORD process, const std::atomic<bool>& isOver);

}  // namespace qiro
