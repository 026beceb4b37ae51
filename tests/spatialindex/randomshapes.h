// Random features for tests that compare an index with brute force.
#pragma once

#include <cmath>
#include <cstdint>
#include <numbers>
#include <random>
#include <vector>

#include "platform/geometry/shape.h"

namespace qiro {

// The id alone is not unique: features() gives two entries to each id, told apart by part.
struct Feature {
  std::int32_t id;
  std::int16_t part;
  Shape shape;
};

// Shapes of all kinds at random places of an area, small against it.
class RandomShapes {
 public:
  // Each draw moves the generator on, so the same seed gives the same shapes only if the calls
  // come in the same order.
  RandomShapes(const WKSEnvelope& area, double size, unsigned seed)
      : area_(area), size_(size), random_(seed) {}

  double between(double low, double high) { return std::uniform_real_distribution(low, high)(random_); }
  WKSPoint place() { return {between(area_.XMin, area_.XMax), between(area_.YMin, area_.YMax)}; }

  Shape make(qiroGeometryType type) {
    Shape shape(type);
    const WKSPoint centre = place();
    const auto near = [&] { return centre + WKSPoint{between(-size_, size_), between(-size_, size_)}; };
    // The cast cuts off decimals, so the count runs from 3 to 8.
    const int count = static_cast<int>(between(3, 9));
    switch (type) {
      case qiroGeometryPoint:
        shape.add(centre);
        break;
      case qiroGeometryMultipoint:
        for (int i = 0; i < count; ++i) shape.add(near());
        break;
      case qiroGeometryPolyline:
        for (int part = 0; part < 2; ++part) {
          shape.beginPart();
          for (int i = 0; i < count; ++i) shape.add(near());
        }
        break;
      default:
        // A star, every other time with a smaller one cut out.
        addStar(shape, centre, size_, count + 2, false);
        // Odd counts get a hole. It reaches at most a quarter of size_ from the centre, while the
        // outer edges, with five corners or more, stay at least 0.4 of it away.
        if (count % 2) addStar(shape, centre, size_ / 4, count + 2, true);
    }
    return shape;
  }

  std::vector<Feature> features(std::size_t count) {
    std::vector<Feature> result;
    for (std::size_t i = 0; i < count; ++i) {
      // Goes round the type values 1 to 4: i = 5 gives type 2, id 2 and part 1.
      const auto kind = static_cast<qiroGeometryType>(1 + i % 4);
      result.push_back({static_cast<std::int32_t>(i / 2), static_cast<std::int16_t>(i % 2), make(kind)});
    }
    return result;
  }

 private:
  void addStar(Shape& shape, WKSPoint centre, double size, int corners, bool isHole) {
    shape.beginPart(isHole);
    // Taken after beginPart() because a hole's points follow those of the outer ring; the ring is
    // closed with its own first point.
    const std::size_t first = shape.size();
    for (int i = 0; i < corners; ++i) {
      // Outer rings turn clockwise and holes the other way. The angle moves in one direction only,
      // so a ring never crosses itself.
      const double angle = (isHole ? 2 : -2) * std::numbers::pi * i / corners,
                   radius = between(size / 2, size);
      shape.add(centre + WKSPoint{radius * std::cos(angle), radius * std::sin(angle)});
    }
    shape.add(shape.xy[first]);
  }

  WKSEnvelope area_;
  double size_;
  std::mt19937_64 random_;
};

}  // namespace qiro
