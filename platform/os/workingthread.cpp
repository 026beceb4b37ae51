/*
 * Numbers threads from an atomic counter when first asked, beginning at 1 so that 0 stays free;
 * WorkFor swaps another number in and later restores the previous one.
 */
#include "platform/os/workingthread.h"

#include <atomic>
#include <utility>

namespace qiro {

static thread_local ThreadNumber other = 0;  // for a thread that works for itself

ThreadNumber ownThread() {
  static std::atomic<ThreadNumber> last = 0;
  thread_local const ThreadNumber own = ++last;
  return own;
}
ThreadNumber workingThread() { return other == 0 ? ownThread() : other; }

WorkFor::WorkFor(ThreadNumber thread) : before_(std::exchange(other, thread)) {}
WorkFor::~WorkFor() { other = before_; }

}  // namespace qiro
