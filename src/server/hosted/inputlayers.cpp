#include "qiro/server/inputlayers.h"

#include "platform/com/createinstance.h"
#include "platform/text/variantvalue.h"
#include "qiro/support/library.h"
#include "src/server/hosted/errors.h"

namespace qiro::HostedGPUtil {
namespace {

constexpr int kInvalidLayer = 271;

HRESULT refuseLayer() { return ReportComError(E_FAIL, String(kInvalidLayer, resourceModule())); }

bool readText(IJSONObject& layer, const wchar_t* name, BString& text) {
  VARIANT_BOOL found = VARIANT_FALSE;
  return SUCCEEDED(layer.GetText(name, text.out(), &found)) && found;
}

}  // namespace

HRESULT GetLayerType(IJSONObject* layer, LayerType* type) {
  if (!layer || !type) return E_POINTER;
  const auto has = [&](const wchar_t* name) { return hasMember(layer, name); };
  const auto answerIf = [&](bool is, LayerType which) { return is ? (*type = which, S_OK) : refuseLayer(); };
  if (has(L"url")) return answerIf(!textIn(layer, L"url").empty(), UrlLayer);
  if (has(L"featureCollection"))
    return answerIf(objectIn(layer, L"featureCollection") != nullptr, FeatureCollectionLayer);
  if (has(L"layerDefinition") && has(L"featureSet"))
    return answerIf(objectIn(layer, L"layerDefinition") && objectIn(layer, L"featureSet"),
                    FeatureCollectionLayer);
  return answerIf(has(L"fields") && has(L"features"), FeatureCollectionLayer);
}

HRESULT SetupExtLayerConnection(IJSONObject* layer, IMessageConnection* connection) {
  if (!layer) return E_POINTER;
  BString token, referer;
  if (hasMember(layer, L"serviceToken")) {
    const bool isRead =
        readText(*layer, L"serviceToken", token) &&
        (!hasMember(layer, L"serviceReferer") || readText(*layer, L"serviceReferer", referer));
    if (!isRead) return refuseLayer();
  }
  if (token.IsEmpty()) return S_OK;
  if (!connection) return E_POINTER;
  const auto properties = create<IPropertySet>(CLSID_PropertySet);
  if (!properties) return E_FAIL;
  RETURN_IF_FAILED(properties->SetProperty(L"externalToken", Variant(token)));
  if (!referer.IsEmpty()) RETURN_IF_FAILED(properties->SetProperty(L"externalReferer", Variant(referer)));
  return connection->putref_Properties(properties.get());
}

HRESULT CheckLayerForExtract(IJSONObject* layerDefinition, IJSONObject* options) {
  if (!hasMember(options, L"extractData")) return S_OK;
  return String(textIn(layerDefinition, L"capabilities")).FindNoCase(L"Extract") >= 0 ? S_OK : E_FAIL;
}

}  // namespace qiro::HostedGPUtil
