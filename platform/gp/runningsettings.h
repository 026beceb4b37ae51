// The settings with which this thread runs a tool. What the tool calls by name, as a script does, follows them.
//
//   const RunningSettings running(environments);   // who runs a tool, until the end of the scope
#pragma once

#include "platform/gp/environment.h"

namespace qiro {

class RunningSettings {
 public:
  explicit RunningSettings(IGPEnvironmentManager* environments);
  ~RunningSettings();
  RunningSettings(const RunningSettings&) = delete;
  RunningSettings& operator=(const RunningSettings&) = delete;

  static IGPEnvironmentManager* ofThread();  // null when no tool runs

 private:
  IGPEnvironmentManager* const outer_;
};

}  // namespace qiro
