// The settings that models and processes have of their own. While one is packed its values are read as they
// will be when it runs: in its workspace, and with what "%NAME%" stands for.
//
//   const RunSettings here(run, settings);
//   ...                                             // pack the values
//   packSettings(run, *settings);               // a mask and its like come along
#pragma once

#include "platform/gp/parameter.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

class RunSettings {
 public:
  // Around those that hold already. `own` may be null.
  RunSettings(PackageRun& run, IGPEnvironmentManager* own);
  ~RunSettings();
  RunSettings(const RunSettings&) = delete;
  RunSettings& operator=(const RunSettings&) = delete;

 private:
  PackageRun& run_;
  const ComPtr<IGPEnvironmentManager> before_;
  BString workspace_;
};

// The value with its variables filled in, or itself where there are none. Scratch places stay names.
ComPtr<IGPValue> withVariables(const PackageRun& run, const ComPtr<IGPValue>& value);

// In place: workspaces are places of this machine and go, data that settings name is packed.
void packSettings(PackageRun& run, IGPEnvironmentManager& settings);

}  // namespace qiro::consolidation
