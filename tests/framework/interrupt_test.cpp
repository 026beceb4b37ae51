// Ctrl+C while a tool runs.
#include "platform/os/interrupt.h"

#include <gtest/gtest.h>

#include <csignal>

#include "platform/com/createinstance.h"

namespace qiro {
namespace {

// Counts the interrupts that reach the program's own handler. A handler may run at any point of
// the program, so it touches no more than a volatile sig_atomic_t.
volatile std::sig_atomic_t heard = 0;

bool isCancelled(const ComPtr<ITrackCancel>& cancel) {
  VARIANT_BOOL cancelled = VARIANT_FALSE;
  query<ICancelStatus>(cancel)->get_Cancelled(&cancelled);
  return cancelled != VARIANT_FALSE;
}

TEST(Interrupts, CancelTheRunAndReachTheProgram) {
  const auto cancel = create<ITrackCancel>(CLSID_TrackCancel),
             other = create<ITrackCancel>(CLSID_TrackCancel);
  const auto before = std::signal(SIGINT, [](int) { heard = heard + 1; });
  {
    const CancelOnInterrupt first(cancel.get());
    { const CancelOnInterrupt second(other.get()); }
    // The second guard has ended by now, so this interrupt must cancel the first run, although the
    // other guard was made later.
    std::raise(SIGINT);
    EXPECT_TRUE(isCancelled(cancel));
    EXPECT_FALSE(isCancelled(other));
  }
  EXPECT_FALSE(isCancelled(cancel)) << "the next run begins anew";
  std::raise(SIGINT);
  EXPECT_FALSE(isCancelled(cancel));
  // One was heard beside the guard, one after it had gone.
  EXPECT_EQ(heard, 2);

  std::signal(SIGINT, SIG_IGN);
  const CancelOnInterrupt ignored(cancel.get());
  std::raise(SIGINT);
  EXPECT_FALSE(isCancelled(cancel)) << "the program does not want to hear of it";
  std::signal(SIGINT, before);
}

}  // namespace
}  // namespace qiro
