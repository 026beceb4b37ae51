// The cancel button and the progress bar of a run, for callers that have none of their own. Cancel may
// be called from another thread.
#include <algorithm>
#include <atomic>
#include <mutex>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/object.h"
#include "platform/gp/messages.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

class TrackCancel final : public Object<ITrackCancel, ICancelStatus, IStepProgressor> {
 public:
  HRESULT Cancel() override { return cancelled_ = true, S_OK; }
  HRESULT Reset() override { return cancelled_ = false, S_OK; }
  HRESULT Continue(VARIANT_BOOL* goOn) override {
    const bool cancelled = cancelled_;
    if (goOn) *goOn = cancelled ? VARIANT_FALSE : VARIANT_TRUE;
    return cancelled ? S_FALSE : S_OK;
  }
  // Its own progress bar, until another one is set, or none.
  HRESULT get_Progressor(IProgressor** progressor) override {
    return (ownShown_ ? ComPtr<IProgressor>(this) : progressor_).copyTo(progressor);
  }
  HRESULT putref_Progressor(IProgressor* progressor) override {
    ownShown_ = progressor == this;
    return progressor_ = ownShown_ ? nullptr : progressor, S_OK;  // holding itself, it would never go
  }
  HRESULT get_Cancelled(VARIANT_BOOL* cancelled) override {
    return cancelled ? (*cancelled = cancelled_ ? VARIANT_TRUE : VARIANT_FALSE, S_OK) : E_POINTER;
  }

  HRESULT get_Message(BSTR* message) override {
    const std::lock_guard lock(mutex_);
    return answerText(message_.view(), message);
  }
  HRESULT put_Message(const wchar_t* message) override {
    const std::lock_guard lock(mutex_);
    return message_ = message, S_OK;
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
  HRESULT put_Position(std::int32_t value) override { return position_ = value, S_OK; }
  HRESULT Step() override { return position_ = std::min(position_ + step_, high_.load()), S_OK; }

 private:
  std::atomic<bool> cancelled_ = false;
  std::atomic<std::int32_t> low_ = 0, high_ = 100, step_ = 1, position_ = 0;
  bool ownShown_ = true;
  ComPtr<IProgressor> progressor_;
  std::mutex mutex_;
  String message_;
};

const ClassRegistration registration = registerClass<TrackCancel>(CLSID_TrackCancel, L"qiro.TrackCancel");

}  // namespace
}  // namespace qiro
