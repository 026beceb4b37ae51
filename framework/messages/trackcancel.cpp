// The cancel button and the progress bar of a run, for callers that have none of their own. Cancel may
// be called from another thread.
#include <algorithm>
#include <atomic>
#include <chrono>
#include <mutex>
#include <utility>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/object.h"
#include "platform/gp/messages.h"
#include "platform/gp/progresslistener.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

// Serves as cancel flag, step progressor and source of reports in one object. Continue,
// put_Message, put_Position and Step end in report(), which passes the message and percent() to
// the listener that BeginReports set, until EndReports drops it. The flag and the numbers are
// atomics and need no lock; mutex_ guards the message, the listener and the time of the last
// report, and shown_ guards the choice of progressor.
class TrackCancel final : public Object<ITrackCancel, ICancelStatus, IStepProgressor, IReportsProgress> {
 public:
  HRESULT Cancel() override { return cancelled_ = true, S_OK; }
  HRESULT Reset() override { return cancelled_ = false, S_OK; }
  HRESULT Continue(VARIANT_BOOL* goOn) override {
    // Read once, so that goOn and the return value agree even if Cancel comes in between.
    const bool cancelled = cancelled_;
    report();
    if (goOn) *goOn = cancelled ? VARIANT_FALSE : VARIANT_TRUE;
    return cancelled ? S_FALSE : S_OK;
  }
  // Its own progress bar, until another one is set, or none.
  HRESULT get_Progressor(IProgressor** progressor) override {
    const std::lock_guard lock(shown_);
    return (ownShown_ ? ComPtr<IProgressor>(this) : progressor_).copyTo(progressor);
  }
  HRESULT putref_Progressor(IProgressor* progressor) override {
    // Declared before the lock and so destroyed after it: the former progressor, swapped in here,
    // is released when shown_ is free again.
    ComPtr<IProgressor> other(progressor);
    if (progressor == this) other.reset();  // holding itself, it would never go
    const std::lock_guard lock(shown_);
    ownShown_ = progressor == this;
    return std::swap(progressor_, other), S_OK;
  }
  HRESULT get_Cancelled(VARIANT_BOOL* cancelled) override {
    return cancelled ? (*cancelled = cancelled_ ? VARIANT_TRUE : VARIANT_FALSE, S_OK) : E_POINTER;
  }

  HRESULT get_Message(BSTR* message) override {
    const std::lock_guard lock(mutex_);
    return answerText(message_.view(), message);
  }
  HRESULT put_Message(const wchar_t* message) override {
    {
      // The block ends the lock before report(), which takes the same mutex; std::mutex must not
      // be locked twice by one thread.
      const std::lock_guard lock(mutex_);
      message_ = message;
    }
    return report();
  }
  HRESULT Show() override { return S_OK; }
  HRESULT Hide() override { return S_OK; }

  HRESULT get_MinRange(std::int32_t* value) override { return answerValue(low_, value); }
  HRESULT put_MinRange(std::int32_t value) override { return low_ = value, S_OK; }
  HRESULT get_MaxRange(std::int32_t* value) override { return answerValue(high_, value); }
  HRESULT put_MaxRange(std::int32_t value) override { return high_ = value, S_OK; }
  HRESULT get_StepValue(std::int32_t* value) override { return answerValue(step_, value); }
  HRESULT put_StepValue(std::int32_t value) override { return step_ = value, S_OK; }
  HRESULT get_Position(std::int32_t* value) override { return answerValue(position_, value); }
  HRESULT put_Position(std::int32_t value) override { return position_ = value, report(); }
  // Stops at the maximum: from 95, a step of 10 leads to 100 when high_ is 100.
  HRESULT Step() override { return position_ = std::min(position_ + step_, high_.load()), report(); }

  HRESULT BeginReports(IProgressListener* listener) override {
    if (!listener) return E_POINTER;
    const std::lock_guard lock(mutex_);
    // The first listener stays until EndReports; a second one gets S_FALSE.
    if (listener_) return S_FALSE;
    listener_ = listener, reported_ = {};
    return isHeard_ = true, S_OK;
  }
  HRESULT EndReports() override {
    const std::lock_guard lock(mutex_);
    // Sent without regard to the 250 milliseconds, so the listener gets the final state too.
    if (listener_) listener_->Report(message_, percent());
    isHeard_ = false;
    return listener_ = nullptr, S_OK;
  }

 private:
  // A listener that fails does not stop the tool.
  HRESULT report() {
    if (!isHeard_) return S_OK;
    const std::lock_guard lock(mutex_);
    const auto now = std::chrono::steady_clock::now();
    // The listener is tested again under the lock, since EndReports may have run after the test of
    // isHeard_.
    if (!listener_ || now - reported_ < std::chrono::milliseconds(250)) return S_OK;
    listener_->Report(message_, percent());
    return reported_ = now, S_OK;
  }
  std::int32_t percent() const {
    // In 64 bits, so that neither the differences nor the product overflow. With a range from 50
    // to 250, position 100 gives 50 * 100 / 200 = 25; an empty or reversed range gives 0.
    const std::int64_t low = low_, range = high_ - low, done = position_ - low;
    return range > 0 ? static_cast<std::int32_t>(std::clamp<std::int64_t>(done * 100 / range, 0, 100)) : 0;
  }

  std::atomic<bool> cancelled_ = false;
  std::atomic<std::int32_t> low_ = 0, high_ = 100, step_ = 1, position_ = 0;
  std::mutex shown_;  // tools that run beside each other may share a tracker
  bool ownShown_ = true;
  ComPtr<IProgressor> progressor_;
  std::mutex mutex_;
  String message_;
  std::atomic<bool> isHeard_ = false;  // without a listener, steps take no lock
  ComPtr<IProgressListener> listener_;
  std::chrono::steady_clock::time_point reported_;
};

const ClassRegistration registration = registerClass<TrackCancel>(CLSID_TrackCancel, L"qiro.TrackCancel");

}  // namespace
}  // namespace qiro
