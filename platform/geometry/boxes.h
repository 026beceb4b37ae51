// Boxes in two or three dimensions, and the gaps between them: what searches for near things prune with.
//
// Wherever a box is asked for, a place does as well: anything with `kDimensions` and low() and high() of
// each axis.
#pragma once

#include <algorithm>
#include <array>
#include <limits>

namespace qiro {

// Empty when new.
template <int D>
struct Box {
  static constexpr int kDimensions = D;
  std::array<double, D> lows, highs;
  Box() {
    lows.fill(std::numeric_limits<double>::infinity());
    highs.fill(-std::numeric_limits<double>::infinity());
  }
  double low(int axis) const { return lows[axis]; }
  double high(int axis) const { return highs[axis]; }

  template <class Extent>
  void add(const Extent& other) {
    for (int i = 0; i < D; ++i) {
      lows[i] = std::min(lows[i], other.low(i));
      highs[i] = std::max(highs[i], other.high(i));
    }
  }
  void grow(double by) {
    for (int i = 0; i < D; ++i) lows[i] -= by, highs[i] += by;
  }
};

// Rounding never makes the gap between two boxes larger than that between places in them.
template <class A, class B>
double gapSquared(const A& a, const B& b) {
  double sum = 0;
  for (int i = 0; i < A::kDimensions; ++i) {
    const double gap = std::max(std::max(a.low(i) - b.high(i), b.low(i) - a.high(i)), 0.0);
    sum += gap * gap;
  }
  return sum;
}

}  // namespace qiro
