// What the conversions of a service take from the geoprocessor that runs its tools: settings and places for
// files.
#pragma once

#include "platform/gp/environment.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/value.h"
#include "platform/gp/valuetext.h"
#include "platform/text/string.h"

namespace qiro {

ComPtr<IGeoProcessorImpl> currentGeoprocessor();  // null without a framework
ComPtr<IGPEnvironmentManager> currentEnvironments();
// The value with the variables in its text replaced; itself when there are none.
ComPtr<IGPValue> resolvedValue(IGPValue* value, IGPEnvironmentManager* environments);
// The setting "scratchWorkspace"; empty when it is not set.
String scratchWorkspace();
// Where files go: the scratch workspace, or the folder that stands for it when that is a geodatabase or not
// set.
String scratchFolder();

}  // namespace qiro
