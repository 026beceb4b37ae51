// Renderers that the service works out, and the answer to the tool's caller.
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/text/property.h"
#include "qiro/server/hostedfeatureoutput.h"
#include "src/server/hosted/errors.h"

namespace qiro::HostedGPUtil {
namespace {

constexpr std::int32_t kSeconds = 300;

}  // namespace

HRESULT HostedGPFeatureOutput::BuildClassificationDef() {
  for (LayerInfo& layer : m_layerInfos) {
    if (!layer.classificationDef) continue;
    const auto parameters = create<IRESTParameters>(CLSID_RESTParameters);
    if (!parameters || !m_connection) return E_FAIL;
    RETURN_IF_FAILED(parameters->AddObject(L"classificationDef", layer.classificationDef.get()));
    RETURN_IF_FAILED(parameters->AddText(L"f", L"json"));
    RETURN_IF_FAILED(m_connection->put_Timeout(kSeconds));
    const std::wstring place = L"/" + std::to_wstring(layer.serviceLayerId) + L"/generateRenderer";
    ComPtr<IJSONObject> renderer;
    const HRESULT sent = m_connection->SendRequest((m_privateServiceUrl.c_str() + place).c_str(), 0,
                                                   parameters.get(), renderer.out());
    if (FAILED(sent) || !renderer)
      return ReportUrlAccessError(FAILED(sent) ? sent : E_FAIL, String(m_serviceUrl.c_str() + place));
    const auto drawing = create<IJSONObject>(CLSID_JSONObject);
    if (!drawing) return E_FAIL;
    RETURN_IF_FAILED(drawing->AddObject(L"renderer", renderer.get()));
    layer.drawingInfo = drawing;
  }
  return S_OK;
}

HRESULT HostedGPFeatureOutput::BuildUrlOutputs(IJSONObject** output) {
  const auto result = create<IJSONObject>(CLSID_JSONObject);
  const auto layers = create<IJSONArray>(CLSID_JSONArray);
  if (!result || !layers || !output) return E_FAIL;
  return answer([&] {
    for (std::size_t i = 0; i < m_layerInfos.size(); ++i) {
      const ScriptLayerMeta& meta = m_scriptLayerMetas[i];
      if (meta.position < 0) continue;
      const auto layer = create<IJSONObject>(CLSID_JSONObject);
      const std::wstring url =
          m_serviceUrl.c_str() + (L"/" + std::to_wstring(m_layerInfos[i].serviceLayerId));
      ComPtr<IJSONObject> element;
      check(layer->AddText(L"url", url.c_str()));
      if (meta.isEmpty) check(layer->AddBoolean(L"empty", VARIANT_TRUE));
      check(layers->AddNewObject(element.out()));
      check(element->AddLong(L"position", meta.position));
      check(element->AddObject(L"output", layer.get()));
    }
    check(result->AddArray(L"layers", layers.get()));
    if (!m_itemId.IsEmpty()) check(result->AddText(L"itemId", m_itemId));
    ComPtr<IPropertySet> login;
    if (m_connection) check(m_connection->get_Properties(login.out()));
    if (login) {
      check(result->AddText(L"token", textIn(login.get(), L"externalToken")));
      check(result->AddText(L"referer", textIn(login.get(), L"externalReferer")));
    }
    return result.copyTo(output);
  });
}

}  // namespace qiro::HostedGPUtil
