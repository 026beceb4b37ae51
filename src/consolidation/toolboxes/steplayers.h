// Tools make layers of the data that they are given, under its own name, and later steps of a model mean them by that.
// Data may have another name in the package, "lots_2_x" for "lots-2 x", and so have its layers.
#pragma once

#include "platform/gp/toolbox.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// What the steps are given by paths, by the names that its layers have.
StepLayers layersOfSteps(IToolModel& model);

// The name by which somebody has said the data at the path, as it is said for the copy. Layers may have any other name,
// and keep it. Empty for a value that says the path.
String saidNameOfCopy(IGPValue* value, const String& path, const String& copy);

// The layer's name in the package; null for a value that means no layer of the model in hand, or other data that has
// its name.
ComPtr<IGPValue> packLayerOfStep(PackageRun& run, const ComPtr<IGPValue>& value);

}  // namespace qiro::consolidation
