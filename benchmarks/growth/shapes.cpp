// Large shapes that go from one map to another.
#include <numbers>

#include "benchmarks/growth/race.h"
#include "platform/geometry/coordinatesystem.h"

using namespace qiro;

namespace {

// The islands of a continent as one feature, 80 vertices each.
const GrowthRace islands("projected_islands", 1'000, [](int size) {
  Shape all(qiroGeometryPolygon);
  const int columns = static_cast<int>(std::sqrt(size)) + 1;
  for (int i = 0; i < size; ++i) {
    const WKSPoint middle{-140 + 85.0 * (i % columns) / columns, 42 + 40.0 * (i / columns) / columns};
    all.beginPart();
    for (int corner = 0; corner <= 80; ++corner) {
      const double angle = -2 * std::numbers::pi * (corner % 80) / 80;
      all.add(middle + 0.1 * WKSPoint{std::cos(angle), std::sin(angle)});
    }
  }
  const auto from = CoordinateSystem::fromCode(4326), to = CoordinateSystem::fromCode(3347);
  return seconds([&] { transformed(all, *from, *to); });
});

}  // namespace
