// Geometries and spatial references as JSON, and back.
//
// An envelope is {"xmin", "ymin", "xmax", "ymax"}, with nulls when it is empty; other geometries are those of GeoJSON,
// {"type": "Polygon", "coordinates": …}. Both may have a "spatialReference" beside, {"wkid": 4326} or {"wkt": "…"}.
// Coordinates with an m have "hasM" beside them: the m comes last, behind the z where there is one.
#pragma once

#include "platform/geometry/geometry.h"
#include "platform/json/json.h"

namespace qiro {

struct IJSONGeometryConverter : IUnknown {
  static constexpr GUID iid = "{2F7D0B95-6C1E-4A38-BD42-E0937A5C16F8}"_guid;
  // Adds to the object. With `asEnvelope` every geometry is written as its envelope.
  virtual HRESULT WriteGeometry(IGeometry* geometry, VARIANT_BOOL asEnvelope, IJSONObject* json) = 0;
  virtual HRESULT ReadGeometry(IJSONObject* json, IGeometry** geometry) = 0;  // a failure for what is none
  virtual HRESULT WriteSpatialReference(ISpatialReference* reference, IJSONObject* json) = 0;
  virtual HRESULT ReadSpatialReference(IJSONObject* json, ISpatialReference** reference) = 0;
};
inline constexpr CLSID CLSID_JSONGeometryConverter = "{AD041A31-21A7-4FB7-9309-3836A7333E6C}"_guid;

// The same for shapes alone. Reading throws for what is no geometry.
void writeShape(const Shape& shape, IJSONObject& json);
Shape readShape(IJSONObject& json);
// Services may send a polygon's parts as if they were its holes: what lies outside of the exterior ring before it
// becomes a part of its own.
void partLooseRings(Shape& polygon);

}  // namespace qiro
