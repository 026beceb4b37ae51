// For which thread the calling one works. Most work for themselves; one that does the steps of another, which
// waits for it, works for that one: what belongs to a thread, such as a transaction, belongs to both.
//
//   const std::thread::id caller = workingThread();
//   std::thread([caller] { const WorkFor steps(caller); … }).join();
#pragma once

#include <thread>

namespace qiro {

std::thread::id workingThread();

// One thread at a time may work for another.
class WorkFor {
 public:
  explicit WorkFor(std::thread::id thread);
  ~WorkFor();
  WorkFor(const WorkFor&) = delete;
  WorkFor& operator=(const WorkFor&) = delete;
};

}  // namespace qiro
