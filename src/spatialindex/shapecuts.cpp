#include "src/spatialindex/shapecuts.h"

#include <utility>

#include "platform/geometry/operations.h"

namespace qiro::Geometry_index {
namespace {

// How far a half reaches. Where a cut runs through a corner, clipping goes wrong: of such a number no data
// has round multiples.
constexpr double kReach = 0.6180339887498949;
constexpr double kMargin = 1.0 / 64;  // what is looked for keeps away from the cut

std::pair<double, double> sidesOf(int half, double least, double most, double room) {
  const double size = most - least;
  return {half == 1 ? most - kReach * size : least - room, half == 0 ? least + kReach * size : most + room};
}

}  // namespace

ShapeCuts::Half ShapeCuts::halfAround(double from, double to, double least, double most) {
  const double size = most - least;
  if (to + kMargin * size < least + kReach * size) return lower;
  return from - kMargin * size > most - kReach * size ? upper : both;
}

// Null when the box needs all of the region.
ShapeCuts::Region* ShapeCuts::innerOf(Region& region, const Shape& shape, const WKSEnvelope& box) {
  const WKSEnvelope& all = region.extent;
  const Half across = halfAround(box.XMin, box.XMax, all.XMin, all.XMax),
             up = halfAround(box.YMin, box.YMax, all.YMin, all.YMax);
  if (region.isUncut || (across == both && up == both)) return nullptr;
  auto& inner = region.inner[static_cast<std::size_t>(across * kHalves + up)];
  if (inner) return inner.get();
  const double room = std::max(all.Width(), all.Height());
  const auto [xMin, xMax] = sidesOf(across, all.XMin, all.XMax, room);
  const auto [yMin, yMax] = sidesOf(up, all.YMin, all.YMax, room);
  inner = std::make_unique<Region>(clippedTo({xMin, yMin, xMax, yMax}, shape));
  return inner.get();
}

const Shape& ShapeCuts::around(const Shape& whole, const WKSEnvelope& box) {
  constexpr std::size_t kLarge = 1000;
  constexpr int kMostCuts = 30;
  if (whole.size() <= kLarge) return whole;
  if (!whole_) {
    whole_ = std::make_unique<Region>(whole.extent());
    whole_->isUncut = !isValidShape(whole);
  }
  const Shape* shape = &whole;
  Region* region = whole_.get();
  for (int cuts = 0; cuts < kMostCuts && shape->size() > kLarge; ++cuts) {
    region = innerOf(*region, *shape, box);
    if (!region) break;
    shape = &region->shape;
  }
  return *shape;
}

}  // namespace qiro::Geometry_index
