/*
 * Counts the steps of a selection, shows them on the tracker's progressor and stops the work when
 * the user cancels. The constructor takes the progressor off the tracker and the destructor puts
 * it back, so the tracker does not move it in between. step counts cheaply and now and then calls
 * tell, which looks for a cancellation before it shows the count.
 */
#include "src/overlay/locationprogress.h"

#include "platform/com/answer.h"
#include "qiro/support/library.h"

namespace qiro {
namespace {

constexpr std::int32_t kStepsOfALook = 16;  // looking at the clock costs more than a step
constexpr std::chrono::milliseconds kPause{250};

}  // namespace

LocationProgress::LocationProgress(ITrackCancel* tracker) : tracker_(tracker) {
  if (!tracker_) return;
  tracker_->get_Progressor(progressor_.out());
  tracker_->putref_Progressor(nullptr);
  bar_ = query<IStepProgressor>(progressor_);
}

LocationProgress::~LocationProgress() {
  if (tracker_) tracker_->putref_Progressor(progressor_.get());
}

void LocationProgress::start(int textId, std::int32_t steps) {
  resume({String(textId, resourceModule()), steps, 0});
  tell();
}

void LocationProgress::resume(const Work& work) {
  work_ = work;
  // Without a positive number of steps the bar stays as it is, though the count still runs.
  if (!bar_ || work_.steps <= 0) return;
  bar_->put_MinRange(0);
  bar_->put_MaxRange(work_.steps);
  bar_->put_StepValue(1);
  bar_->put_Position(work_.count);
  bar_->Show();
}

void LocationProgress::step() {
  // The clock is read at steps 16, 32 and so on, and tell follows only when 250 milliseconds have
  // passed since the last time.
  if (++work_.count % kStepsOfALook == 0 && std::chrono::steady_clock::now() - told_ > kPause) tell();
}

void LocationProgress::showStep(std::int32_t count) {
  work_.count = count;
  if (progressor_) progressor_->put_Message(String::formatted(L"%s %d", work_.text, count).c_str());
  if (bar_) bar_->put_Position(count);
}

void LocationProgress::tell() {
  told_ = std::chrono::steady_clock::now();
  if (isCancelled()) {
    if (progressor_) progressor_->Hide();
    // Thrown as a bare HRESULT, so callers must catch that type. start can throw it too.
    throw E_ABORT;
  }
  showStep(work_.count);
}

bool LocationProgress::isCancelled() const {
  VARIANT_BOOL goOn = VARIANT_TRUE;
  // A failing tracker counts as cancelled; without a tracker the work cannot be cancelled.
  return tracker_ && (tracker_->Continue(&goOn) != S_OK || !goOn);
}

}  // namespace qiro
