// Runs that go on beside their caller. A program that ends cancels those that it has left, and waits for them: what
// they work with would go away under them.
//
// The caller may go on using, changing and opening anew what he has: a run shares nothing with him but its messages, and
// rows that lie in a value itself.
#pragma once

#include <functional>

#include "platform/com/trackcancel.h"
#include "platform/gp/toolbox.h"

namespace qiro {

void runAlong(const ComPtr<ITrackCancel>& cancel, std::function<void()> work);

// For one run; the same where a tool of a user's own cannot be copied.
ComPtr<IGPTool> toolToRunAlong(const ComPtr<IGPTool>& tool);
// In place of the caller's.
void takeOwnValues(IArray* parameters);

// What the framework's tools offer for this.
class RunsAlong {
 public:
  virtual ComPtr<IGPTool> copyToRunAlong() = 0;

 protected:
  ~RunsAlong() = default;
};

}  // namespace qiro
