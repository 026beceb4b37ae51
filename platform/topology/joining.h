// Joining: polygons that lie over each other become one, the area that they cover together.
//
//   const std::optional<Shape> area = joined(outlines, tolerance, arrangement, proceed);
#pragma once

#include <functional>

#include "platform/topology/arrangement.h"

namespace qiro::topology {

// None where no order can be found in them. The polygons change places; `proceed` is called now and then.
std::optional<Shape> joined(std::span<std::shared_ptr<const Outline>> polygons, double tolerance,
                            Arrangement& arrangement, const std::function<void()>& proceed);

}  // namespace qiro::topology
