// Found_features: what a search has found so far, each feature once, with the nearest of its pieces.
//
//   const auto found = Found_features::make(10, maximumDistance);    // the 10 nearest; -1: all
//   if (found->mayTake(atLeast, feature)) found->take({distance, feature});
//   found->harvest([](const Found_features::Found& one) { … });      // once, at the end; in any order
//
// Features are compared by distance, then part, then id. A search for all features keeps 65,536 of them in
// memory, the others in a paged tree.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <tuple>

namespace qiro::Geometry_index {

// Id and part of a feature as one number that orders by part, then id.
enum class Feature : std::uint64_t {};
constexpr Feature featureOf(std::int32_t id, std::int16_t part) {
  const std::uint64_t partBits = static_cast<std::uint16_t>(part ^ INT16_MIN);
  return Feature{partBits << 32 | static_cast<std::uint32_t>(id ^ INT32_MIN)};
}
constexpr std::int32_t idOf(Feature feature) {
  return static_cast<std::int32_t>(static_cast<std::uint64_t>(feature) & 0xFFFFFFFF) ^ INT32_MIN;
}
constexpr std::int16_t partOf(Feature feature) {
  return static_cast<std::int16_t>((static_cast<std::uint64_t>(feature) >> 32) ^ 0x8000);
}

class Found_features {
 public:
  struct Found {
    double distance;
    Feature feature;
    std::uint64_t detail = 0;  // the search's own number for it
    friend bool operator<(const Found& a, const Found& b) {
      return std::tie(a.distance, a.feature) < std::tie(b.distance, b.feature);
    }
  };

  // `count` below 0: all within the maximum distance.
  static std::unique_ptr<Found_features> make(std::int32_t count, double maximum);
  virtual ~Found_features() = default;

  // What is farther than this has no chance.
  double limit() const { return worst_.distance; }
  bool mayTake(double atLeast, Feature feature) const { return !(worst_ < Found{atLeast, feature}); }
  std::int32_t wanted() const { return wanted_; }
  // Whether there are as many as were asked for.
  bool isFull() const { return full_; }

  // Of a feature that was taken; infinite for others.
  virtual double distanceOf(Feature feature) const = 0;
  virtual void take(const Found& found) = 0;
  virtual void harvest(const std::function<void(const Found&)>& visit) = 0;

 protected:
  Found_features(std::int32_t wanted, double maximum)
      : worst_{maximum, Feature{UINT64_MAX}}, wanted_(wanted) {}
  void setWorst(const Found& worst) { worst_ = worst, full_ = true; }

 private:
  Found worst_;
  std::int32_t wanted_;
  bool full_ = false;
};

}  // namespace qiro::Geometry_index
