/*
 * Finds the tracker that a RunningTracker has set up for the calling thread, and asks it whether
 * work may go on. Where there is none, work simply continues. A stop is kept in the shared
 * hasStopped, which the RunningTracker's owner can read afterwards.
 */
#include "platform/com/runningtracker.h"

namespace qiro {

namespace {
const OfCaller<RunningTracker::Tracked> trackedOfThread;

ITrackCancel* tracker() {
  const auto* const own = trackedOfThread.get();
  return own ? own->tracker.get() : nullptr;
}
}  // namespace

RunningTracker::RunningTracker(ITrackCancel* tracker)
    : tracked_(new Tracked{ComPtr<ITrackCancel>(tracker)}), scope_(trackedOfThread, tracked_) {}

void RunningTracker::goOn() {
  VARIANT_BOOL more = VARIANT_TRUE;
  ITrackCancel* const current = tracker();
  // A Continue that fails counts as a cancel, like one that answers false.
  if (!current || (current->Continue(&more) == S_OK && more)) return;
  trackedOfThread.get()->hasStopped = true;
  throw E_ABORT;
}

void RunningTracker::noteStop() {
  if (isCancelled()) trackedOfThread.get()->hasStopped = true;
}

bool RunningTracker::mustStop() {
  auto* const own = trackedOfThread.get();
  // Once a stop is noted the tracker is not asked again; if several callers get here together, the
  // exchange lets just one have true.
  return own && !own->hasStopped && isCancelled() && !own->hasStopped.exchange(true);
}

std::shared_ptr<const void> RunningTracker::ofThread() { return trackedOfThread.shared(); }

bool RunningTracker::isCancelled() {
  VARIANT_BOOL cancelled = VARIANT_FALSE, more = VARIANT_TRUE;
  ITrackCancel* const current = tracker();
  if (const auto status = query<ICancelStatus>(current))
    status->get_Cancelled(&cancelled);
  else if (current)
    cancelled = current->Continue(&more) != S_OK || !more;
  return cancelled;
}

ComPtr<IStepProgressor> RunningTracker::progressor() {
  ComPtr<IProgressor> progressor;
  if (ITrackCancel* const current = tracker()) current->get_Progressor(progressor.out());
  return query<IStepProgressor>(progressor);
}

// Keeps the bar's range, step and position before changing them, so that the destructor restores
// them even when step throws.
RunningSteps::RunningSteps(std::int32_t count) : bar_(RunningTracker::progressor()) {
  if (!bar_) return;
  bar_->get_MinRange(&least_), bar_->get_MaxRange(&most_);
  bar_->get_StepValue(&stepValue_), bar_->get_Position(&position_);
  bar_->put_MinRange(0), bar_->put_MaxRange(count);
  bar_->put_StepValue(1), bar_->put_Position(0);
}

RunningSteps::~RunningSteps() {
  if (!bar_) return;
  bar_->put_MinRange(least_), bar_->put_MaxRange(most_);
  bar_->put_StepValue(stepValue_), bar_->put_Position(position_);
}

void RunningSteps::step() {
  // Comes first, so that a cancelled step does not move the bar.
  RunningTracker::goOn();
  if (bar_) bar_->Step();
}

}  // namespace qiro
