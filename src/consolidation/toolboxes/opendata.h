// Data of which only a run tells the name: "town.gdb/%which%", where the model's user or a process says
// which.
#pragma once

#include <set>

#include "platform/gp/toolbox.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// The variables of a model that only a run fills: its tool's parameters, what its processes make, and what
// its texts name of the models that run it.
std::set<String, LessNoCase> openVariables(IGPTool& tool, IToolModel& model);

// The parameters with which its user says where outputs go, and nothing else: "%folder%/lots.shp".
std::set<String, LessNoCase> outputPlaces(IGPModelTool& tool);
bool liesInOutputPlace(const PackageRun& run, const String& path);
// What such a folder or geodatabase is until the user says another.
ComPtr<IGPValue> scratchPlaceLike(const ComPtr<IGPValue>& value);

// Whether a value names one of those of the model that is packed now. Folders may be called like
// "My%20Town%20Data": where data lies as written, nothing is open.
bool isOpen(const PackageRun& run, const ComPtr<IGPValue>& value);
// All data that may be meant is packed, and the value names it there with its variable. Where nobody can tell
// even the folder it stays as it is.
ComPtr<IGPValue> packOpenValue(PackageRun& run, const ComPtr<IGPValue>& value);

}  // namespace qiro::consolidation
