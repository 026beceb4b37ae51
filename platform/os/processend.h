// Another process, also one that was not started here: when it ends, and how to end it. It is never the next one to which
// the system gives the same number.
//
//   const OtherProcess worker(processBehind(pipe));
//   worker.awaitEnd(isNotNeeded);
#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <string_view>

#include "platform/os/handle.h"

namespace qiro {

// Whether a process with this exit code was ended from outside, by a signal, or has crashed.
constexpr bool wasKilled(DWORD exitCode) { return exitCode > 128 && exitCode <= 128 + 64; }

class OtherProcess {
 public:
  explicit OtherProcess(DWORD process);
  ~OtherProcess();
  OtherProcess(const OtherProcess&) = delete;
  OtherProcess& operator=(const OtherProcess&) = delete;

  // Or until somebody sets `isOver`; at once where the system cannot tell.
  void awaitEnd(const std::atomic<bool>& isOver) const;
  void kill() const;

 private:
  const int file_;
};

// Ends the processes that have the variable ("NAME=value") from whoever has started them, and those that begin meanwhile.
// `isMeant` is asked with their command lines.
void killAllWith(std::string_view variable,
                 const std::function<bool(const std::string& commandLine)>& isMeant);

}  // namespace qiro
