// Guards of the process-wide defaults of projections: each changes one for as long as it stands.
//
//   const AutoPushPopGeoTransformations noDefaults(true);
//   const AutoHVTransform heightsToo(true);
//   …                                     // projects without default transformations, with heights
//
// The defaults are shared by all threads. A copy puts back what its original saved, too.
#pragma once

#include "platform/geometry/spatialreferenceenvironment.h"

namespace qiro {

// Keeps the default geographic transformations.
class AutoPushPopGeoTransformations {
 public:
  // With `clear`, calls that name no transformation find none.
  explicit AutoPushPopGeoTransformations(bool clear = false);
  AutoPushPopGeoTransformations(const AutoPushPopGeoTransformations&) = default;
  AutoPushPopGeoTransformations& operator=(const AutoPushPopGeoTransformations&) = default;
  ~AutoPushPopGeoTransformations() { Restore(); }

  void Restore();  // once; afterwards nothing is saved
  // The saved transformations, owned by the guard; null after Restore.
  IGeoTransformationOperationSet* GetOriginalDefaults() const { return saved_.get(); }

 private:
  ComPtr<IGeoTransformationOperationSet> saved_;
  ComPtr<IDefaultTransformations> environment_;
};

// Keeps the switch that says whether heights are transformed.
class AutoHVTransform {
 public:
  explicit AutoHVTransform(bool on);
  AutoHVTransform(const AutoHVTransform&) = default;
  AutoHVTransform& operator=(const AutoHVTransform&) = default;
  ~AutoHVTransform() { Restore(); }

  void Restore();

 private:
  ComPtr<ITransformationDefaults> environment_;
  VARIANT_BOOL saved_ = VARIANT_FALSE;
};

}  // namespace qiro
