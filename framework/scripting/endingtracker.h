// The cancel tracker of somebody else's run, which can be ended for one of those who use it.
//
//   const auto own = make<EndingTracker>(caller);   // null for none
//   own->end();                                     // from any thread: the caller's goes on
//   make<EndingTracker>(caller, [&] { return … });  // asks whether to end
#pragma once

#include <atomic>
#include <functional>

#include "platform/carto/selectedrows.h"
#include "platform/com/answer.h"
#include "platform/com/object.h"
#include "platform/com/trackcancel.h"

namespace qiro {

class EndingTracker final : public Object<ITrackCancel, ICancelStatus> {
 public:
  explicit EndingTracker(ComPtr<ITrackCancel> caller, std::function<bool()> mustEnd = nullptr)
      : caller_(std::move(caller)), mustEnd_(std::move(mustEnd)) {}
  void end() { hasEnded_ = true; }

  // All else that the caller's can do, such as showing progress, it does itself.
  HRESULT QueryInterface(REFIID id, void** out) override {
    const HRESULT hr = Object::QueryInterface(id, out);
    return FAILED(hr) && out && caller_ ? caller_->QueryInterface(id, out) : hr;
  }
  HRESULT Cancel() override { return caller_ ? caller_->Cancel() : (end(), S_OK); }
  HRESULT Reset() override { return caller_ ? caller_->Reset() : S_OK; }
  HRESULT Continue(VARIANT_BOOL* goOn) override {
    const bool ends = hasEnded();
    const SelectedRows aside({});  // what he lets his user select meanwhile is none of the run's
    if (!ends && caller_) return caller_->Continue(goOn);
    if (goOn) *goOn = ends ? VARIANT_FALSE : VARIANT_TRUE;
    return ends ? S_FALSE : S_OK;
  }
  HRESULT get_Progressor(IProgressor** progressor) override {
    return caller_ ? caller_->get_Progressor(progressor) : (*progressor = nullptr, S_OK);
  }
  HRESULT putref_Progressor(IProgressor* progressor) override {
    return caller_ ? caller_->putref_Progressor(progressor) : S_OK;
  }
  HRESULT get_Cancelled(VARIANT_BOOL* cancelled) override {
    VARIANT_BOOL more = VARIANT_TRUE;
    const auto status = query<ICancelStatus>(caller_);
    if (!hasEnded() && status) return status->get_Cancelled(cancelled);
    return answerBool(Continue(&more) != S_OK || !more, cancelled);
  }

 private:
  bool hasEnded() const { return hasEnded_ || (mustEnd_ && mustEnd_()); }

  const ComPtr<ITrackCancel> caller_;
  const std::function<bool()> mustEnd_;
  std::atomic<bool> hasEnded_ = false;
};

}  // namespace qiro
