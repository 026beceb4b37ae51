#include "platform/com/runningtracker.h"

#include <utility>

#include "platform/com/answer.h"

namespace qiro {

namespace {
thread_local ITrackCancel* current = nullptr;
}

RunningTracker::RunningTracker(ITrackCancel* tracker) : outer_(std::exchange(current, tracker)) {}
RunningTracker::~RunningTracker() { current = outer_; }

void RunningTracker::goOn() {
  VARIANT_BOOL more = VARIANT_TRUE;
  if (current && (current->Continue(&more) != S_OK || !more)) throw E_ABORT;
}

bool RunningTracker::isCancelled() {
  VARIANT_BOOL cancelled = VARIANT_FALSE, more = VARIANT_TRUE;
  if (const auto status = query<ICancelStatus>(current))
    status->get_Cancelled(&cancelled);
  else if (current)
    cancelled = current->Continue(&more) != S_OK || !more;
  return cancelled;
}

ComPtr<IStepProgressor> RunningTracker::progressor() {
  ComPtr<IProgressor> progressor;
  if (current) current->get_Progressor(progressor.out());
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
