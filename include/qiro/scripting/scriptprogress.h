// ScriptProgress: the progress bar of a run's cancel tracker while a script has it. Tools that run meanwhile
// find none, and do not move it.
//
//   ScriptProgress progress;
//   progress.start(tracker, L"step", L"Counting", {0, 100, 10});
//   progress.moveTo(-1);                     // one step
//   progress.giveBack(tracker);
#pragma once

#include "platform/gp/messages.h"

namespace qiro {

class ScriptProgress {
 public:
  struct Range {
    std::int32_t minimum = 0, maximum = 100, interval = 1;
  };
  // All answer S_FALSE when there is no progress bar to act on, `start` also for a kind that is neither
  // "default" nor "step".
  HRESULT start(ITrackCancel* tracker, const wchar_t* kind, const wchar_t* label, const Range& range);
  HRESULT setLabel(ITrackCancel* tracker, const wchar_t* label);
  HRESULT moveTo(std::int32_t position);
  HRESULT giveBack(ITrackCancel* tracker);

 private:
  HRESULT take(ITrackCancel* tracker);

  ComPtr<IProgressor> taken_;
};

}  // namespace qiro
