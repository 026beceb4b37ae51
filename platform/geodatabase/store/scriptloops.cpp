// What a thread's readers know of the loop for which they read.
#include "platform/geodatabase/renewedrows.h"
#include "platform/geodatabase/slowcaller.h"

namespace qiro {

SlowCaller::Rows& SlowCaller::ofThread() {
  thread_local Rows rows = Rows::forCaller;
  return rows;
}

RenewedRows*& RenewedRows::ofThread() {
  thread_local RenewedRows* innermost = nullptr;
  return innermost;
}

}  // namespace qiro
