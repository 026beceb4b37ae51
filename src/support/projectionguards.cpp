/*
 * Two guards override defaults of the spatial reference environment and put the former ones back
 * in Restore. The constructors read the old value before they write; without the environment they
 * do nothing.
 */
#include "qiro/support/projectionguards.h"

#include "platform/com/createinstance.h"

namespace qiro {

AutoPushPopGeoTransformations::AutoPushPopGeoTransformations(bool clear)
    : environment_(create<IDefaultTransformations>(CLSID_SpatialReferenceEnvironment)) {
  if (!environment_) return;
  // Saved even if nothing is cleared, so Restore also undoes what others set meanwhile.
  environment_->get_GeoTransformationDefaults(saved_.out());
  if (!clear) return;
  const auto none = create<IGeoTransformationOperationSet>(CLSID_GeoTransformationOperationSet);
  environment_->putref_GeoTransformationDefaults(none.get());
}

void AutoPushPopGeoTransformations::Restore() {
  if (!saved_) return;
  environment_->putref_GeoTransformationDefaults(saved_.get());
  // A second Restore then leaves later changes alone.
  saved_.reset();
}

AutoHVTransform::AutoHVTransform(bool on)
    : environment_(create<ITransformationDefaults>(CLSID_SpatialReferenceEnvironment)) {
  if (!environment_) return;
  environment_->get_TransformHeights(&saved_);
  environment_->put_TransformHeights(on ? VARIANT_TRUE : VARIANT_FALSE);
}

void AutoHVTransform::Restore() {
  if (!environment_) return;
  environment_->put_TransformHeights(saved_);
  // Marks the work as done, since saved_ has no value for "nothing saved".
  environment_.reset();
}

}  // namespace qiro
