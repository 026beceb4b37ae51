// Layers whose rows lie in the JSON itself. They come in two forms: {"layerDefinition": …, "featureSet": …},
// and the flat one, {"featureCollection": {"fields", "objectIdField", "features", "geometryType",
// "spatialReference"}}, from which record sets are read.
#pragma once

#include "platform/com/propertyset.h"
#include "platform/geodatabase/recordset.h"
#include "platform/json/json.h"

namespace qiro::HostedGPUtil {

// Whether it is the first form.
HRESULT IsFeatureCollectionULVOFormat(IJSONObject* json, bool& isLayerForm);
// The flat form of the first. What is missing is told by its name.
HRESULT FeatureCollectionFromULVOFormat(IJSONObject* json, IJSONObject** collection);
// The flat form, also without its outermost object. `properties` gets the names of fields that had to change,
// or null; `geometryType` is only written for features.
HRESULT GetFeatureCollectionRecordSet(IJSONObject* json, BSTR* geometryType, IPropertySet** properties,
                                      IRecordSet** recordSet);

}  // namespace qiro::HostedGPUtil
