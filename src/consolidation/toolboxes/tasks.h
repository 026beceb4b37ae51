// Tasks on their way into a package: one process with preset values, and what its user may change of them.
#pragma once

#include "platform/gp/toolbox.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// A task that stands in the package already, and still names its source's data: its process, choices, values,
// layers and layer files are pointed at copies. Who calls it stores the task.
void packTask(PackageRun& run, IGPTask& task);

// Whether a parameter takes texts, one or several: then the names of choices may stand for data.
bool takesTexts(IGPParameter& parameter);

// Brings the data that a task presets or lets its user choose. The task stays as it is.
void packDataOf(PackageRun& run, IGPTask& task);

}  // namespace qiro::consolidation
