// Large shapes that go from one map to another, and through scripts.
#include <numbers>

#include "benchmarks/growth/race.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/text/variantvalue.h"
#include "qiro/scripting/gpdescribegeometry.h"
#include "qiro/scripting/scriptgeometry.h"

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

// As arrays of points, which a script takes from a row and gives back.
const GrowthRace arrays("scripted_islands", 1'000, [](int size) {
  Shape all(qiroGeometryPolygon);
  for (int i = 0; i < size; ++i) {
    all.beginPart();
    for (const WKSPoint corner : {WKSPoint{0, 0}, {0, 1}, {1, 1}, {0, 0}})
      all.add(corner + WKSPoint{2.0 * (i % 100), 2.0 * (i / 100)});
  }
  const auto described = make<GpDescribeGeometry>(makeGeometry(std::move(all)).get(), false);
  return seconds([&] {
    Variant every(-1);
    ComPtr<IDispatch> parts;
    ComPtr<IGeometry> made;
    need(described->GetPart(&every, parts.out()), "parts");
    need(GeoprocessingUtil::CreateGeometryFromDispatch(qiroGeometryPolygon, VARIANT_FALSE, VARIANT_FALSE,
                                                       nullptr, 0, parts.get(), made.out()),
         "shape");
  });
});

}  // namespace
