/*
 * Gives each thread a flag of its own, false at first.
 */
#include "platform/geodatabase/slowcaller.h"

namespace qiro {

bool& SlowCaller::ofThread() {
  thread_local bool isSlow = false;
  return isSlow;
}

}  // namespace qiro
