// What of an area another map shows, whose system may have places for its own part of the world alone.
#pragma once

#include <vector>

#include "platform/geometry/coordinatesystem.h"

namespace qiro {

// Where a map is used, in degrees that may go on beyond 180, and the room around it: data is kept on a map far beyond
// its region, but not on the other side of the globe. Both are empty when nobody has said what the system is for.
struct MapRegion {
  WKSEnvelope use, room;
};
MapRegion regionOf(const CoordinateSystem& system);

// The parts of an extent that lie in such a region of the globe, whatever turn its longitudes are counted in.
std::vector<WKSEnvelope> partsWithin(const WKSEnvelope& region, const WKSEnvelope& extent,
                                     const CoordinateSystem& system);

// An extent as an area of its own map, at most once around the globe.
Shape outlineOf(WKSEnvelope extent, const CoordinateSystem& system);

// An extent with what lies on its sides, however these are followed on another map.
WKSEnvelope withSides(WKSEnvelope extent, const CoordinateSystem& system);
// Whether the numbers of an extent are places of its map, which may end at 180 degrees or at a rim.
bool liesOnMap(const WKSEnvelope& extent, const CoordinateSystem& system);

// An extent as the area that it is on another map, with what lies on its sides. Throws where one of the maps does not
// show it whole.
Shape shownExtent(const WKSEnvelope& extent, const CoordinateSystem& from, const CoordinateSystem& to);

// Throws where no way leads from one system to the other, as from a town's own grid. That is another thing than an area
// that has no place on the other map: nobody knows what lies in it.
void demandWay(const CoordinateSystem& from, const CoordinateSystem& to);

// The area there, with edges that run as on its own map; of one that the other map cannot show whole, the part
// that lies around the region which that map is meant for. Empty where nothing of it does. Throws for areas that
// are damaged.
Shape shownArea(const Shape& area, const CoordinateSystem& from, const CoordinateSystem& to);

}  // namespace qiro
