// A table of the organisation's database described as a layer, for the server that is to host it.
#pragma once

#include "platform/geodatabase/table.h"
#include "platform/json/json.h"

namespace qiro {

// Where the rows are kept, what their shapes are, the defaults and the indexes. Fields, drawing and name are
// added by the one who knows them.
HRESULT WriteLayerDefinitionJson(ITable* table, IJSONObject** layerDef);
HRESULT WriteLayerDefinitionDefaults(IJSONObject* layerDef, bool isFeatureLayer);

// All fields but those that the layer keeps for itself. `aliases` has aliases by the names of fields, and may
// be null.
HRESULT WriteFieldsJson(ITable* table, IPropertySet* aliases, IJSONArray** fields);

// What the shapes are: also those of a table that takes any, where they are all of one kind. Throws for others, since
// a layer has one.
qiroGeometryType kindOfLayer(IFeatureClass& features);

// How shapes of a kind (points to polygons) are drawn until somebody says otherwise.
HRESULT WriteDefaultDrawingInfo(std::int32_t shapeType, IJSONObject** drawingInfo);

}  // namespace qiro
