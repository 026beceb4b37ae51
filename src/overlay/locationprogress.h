// What the user sees of a selection by location, and whether it was cancelled. The progress bar is the
// tracker's: it is taken from it for the time of the run, and given back.
#pragma once

#include <chrono>

#include "platform/gp/messages.h"
#include "platform/text/string.h"

namespace qiro {

class LocationProgress {
 public:
  explicit LocationProgress(ITrackCancel* tracker);  // may be null
  ~LocationProgress();
  LocationProgress(const LocationProgress&) = delete;
  LocationProgress& operator=(const LocationProgress&) = delete;

  void start(int textId);  // a text of the string table
  // For every feature; tells and asks a few times a second. Throws E_ABORT when the run was cancelled.
  void step();
  bool isCancelled() const;

 private:
  void tell();

  ITrackCancel* tracker_;
  ComPtr<IProgressor> progressor_;
  String text_;
  std::int32_t count_ = 0;
  std::chrono::steady_clock::time_point told_;
};

}  // namespace qiro
