// Layers as a service is given them: {"url": …}, {"featureCollection": …}, {"layerDefinition": …, "featureSet": …} or
// {"fields": …, "features": …}.
#pragma once

#include "platform/json/json.h"
#include "platform/server/messageconnection.h"

namespace qiro::HostedGPUtil {

enum LayerType : std::int32_t {
  UrlLayer = 0,                // the rows are at an address
  FeatureCollectionLayer = 1,  // they are in the JSON itself
};

// A failure with "Invalid layer object." for anything else.
HRESULT GetLayerType(IJSONObject* layer, LayerType* type);

// Hands the login that came with the layer ("serviceToken", "serviceReferer") to the connection.
HRESULT SetupExtLayerConnection(IJSONObject* layer, IMessageConnection* connection);

// S_OK when the options ask for no extraction ("extractData"), or the layer allows it; else E_FAIL.
HRESULT CheckLayerForExtract(IJSONObject* layerDefinition, IJSONObject* options);

}  // namespace qiro::HostedGPUtil
