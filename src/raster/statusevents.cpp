/*
 * Passes the progress of raster work on to a cancel tracker's step bar, brings the user's
 * cancellation back, and holds two statistics settings at other values for a scope. The event
 * object connects itself to one status source through two connections on construction and
 * disconnects in its destructor. Its callbacks fetch the bar anew from the tracker and do nothing
 * to it where there is none. They share shown_, which keeps a message or percentage from
 * disturbing a bar that is already up.
 */
#include "qiro/raster/statusevents.h"

#include "platform/com/createinstance.h"

namespace qiro {
namespace {
constexpr CLSID kConnections[] = {CLSID_RasterStatusConnection, CLSID_RasterStatusConnection2};
}

BroadcastRasterStatusEvent::BroadcastRasterStatusEvent(ITrackCancel* tracker)
    : source_(create<IRasterStatusSource>(CLSID_RasterStatusSource)),
      tracker_(tracker),
      status_(query<ICancelStatus>(tracker).get()) {
  for (int i = 0; i < 2; ++i) {
    connections_[i] = create<IRasterStatusConnection>(kConnections[i]);
    if (source_ && connections_[i])
      connections_[i]->Connect(static_cast<IQIROInternalUnknown*>(this), source_.get());
  }
}

BroadcastRasterStatusEvent::~BroadcastRasterStatusEvent() {
  for (const auto& connection : connections_) {
    if (source_ && connection)
      connection->Disconnect(static_cast<IQIROInternalUnknown*>(this), source_.get());
  }
}

// Asks the tracker's cancel status where it has one, and otherwise Continue, where any result but
// S_OK also counts as a stop. Without a tracker nothing can stop the work.
bool BroadcastRasterStatusEvent::isStopped() const {
  VARIANT_BOOL cancelled = VARIANT_FALSE, goOn = VARIANT_TRUE;
  if (status_) {
    status_->get_Cancelled(&cancelled);
    return cancelled != VARIANT_FALSE;
  }
  if (!tracker_) return false;
  return tracker_->Continue(&goOn) != S_OK || !goOn;
}

ComPtr<IStepProgressor> BroadcastRasterStatusEvent::bar() const {
  ComPtr<IProgressor> progressor;
  if (tracker_) tracker_->get_Progressor(progressor.out());
  return query<IStepProgressor>(progressor);
}

void BroadcastRasterStatusEvent::show(IStepProgressor& bar) {
  if (!shown_) bar.Show();
  shown_ = true;
}

HRESULT BroadcastRasterStatusEvent::OnRange(std::int32_t minimum, std::int32_t maximum) {
  const auto steps = bar();
  if (!steps) return S_OK;
  steps->put_MinRange(minimum);
  steps->put_MaxRange(maximum);
  // An empty range such as 0 to 0 hides the bar and clears shown_, so the next message puts up a
  // bar from 0 to 100.
  shown_ = minimum < maximum;
  if (shown_) {
    steps->Show();
  } else {
    steps->Hide();
  }
  return S_OK;
}

HRESULT BroadcastRasterStatusEvent::OnPosition(std::int32_t position) {
  if (const auto steps = bar()) steps->put_Position(position);
  return isStopped() ? 1 : S_OK;
}

HRESULT BroadcastRasterStatusEvent::OnFinished() {
  if (const auto steps = bar()) steps->Hide();
  shown_ = false;
  return S_OK;
}

HRESULT BroadcastRasterStatusEvent::GoOn(VARIANT_BOOL* answer) {
  if (answer && tracker_) *answer = toVariantBool(!isStopped());
  return S_OK;
}

HRESULT BroadcastRasterStatusEvent::PutMessage(const wchar_t* text) {
  ComPtr<IProgressor> progressor;
  if (tracker_) tracker_->get_Progressor(progressor.out());
  if (progressor) progressor->put_Message(text);
  const auto steps = query<IStepProgressor>(progressor);
  // A bar that is up keeps its range: after OnRange(0, 5000) a message changes only the text.
  if (!steps || shown_) return S_OK;
  steps->put_MinRange(0);
  steps->put_MaxRange(100);
  return show(*steps), S_OK;
}

HRESULT BroadcastRasterStatusEvent::ShouldStop(VARIANT_BOOL* answer) {
  return answerBool(isStopped(), answer);
}

HRESULT BroadcastRasterStatusEvent::PutPercent(std::int32_t, double percent) {
  const auto steps = bar();
  if (!steps) return S_OK;
  show(*steps);
  // The fraction is cut off, so 42.9 becomes position 42.
  steps->put_Position(static_cast<std::int32_t>(percent));
  return S_OK;
}

// Both old values are read before the new ones are put, because the destructor writes back what
// was read here.
AutoStatsBlocker::AutoStatsBlocker() : settings_(create<IRasterSettings>(CLSID_RasterSettings)) {
  if (!settings_) return;
  settings_->get_AutomaticStatistics(&automatic_);
  settings_->get_TrustsStatistics(&trusts_);
  settings_->put_AutomaticStatistics(0);
  settings_->put_TrustsStatistics(VARIANT_TRUE);
}

AutoStatsBlocker::~AutoStatsBlocker() {
  if (!settings_) return;
  settings_->put_AutomaticStatistics(automatic_);
  settings_->put_TrustsStatistics(trusts_);
}

}  // namespace qiro
