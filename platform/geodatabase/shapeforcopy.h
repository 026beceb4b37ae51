// Shapes on their way into places that keep points, lines and areas alone.
#pragma once

#include <string_view>

#include "platform/geometry/shape.h"

namespace qiro {

struct IRow;

// Whether a row's shape cannot be read as a vertex is no number. A failed projection leaves such places.
bool hasNoPlace(IRow& row, std::int32_t shapeField);

}  // namespace qiro

namespace qiro::store {

// Reads well-known binary. While somebody copies, curves, surfaces and collections of one kind come as plain
// shapes, which is counted among the losses. False for all others, and for damaged bytes.
bool readShapeForCopy(std::string_view wkb, Shape& shape);

// Counts the z and m values that a place without room for them does not get.
void countLostValues(const Shape& shape, bool keepsZ, bool keepsM);

}  // namespace qiro::store
