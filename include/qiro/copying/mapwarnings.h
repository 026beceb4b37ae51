// What tools say of the coordinate systems in which they compare and measure.
#pragma once

#include <vector>

#include "platform/com/comptr.h"

namespace qiro {

struct IGPMessages;
struct ISpatialReference;

// For whoever compares the coordinates of several inputs: a warning when some have no coordinate system and
// others do. Null for the messages of the running tool.
void WarnOfUnknownSystems(const std::vector<ComPtr<ISpatialReference>>& inputs, IGPMessages* messages);
// For whoever measures on the map of a coordinate system: a warning when a distance is one in degrees, and where the map
// shows the ground much larger or smaller than it is. `place`: the data that is measured, or an envelope around it.
// A distance of 0 is none; one below is without an end. Null for the messages of the running tool.
void WarnOfDistance(double distance, ISpatialReference* reference, IUnknown* place, IGPMessages* messages);
// The same of what has a length (`dimension` 1) or an area (2): "AREA and PERCENTAGE".
void WarnOfMeasures(const wchar_t* measures, std::int32_t dimension, ISpatialReference* reference,
                    IUnknown* place, IGPMessages* messages);

}  // namespace qiro
