/*
 * Reads domains, resolutions and tolerances out of a spatial reference, compares two such sets and
 * puts one onto a copy of a reference. Not-a-number stands for a value that is not set: apply()
 * passes over it for heights, measures, resolutions and tolerances, and isSame() takes two of them
 * as equal.
 */
#include "platform/geodatabase/store/referencesettings.h"

#include <cmath>

#include "platform/com/clone.h"
#include "platform/com/createinstance.h"

namespace qiro::store {
namespace {

void apply(const ReferenceSettings& settings, ISpatialReference* reference) {
  const auto resolution = query<ISpatialReferenceResolution>(reference);
  const auto tolerance = query<ISpatialReferenceTolerance>(reference);
  // Both interfaces are needed before anything is changed, so a reference that lacks one stays as
  // it was.
  if (!resolution || !tolerance) return;
  const auto isSet = [](double value) { return !std::isnan(value); };
  reference->SetDomain(settings.x.low, settings.x.high, settings.y.low, settings.y.high);
  // The low end alone tells whether there is a domain for heights; the same goes for measures.
  if (isSet(settings.z.low)) reference->SetZDomain(settings.z.low, settings.z.high);
  if (isSet(settings.m.low)) reference->SetMDomain(settings.m.low, settings.m.high);
  if (isSet(settings.xyResolution)) resolution->put_XYResolution(VARIANT_FALSE, settings.xyResolution);
  if (isSet(settings.zResolution)) resolution->put_ZResolution(VARIANT_FALSE, settings.zResolution);
  if (isSet(settings.mResolution)) resolution->put_MResolution(settings.mResolution);
  if (isSet(settings.xyTolerance)) tolerance->put_XYTolerance(settings.xyTolerance);
  if (isSet(settings.zTolerance)) tolerance->put_ZTolerance(settings.zTolerance);
  if (isSet(settings.mTolerance)) tolerance->put_MTolerance(settings.mTolerance);
}

}  // namespace

ReferenceSettings settingsOf(ISpatialReference* reference) {
  ReferenceSettings found;
  const auto resolution = query<ISpatialReferenceResolution>(reference);
  const auto tolerance = query<ISpatialReferenceTolerance>(reference);
  // Without both interfaces the settings go back as they were constructed.
  if (!resolution || !tolerance) return found;
  reference->GetDomain(&found.x.low, &found.x.high, &found.y.low, &found.y.high);
  reference->GetZDomain(&found.z.low, &found.z.high);
  reference->GetMDomain(&found.m.low, &found.m.high);
  resolution->get_XYResolution(VARIANT_FALSE, &found.xyResolution);
  resolution->get_ZResolution(VARIANT_FALSE, &found.zResolution);
  resolution->get_MResolution(&found.mResolution);
  tolerance->get_XYTolerance(&found.xyTolerance);
  tolerance->get_ZTolerance(&found.zTolerance);
  tolerance->get_MTolerance(&found.mTolerance);
  return found;
}

bool isSame(ReferenceSettings a, ReferenceSettings b) {
  const auto first = a.all(), second = b.all();
  for (std::size_t i = 0; i < first.size(); ++i) {
    // Not-a-number differs even from itself, so two unset values need the second test; one unset
    // beside 0.001 still counts as different.
    if (*first[i] != *second[i] && !(std::isnan(*first[i]) && std::isnan(*second[i]))) return false;
  }
  return true;
}

ComPtr<ISpatialReference> withSettings(ReferenceSettings settings,
                                       const ComPtr<ISpatialReference>& reference) {
  // Settings go onto a clone, so others who hold the given reference see no change; for null an
  // unknown coordinate system carries them.
  auto own = reference ? cloneOf(reference) : create<ISpatialReference>(CLSID_UnknownCoordinateSystem);
  if (own) apply(settings, own.get());
  // If no copy could be made, the caller gets the given reference back without the settings.
  return own ? own : reference;
}

}  // namespace qiro::store
