// What connects raster work to the progress bar and the cancel button of its tool, and keeps it from
// gathering statistics.
#pragma once

#include "platform/raster/rasterstatus.h"
#include "qiro/support/unknown.h"

namespace qiro {

// Hears of the raster work of its thread for as long as it stands. The tracker, which may be null, must
// outlive it.
class BroadcastRasterStatusEvent final
    : public Implements<Unknown, IRasterStatusEvent, IRasterStatusEvent2, IERasterStatus> {
 public:
  explicit BroadcastRasterStatusEvent(ITrackCancel* tracker);
  const wchar_t* GetClassNameW() override { return L"BroadcastRasterStatusEvent"; }

  HRESULT OnRange(std::int32_t minimum, std::int32_t maximum) override;
  HRESULT OnPosition(std::int32_t position) override;  // 1 when a stop was asked for
  HRESULT OnFinished() override;

  HRESULT OnBegin(const wchar_t*) override { return S_OK; }
  HRESULT OnEnd(const wchar_t*) override { return S_OK; }
  HRESULT GoOn(VARIANT_BOOL* answer) override;

  HRESULT PutMessage(const wchar_t* text) override;
  HRESULT ShouldStop(VARIANT_BOOL* answer) override;
  HRESULT PutPercent(std::int32_t step, double percent) override;
  HRESULT Finish() override { return S_OK; }

 private:
  ~BroadcastRasterStatusEvent() override;
  bool isStopped() const;
  ComPtr<IStepProgressor> bar() const;
  void show(IStepProgressor& bar);

  ComPtr<IRasterStatusSource> source_;
  ComPtr<IRasterStatusConnection> connections_[2];
  ITrackCancel* tracker_;
  ICancelStatus* status_ = nullptr;  // the tracker's; null when it has none
  bool shown_ = false;
};

// While one stands, saved rasters get no statistics by themselves.
class AutoStatsBlocker {
 public:
  AutoStatsBlocker();
  AutoStatsBlocker(const AutoStatsBlocker&) = default;
  AutoStatsBlocker& operator=(const AutoStatsBlocker&) = default;
  ~AutoStatsBlocker();

 private:
  std::int32_t automatic_ = 0;
  VARIANT_BOOL trusts_ = VARIANT_FALSE;
  ComPtr<IRasterSettings> settings_;
};

}  // namespace qiro
