#include "platform/os/forks.h"

#include <pthread.h>

#include <atomic>

namespace qiro {

static std::atomic<unsigned> forks = 0;
static const int counted = ::pthread_atfork(nullptr, nullptr, [] { ++forks; });

unsigned forksSoFar() {
  static_cast<void>(counted);
  return forks.load(std::memory_order_relaxed);
}

}  // namespace qiro
