/*
 * Converts lengths by way of metres: a table gives the metres in each known unit, and a value is
 * multiplied by those of its source and divided by those of its target.
 */
#include "platform/geometry/units.h"

#include <numbers>

namespace qiro {
namespace {

struct UnitRow {
  qiroUnits unit;
  double metres;
};
constexpr UnitRow kUnits[] = {
    {qiroInches, 0.0254},
    {qiroPoints, 0.0254 / 72},
    {qiroFeet, 0.3048},
    {qiroYards, 0.9144},
    {qiroMiles, 1609.344},
    {qiroNauticalMiles, 1852},
    {qiroMillimeters, 0.001},
    {qiroCentimeters, 0.01},
    {qiroMeters, 1},
    {qiroKilometers, 1000},
    {qiroDecimalDegrees, 6378137.0 * std::numbers::pi / 180},
    {qiroDecimeters, 0.1},
};

}  // namespace

double metresOf(qiroUnits unit) {
  for (const UnitRow& row : kUnits) {
    if (row.unit == unit) return row.metres;
  }
  return 0;
}

double ConvertUnits(double value, qiroUnits from, qiroUnits to) {
  const double source = metresOf(from), target = metresOf(to);
  // Testing for 0 first keeps the division defined. 12 inches in feet: 12 * 0.0254 / 0.3048 = 1.
  return from == to || source == 0 || target == 0 ? value : value * source / target;
}

}  // namespace qiro
