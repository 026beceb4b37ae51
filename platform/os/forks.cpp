#include "platform/os/forks.h"

#include <pthread.h>

#include <array>
#include <atomic>
#include <ranges>

namespace qiro {
namespace {

std::atomic<unsigned> forks = 0;
constinit std::array<ForkSteps, kAtForks> all{};

void prepare() {
  bool hasTurn = true;
  for (const ForkSteps& each : all) {
    if (each.takeTurn) hasTurn = each.takeTurn();
    if (each.before) each.before(hasTurn);
  }
}
void goOn(void (*ForkSteps::*step)()) {
  for (const ForkSteps& each : all | std::views::reverse)
    if (each.*step) (each.*step)();
}

[[maybe_unused]] const int isPrepared = ::pthread_atfork(
    prepare, [] { goOn(&ForkSteps::inParent); }, [] { ++forks, goOn(&ForkSteps::inChild); });

}  // namespace

bool atFork(AtFork place, const ForkSteps& steps) {
  return all.at(static_cast<std::size_t>(place)) = steps, true;
}

unsigned forksSoFar() { return forks.load(std::memory_order_relaxed); }

}  // namespace qiro
