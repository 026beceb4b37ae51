// Results, toolboxes and tasks on their way into the package, with the data that their values name.
#pragma once

#include "platform/com/propertyset.h"
#include "platform/gp/result.h"
#include "platform/gp/toolbox.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

void copyToolbox(PackageRun& run, IGPToolbox& toolbox);
// As a stored result: under a name of its own in the release folder, or at `path` if that is not empty.
void copyResult(PackageRun& run, IGeoProcessorResult& result, const String& path);

struct PackedTasks {
  String toolbox;                                  // the file in the package
  ComPtr<IPropertySet> inputLayers, outputLayers;  // by task, then by parameter
  std::vector<String> allToolboxes = {};           // with those whose tools the tasks run
};
// Each task is checked first, and a stored result beside the toolbox tells of its layers.
PackedTasks copyTaskToolbox(PackageRun& run, IGPToolbox& toolbox);

void swizzleTaskToolbox(PackageRun& run, IGPToolbox& toolbox);
// The layers and tables of the stored result beside a toolbox, which opens the toolbox from then on.
void swizzleResult(PackageRun& run, const String& path, const String& toolbox);

}  // namespace qiro::consolidation
