// What a thread's readers know of the loop for which they read.
#include "platform/geodatabase/renewedrows.h"
#include "platform/geodatabase/slowcaller.h"

namespace qiro {

bool& SlowCaller::ofThread() {
  thread_local bool isSlow = true;
  return isSlow;
}

RenewedRows*& RenewedRows::ofThread() {
  thread_local RenewedRows* innermost = nullptr;
  return innermost;
}

}  // namespace qiro
