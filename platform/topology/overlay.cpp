#include "platform/topology/overlay.h"

namespace qiro::topology {
namespace {

// A point as it is held for an overlay: its shape, its outline, nodes and edges, a result.
constexpr std::size_t kBytesOfAPoint = 300;
constexpr std::int32_t kLastStep = 15;
constexpr int kDeepest = 20;

// One of `count` equal parts of a range. Neighbours share the very same number.
double partOf(double low, double high, std::int32_t index, std::int32_t count) {
  return index == count ? high : low + (high - low) * index / count;
}

WKSEnvelope cellOf(const WKSEnvelope& box, std::int32_t column, std::int32_t row, std::int32_t side) {
  return {partOf(box.XMin, box.XMax, column, side), partOf(box.YMin, box.YMax, row, side),
          partOf(box.XMin, box.XMax, column + 1, side), partOf(box.YMin, box.YMax, row + 1, side)};
}

}  // namespace

Overlay::Overlay(const TE_GraphParams& params, std::int32_t megabytes, std::int32_t inputs, int keep,
                 TE_Client& client)
    : extent_{params.extent.xMin, params.extent.yMin, params.extent.xMax, params.extent.yMax},
      room_(static_cast<std::size_t>(megabytes) * 1024 * 1024 / kBytesOfAPoint),
      client_(client),
      features_(client, room_),
      crossing_(features_, params.tolerance, room_, inputs, keep, client, [this] { tellStep(); }) {}

void Overlay::run(std::int32_t level) {
  if (!isSomewhere(extent_)) extent_ = extentOfFeatures();
  const std::int32_t side = std::int32_t{1} << (std::clamp(level, 1, 16) - 1);
  for (std::int32_t row = 0; row < side; ++row) {
    for (std::int32_t column = 0; column < side; ++column) {
      done_ = 0;
      checkClient(client_.Stage(te_reading, 0, 0));
      checkClient(client_.Stage(te_cracking, 1, kLastStep));
      workTile(cellOf(extent_, column, row, side), 0);
      checkClient(client_.Stage(te_cracking, kLastStep, kLastStep));
    }
  }
}

// Of input 0, without those that lie nowhere.
WKSEnvelope Overlay::extentOfFeatures() {
  WKSEnvelope all;
  features_.find(0, {-kFarthest, -kFarthest, kFarthest, kFarthest});
  while (features_.next(0)) all.Union(features_.box());
  return all;
}

void Overlay::workTile(const WKSEnvelope& area, int depth) {
  std::vector<std::unique_ptr<Feature>> begun;
  std::size_t points = 0;
  bool stays = depth == kDeepest;  // what lies in one place is not divided
  features_.find(0, area);
  while (features_.next(0)) {
    if (!beginsIn(features_.box(), area) || huge_.contains(features_.id())) continue;
    auto feature = features_.load(0);
    // No quarter is small enough for it.
    if (feature->weight() >= room_ && feature->id != TE_Feature::noId) {
      huge_.insert(feature->id);
      overlayAlone(*feature);
      continue;
    }
    points += feature->weight();
    begun.push_back(std::move(feature));
    if (points < room_) continue;
    const auto far =
        std::ranges::count_if(begun, [&](const auto& each) { return reachesBeyond(*each, area); });
    stays = stays || far > std::ssize(begun) / 2;
    if (!stays) {
      begun.clear();  // nothing of them is written yet: the quarters read their own
      return workQuarters(area, depth);
    }
    overlay(begun, area);
    begun.clear();
    points = 0;
  }
  overlay(begun, area);
  done_ += std::pow(0.25, depth);
}

void Overlay::workQuarters(const WKSEnvelope& area, int depth) {
  for (const std::int32_t row : {0, 1}) {
    for (const std::int32_t column : {0, 1}) workTile(cellOf(area, column, row, 2), depth + 1);
  }
}

// Every feature that meets the extent begins in one place of it, and that place lies in its box.
bool Overlay::beginsIn(const WKSEnvelope& box, const WKSEnvelope& area) const {
  const auto within = [](double at, double low, double high, double first, double last) {
    at = std::clamp(at, first, last);
    return at >= low && (at < high || high == last);
  };
  return !box.IsEmpty() && within(box.XMin, area.XMin, area.XMax, extent_.XMin, extent_.XMax) &&
         within(box.YMin, area.YMin, area.YMax, extent_.YMin, extent_.YMax);
}

bool Overlay::reachesBeyond(const Feature& feature, const WKSEnvelope& area) {
  return feature.box.Width() > area.Width() || feature.box.Height() > area.Height();
}

// Features that reach far beyond their area do not go with the others, which would read what lies around
// them, too. They go together where each would read much the same.
void Overlay::overlay(std::vector<std::unique_ptr<Feature>>& features, const WKSEnvelope& area) {
  std::vector<Piece> near, far;
  WKSEnvelope together;
  double byThemselves = 0;
  for (const auto& feature : features) {
    if (!reachesBeyond(*feature, area)) {
      near.emplace_back(*feature);
      continue;
    }
    WKSEnvelope box = area;
    box.Union(feature->box);
    together.Union(box), byThemselves += box.Area();
    if (!far.empty() && together.Area() > byThemselves) {
      crossing_.cross(far, 1);
      far.clear();
      together = box, byThemselves = box.Area();
    }
    far.emplace_back(*feature);
  }
  crossing_.cross(far, 1);
  crossing_.cross(near, 1);
}

void Overlay::overlayAlone(Feature& feature) {
  std::vector<Piece> alone;
  alone.emplace_back(feature);
  crossing_.cross(alone, 1);
}

void Overlay::tellStep() {
  const auto step = static_cast<std::int32_t>(done_ * (kLastStep - 2));
  checkClient(client_.Stage(te_cracking, std::min(step + 2, kLastStep - 1), kLastStep));
}

}  // namespace qiro::topology
