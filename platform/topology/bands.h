// Bands: things that reach from one y to another, found by a y.
//
//   const Bands bands(edges.size(), [&](std::uint32_t i) { return std::pair(lowest(i), highest(i)); });
//   for (const std::uint32_t i : bands.at(y)) …          // all that reach y, and neighbours of theirs
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <span>
#include <vector>

namespace qiro::topology {

class Bands {
 public:
  template <class RangeOf>
  Bands(std::size_t count, RangeOf rangeOf) {
    double high = -std::numeric_limits<double>::max(), heights = 0;
    low_ = -high;
    for (std::uint32_t i = 0; i < count; ++i) {
      const auto [from, to] = rangeOf(i);
      low_ = std::min(low_, from), high = std::max(high, to), heights += to - from;
    }
    // As many as keep most things in one or two.
    const auto things = static_cast<double>(count);
    height_ = std::max(heights / things, (high - low_) / things);
    const std::size_t bands = height_ > 0 ? static_cast<std::size_t>((high - low_) / height_) + 1 : 1;
    starts_.assign(bands + 1, 0);
    const auto each = [&](auto visit) {
      for (std::uint32_t i = 0; i < count; ++i) {
        const auto [from, to] = rangeOf(i);
        for (std::size_t band = bandOf(from), last = bandOf(to); band <= last; ++band) visit(band, i);
      }
    };
    each([&](std::size_t band, std::uint32_t) { ++starts_[band + 1]; });
    for (std::size_t band = 0; band < bands; ++band) starts_[band + 1] += starts_[band];
    things_.resize(starts_.back());
    std::vector<std::size_t> next(starts_.begin(), starts_.end() - 1);
    each([&](std::size_t band, std::uint32_t i) { things_[next[band]++] = i; });
  }

  std::size_t count() const { return starts_.size() - 1; }
  std::size_t bandOf(double y) const {
    const double place = height_ > 0 ? (y - low_) / height_ : 0;
    return place > 0 ? std::min(static_cast<std::size_t>(place), count() - 1) : 0;
  }
  // In ascending order.
  std::span<const std::uint32_t> operator[](std::size_t band) const {
    return {things_.data() + starts_[band], starts_[band + 1] - starts_[band]};
  }
  std::span<const std::uint32_t> at(double y) const { return (*this)[bandOf(y)]; }

 private:
  double low_ = 0, height_ = 0;
  std::vector<std::size_t> starts_;
  std::vector<std::uint32_t> things_;
};

}  // namespace qiro::topology
