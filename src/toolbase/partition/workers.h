// The processes that help with a run, on this machine. The list of their ids is the caller's.
#pragma once

#include <vector>

#include "platform/gp/messages.h"
#include "platform/os/handle.h"
#include "platform/text/string.h"

namespace qiro {

class Workers {
 public:
  explicit Workers(std::vector<std::uint32_t>& processes) : processes_(processes) {}
  ~Workers() { forget(); }
  Workers(const Workers&) = delete;
  Workers& operator=(const Workers&) = delete;

  // Each reads the job file as its standard input. Those that cannot be started are left out, with a message.
  void start(int count, const String& jobFile, IGPMessages* messages);
  bool areThere() const { return !processes_.empty(); }
  bool areRunning() const;  // at least one
  // Until all have ended. E_ABORT when that is cancelled; then none is left.
  HRESULT wait(ITrackCancel* cancel, IGPMessages* messages);
  void kill();
  void leaveAlone() { forget(); }  // they go on without this process

 private:
  void forget();

  std::vector<std::uint32_t>& processes_;
  std::vector<HANDLE> words_;  // what each of them says to standard error
};

}  // namespace qiro
