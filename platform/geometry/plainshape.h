// Curves, surfaces and collections as shapes of plain points, lines and areas, for places that know no
// others.
#pragma once

#include <optional>
#include <string_view>

#include "platform/geometry/shape.h"

namespace qiro {

struct PlainShape {
  Shape shape;
  bool hadCurves = false;  // short lines follow them, through all of their points
  bool wasJoined = false;  // it was a collection or a surface of several parts
};

// Nothing for damaged bytes, and for collections that hold points, lines and areas together.
std::optional<PlainShape> plainShapeOf(std::string_view wkb);

}  // namespace qiro
