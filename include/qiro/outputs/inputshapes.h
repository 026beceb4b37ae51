// What the shapes of inputs have in common.
#pragma once

#include "platform/com/unknown.h"

namespace qiro {

struct IEnvelope;
struct IGPEnvironmentManager;
struct IGPUtilities;
struct IGPValue;
struct IGPValueTable;
enum qiroGeometryType : std::int32_t;

// The extent to work in, always a copy: that of the environments, else that of the value's data, in the
// output coordinate system. A value that is an extent itself comes out as it is, with S_FALSE; so does
// null when there is none.
HRESULT GetExtent(IGPEnvironmentManager* environments, IGPValue* value, IEnvelope** extent);

// The highest (or the lowest) geometry type of the feature classes in the first column, where points are
// lowest and polygons highest. 0 without any; a type beyond these that comes first stays.
qiroGeometryType DetermineGeometryType(IGPValueTable* inputs, bool highest, IGPUtilities* utilities);

}  // namespace qiro
