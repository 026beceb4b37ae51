// The settings that models and processes have of their own. While one is packed its values are read as they
// will be when it runs: in its workspace, and with what "%NAME%" stands for.
//
//   const WithSettings here(run, settings);
//   …                               // pack the values
//   packSettings(run, *settings);   // a mask and its like come along
#pragma once

#include "platform/gp/parameter.h"
#include "src/consolidation/takeninhand.h"

namespace qiro::consolidation {

class WithSettings : TakenInHand {
 public:
  // Around those that hold already. `own` may be null.
  WithSettings(PackageRun& run, IGPEnvironmentManager* own);
  ~WithSettings();

 private:
  BString workspace_;
};

// The value with its variables filled in, or itself where there are none. Scratch places stay names.
ComPtr<IGPValue> withVariables(const PackageRun& run, const ComPtr<IGPValue>& value);

// The whole path that a text of a tool means: names lie in the workspace. Where only a run tells the name, the text.
String pathMeant(const PackageRun& run, const String& text);

// In place: workspaces are places of this machine and go, data that settings name is packed.
void packSettings(PackageRun& run, IGPEnvironmentManager& settings);

}  // namespace qiro::consolidation
