/*
 * Answers how far apart two geometries lie, on the plane or on an ellipsoid, and whether that is
 * within a given distance. Calls turn the interfaces into shapes with shapeOf, let distanceBetween
 * or nearestBetween find the nearest places, and copy out what the caller asked for. The service
 * has no fields of its own, so calls share no results.
 */
#include "platform/geometry/distance.h"

#include "platform/com/createinstance.h"
#include "platform/geometry/geodesicmetric.h"
#include "platform/geometry/geometryobject.h"
#include "platform/geometry/measuredoutline.h"
#include "platform/geometry/operations.h"

namespace qiro {
namespace {

std::int32_t partAt(const Shape& shape, WKSPoint at) {
  Hit hit;
  // The infinite tolerance lets a point that rounding has moved off its edge still find a part;
  // without a hit the part is 0.
  return hitTest(shape, at, std::numeric_limits<double>::infinity(), hit) ? hit.part : 0;
}

class DistanceService final : public Object<IDistanceService, IWithinDistance> {
 public:
  HRESULT GetDistance(double limit, IGeometry* a, IGeometry* b, IPoint* nearestOnA, IPoint* nearestOnB,
                      std::int32_t* partOfA, std::int32_t* partOfB, double* distance) override {
    const Shape *const first = shapeOf(a), *const second = shapeOf(b);
    if (!first || !second || !distance) return E_INVALIDARG;
    return answer([&]() -> HRESULT {
      WKSPoint onA, onB;
      const double between = distanceBetween(*first, *second, &onA, &onB);
      // A negative distance counts as failure, before any output is written.
      if (between < 0) return E_FAIL;
      *distance = between;
      if (nearestOnA) RETURN_IF_FAILED(nearestOnA->PutCoords(onA.X, onA.Y));
      if (nearestOnB) RETURN_IF_FAILED(nearestOnB->PutCoords(onB.X, onB.Y));
      if (partOfA) *partOfA = partAt(*first, onA);
      if (partOfB) *partOfB = partAt(*second, onB);
      // Too far is still a success with the outputs filled: limit 5 and distance 8 give S_FALSE
      // and 8. Any negative limit means none.
      return limit >= 0 && between > limit ? S_FALSE : S_OK;
    });
  }
  HRESULT GetGeodesicDistance(ISpatialReference* reference, IGeometry* a, IGeometry* b, IPoint* nearestOnA,
                              IPoint* nearestOnB, double* distance) override {
    const Shape *const first = shapeOf(a), *const second = shapeOf(b);
    if (!first || !second || !distance || first->isEmpty() || second->isEmpty()) return E_INVALIDARG;
    return answer([&] {
      // The constructor throws for a reference that is not geographic, so it has to run inside
      // answer.
      const GeodesicMetric metric(coordinateSystemOf(reference));
      const Separation found = nearestBetween(metric, *first, *second);
      if (nearestOnA) check(nearestOnA->PutCoords(found.onA.X, found.onA.Y));
      if (nearestOnB) check(nearestOnB->PutCoords(found.onB.X, found.onB.Y));
      *distance = found.distance;
    });
  }
  HRESULT IsWithin(IGeometry* a, IGeometry* b, double distance, VARIANT_BOOL* within) override {
    if (!within) return E_POINTER;
    double between = 0;
    // S_FALSE is no failure, so the comparison below decides: 8 against 5 gives VARIANT_FALSE and
    // S_OK.
    const HRESULT hr = GetDistance(distance, a, b, nullptr, nullptr, nullptr, nullptr, &between);
    RETURN_IF_FAILED(hr);
    *within = between <= distance ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
  }
};

const ClassRegistration serviceClass =
    registerClass<DistanceService>(CLSID_DistanceService, L"qiro.DistanceService");

}  // namespace
}  // namespace qiro
