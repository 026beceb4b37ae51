// Runs that go on beside their caller. A program that ends cancels those that it has left, and waits for them: what
// they work with would go away under them.
#pragma once

#include <functional>

#include "platform/com/trackcancel.h"

namespace qiro {

void runAlong(const ComPtr<ITrackCancel>& cancel, std::function<void()> work);

}  // namespace qiro
