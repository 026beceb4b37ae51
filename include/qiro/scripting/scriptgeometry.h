// Geometries from what scripts hand over: a geometry of another row, a point, a list of points, or a list of
// such lists. A null item in a list of points ends a ring.
#pragma once

#include "platform/geometry/geometry.h"
#include "platform/gp/scripting.h"

namespace qiro::GeoprocessingUtil {

// No source gives an empty geometry. The reference may be null; a point without a height gets `defaultZ`.
HRESULT CreateGeometryFromDispatch(qiroGeometryType type, VARIANT_BOOL hasM, VARIANT_BOOL hasZ,
                                   ISpatialReference* spatialReference, double defaultZ, IDispatch* source,
                                   IGeometry** geometry);
// One part from where the list stands; S_FALSE when no point was left.
HRESULT CreatePointCollection(qiroGeometryType type, VARIANT_BOOL hasM, VARIANT_BOOL hasZ, double defaultZ,
                              IGpObjectArray* points, ISpatialReference* spatialReference, IGeometry** part);
HRESULT CreateMultiPointCollection(VARIANT_BOOL hasM, VARIANT_BOOL hasZ, double defaultZ,
                                   IGpObjectArray* points, ISpatialReference* spatialReference,
                                   IGeometryCollection* target);
HRESULT CreatePoint(VARIANT_BOOL hasM, VARIANT_BOOL hasZ, double defaultZ, IGpPointObject* point,
                    ISpatialReference* spatialReference, IPoint** result);

}  // namespace qiro::GeoprocessingUtil
