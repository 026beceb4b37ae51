// The models of users' own on their way into a package: the tools that they run, and what their processes and
// variables name.
#pragma once

#include <vector>

#include "platform/gp/toolbox.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// What the parameters of a model's processes hold: its variables, and values of their own. Null for none.
struct ModelValue {
  ComPtr<IGPValue> value;
  bool isOutput;
  bool isChosenOutput = false;  // the model says what it is called, and not the tool
};
std::vector<ModelValue> valuesIn(IToolModel& model);

// In place: the copy of a tool, with its toolbox in hand (takeninhand.h).
void packModel(PackageRun& run, IGPModelTool& tool);

}  // namespace qiro::consolidation
