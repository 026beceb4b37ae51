// RandomGenerator: random numbers, points and orders. The same seed gives the same ones, on every
// machine.
//
//   RandomGenerator random(1);
//   random.Uniform(0, 360);
//   random.Integer(1, 6);
#pragma once

#include <cstdint>
#include <random>
#include <span>

#include "platform/geometry/wks.h"

namespace qiro {

class RandomGenerator {
 public:
  // `stream` tells apart generators that share a seed.
  explicit RandomGenerator(std::uint32_t seed, std::uint32_t stream = 0) {
    std::seed_seq seeds{seed, stream};
    engine_.seed(seeds);
  }

  double Uniform(double from, double to);
  std::int32_t Integer(std::int32_t first, std::int32_t last);  // both included
  // The first place of a rising table whose value is not below a draw between 0 and 1.
  std::int32_t RandomIndex(std::span<const double> cumulative);

  // Writes `count` rising values, spread evenly between 0 and the total that is answered.
  double AscendingUniform(std::int32_t count, double* values);
  // Writes up to `count` rising values between 0 and `largest` that are `gap` or more apart, and
  // answers how many found room. `unused` is for callers of old.
  std::int32_t AscendingUniform(double largest, bool unused, double gap, std::int32_t count, double* values);

  // A point inside a triangle, given by its three corners.
  WKSPoint RandomPoint(const WKSPoint* triangle);
  // Brings elements of `size` bytes into a random order.
  void RandomizeSet(void* elements, std::int32_t count, std::size_t size);

 private:
  double draw();  // from 0 to below 1

  std::mt19937_64 engine_;
};

}  // namespace qiro
