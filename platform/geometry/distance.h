// Distances between geometries as a service: the object is asked about many pairs.
#pragma once

#include "platform/geometry/geometry.h"

namespace qiro {

struct IDistanceService : IUnknown {
  static constexpr GUID iid = "{A2653356-212C-4DB8-9857-1BC38A7B091E}"_guid;
  // S_FALSE when they are farther apart than the limit (-1: none). The nearest points and the parts
  // that they lie on may be null. Both geometries are in one spatial reference.
  virtual HRESULT GetDistance(double limit, IGeometry* a, IGeometry* b, IPoint* nearestOnA,
                              IPoint* nearestOnB, std::int32_t* partOfA, std::int32_t* partOfB,
                              double* distance) = 0;
  // The same in metres on the ellipsoid of a geographic reference, whose coordinates both have. Edges are
  // straight in longitude and latitude.
  virtual HRESULT GetGeodesicDistance(ISpatialReference* reference, IGeometry* a, IGeometry* b,
                                      IPoint* nearestOnA, IPoint* nearestOnB, double* distance) = 0;
};
struct IWithinDistance : IUnknown {
  static constexpr GUID iid = "{7A247BFA-CE13-11D0-830A-0000F8034032}"_guid;
  virtual HRESULT IsWithin(IGeometry* a, IGeometry* b, double distance, VARIANT_BOOL* within) = 0;
};
// IDistanceService, IWithinDistance
inline constexpr CLSID CLSID_DistanceService = "{7CD5C170-3FDF-4092-BEE8-C3C01CA370E4}"_guid;

}  // namespace qiro
