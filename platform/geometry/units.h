// Units of lengths, and what is one of them in another.
#pragma once

#include <cstdint>

namespace qiro {

enum qiroUnits : std::int32_t {
  qiroUnknownUnits = 0,
  qiroInches = 1,
  qiroPoints = 2,
  qiroFeet = 3,
  qiroYards = 4,
  qiroMiles = 5,
  qiroNauticalMiles = 6,
  qiroMillimeters = 7,
  qiroCentimeters = 8,
  qiroMeters = 9,
  qiroKilometers = 10,
  qiroDecimalDegrees = 11,
  qiroDecimeters = 12,
};

// 0 for the unknown unit. A degree is one of arc on the earth's equator.
double metresOf(qiroUnits unit);
// The value as it is when the units are the same or one of them is unknown.
double ConvertUnits(double value, qiroUnits from, qiroUnits to);

}  // namespace qiro
