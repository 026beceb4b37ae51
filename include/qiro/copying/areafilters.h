// Filters limited to an area of interest.
#pragma once

#include "platform/com/comptr.h"

namespace qiro {

struct IFeatureClass;
struct IGeometry;
struct IGPEnvironmentManager;
struct IQueryFilter;
struct ISpatialFilter;

// An area in the numbers of the features: see areaOver of givenextent.h.
ComPtr<IGeometry> InNumbersOf(IFeatureClass* featureClass, IGeometry* area);
// The filter (which may be null) for the features that also meet the area; itself where there is no area.
HRESULT UpdateQueryFilterByAOIEx(IFeatureClass* featureClass, IQueryFilter* filter, IGeometry* areaOfInterest,
                                 IQueryFilter** result);
HRESULT UpdateQueryFilterByAOI(IFeatureClass* featureClass, IQueryFilter* filter,
                               IGPEnvironmentManager* environments, IQueryFilter** result);
// Everything of the filter but where its shapes come out.
void CopyQFtoSF(IQueryFilter* filter, ISpatialFilter** result);

}  // namespace qiro
