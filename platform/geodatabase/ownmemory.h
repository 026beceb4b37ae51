// OwnMemory: while it lives, "in_memory" is on this thread, and on all that work for it, that of another process.
//
//   const OwnMemory memory(worker);       // its id; empty at first, and shared by all threads that work for it
//
// It goes with the last of them.
#pragma once

#include <memory>

#include "platform/com/caller.h"
#include "platform/com/comptr.h"
#include "platform/os/handle.h"

namespace qiro {

struct IWorkspace;

class OwnMemory {
 public:
  explicit OwnMemory(DWORD process);

  // For a process that was forked: begins with what its parent has. One without memory of its own here shares
  // that of this process.
  static void beginAs(DWORD parent);

  struct Space;

 private:
  const OfCaller<Space>::Scope scope_;
};

// For the factory of these workspaces: where one that others hold is found, and the place of the thread's own
// one. Both are of this process on threads that have none.
std::wstring keyOfMemory();
ComPtr<IWorkspace>& memoryOfThread();

}  // namespace qiro
