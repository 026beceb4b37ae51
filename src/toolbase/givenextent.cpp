#include "qiro/toolbase/givenextent.h"

#include "platform/com/clone.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/dataset.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/spatialreferenceenvironment.h"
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

ComPtr<IGeometry> areaOver(IGeometry* area, ISpatialReference* reference, const WKSEnvelope& data) {
  ComPtr<IGeometry> same(area);
  const Shape* const shape = shapeOf(area);
  if (!coordinateSystemOf(reference) || !shape || shape->isEmpty()) return same;
  ComPtr<ISpatialReference> own = told(same, &IGeometry::get_SpatialReference);
  own = asItLies(coordinateSystemOf(own.get()) ? own.get() : reference, shape->extent());
  const auto lying = asItLies(reference, data);
  if (!coordinateSystemOf(lying.get())->isTurned() && !coordinateSystemOf(own.get())->isTurned()) return same;
  const auto placed = makeGeometry(
      shape->type == qiroGeometryEnvelope ? Shape::envelope(shape->extent()) : *shape, own.get());
  const KeptError quiet;
  return SUCCEEDED(project(placed.get(), lying.get(), kAsCompared))
             ? makeGeometry(*shapeOf(placed.get()), reference)
             : same;
}

WKSEnvelope extentOver(IEnvelope* extent, ISpatialReference* reference, const WKSEnvelope& data) {
  const auto box = told(areaOver(query<IGeometry>(extent).get(), reference, data), &IGeometry::get_Envelope);
  return envelopeOf(placedExtent(box.get(), reference, reference).get());
}

}  // namespace qiro
