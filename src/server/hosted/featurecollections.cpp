#include "qiro/server/featurecollections.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/text/bstring.h"
#include "src/server/hosted/errors.h"
#include "src/server/hosted/layerqueries.h"

namespace qiro::HostedGPUtil {

HRESULT IsFeatureCollectionULVOFormat(IJSONObject* json, bool& isLayerForm) {
  isLayerForm = false;
  if (!json) return E_FAIL;
  isLayerForm = hasMember(json, L"layerDefinition") && hasMember(json, L"featureSet");
  return S_OK;
}

HRESULT FeatureCollectionFromULVOFormat(IJSONObject* json, IJSONObject** collection) {
  if (!collection) return E_POINTER;
  *collection = nullptr;
  const auto layer = objectIn(json, L"layerDefinition"), rows = objectIn(json, L"featureSet");
  const auto fields = arrayIn(layer.get(), L"fields"), features = arrayIn(rows.get(), L"features");
  if (!layer) return ReportMissingCollectionProperty(L"layerDefinition");
  if (!rows) return ReportMissingCollectionProperty(L"featureSet");
  if (!fields) return ReportMissingCollectionProperty(L"fields");
  if (!features) return ReportMissingCollectionProperty(L"features");

  BString type;
  if (FAILED(layer->GetText(L"geometryType", type.out(), nullptr)))
    return ReportMissingCollectionProperty(L"geometryType");
  if (!hasValue(layer.get(), L"geometryType")) type = String(textIn(rows.get(), L"geometryType"));
  const bool isNamedThere = hasValue(layer.get(), L"objectIdFieldName");
  const std::wstring objectId = textIn(layer.get(), isNamedThere ? L"objectIdFieldName" : L"objectIdField");
  auto reference = objectIn(layer.get(), L"spatialReference");
  if (!reference) reference = objectIn(rows.get(), L"spatialReference");

  const auto outer = create<IJSONObject>(CLSID_JSONObject), inner = create<IJSONObject>(CLSID_JSONObject);
  if (!outer || !inner) return E_OUTOFMEMORY;
  RETURN_IF_FAILED(inner->AddArray(L"fields", fields.get()));
  if (!objectId.empty()) RETURN_IF_FAILED(inner->AddText(L"objectIdField", objectId.c_str()));
  RETURN_IF_FAILED(inner->AddArray(L"features", features.get()));
  if (!type.IsEmpty()) RETURN_IF_FAILED(inner->AddText(L"geometryType", type));
  if (reference) RETURN_IF_FAILED(inner->AddObject(L"spatialReference", reference.get()));
  RETURN_IF_FAILED(outer->AddObject(L"featureCollection", inner.get()));
  return outer.copyTo(collection);
}

HRESULT GetFeatureCollectionRecordSet(IJSONObject* json, BSTR* geometryType, IPropertySet** properties,
                                      IRecordSet** recordSet) {
  if (!json || !geometryType || !properties || !recordSet) return E_POINTER;
  *recordSet = nullptr;
  ComPtr<IJSONObject> collection = objectIn(json, L"featureCollection");
  if (!collection) collection = json;
  if (!hasMember(collection.get(), L"fields")) return ReportMissingCollectionProperty(L"fields");
  RETURN_IF_FAILED(EnsureObjectIdField(collection.get()));
  RETURN_IF_FAILED(QueryResponseToTable(collection.get(), nullptr, recordSet, properties));
  VARIANT_BOOL hasShapes = VARIANT_FALSE, found = VARIANT_FALSE;
  if (!*recordSet || FAILED((*recordSet)->get_IsFeatureCollection(&hasShapes)) || !hasShapes) return S_OK;
  return SUCCEEDED(collection->GetText(L"geometryType", geometryType, &found)) && found ? S_OK : E_FAIL;
}

}  // namespace qiro::HostedGPUtil
