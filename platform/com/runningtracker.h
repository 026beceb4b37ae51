// The cancel tracker of the tool for which this thread works, for long work whose callers hand none down.
//
//   const RunningTracker running(cancel);      // who runs a tool, until the end of the scope
//   for (…) {
//     RunningTracker::goOn();                  // throws when the tool was cancelled
#pragma once

#include <atomic>
#include <memory>

#include "platform/com/caller.h"
#include "platform/com/trackcancel.h"

namespace qiro {

class RunningTracker {
 public:
  explicit RunningTracker(ITrackCancel* tracker);
  // Whether somebody was told to end, and so has not done all that he would have.
  bool hasStopped() const { return tracked_->hasStopped; }

  static void goOn();
  // For who ends because of what another tracker has answered, mostly one around this one.
  static void noteStop();
  // For work that can be broken off anywhere, once: what the tool begins behind that tidies up.
  static bool mustStop();
  // For who waits in the middle of something: asks without the work that Continue may do, where it can.
  static bool isCancelled();
  // The same object as long as the same tool runs; null when none does.
  static std::shared_ptr<const void> ofThread();
  // The bar that shows how far the tool is; null when nobody watches.
  static ComPtr<IStepProgressor> progressor();

  struct Tracked {
    const ComPtr<ITrackCancel> tracker;
    std::atomic<bool> hasStopped = false;
  };

 private:
  const std::shared_ptr<Tracked> tracked_;
  const OfCaller<Tracked>::Scope scope_;
};

// A range of steps on the running tool's bar. The bar is put back as it was at the end.
class RunningSteps {
 public:
  explicit RunningSteps(std::int32_t count);
  ~RunningSteps();
  RunningSteps(const RunningSteps&) = delete;
  RunningSteps& operator=(const RunningSteps&) = delete;

  void step();  // throws when the tool was cancelled

 private:
  ComPtr<IStepProgressor> bar_;
  std::int32_t least_ = 0, most_ = 0, stepValue_ = 1, position_ = 0;
};

}  // namespace qiro
