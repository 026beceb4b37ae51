// The run of a tool whose work a script does. The script is a process of its own (python3) that asks this one
// for its parameters and settings, and lets it run other tools.
//
//   const auto run = std::make_shared<ScriptToolRun>();
//   run->parameters = parameters; run->settings = settings; run->cancel = cancel;
//   return runScript(L"/tools/buildings.py", run, messages);
#pragma once

#include <memory>
#include <mutex>

#include "framework/utilities/givenlayers.h"
#include "platform/com/array.h"
#include "platform/com/caller.h"
#include "platform/com/trackcancel.h"
#include "platform/gp/environment.h"
#include "platform/gp/messages.h"
#include "platform/gp/parameter.h"
#include "platform/os/workingthread.h"
#include "platform/text/string.h"

namespace qiro {

struct ScriptToolRun {
  ComPtr<IArray> parameters;  // the outputs are set in them
  ComPtr<IGPEnvironmentManager> settings;
  ComPtr<ITrackCancel> cancel;
  ComPtr<IGPMessages> messages;  // of the run, once it has begun
  String source;                 // of a script that has no file of its own
  String function;               // of the script, which does the work; empty for the script itself
  const Caller caller;
  const ThreadNumber thread = workingThread();
  // They change what the caller's own cursors and transactions hold, as he waits for them. Scripts that the
  // script starts beside itself do not hold this, and wait for each other.
  std::mutex isForCaller;
  GivenLayers layers;

  static bool isAsked(const String& question);
  HRESULT answer(const String& question, IGPValue* given, VARIANT* answer);

 private:
  ComPtr<IGPParameter> parameter(std::int32_t index) const;
};

// `script` names the file; for a script that has none, where it comes from. E_ABORT when it was cancelled:
// the script's process is ended then. What the script raises becomes an error message, with the line.
HRESULT runScript(const String& script, const std::shared_ptr<ScriptToolRun>& run, IGPMessages* messages);

// Where Python finds the module "tovask".
String pythonFolder();

}  // namespace qiro
