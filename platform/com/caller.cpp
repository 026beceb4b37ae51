/*
 * Keeps each thread's list of values and numbers the places in it.
 */
#include "platform/com/caller.h"

#include <atomic>

namespace qiro {

Caller::All& Caller::ofThread() {
  thread_local All all;
  return all;
}

std::size_t Caller::newPlace() {
  static std::atomic<std::size_t> next = 0;
  return next++;
}

}  // namespace qiro
