// Shapes as well-known binary and well-known text, with z and m in the ISO forms.
#pragma once

#include <string>
#include <string_view>

#include "platform/geometry/shape.h"

namespace qiro {

// Lines and polygons are written as their "multi" forms when `multi` asks for it or when they have
// several parts. Coordinates that are missing are written as not-a-number.
void appendWkb(const Shape& shape, std::string& bytes, bool multi = true);

// False for damaged bytes, arcs and types that are no shape. Types for curves without arcs are read as plain shapes.
bool readWkb(std::string_view bytes, Shape& shape);

std::string toWkt(const Shape& shape);
bool readWkt(std::string_view text, Shape& shape);

}  // namespace qiro
