// Envelopes that geometries keep, against those that their coordinates have.
#include <algorithm>
#include <cmath>

#include "platform/com/clone.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/spatialreference.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// What counts as the same place: the larger of tolerance and resolution.
struct Thresholds {
  double xy = 0, z = 0, m = 0;

  explicit Thresholds(ISpatialReference* reference) {
    const auto tolerance = query<ISpatialReferenceTolerance>(reference);
    const auto resolution = query<ISpatialReferenceResolution>(reference);
    double xyCell = 0, zCell = 0, mCell = 0;
    if (tolerance)
      tolerance->get_XYTolerance(&xy), tolerance->get_ZTolerance(&z), tolerance->get_MTolerance(&m);
    if (resolution) {
      resolution->get_XYResolution(VARIANT_FALSE, &xyCell);
      resolution->get_ZResolution(VARIANT_FALSE, &zCell);
      resolution->get_MResolution(&mCell);
    }
    xy = std::max(xyCell, xy), z = std::max(zCell, z), m = std::max(mCell, m);
  }
};

bool isEmpty(IEnvelope* envelope) {
  VARIANT_BOOL empty = VARIANT_TRUE;
  const auto geometry = query<IGeometry>(envelope);
  return !geometry || FAILED(geometry->IsEmpty(&empty)) || empty;
}
bool hasZ(IEnvelope* envelope) { return told(envelope, &IZAware::get_ZAware); }
bool hasM(IEnvelope* envelope) { return told(envelope, &IMAware::get_MAware); }

using Get = HRESULT (IEnvelope::*)(double*);

// A difference that is no number is none.
bool isNear(IEnvelope* first, IEnvelope* second, Get get, double threshold) {
  double a = 0, b = 0;
  (first->*get)(&a), (second->*get)(&b);
  return !(std::abs(a - b) > threshold);
}
bool haveRangesNear(IEnvelope* first, IEnvelope* second, Get low, Get high, double threshold) {
  double a = 0, b = 0;
  (first->*low)(&a), (second->*low)(&b);
  return std::isnan(a) == std::isnan(b) && isNear(first, second, low, threshold) &&
         isNear(first, second, high, threshold);
}

}  // namespace

bool GPFunctionBase::CheckEnvelopesForCheckGeometry(IEnvelope* first, IEnvelope* second) {
  if (isEmpty(first) || isEmpty(second)) return isEmpty(first) && isEmpty(second);
  ComPtr<ISpatialReference> reference;
  query<IGeometry>(first)->get_SpatialReference(reference.out());
  const Thresholds same(reference.get());
  if (hasZ(first) != hasZ(second) || hasM(first) != hasM(second)) return false;
  for (const Get get :
       {&IEnvelope::get_XMin, &IEnvelope::get_XMax, &IEnvelope::get_YMin, &IEnvelope::get_YMax}) {
    if (!isNear(first, second, get, same.xy)) return false;
  }
  return (!hasZ(first) ||
          haveRangesNear(first, second, &IEnvelope::get_ZMin, &IEnvelope::get_ZMax, same.z)) &&
         (!hasM(first) || haveRangesNear(first, second, &IEnvelope::get_MMin, &IEnvelope::get_MMax, same.m));
}

bool GPFunctionBase::CheckAndRecalculateEnvelope(IGeometry* geometry) {
  ComPtr<IEnvelope> envelope, recomputed;
  if (!geometry || FAILED(geometry->get_Envelope(envelope.out()))) return false;
  const auto stored = cloneOf(envelope);
  if (const auto recompute = query<IRecomputeEnvelope>(geometry)) recompute->RecomputeEnvelope();
  return SUCCEEDED(geometry->get_Envelope(recomputed.out())) &&
         CheckEnvelopesForCheckGeometry(recomputed.get(), stored.get());
}

}  // namespace qiro
