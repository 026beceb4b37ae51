#include "platform/topology/features.h"

#include "platform/geometry/operations.h"

namespace qiro::topology {
namespace {

// Points from which a feature is kept: many tiles meet it, and to check it takes long.
constexpr std::size_t kWorthKeeping = 10'000;

}  // namespace

void Features::find(std::int32_t input, const WKSEnvelope& box) {
  checkClient(client_.Find(input, {box.XMin, box.YMin, box.XMax, box.YMax}));
}

bool Features::next(std::int32_t input) {
  TE_Mbr box{};
  const HRESULT found = client_.Next(input, &id_, &box);
  checkClient(found);
  box_ = {box.xMin, box.yMin, box.xMax, box.yMax};
  return found == S_OK;
}

std::unique_ptr<Feature> Features::load(std::int32_t input) {
  for (const Feature& kept : kept_)
    if (kept.input == input && kept.id == id_) return std::make_unique<Feature>(kept);
  auto feature = std::make_unique<Feature>();
  feature->input = input;
  feature->id = id_;
  feature->box = box_;
  checkClient(client_.Load(input, *feature));
  return feature;
}

const Operand* Features::ready(Feature& feature) {
  if (feature.operand || feature.leftOut) return feature.operand.get();
  geos::Geometry geometry;
  try {
    geometry = geos::toValidGeos(feature.shape);
  } catch (const Failure& fault) {
    repair(feature, fault.words);
    if (!feature.shape.isEmpty()) geometry = geos::toGeos(feature.shape);
  }
  const GEOSGeom_t* const whole = geometry.get();
  if (geometry) geometry = sets_.cleaned(std::move(geometry), feature.shape.dimension());
  if (!geometry) return feature.leftOut = true, nullptr;
  if (geometry.get() != whole)
    feature.shape = geos::fromGeos(geometry, feature.shape.dimension(), feature.shape.hasZ);
  feature.operand = std::make_shared<const Operand>(std::move(geometry));
  keep(feature);
  return feature.operand.get();
}

void Features::keep(const Feature& feature) {
  const std::size_t points = feature.shape.size();
  if (points < kWorthKeeping || points > room_) return;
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
  const std::wstring outcome = feature.shape.isEmpty() ? L" It was left out." : L" It was repaired.";
  if (told_.emplace(feature.input, feature.id).second)
    client_.Complain(feature.input, feature.id, (fault + outcome).c_str());
}

}  // namespace qiro::topology
