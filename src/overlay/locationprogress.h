// What the user sees of a selection by location, and whether it was cancelled. The progress bar is the
// tracker's: it is taken from it for the time of the run, and given back.
//
//   progress.start(text, progress.isShown() ? side.count() : 0);
//   while (side.next()) progress.step();
#pragma once

#include <chrono>

#include "platform/com/trackcancel.h"
#include "platform/text/string.h"

namespace qiro {

class LocationProgress {
 public:
  explicit LocationProgress(ITrackCancel* tracker);  // may be null
  ~LocationProgress();
  LocationProgress(const LocationProgress&) = delete;
  LocationProgress& operator=(const LocationProgress&) = delete;

  bool isShown() const { return progressor_ != nullptr; }
  // `textId`: of the string table. `steps`: 0 when nobody knows how many.
  void start(int textId, std::int32_t steps = 0);
  // Other work in between: what was done before it goes on with resume().
  struct Work {
    String text;
    std::int32_t steps = 0, count = 0;
  };
  Work current() const { return work_; }
  void resume(const Work& work);
  // For every feature; tells and asks a few times a second. Throws E_ABORT when the run was cancelled.
  void step();
  void showStep(std::int32_t count);
  bool isCancelled() const;

 private:
  void tell();

  ITrackCancel* tracker_;
  ComPtr<IProgressor> progressor_;
  ComPtr<IStepProgressor> bar_;
  Work work_;
  std::chrono::steady_clock::time_point told_;
};

}  // namespace qiro
