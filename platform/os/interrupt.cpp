/*
 * Puts a handler for SIGINT in front of the program's own, which cancels the tracker and then
 * calls the program's. `running` is claimed first, so that one object at most changes the handler;
 * the destructor undoes both.
 */
#include "platform/os/interrupt.h"

#include <signal.h>

#include <atomic>

namespace qiro {
namespace {

std::atomic<ITrackCancel*> running = nullptr;
struct sigaction programs = {};

// Cancel only sets a flag, as a handler must.
void hear(int signal) {
  if (ITrackCancel* const cancel = running) cancel->Cancel();
  programs.sa_handler(signal);
}

bool hasHandler(const struct sigaction& action) {
  // A handler with SA_SIGINFO takes three arguments, and `hear` passes on only one.
  return !(action.sa_flags & SA_SIGINFO) && action.sa_handler != SIG_DFL && action.sa_handler != SIG_IGN;
}

}  // namespace

CancelOnInterrupt::CancelOnInterrupt(ITrackCancel* cancel) {
  ITrackCancel* none = nullptr;
  if (!cancel || !running.compare_exchange_strong(none, cancel)) return;
  sigaction(SIGINT, nullptr, &programs);
  if (!hasHandler(programs)) {
    running = nullptr;
    return;
  }
  // Mask and flags stay those of the program.
  struct sigaction own = programs;
  own.sa_handler = hear;
  sigaction(SIGINT, &own, nullptr);
  cancel_ = cancel;
}

CancelOnInterrupt::~CancelOnInterrupt() {
  if (!cancel_) return;
  sigaction(SIGINT, &programs, nullptr);
  running = nullptr;
  cancel_->Reset();  // the next run begins anew
}

}  // namespace qiro
