// The message list of the tool that this thread runs: where messages go that name no list.
//
//   const RunningMessages running(messages);   // until the end of the scope
#pragma once

#include "platform/gp/messages.h"

namespace qiro {

class RunningMessages {
 public:
  explicit RunningMessages(IGPMessages* messages) : outer_(current_) { current_ = messages; }
  ~RunningMessages() { current_ = outer_; }
  RunningMessages(const RunningMessages&) = delete;
  RunningMessages& operator=(const RunningMessages&) = delete;

  // The given list, else the running tool's; null when no tool runs.
  static IGPMessages* orRunning(IGPMessages* messages) { return messages ? messages : current_; }

 private:
  static thread_local IGPMessages* current_;
  IGPMessages* outer_;
};

}  // namespace qiro
