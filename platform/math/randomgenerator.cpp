#include "platform/math/randomgenerator.h"

#include <algorithm>
#include <cmath>

namespace qiro {

// The library's own distributions differ from one standard library to the next.
double RandomGenerator::draw() { return static_cast<double>(engine_() >> 11) * 0x1p-53; }

double RandomGenerator::Uniform(double from, double to) { return from + (to - from) * draw(); }

std::int32_t RandomGenerator::Integer(std::int32_t first, std::int32_t last) {
  if (last <= first) return first;
  const auto count = static_cast<double>(std::int64_t{last} - first + 1);
  return static_cast<std::int32_t>(first + static_cast<std::int64_t>(draw() * count));
}

std::int32_t RandomGenerator::RandomIndex(std::span<const double> cumulative) {
  const auto found = std::lower_bound(cumulative.begin(), cumulative.end(), draw());
  return static_cast<std::int32_t>(found - cumulative.begin());
}

// The distances between evenly spread points are exponential, so that nothing needs to be sorted.
double RandomGenerator::AscendingUniform(std::int32_t count, double* values) {
  double total = 0;
  for (std::int32_t i = 0; i <= count; ++i) {
    total -= std::log1p(-draw());
    if (i < count) values[i] = total;
  }
  return total;
}

std::int32_t RandomGenerator::AscendingUniform(double largest, bool, double gap, std::int32_t count,
                                               double* values) {
  if (!(largest >= 0) || count < 1) return 0;
  gap = std::max(gap, 0.0);
  if (gap > 0) count = static_cast<std::int32_t>(std::min<double>(count, std::floor(largest / gap) + 1));
  // The values share what the gaps leave.
  const double free = std::max(largest - gap * (count - 1), 0.0);
  const double total = AscendingUniform(count, values);
  for (std::int32_t i = 0; i < count; ++i) {
    values[i] = std::min((total > 0 ? values[i] / total * free : 0) + gap * i, largest);
  }
  return count;
}

WKSPoint RandomGenerator::RandomPoint(const WKSPoint* triangle) {
  double u = draw(), v = draw();
  // The other half of the parallelogram is folded back into the triangle.
  if (u + v > 1) u = 1 - u, v = 1 - v;
  const WKSPoint &a = triangle[0], &b = triangle[1], &c = triangle[2];
  return {a.X + u * (b.X - a.X) + v * (c.X - a.X), a.Y + u * (b.Y - a.Y) + v * (c.Y - a.Y)};
}

void RandomGenerator::RandomizeSet(void* elements, std::int32_t count, std::size_t size) {
  auto* const bytes = static_cast<std::uint8_t*>(elements);
  for (std::int32_t i = count - 1; i > 0; --i) {
    std::uint8_t* const one = bytes + static_cast<std::size_t>(i) * size;
    std::uint8_t* const other = bytes + static_cast<std::size_t>(Integer(0, i)) * size;
    if (one != other) std::swap_ranges(one, one + size, other);
  }
}

}  // namespace qiro
