// Running a tool: values are put into its parameters, validated, and the tool is executed. However it
// ends, the messages say so.
#pragma once

#include <span>

#include "platform/gp/toolbox.h"
#include "platform/text/variantvalue.h"

namespace qiro {

// S_OK when the tool ran and succeeded, E_ABORT when it was cancelled, S_FALSE as the tool answers it
// (done, with warnings). Invalid values fail it before it begins. Inputs stay as they were given, for runs to come.
HRESULT runTool(IGPTool* tool, IArray* parameters, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                IGPMessages* messages);

// The same with parameters that are this run's own: they tell afterwards what it has understood, and so which data was
// read.
HRESULT runOnce(IGPTool* tool, IArray* parameters, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                IGPMessages* messages);

// The same with values that are still to be put into the tool's parameters, bound as platform/gp/arguments.h
// says. A text that does not fit stays as text, for the validation to name.
HRESULT runWithValues(IGPTool* tool, std::span<const Variant> values, ITrackCancel* cancel,
                      IGPEnvironmentManager* environments, IGPMessages* messages, ComPtr<IArray>& parameters);

// What stands in the way of a run in this session with the values that a task presets, and others have as defaults.
HRESULT validateForRun(IGPTool* tool, ComPtr<IArray>& parameters, ComPtr<IGPMessages>& messages);

}  // namespace qiro
