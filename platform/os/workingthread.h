// For which thread the calling one works. Most work for themselves; one that does the steps of another, which
// waits for it, works for that one: what belongs to a thread, such as a geodatabase that it has opened or a transaction,
// belongs to both.
//
//   const ThreadNumber caller = workingThread();
//   std::thread([caller] { const WorkFor steps(caller); … }).join();
#pragma once

#include <cstdint>

namespace qiro {

// A thread is known by a number that never comes again, as a std::thread::id does once the thread has ended. 0 is none.
using ThreadNumber = std::uint64_t;

ThreadNumber ownThread();  // the calling one itself
ThreadNumber workingThread();

// One thread at a time may work for another.
class WorkFor {
 public:
  explicit WorkFor(ThreadNumber thread);
  ~WorkFor();
  WorkFor(const WorkFor&) = delete;
  WorkFor& operator=(const WorkFor&) = delete;

 private:
  const ThreadNumber before_;
};

}  // namespace qiro
