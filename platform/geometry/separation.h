// What measuring yields, and the pieces that are measured.
#pragma once

#include <limits>

#include "platform/geometry/wks.h"

namespace qiro {

// How far apart two things are, and where they are nearest.
struct Separation {
  double distance = std::numeric_limits<double>::infinity();
  WKSPoint onA, onB;

  Separation turned() const { return {distance, onB, onA}; }
};

// A straight piece of a line or an outline; a point has both ends in one place.
struct Segment {
  WKSPoint from, to;
  bool isPoint() const { return from == to; }
};

}  // namespace qiro
