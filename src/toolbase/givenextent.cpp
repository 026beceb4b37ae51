#include "qiro/toolbase/givenextent.h"

#include "platform/com/clone.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/dataset.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/spatialreference.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {

ComPtr<IEnvelope> placedExtent(IEnvelope* extent, ISpatialReference* ofData, ISpatialReference* wanted) {
  if (!extent) return nullptr;
  const auto placed = cloneOf(ComPtr<IEnvelope>(extent));
  const auto geometry = query<IGeometry>(placed);
  ComPtr<ISpatialReference> own;
  geometry->get_SpatialReference(own.out());
  if (!coordinateSystemOf(own.get())) geometry->putref_SpatialReference(ofData);
  if (!coordinateSystemOf(wanted)) return placed;
  const KeptError quiet;
  return SUCCEEDED(geometry->Project(wanted)) ? placed : makeEnvelope({}, wanted);
}

ComPtr<IEnvelope> givenExtent(IGPEnvironmentManager* environments, ISpatialReference* ofData,
                              ISpatialReference* wanted) {
  return placedExtent(GPFunctionBase::GetAOI(environments, nullptr).get(), ofData, wanted);
}

ComPtr<IEnvelope> givenExtentFor(IGPEnvironmentManager* environments, IUnknown* dataset,
                                 ISpatialReference* wanted) {
  const auto ofData = told(dataset, &IGeoDataset::get_SpatialReference);
  return givenExtent(environments, ofData.get(), wanted);
}

}  // namespace qiro
