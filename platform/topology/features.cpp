/*
 * Reads features through the client and makes them fit for the overlay. find and next move through
 * an input, and load fetches the feature that next found last, as both go by the same id_ and
 * box_. isReady does the costly checks when first asked, and has to say yes before an outline is
 * used. Large features are kept as copies with their outline and cover, so loading one again skips
 * the client and the checks.
 */
#include "platform/topology/features.h"

#include "platform/geometry/geosshapes.h"
#include "platform/geometry/operations.h"

namespace qiro::topology {
namespace {

// Points from which a feature is kept: many tiles meet it, and to check it takes long.
constexpr std::size_t kWorthKeeping = 10'000;
constexpr wchar_t kNowhere[] = L"Some of its coordinates are no places. It was left out.";

}  // namespace

void Features::find(std::int32_t input, const WKSEnvelope& box) {
  checkClient(client_.Find(input, {box.XMin, box.YMin, box.XMax, box.YMax}));
}

bool Features::next(std::int32_t input) {
  for (;;) {
    TE_Mbr box{};
    const HRESULT found = client_.Next(input, &id_, &box);
    // S_FALSE is no failure: it passes this check and ends the search below.
    checkClient(found);
    if (found != S_OK) return false;
    box_ = {box.xMin, box.yMin, box.xMax, box.yMax};
    if (isSomewhere(box_)) return true;
    complain(input, id_, kNowhere);
  }
}

std::unique_ptr<Feature> Features::load(std::int32_t input) {
  for (const Feature& kept : kept_)
    if (kept.input == input && kept.id == id_) return std::make_unique<Feature>(kept);
  auto feature = std::make_unique<Feature>();
  feature->input = input;
  feature->id = id_;
  feature->box = box_;
  checkClient(client_.Load(input, *feature));
  // Files may tell a smaller box than their shape has, and what lies outside of it would not be divided.
  if (const WKSEnvelope own = feature->shape.extent(); isSomewhere(own)) feature->box.Union(own);
  return feature;
}

std::unique_ptr<Feature> Features::made(Shape&& polygon) {
  auto feature = std::make_unique<Feature>();
  feature->id = TE_Feature::noId;
  feature->shape = std::move(polygon);
  arrangeRings(feature->shape);
  feature->box = feature->shape.extent();
  feature->outline = std::make_shared<const Outline>(outlineOf(feature->shape));
  feature->isReady = true;
  return feature;
}

bool Features::isReady(Feature& feature) {
  // Either flag holds an earlier answer, so a feature left out is not checked again.
  if (feature.isReady || feature.leftOut) return feature.isReady;
  if (!std::ranges::all_of(feature.shape.xy, [](WKSPoint at) { return isSomewhere(at); })) {
    leaveOut(feature, kNowhere);
    return false;
  }
  if (feature.dimension() == 2) {
    try {
      // Called for its check alone: a polygon that is not valid makes it throw, and the words of
      // the failure go into the complaint.
      geos::toValidGeos(feature.shape);
    } catch (const Failure& fault) {
      repair(feature, fault.words);
    }
  }
  feature.isReady = !feature.shape.isEmpty();
  feature.leftOut = !feature.isReady;
  if (feature.isReady && feature.dimension() > 0) {
    feature.outline = std::make_shared<const Outline>(outlineOf(feature.shape));
    keep(feature);
  }
  return feature.isReady;
}

const Cover& Features::coverOf(Feature& feature) {
  if (!feature.cover) {
    feature.cover = std::make_shared<const Cover>(feature.shape);
    // The kept copy was made before there was a cover. Given it now, later loads share the index.
    for (Feature& kept : kept_)
      if (kept.input == feature.input && kept.id == feature.id) kept.cover = feature.cover;
  }
  return *feature.cover;
}

void Features::leaveOut(Feature& feature, const wchar_t* why) {
  feature.leftOut = true;
  complain(feature.input, feature.id, why);
}

void Features::keep(const Feature& feature) {
  const std::size_t points = feature.shape.size();
  if (points < kWorthKeeping || points > room_ || feature.id == TE_Feature::noId) return;
  // The oldest go first: with a room of 50,000 and 45,000 points held, 12,000 more drop features
  // until at most 38,000 are left. As larger features than the room were refused above, the loop
  // ends before the list runs empty.
  for (; keptPoints_ + points > room_; kept_.pop_front()) keptPoints_ -= kept_.front().shape.size();
  kept_.push_back(feature);
  keptPoints_ += points;
}

// Leaves an empty shape where that does not work.
void Features::repair(Feature& feature, const std::wstring& fault) {
  try {
    feature.shape = simplified(feature.shape);
  } catch (const Failure&) {
    feature.shape.clear();
  }
  complain(feature.input, feature.id,
           fault + (feature.shape.isEmpty() ? L" It was left out." : L" It was repaired."));
}

void Features::complain(std::int32_t input, std::int32_t id, const std::wstring& why) {
  // A feature may be loaded many times but is complained of once. Without an id features cannot be
  // told apart, so each of those complaints goes out.
  if (id == TE_Feature::noId || told_.emplace(input, id).second) client_.Complain(input, id, why.c_str());
}

}  // namespace qiro::topology
