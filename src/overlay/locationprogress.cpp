#include "src/overlay/locationprogress.h"

#include "platform/com/answer.h"
#include "qiro/support/library.h"

namespace qiro {
namespace {

constexpr std::int32_t kStepsOfALook = 64;  // looking at the clock costs more than a step
constexpr std::chrono::milliseconds kPause{250};

}  // namespace

LocationProgress::LocationProgress(ITrackCancel* tracker) : tracker_(tracker) {
  if (!tracker_) return;
  tracker_->get_Progressor(progressor_.out());
  tracker_->putref_Progressor(nullptr);
}

LocationProgress::~LocationProgress() {
  if (tracker_) tracker_->putref_Progressor(progressor_.get());
}

void LocationProgress::start(int textId) {
  text_ = String(textId, resourceModule());
  count_ = 0;
  tell();
}

void LocationProgress::step() {
  if (++count_ % kStepsOfALook == 0 && std::chrono::steady_clock::now() - told_ > kPause) tell();
}

void LocationProgress::tell() {
  told_ = std::chrono::steady_clock::now();
  if (progressor_) progressor_->put_Message(String::formatted(L"%s %d", text_, count_).c_str());
  if (isCancelled()) throw E_ABORT;
}

bool LocationProgress::isCancelled() const {
  VARIANT_BOOL goOn = VARIANT_TRUE;
  return tracker_ && (tracker_->Continue(&goOn) != S_OK || !goOn);
}

}  // namespace qiro
