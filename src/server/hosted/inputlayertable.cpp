// A hosted layer of the organisation, read where it lies.
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/connection.h"
#include "platform/geodatabase/sqlsyntax.h"
#include "platform/geodatabase/workspace.h"
#include "platform/server/http.h"
#include "platform/server/jsongeometry.h"
#include "platform/server/portalhelper.h"
#include "platform/server/requests.h"
#include "platform/text/errortext.h"
#include "platform/text/variantvalue.h"
#include "qiro/server/hostedinputlayer.h"
#include "qiro/server/layerdefinitions.h"
#include "qiro/server/serviceaddresses.h"
#include "qiro/server/tenantdatabases.h"
#include "qiro/support/library.h"
#include "src/server/hosted/errors.h"
#include "src/server/hosted/hostingserver.h"
#include "src/server/hosted/layerqueries.h"
#include "src/server/hosted/layerview.h"
#include "src/server/hosted/servicecondition.h"

namespace qiro::HostedGPUtil {
namespace {

constexpr int kTableFailed = 213;
constexpr int kInvalidFilter = 249;

// The hosting server with this process's own rights. They go to that server alone, also where the portal
// knows it by a private address.
ComPtr<IMessageConnection> connectionTo(const wchar_t* layer, const wchar_t* requests) {
  const auto server = hostingServer();
  BString url;
  ComPtr<IMessageConnection> connection;
  check(server->get_Url(url.out()));
  if (!http::addressOf(url.c_str()).isSameHost(http::addressOf(layer)))
    throw Failure{E_ACCESSDENIED,
                  L"'" + std::wstring(layer) + L"' lies on another server than the portal's layers."};
  check(server->get_MessageConnection(connection.out()));
  check(connection->put_ServerUrl(requests));
  return connection;
}

ComPtr<IWorkspace> openDatabase(IServerEnvironment* environment, const wchar_t* dataSource) {
  BString text;
  ComPtr<IPropertySet> connection;
  ComPtr<IWorkspace> workspace;
  Variant settings;
  check(GetTenantConnectionString(environment, dataSource, text.out()));
  check(
      create<IWorkspaceFactoryConnectionText>(CLSID_PldWorkspaceFactory)->FromString(text, connection.out()));
  if (!connection) throw Failure{E_FAIL, L"The organisation's database has no connection."};
  // Services tell dates in the world's time, wherever their database lies.
  connection->GetProperty(L"ENVIRONMENT", settings.out());
  const std::wstring inWorldTime = settings.text().str() + L" timezone=UTC";
  check(connection->SetProperty(L"ENVIRONMENT", Variant(inWorldTime.c_str())));
  check(create<IWorkspaceFactory>(CLSID_PldWorkspaceFactory)->Open(connection.get(), 0, workspace.out()));
  return workspace;
}

// Rows keep the ids that the layer tells everybody.
void requireSameIds(IJSONObject& layer, ITable& table) {
  const std::wstring told =
      textIn(&layer, hasValue(&layer, L"objectIdFieldName") ? L"objectIdFieldName" : L"objectIdField");
  BString own;
  check(table.get_OIDFieldName(own.out()));
  if (!told.empty() && own.CompareNoCase(told.c_str()) != 0)
    throw Failure{E_FAIL, L"The rows have other ids in their table than in the layer."};
}

}  // namespace

// S_FALSE: the rows have to be downloaded, and the pending words say why.
HRESULT HostedGPInputLayer::readDirectly(IServerEnvironment* environment, IRecordSet** recordSet) {
  if (hasMember(m_layerDefinition.get(), L"capabilities") &&
      String(textIn(m_layerDefinition.get(), L"capabilities")).FindNoCase(L"query") < 0) {
    if (m_adminState == notAsked) GetHostedLayerAdmin(true);
    if (m_adminState != yes)
      return ReportComError(E_FAIL, L"The layer '" + String(m_url) + L"' does not let its rows be read.");
  }
  BString dataSource;
  if (FAILED(GetHostedLayerAdmin(false)) || FAILED(GetHostedLayerDataSource(dataSource.out())))
    return S_FALSE;
  m_definitionQuery = String(textIn(m_adminLayer.get(), L"definitionQuery"));
  RETURN_IF_FAILED(checkFilter());
  ComPtr<ITable> table;
  const HRESULT opened =
      answer([&] { return GetOrgLayerTable(openDatabase(environment, dataSource).get(), table.out()); });
  return FAILED(opened) ? S_FALSE : answer([&] { return handOut(*table, recordSet); });
}

// The condition is the caller's: it may speak of what the layer shows and of nothing else.
HRESULT HostedGPInputLayer::checkFilter() {
  if (m_whereClause.IsEmpty()) return S_OK;
  ComPtr<IFields> fields;
  BString parsed, reason;
  RETURN_IF_FAILED(GetFieldsFromLayerDef(m_layerDefinition.get(), fields.out(), nullptr, nullptr));
  const HRESULT checked = parseWhereClause(m_whereClause, fields.get(), parsed.out());
  if (SUCCEEDED(checked)) return S_OK;
  LogErrorMessage(GetComErrorText(reason) ? reason : BString(L"Error while parsing sql input."), false);
  m_portalError = portalError(19, m_url);
  String message;
  message.FormatMessageW(kInvalidFilter, resourceModule(), m_url);
  return ReportComError(checked, message);
}

HRESULT HostedGPInputLayer::GetHostedLayerAdmin(bool asCaller) {
  if (!m_connection) return E_FAIL;
  if (!asCaller && m_adminLayer) return S_OK;
  const String request(m_requestUrl);
  const String id = request.Mid(request.ReverseFind(L'/') + 1);
  if (id.IsEmpty()) return ReportInvalidLayerUrl(m_url);
  BString url;
  RETURN_IF_FAILED(HostedServiceAdminUrlFromRest(m_requestUrl, url.out()));
  ComPtr<IJSONObject> reply;
  // What the layer's own server answers tells who may administer it. Which table is read with the server's
  // rights is for the hosting server to say.
  if (asCaller) return adminForCaller(url, reply);
  RETURN_IF_FAILED(adminForServer(url, reply));
  return reply ? findAdminLayer(*reply, id) : E_FAIL;
}

// Who may administer the service owns the layer.
HRESULT HostedGPInputLayer::adminForCaller(const BString& url, ComPtr<IJSONObject>& reply) {
  const auto parameters = requests::parametersOf({{L"f", L"json"}});
  const auto ask = [&] {
    return m_connection->SendRequest(url, kDescription, parameters.get(), reply.out());
  };
  if (FAILED(ask()) || !reply) {
    LayerFederationCheck(true);
    if (FAILED(ask())) {
      takeErrorText();
      return m_adminState = no, S_OK;
    }
  }
  if (reply) m_adminState = yes;
  return S_OK;
}

HRESULT HostedGPInputLayer::adminForServer(const BString& url, ComPtr<IJSONObject>& reply) {
  takeErrorText();
  const auto parameters = requests::parametersOf({{L"f", L"json"}});
  const HRESULT asked = answer([&] {
    return PortalHelper::HostedFeatureServiceAdmin(url, connectionTo(m_url, m_requestUrl).get(),
                                                   parameters.get(), reply.out());
  });
  if (SUCCEEDED(asked)) return S_OK;
  BString shown;
  RETURN_IF_FAILED(HostedServiceAdminUrlFromRest(m_url, shown.out()));
  return ReportUrlAccessError(asked, shown);
}

HRESULT HostedGPInputLayer::findAdminLayer(IJSONObject& admin, const String& id) {
  const auto info = objectIn(&admin, L"adminServiceInfo");
  const auto refuse = [&](const String& words) { return LogErrorMessage(words, false), E_FAIL; };
  if (!arrayIn(&admin, L"layers"))
    return refuse(String::formatted(L"Service admin for layer %s has no layers.", m_url));
  if (!info)
    return refuse(String::formatted(L"Service admin for layer %s has no adminServiceInfo property.", m_url));
  for (const wchar_t* const kind : {L"layers", L"tables"}) {
    const auto layers = arrayIn(&admin, kind);
    std::int32_t count = 0;
    if (layers) RETURN_IF_FAILED(layers->get_Count(&count));
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IJSONObject> layer;
      if (FAILED(layers->GetObject(i, layer.out(), nullptr)) || !layer)
        return refuse(
            String::formatted(L"Failed to get layer %d from Service admin for layer %s.", i, m_url));
      const std::wstring found = textIn(layer.get(), L"id");
      if (found.empty())
        return refuse(
            String::formatted(L"Failed to get layer id from layer %d in Service admin for %s.", i, m_url));
      if (id.CompareNoCase(found.c_str()) != 0) continue;
      m_adminLayer = layer;
      return layer->AddObject(L"adminServiceInfo", info.get());
    }
  }
  return ReportInvalidLayerUrl(m_url);
}

HRESULT HostedGPInputLayer::GetHostedLayerDataSource(BSTR* dataSource) {
  if (!dataSource) return E_POINTER;
  auto place = objectIn(m_adminLayer.get(), L"adminServiceInfo");
  for (const wchar_t* const inner : {L"database", L"datasource"}) place = objectIn(place.get(), inner);
  const std::wstring name = textIn(place.get(), L"name");
  return name.empty() ? E_FAIL : answerText(name, dataSource);
}

HRESULT HostedGPInputLayer::GetOrgLayerTable(IWorkspace* workspace, ITable** table) {
  if (!table) return E_POINTER;
  *table = nullptr;
  const std::wstring name = textIn(objectIn(m_adminLayer.get(), L"adminLayerInfo").get(), L"tableName");
  const auto features = query<IFeatureWorkspace>(workspace);
  if (name.empty() || !features || !m_layerDefinition) return E_FAIL;
  ComPtr<ITable> whole;
  if (FAILED(features->OpenTable(name.c_str(), whole.out()))) {
    BString reason;
    String message;
    GetComErrorText(reason);
    message.FormatMessageW(kTableFailed, resourceModule(), textIn(m_adminLayer.get(), L"name"), reason);
    LogErrorMessage(message, true);
    return E_FAIL;
  }
  return answer([&] {
    requireSameIds(*m_layerDefinition, *whole);
    TableView view = layerView(*m_layerDefinition, *m_adminLayer, *whole);
    const auto shown = definitionQueryHere(m_definitionQuery.c_str(), *whole);
    if (!shown)
      throw Failure{E_FAIL, L"What '" + std::wstring(m_url.view()) +
                                L"' shows of its table is for its database to say: the rows are downloaded."};
    view.where = *shown;
    const auto wanted = conditionHere(m_whereClause.c_str(), *whole);
    if (!wanted)
      throw Failure{E_FAIL, L"How the texts of '" + std::wstring(m_url.view()) +
                                L"' are ordered is for its database to say: the rows are downloaded."};
    view.condition = *wanted;
    if (m_filterGeometry)
      check(create<IJSONGeometryConverter>(CLSID_JSONGeometryConverter)
                ->ReadGeometry(m_filterGeometry.get(), view.area.out()));
    return viewOf(*whole, view).copyTo(table);
  });
}

}  // namespace qiro::HostedGPUtil
