// Inputs in different coordinate systems: whether they share a datum, the way from one to the other, and
// what a unit or a tolerance of one is.
#pragma once

#include <vector>

#include "platform/com/comptr.h"
#include "platform/geometry/wks.h"

namespace qiro {

struct IEnvelope;
struct IFeatureClass;
struct IGeometry;
struct ISpatialReference;

int CompareSRDatum(ISpatialReference* first, ISpatialReference* second);  // 1 for the same, else 0
// In place, with the default transformation between the datums. E_FAIL when nothing is left of it.
HRESULT ProjectFeature(IGeometry* geometry, ISpatialReference* target);
// How many units of the first make one of the second.
double ConversionFactor(ISpatialReference* first, ISpatialReference* second);
// The smallest cluster tolerance that the reference allows; the usual one for null.
double GetMinClusterTolerance(ISpatialReference* reference);
// `tolerance` for coordinates of an unknown system, or a decimetre where they are degrees, of which a thousandth is a hundred
// metres. The extents of the layers tell: a town is less than three degrees wide, has more than four decimals, and lies on land.
double ToleranceAmong(const std::vector<WKSEnvelope>& extents, double tolerance);
// How inputs are compared: in the first known system, in which all without one lie. Null where none is known.
ISpatialReference* FirstKnownSystem(const std::vector<ComPtr<ISpatialReference>>& inputs);
// That of a dataset for who compares its coordinates with others: see asItLies.
ComPtr<ISpatialReference> ReferenceAsItLies(IUnknown* dataset);
// In that system, where its shapes lie when they are compared: an island across 180 degrees may reach beyond the extent
// that its layer has, and one damaged coordinate makes that endless.
WKSEnvelope ExtentAsItLies(IUnknown* dataset);
// That of a dataset for who measures there. Where features lie on both sides of 180 degrees and nowhere between, it goes
// on there: 166 to 184 in place of -176 to 179.
ComPtr<IEnvelope> ExtentOnGround(IUnknown* dataset);
// The features as they lie: in the given system, if they have none of their own, and with longitudes that begin where
// theirs do.
ComPtr<IFeatureClass> TakenToLieIn(ISpatialReference* system, IFeatureClass* features);

}  // namespace qiro
