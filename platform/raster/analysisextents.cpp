// Extents of raster analyses.
#include <cmath>

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/geometry/geometry.h"
#include "platform/raster/analysisutil.h"
#include "platform/raster/cellgrid.h"

namespace qiro {
namespace {

ComPtr<ISpatialReference> referenceOf(IEnvelope* extent) {
  ComPtr<ISpatialReference> reference;
  if (const auto geometry = query<IGeometry>(extent)) geometry->get_SpatialReference(reference.out());
  return reference;
}

// The second envelope where the first one is; empty when it cannot be shown there.
WKSEnvelope boxBeside(IEnvelope* extent, IEnvelope* other) {
  ComPtr<IEnvelope> projected;
  const auto reference = referenceOf(extent);
  // A failed projection is not reported further: union and intersection go on with an empty box.
  if (FAILED(GEOUTIL_ProjectExtent(other, reference.get(), projected.out()))) return {};
  return envelopeOf(projected.get());
}

}  // namespace

std::int32_t GEOUTIL_IsValidExtent(IEnvelope* extent) {
  const WKSEnvelope box = envelopeOf(extent);
  // Points and lines have no width or height and are refused, as are boxes with an infinite side.
  return !box.IsEmpty() && box.Width() > 0 && box.Height() > 0 && std::isfinite(box.Area());
}
std::int32_t GEOUTIL_IsValidSpatialReference(ISpatialReference* reference) {
  return coordinateSystemOf(reference) != nullptr;
}

// Gives a new envelope and leaves `extent` as it is. Coordinates are projected only when both
// sides have a coordinate system; otherwise the result is a plain copy that keeps its own
// reference, not the one asked for.
HRESULT GEOUTIL_ProjectExtent(IEnvelope* extent, ISpatialReference* reference, IEnvelope** projected) {
  if (!projected) return E_POINTER;
  *projected = nullptr;
  const auto copy = cloneOf(ComPtr<IEnvelope>(extent));
  if (!copy) return E_FAIL;
  const auto from = coordinateSystemOf(referenceOf(extent).get()), to = coordinateSystemOf(reference);
  if (from && to)
    return answer([&] {
      return makeEnvelope(raster::projected(envelopeOf(extent), from.get(), to.get()), reference)
          .copyTo(projected);
    });
  return copy.copyTo(projected);
}

// The result is written into `extent`, in its own spatial reference; `other` is projected there
// first and stays unchanged. With either one null nothing happens.
void GEOUTIL_UnionExtents(IEnvelope* extent, IEnvelope* other) {
  if (!extent || !other) return;
  WKSEnvelope box = envelopeOf(extent);
  box.Union(boxBeside(extent, other));
  extent->PutWKSCoords(box);
}
void GEOUTIL_IntersectExtents(IEnvelope* extent, IEnvelope* other) {
  if (!extent || !other) return;
  WKSEnvelope box = envelopeOf(extent);
  box.Intersect(boxBeside(extent, other));
  extent->PutWKSCoords(box);
}

// Vertex 0 moves the lower left corner and 2 the upper right, outwards for a positive distance.
// From 0,0 to 10,10, vertex 2 and distance 5 give 0,0 to 15,15. Other vertices move nothing.
void GEOUTIL_ExpandExtent(IEnvelope* extent, std::int32_t vertex, double distance) {
  WKSEnvelope box = envelopeOf(extent);
  if (box.IsEmpty()) return;
  if (vertex == 0) box.XMin -= distance, box.YMin -= distance;
  if (vertex == 2) box.XMax += distance, box.YMax += distance;
  extent->PutWKSCoords(box);
}

// Keeps the lower left corner and moves the upper right one so that the sides are whole numbers of
// cells. A width of 95 with cells of 30 needs 4 columns and becomes 120.
void GEOUTIL_SnapExtentUR(IEnvelope* extent, double cellSize, VARIANT_BOOL* snapped) {
  WKSEnvelope box = envelopeOf(extent);
  if (snapped) *snapped = VARIANT_FALSE;
  // Written as a negation so that NaN is refused along with zero and negative sizes.
  if (box.IsEmpty() || !(cellSize > 0)) return;
  const double columns = raster::wholeStepsAbove(box.Width(), cellSize);
  const double rows = raster::wholeStepsAbove(box.Height(), cellSize);
  // Rounding up and down agree only where the side was whole already, so `snapped` tells of the
  // extent as it came in, not of the result.
  const bool lay = columns == raster::wholeStepsBelow(box.Width(), cellSize) &&
                   rows == raster::wholeStepsBelow(box.Height(), cellSize);
  if (snapped) *snapped = toVariantBool(lay);
  box.XMax = box.XMin + columns * cellSize, box.YMax = box.YMin + rows * cellSize;
  extent->PutWKSCoords(box);
}

}  // namespace qiro
