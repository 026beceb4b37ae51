// The settings that models and processes have of their own. While one is packed its values are read as they
// will be when it runs: in its workspace, and with what "%NAME%" stands for.
//
//   const RunSettings here(session, settings);
//   ...                                             // pack the values
//   packSettings(session, *settings);               // a mask and its like come along
#pragma once

#include "platform/gp/parameter.h"
#include "src/consolidation/session.h"

namespace qiro::consolidation {

class RunSettings {
 public:
  // Around those that hold already. `own` may be null.
  RunSettings(Session& session, IGPEnvironmentManager* own);
  ~RunSettings();
  RunSettings(const RunSettings&) = delete;
  RunSettings& operator=(const RunSettings&) = delete;

 private:
  Session& session_;
  const ComPtr<IGPEnvironmentManager> before_;
  BString workspace_;
};

// The value with its variables filled in, or itself where there are none. Scratch places stay names.
ComPtr<IGPValue> withVariables(const Session& session, const ComPtr<IGPValue>& value);

// In place: workspaces are places of this machine and go, data that settings name is packed.
void packSettings(Session& session, IGPEnvironmentManager& settings);

}  // namespace qiro::consolidation
