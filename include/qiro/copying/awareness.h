// Z and m of geometries: whether they have them, and heights for vertices without one.
#pragma once

#include "platform/com/comptr.h"

namespace qiro {

struct IFeatureClass;
struct IGeometry;
struct IGeometryDef;
struct IGPEnvironmentManager;
struct IPoint;

// The definition of the shape field, with a reference for the caller; null when there is none.
IGeometryDef* GetGeometryDef(IFeatureClass* featureClass);
// False and false for no class; E_FAIL when the class does not say.
HRESULT FeatureClassHasZM(IFeatureClass* featureClass, VARIANT_BOOL* hasZ, VARIANT_BOOL* hasM);

HRESULT TransferAwarenessAndSpRef(IGeometryDef* definition, IGeometry* geometry);
HRESULT TransferAwarenessAndSpRef(IGeometry* source, IGeometry* target);
HRESULT TransferAwareness(IGeometry* source, IGeometry* target);
HRESULT TransferSpRef(IGeometry* source, IGeometry* target);
// Only VARIANT_TRUE takes something away.
HRESULT StripAwareness(IGeometry* geometry, VARIANT_BOOL stripM, VARIANT_BOOL stripZ);

// The setting "outputZValue"; without it 0, or the least height that the class can hold.
double GetDefaultZ(IGPEnvironmentManager* environments, IFeatureClass* featureClass);
bool isMissingZ(double z);
bool isWithoutZ(IGeometry* geometry);  // none of its vertices has a height
bool lacksSomeZ(IGeometry* geometry);
// With a `z` that is no number, shapes without any height stay without, and gaps in others become 0.
void SetNaNZsToDefault(IGeometry* geometry, double z);
void SetPointNaNZsToDefault(IPoint* point, double z);

}  // namespace qiro
