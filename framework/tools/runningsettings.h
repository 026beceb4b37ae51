// The settings with which this thread runs a tool. What the tool calls by name, as a script does, follows them, and what it
// sets or loads there is the run's own.
//
//   RunningSettings running(environments);   // who runs a tool, until the end of the scope
#pragma once

#include "qiro/scripting/gpscriptbase.h"

namespace qiro {

class RunningSettings {
 public:
  explicit RunningSettings(IGPEnvironmentManager* environments);
  ~RunningSettings();
  RunningSettings(const RunningSettings&) = delete;
  RunningSettings& operator=(const RunningSettings&) = delete;

  // Within a tool the thread's script has them for one call. Else nothing changes.
  class ForCall {
   public:
    explicit ForCall(GpScriptBase& script);
    ~ForCall();
    ForCall(const ForCall&) = delete;
    ForCall& operator=(const ForCall&) = delete;

   private:
    void exchange();

    RunningSettings* const run_;
    GpScriptBase& script_;
    String workspace_;  // in which the tool itself looks for names
  };

 private:
  IGPEnvironmentManager* const environments_;
  RunningSettings* const outer_;
  GpScriptBase::OfThread called_;         // made with the first call
  ComPtr<IGPEnvironmentManager> loaded_;  // the geoprocessor's meanwhile, which LoadSettings changes
};

}  // namespace qiro
