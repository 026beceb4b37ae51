/*
 * Collects the features a search finds, each with its smallest distance, in one of three ways that
 * make() chooses by the number wanted. Each take() first asks mayTake(), then keeps the nearer of
 * two finds of one feature. Few and Many hold no more than the wanted number and pass their last
 * entry to setWorst() once they are full. All has no such bound: it moves its finds to sorted runs
 * and brings repeated features together only in harvest().
 */
#include "src/spatialindex/foundfeatures.h"

#include <algorithm>
#include <limits>
#include <set>
#include <unordered_map>
#include <vector>

#include "platform/os/sortedruns.h"

namespace qiro::Geometry_index {
namespace {

using Found = Found_features::Found;

// Infinity lets callers take the minimum of this and their own limit without asking whether the
// feature is known.
constexpr double kNotFound = std::numeric_limits<double>::infinity();

double distanceIn(const std::unordered_map<Feature, Found>& found, Feature feature) {
  const auto entry = found.find(feature);
  return entry == found.end() ? kNotFound : entry->second.distance;
}

// A sorted list. For a handful of features nothing is faster.
class Few final : public Found_features {
 public:
  static constexpr std::int32_t kMost = 64;

  Few(std::int32_t wanted, double maximum)
      : Found_features(wanted, maximum), count_(static_cast<std::size_t>(wanted)) {
    found_.reserve(count_);
  }

  double distanceOf(Feature feature) const override {
    for (const Found& one : found_) {
      if (one.feature == feature) return one.distance;
    }
    return kNotFound;
  }
  void take(const Found& found) override {
    if (!mayTake(found.distance, found.feature)) return;
    const auto before = std::find_if(found_.begin(), found_.end(),
                                     [&](const Found& one) { return one.feature == found.feature; });
    if (before != found_.end()) {
      // At equal distances the earlier find stays, with its detail.
      if (before->distance <= found.distance) return;
      found_.erase(before);
    } else if (found_.size() == count_) {
      // Nothing here compares the new find with the last one, so mayTake() must already have
      // turned away what does not belong before it. With 3 wanted and 2, 5, 9 held, a new feature
      // at 4 pushes out 9, and 5 becomes the worst.
      found_.pop_back();
    }
    auto place = found_.end();
    while (place != found_.begin() && found < place[-1]) --place;
    found_.insert(place, found);
    // While places are free, even a far feature may still come in, so there is no worst one yet.
    if (found_.size() == count_) setWorst(found_.back());
  }
  void harvest(const std::function<void(const Found&)>& visit) override {
    for (const Found& one : found_) visit(one);
  }

 private:
  std::size_t count_;
  std::vector<Found> found_;
};

class Many final : public Found_features {
 public:
  Many(std::int32_t wanted, double maximum)
      : Found_features(wanted, maximum), count_(static_cast<std::size_t>(wanted)) {}

  double distanceOf(Feature feature) const override { return distanceIn(byFeature_, feature); }
  void take(const Found& found) override {
    if (!mayTake(found.distance, found.feature)) return;
    const auto [entry, isNew] = byFeature_.try_emplace(found.feature, found);
    if (!isNew) {
      if (entry->second.distance <= found.distance) return;
      // The set finds an entry by its value, so the old one has to go before the map's copy of it
      // is overwritten.
      ordered_.erase(entry->second);
      entry->second = found;
    }
    ordered_.insert(found);
    if (ordered_.size() > count_) {
      // Both containers must hold the same features; the set's last entry names the one to drop
      // from the map, so it is erased second.
      byFeature_.erase(ordered_.rbegin()->feature);
      ordered_.erase(std::prev(ordered_.end()));
    }
    if (ordered_.size() == count_) setWorst(*ordered_.rbegin());
  }
  void harvest(const std::function<void(const Found&)>& visit) override {
    for (const Found& one : ordered_) visit(one);
  }

 private:
  std::size_t count_;
  std::set<Found> ordered_;
  std::unordered_map<Feature, Found> byFeature_;
};

// A feature that comes again after the map was emptied is there twice: the nearer one counts.
class All final : public Found_features {
 public:
  static constexpr std::size_t kInMemory = 65536;

  explicit All(double maximum) : Found_features(-1, maximum) {}

  // Knows only what came since the last spill. A feature spilled earlier counts as not found and
  // may be taken again, which harvest() settles.
  double distanceOf(Feature feature) const override { return distanceIn(found_, feature); }
  void take(const Found& found) override {
    if (!mayTake(found.distance, found.feature)) return;
    const auto [entry, isNew] = found_.try_emplace(found.feature, found);
    if (!isNew && found.distance < entry->second.distance) entry->second = found;
    if (found_.size() == kInMemory) spill();
  }
  // Unlike the other two, this does not visit by distance: the order is that of the map, or that
  // of the features once something was spilled.
  void harvest(const std::function<void(const Found&)>& visit) override {
    if (spilled_.size() == 0) {
      for (const auto& one : found_) visit(one.second);
      return;
    }
    // The rest in memory may repeat features already spilled, so it has to go through the same
    // merge.
    spill();
    Found nearest{};
    bool any = false;
    spilled_.inOrder([&](const Found& next) {
      // Finds of one feature arrive side by side: 12, 5 and 9 for the same feature end as one
      // visit with 5. Without `any`, the blank initial value could pass for a real feature.
      if (any && next.feature == nearest.feature) {
        if (next.distance < nearest.distance) nearest = next;
        return;
      }
      if (any) visit(nearest);
      nearest = next;
      any = true;
    });
    // A feature is visited when the next one begins, and nothing follows the last.
    if (any) visit(nearest);
  }

 private:
  struct ByFeature {
    bool operator()(const Found& a, const Found& b) const { return a.feature < b.feature; }
  };
  void spill() {
    for (const auto& [feature, found] : found_) spilled_.add(found);
    found_.clear();
  }

  std::unordered_map<Feature, Found> found_;
  SortedRuns<Found, ByFeature> spilled_;
};

}  // namespace

std::unique_ptr<Found_features> Found_features::make(std::int32_t count, double maximum) {
  // A negative count means every feature within the maximum; up to 64 go to the list, more to the
  // set and map.
  if (count < 0) return std::make_unique<All>(maximum);
  if (count <= Few::kMost) return std::make_unique<Few>(count, maximum);
  return std::make_unique<Many>(count, maximum);
}

}  // namespace qiro::Geometry_index
