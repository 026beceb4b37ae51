// Projected coordinate systems for data that has none yet: UTM zones on any datum, and parameters that suit
// an extent.
#pragma once

#include "platform/geometry/geometry.h"
#include "platform/geometry/spatialreference.h"
#include "platform/text/bstring.h"

namespace qiro {

// Zones are named by two digits and the letter of the latitude band: "32V".
namespace UTMCalculator {

// The zone's system on a geographic one, called "<system>_UTM_Zone_<label>_(Calculated)". The zones around
// Norway and Svalbard are centred on the extent that they really have.
HRESULT BuildUTMZone(const String& designator, const String& label, IGeographicCoordinateSystem* geographic,
                     IProjectedCoordinateSystem** result);
// In degrees east.
double GetCentralMeridian(const String& designator);

}  // namespace UTMCalculator

namespace ParamCalculator {

// The answer for a geometry whose standard parallels would lie at or beyond a pole.
inline constexpr HRESULT kParallelBeyondPole = 515;

// Proposes parameters in degrees: the geometry's centre, and parallels at a fraction of its height below and
// above. Pointers may be null; only what is asked for is written. With `fromCoordinateSystem` the parallels
// are those of the geometry's own projected system.
HRESULT QueryIdealProjectionParams(IGeometry* geometry, double* centralMeridian, double* standardParallel1,
                                   double* standardParallel2, double* centralParallel, double fraction,
                                   bool fromCoordinateSystem);

// Sets the flags of the parameters that the projection takes to true, and none to false.
void CheckProjectionParams(IProjection* projection, bool& hasCentralMeridian, bool& hasStandardParallel1,
                           bool& hasStandardParallel2, bool& hasCentralParallel);

}  // namespace ParamCalculator

}  // namespace qiro
