// Range, resolution and tolerance of coordinates: what a dataset keeps of its spatial reference where they
// are not those that suit the coordinate system.
#pragma once

#include <array>
#include <limits>

#include "platform/geometry/spatialreference.h"

namespace qiro::store {

// Not a number where nothing is set.
struct ReferenceSettings {
  static constexpr double unset = std::numeric_limits<double>::quiet_NaN();
  struct Axis {
    double low = unset, high = unset;
  };
  Axis x, y, z, m;
  double xyResolution = unset, zResolution = unset, mResolution = unset;
  double xyTolerance = unset, zTolerance = unset, mTolerance = unset;

  // In the order in which they are stored.
  std::array<double*, 14> all() {
    return {&x.low,  &x.high,       &y.low,       &y.high,      &z.low,       &z.high,     &m.low,
            &m.high, &xyResolution, &zResolution, &mResolution, &xyTolerance, &zTolerance, &mTolerance};
  }
};

ReferenceSettings settingsOf(ISpatialReference* reference);
bool isSame(ReferenceSettings a, ReferenceSettings b);

// A copy of the reference with the settings. Those that make no sense, from a damaged store, are refused by
// the reference and stay as they were. Shapes of no known place on earth have a range and a precision too.
ComPtr<ISpatialReference> withSettings(ReferenceSettings settings,
                                       const ComPtr<ISpatialReference>& reference);

}  // namespace qiro::store
