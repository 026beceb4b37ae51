// Short ways to the values of an analysis environment that the parts of the raster tool base share.
#pragma once

#include "platform/geometry/geometry.h"
#include "platform/raster/analysisenvironment.h"
#include "platform/text/variantvalue.h"

namespace qiro::rastertools {

inline ComPtr<ISpatialReference> referenceOf(IRasterAnalysisEnvironment* environment) {
  ComPtr<ISpatialReference> reference;
  if (const auto reader = query<IAnalysisEnvironmentReader>(environment))
    reader->get_OutSpatialReference(reference.out());
  return reference;
}
inline HRESULT giveExtent(IRasterAnalysisEnvironment& environment, IEnvelope* extent) {
  const Variant content(extent);
  return environment.SetExtent(qiroGivenSetting, &content, nullptr);
}
inline HRESULT giveCellSize(IRasterAnalysisEnvironment& environment, double size) {
  const Variant content(size);
  return environment.SetCellSize(qiroGivenSetting, &content);
}

// A cell size that was meant in one reference, in another one: where the output lies, or around the point 0, 0 as long
// as nobody knows that.
double projectedSize(double size, ISpatialReference* from, ISpatialReference* to, IEnvelope* output);

// While it lives an environment has another spatial reference.
class OtherReference {
 public:
  OtherReference(IRasterAnalysisEnvironment* environment, ISpatialReference* reference)
      : environment_(environment), own_(referenceOf(environment)) {
    if (environment_) environment_->putref_OutSpatialReference(reference);
  }
  ~OtherReference() {
    if (environment_) environment_->putref_OutSpatialReference(own_.get());
  }
  OtherReference(const OtherReference&) = delete;
  OtherReference& operator=(const OtherReference&) = delete;

 private:
  ComPtr<IRasterAnalysisEnvironment> environment_;
  ComPtr<ISpatialReference> own_;
};

}  // namespace qiro::rastertools
