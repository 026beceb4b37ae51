/*
 * Keeps one status object for each thread, through which raster work reports and learns whether to
 * stop. Four class ids all answer that object, and the connection classes add sinks to its lists
 * or take them out. `statusOfThread` wraps one piece of work in a `Reported`, which tells the
 * sinks of its range, positions and end. Because the object is thread-local, sinks and tracker
 * have to be set on the thread that starts the work.
 */
#include "platform/raster/rasterstatus.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "platform/com/createinstance.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

// Not counted: a sink disconnects before it goes. It is told again by the pointer that it came with.
template <class Event>
struct Sink {
  IUnknown* object;
  Event* event;
};

// The status of one thread, behind all its class ids.
class ThreadStatus final
    : public Object<IRasterStatusSource, IRasterErrorState, IRasterProgress, IRasterSettings> {
 public:
  HRESULT get_SinkCount(std::int32_t* count) override {
    return answerValue(sinks_.size() + askedSinks_.size(), count);
  }

  HRESULT GetState(std::int32_t* type, std::int32_t* code, BSTR* first, BSTR* second) override {
    if (!type || !code) return E_POINTER;
    *type = type_, *code = code_;
    RETURN_IF_FAILED(answerText(first_.view(), first));
    return answerText(second_.view(), second);
  }
  HRESULT PutState(std::int32_t type, std::int32_t code, const wchar_t* first,
                   const wchar_t* second) override {
    type_ = type, code_ = code, first_ = first, second_ = second;
    return S_OK;
  }

  // Held by a counted pointer until `LetTrackerGo` or the next tracker.
  HRESULT TakeTracker(ITrackCancel* tracker) override { return tracker_ = tracker, S_OK; }
  HRESULT LetTrackerGo() override { return tracker_.reset(), S_OK; }

  HRESULT get_AutomaticStatistics(std::int32_t* kind) override { return answerValue(automatic_, kind); }
  HRESULT put_AutomaticStatistics(std::int32_t kind) override { return automatic_ = kind, S_OK; }
  HRESULT get_TrustsStatistics(VARIANT_BOOL* trusts) override { return answerValue(trusts_, trusts); }
  HRESULT put_TrustsStatistics(VARIANT_BOOL trusts) override { return trusts_ = trusts, S_OK; }

  bool isWatched() const { return tracker_ || !sinks_.empty() || !askedSinks_.empty(); }
  // The two are judged differently: a tracker stops the work with anything but S_OK, while a sink
  // whose `GoOn` fails is passed over.
  bool isStopped() const {
    VARIANT_BOOL goOn = VARIANT_TRUE;
    if (tracker_ && (tracker_->Continue(&goOn) != S_OK || !goOn)) return true;
    return std::ranges::any_of(askedSinks_, [&](const auto& sink) {
      // Set again for each sink, so that one which writes nothing counts as going on.
      goOn = VARIANT_TRUE;
      return SUCCEEDED(sink.event->GoOn(&goOn)) && !goOn;
    });
  }

  // Public, since `Connection` reaches the lists by member pointer and `Reported` walks through
  // them.
  std::vector<Sink<IRasterStatusEvent>> sinks_;
  std::vector<Sink<IRasterStatusEvent2>> askedSinks_;

 private:
  std::int32_t type_ = kNoRasterMessage, code_ = 0;
  String first_, second_;
  ComPtr<ITrackCancel> tracker_;
  std::int32_t automatic_ = 0;
  VARIANT_BOOL trusts_ = VARIANT_FALSE;
};

// Made at the first call on each thread.
const ComPtr<ThreadStatus>& ownStatus() {
  thread_local const ComPtr<ThreadStatus> status = make<ThreadStatus>();
  return status;
}

// `kSinks` chooses the list, so one class serves both kinds of event.
template <class Event, std::vector<Sink<Event>> ThreadStatus::*kSinks>
class Connection final : public Object<IRasterStatusConnection> {
 public:
  HRESULT Connect(IUnknown* object, IRasterStatusSource* source) override {
    const auto sink = query<Event>(object);
    if (!sink || !source) return E_POINTER;
    // The cast is not checked: `source` must be the status object that the class ids above answer.
    // An object connected twice is told twice.
    return (static_cast<ThreadStatus*>(source)->*kSinks).push_back({object, sink.get()}), S_OK;
  }
  HRESULT Disconnect(IUnknown* object, IRasterStatusSource* source) override {
    if (!object || !source) return E_POINTER;
    // Removes every entry of this object, also after several calls of `Connect`; one that was
    // never connected is no error.
    std::erase_if(static_cast<ThreadStatus*>(source)->*kSinks,
                  [&](const Sink<Event>& sink) { return sink.object == object; });
    return S_OK;
  }
};

// Work that tells how far it is.
class Reported {
 public:
  explicit Reported(const ComPtr<ThreadStatus>& status) : status_(status) {
    for (const auto& sink : status_->sinks_) sink.event->OnRange(0, 100);
  }
  ~Reported() {
    for (const auto& sink : status_->sinks_) sink.event->OnFinished();
  }
  // A copy would tell the sinks twice that the work has finished.
  Reported(const Reported&) = delete;
  Reported& operator=(const Reported&) = delete;

  bool goesOn(double done) {
    // Cut to whole percents: 0.256 gives 25, and 1.2 is held at 100.
    const auto percent = static_cast<std::int32_t>(std::clamp(done, 0.0, 1.0) * 100);
    // Asked at each call, even when the percent stays the same, so a stop need not wait for the
    // next step.
    bool stopped = status_->isStopped();
    if (percent == percent_) return !stopped;
    percent_ = percent;
    // The call stands left of `||` so that every sink hears the position, even after one has asked
    // to stop.
    for (const auto& sink : status_->sinks_) stopped = sink.event->OnPosition(percent) == 1 || stopped;
    return !stopped;
  }

 private:
  ComPtr<ThreadStatus> status_;
  // Below any percent, so that the first call reports 0 too.
  std::int32_t percent_ = -1;
};

HRESULT answerStatus(REFIID id, void** out) {
  return answer([&] { return ownStatus()->QueryInterface(id, out); });
}
const ClassRegistration statusClasses[] = {
    {CLSID_RasterStatusSource, L"qiro.RasterStatusSource", &answerStatus},
    {CLSID_RasterErrorState, L"qiro.RasterErrorState", &answerStatus},
    {CLSID_RasterProgress, L"qiro.RasterProgress", &answerStatus},
    {CLSID_RasterSettings, L"qiro.RasterSettings", &answerStatus},
};
const ClassRegistration connectionClasses[] = {
    registerClass<Connection<IRasterStatusEvent, &ThreadStatus::sinks_>>(CLSID_RasterStatusConnection,
                                                                         L"qiro.RasterStatusConnection"),
    registerClass<Connection<IRasterStatusEvent2, &ThreadStatus::askedSinks_>>(
        CLSID_RasterStatusConnection2, L"qiro.RasterStatusConnection2"),
};

}  // namespace

namespace raster {
std::function<bool(double)> statusOfThread() {
  const auto& status = ownStatus();
  // Decided once, when the work begins. The caller must test the result, as calling an empty
  // function throws.
  if (!status->isWatched()) return {};
  // std::function needs something it can copy, which `Reported` is not; the copies share it, and
  // the last one to go ends the work.
  return [work = std::make_shared<Reported>(status)](double done) { return work->goesOn(done); };
}
}  // namespace raster

}  // namespace qiro
