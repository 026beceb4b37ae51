// Which heights a system names beside its places.
#pragma once

#include "platform/geometry/coordinatesystem.h"

namespace qiro {

// The system for data that was moved into it and is as high as it was in `origin`: with the heights that this one
// names, or without any. Both may be null.
std::shared_ptr<const CoordinateSystem> withHeightsOf(const CoordinateSystem* origin,
                                                      std::shared_ptr<const CoordinateSystem> system);

}  // namespace qiro
