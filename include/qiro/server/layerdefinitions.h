// What the definition of a hosted layer says: {"fields": …, "geometryType": …, "extent": …, …}.
#pragma once

#include "platform/geodatabase/table.h"
#include "platform/json/json.h"
#include "platform/text/bstring.h"

namespace qiro::HostedGPUtil {

// The fields with those of the object id and of the shape among them, which may be asked for (null: not). A
// definition without a field for its shapes gets one. What is missing or wrong is told by its name.
HRESULT GetFieldsFromLayerDef(IJSONObject* layerDef, IFields** fields, IField** objectIdField,
                              IField** geometryField);

// Completes the JSON of a record set with what the definition of its layer says.
HRESULT GetRecSetSpecificPropsFromDef(IJSONObject* layerDef, IJSONObject* recordSet);

// The rows that satisfy the condition and meet the geometry. Both may be missing: an empty text, a null.
HRESULT GetFeatureCount(ITable* table, const BString& whereClause, IJSONObject* geometry,
                        std::int32_t* count);

}  // namespace qiro::HostedGPUtil
