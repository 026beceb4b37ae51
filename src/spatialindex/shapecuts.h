// Parts of a large shape, each cut out once for all who ask about places in it.
//
//   ShapeCuts cuts;
//   intersectionOf(boat, cuts.around(sea, boat.extent()));  // goes through no other shore for the next boat
#pragma once

#include <array>
#include <memory>

#include "platform/geometry/shape.h"

namespace qiro::Geometry_index {

class ShapeCuts {
 public:
  // The whole, or a part of it that lacks nothing of what lies in the box. The whole is the same in each
  // call.
  const Shape& around(const Shape& whole, const WKSEnvelope& box);

 private:
  // Halves reach over the middle, so that what lies there is in one of them too.
  enum Half { lower, upper, both, kHalves };

  struct Region {
    explicit Region(const WKSEnvelope& box) : extent(box) {}
    explicit Region(Shape cut) : shape(std::move(cut)), extent(shape.extent()) {}

    Shape shape;  // of the outermost one the caller has it
    WKSEnvelope extent;
    bool isUncut = false;  // its shape crosses itself
    std::array<std::unique_ptr<Region>, kHalves * kHalves> inner;
  };

  static Half halfAround(double from, double to, double least, double most);
  static Region* innerOf(Region& region, const Shape& shape, const WKSEnvelope& box);

  std::unique_ptr<Region> whole_;
};

}  // namespace qiro::Geometry_index
