#include "platform/com/runningtracker.h"

namespace qiro {

namespace {
const OfCaller<const ComPtr<ITrackCancel>> trackerOfThread;

ITrackCancel* tracker() {
  const auto* const own = trackerOfThread.get();
  return own ? own->get() : nullptr;
}
}  // namespace

RunningTracker::RunningTracker(ITrackCancel* tracker)
    : scope_(trackerOfThread, std::make_shared<const ComPtr<ITrackCancel>>(tracker)) {}

void RunningTracker::goOn() {
  VARIANT_BOOL more = VARIANT_TRUE;
  ITrackCancel* const current = tracker();
  if (current && (current->Continue(&more) != S_OK || !more)) throw E_ABORT;
}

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
  RunningTracker::goOn();
  if (bar_) bar_->Step();
}

}  // namespace qiro
