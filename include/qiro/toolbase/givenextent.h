// Where the setting "extent" lies: the one rule of all tools. A dataset, or an envelope with a coordinate
// system, brings its own; plain numbers count in the system of the data that a tool reads, whatever its
// output gets.
#pragma once

#include "platform/com/comptr.h"
#include "platform/geometry/wks.h"

namespace qiro {

struct IEnvelope;
struct IGeometry;
struct IGPEnvironmentManager;
struct ISpatialReference;

// A copy of an extent, in a wanted system or else in its own. An empty one when nothing of it has a place
// there; null for null.
ComPtr<IEnvelope> placedExtent(IEnvelope* extent, ISpatialReference* ofData,
                               ISpatialReference* wanted = nullptr);
// That of the settings; null when they give none.
ComPtr<IEnvelope> givenExtent(IGPEnvironmentManager* environments, ISpatialReference* ofData,
                              ISpatialReference* wanted = nullptr);
// The same for the system of a dataset.
ComPtr<IEnvelope> givenExtentFor(IGPEnvironmentManager* environments, IUnknown* dataset);

// An area or an extent over data, which reaches over `data` in the system of `reference`: in the numbers that the data
// has there. Its longitudes may begin elsewhere: 235 to 295 degrees are -125 to -65 in a grid from -180. An area across
// the ends of the data's map comes in two parts; an extent goes on beyond them, as rasters do.
ComPtr<IGeometry> areaOver(IGeometry* area, ISpatialReference* reference, const WKSEnvelope& data);
WKSEnvelope extentOver(IEnvelope* extent, ISpatialReference* reference, const WKSEnvelope& data);
// What the extents of two datasets have in common: where features of one can be near to those of the other. Else that of
// the first.
ComPtr<IEnvelope> commonExtent(IUnknown* first, IUnknown* second);
// As the box around an area is that lies across the ends of the system's map.
bool isAsWideAsMap(const WKSEnvelope& extent, ISpatialReference* reference);

}  // namespace qiro
