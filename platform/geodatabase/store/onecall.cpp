/*
 * Numbers the outermost call on each thread and lets a look count within that call until anything
 * is stored or 50 ms have gone.
 */
#include "platform/geodatabase/store/onecall.h"

#include <atomic>

namespace qiro::store {
namespace {
thread_local unsigned depth = 0, call = 0;
std::atomic<unsigned> callsSoFar = 0, storedSoFar = 0;
constexpr std::chrono::milliseconds kMoment{50};
}  // namespace

OneCall::OneCall() {
  // Calls inside a call keep its number; only the outermost takes a new one.
  if (depth++ == 0) call = ++callsSoFar;
}
OneCall::~OneCall() {
  if (--depth == 0) call = 0;
}
OneCall::Look OneCall::Look::now() {
  Look look;
  look.call_ = call, look.stored_ = storedSoFar, look.time_ = std::chrono::steady_clock::now();
  return look;
}
bool OneCall::Look::isRecent() const {
  return call_ != 0 && call_ == call && stored_ == storedSoFar &&
         std::chrono::steady_clock::now() - time_ < kMoment;
}
unsigned OneCall::number() { return call; }
void OneCall::hasStored() { ++storedSoFar; }

}  // namespace qiro::store
