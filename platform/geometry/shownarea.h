// An area that is looked for on another map, whose system may show only its own part of the world.
#pragma once

#include "platform/geometry/coordinatesystem.h"

namespace qiro {

// The area there, with edges that run as on its own map; of one that the other map cannot show whole, the part
// that lies around the region which that map is meant for. Empty where nothing of it does. Throws for areas that
// are damaged.
Shape shownArea(const Shape& area, const CoordinateSystem& from, const CoordinateSystem& to);

}  // namespace qiro
