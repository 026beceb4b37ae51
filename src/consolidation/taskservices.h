// What a service of packaged tasks has beside their toolbox "Tools.tbx":
//
//   Tools_Result_0.msd     a map service that draws the outputs of the first task; one for each
//   Tools_sd.tbx           the tasks as the service runs them: their outputs go into its scratch places
#pragma once

#include "src/consolidation/toolcopies.h"

namespace qiro::consolidation {

// The objects of a set by their names, in their order: layers by their parameters, and these by their tasks.
std::vector<std::pair<String, ComPtr<IUnknown>>> objectsIn(IPropertySet* set);

// From the layers of the outputs in the stored result beside the toolbox.
void writeResultServices(const PackageRun& run, const String& toolbox);

// The toolbox as it is.
void copyServiceToolbox(const PackedTasks& tasks);
// Task by task, with outputs and choices that hold on the server. Replaces an old one.
void buildServiceToolbox(PackageRun& run, const PackedTasks& tasks);

}  // namespace qiro::consolidation
