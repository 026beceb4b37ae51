// What callers ask of an input layer, and how its address, definition and filter are found.
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/filter.h"
#include "platform/geometry/geometry.h"
#include "platform/server/jsongeometry.h"
#include "platform/server/portalhelper.h"
#include "platform/text/errortext.h"
#include "platform/text/property.h"
#include "platform/text/variantvalue.h"
#include "qiro/server/hostedinputlayer.h"
#include "src/server/hosted/errors.h"
#include "src/server/hosted/hostingserver.h"
#include "src/server/hosted/layerqueries.h"

namespace qiro::HostedGPUtil {
namespace {

// Turns the address and login of one layer into a request address, a definition, a filter and at
// last rows, and keeps each of these in members for later questions. Initialize must come first,
// since it makes the connection and clears the state; ready() then runs Setup on first need.
// GetRecordSet goes through address, definition and filter in that order, and then either reads
// with the server's rights or downloads over the connection. The federation and admin states begin
// as notAsked and are looked up when an answer first depends on them.
constexpr std::int32_t kLogCode = 500000;
constexpr std::int32_t kSeconds = 300;

// An empty text is a success that leaves *out unwritten, so callers set their variable beforehand.
// With an empty text even a null pointer does no harm, and GetUpdatedUrl relies on that.
HRESULT giveText(const BString& text, BSTR* out) { return text.IsEmpty() ? S_OK : text.copyTo(out); }

}  // namespace

HRESULT HostedGPInputLayer::Initialize(const wchar_t* url, const wchar_t* token, const wchar_t* referer) {
  // The new connection gets its login before any member changes, so running out of memory here
  // leaves the earlier layer as it was.
  const auto connection = create<IMessageConnection>(CLSID_MessageConnection);
  if (!connection) return E_OUTOFMEMORY;
  if (token && *token) {
    const auto login = create<IPropertySet>(CLSID_PropertySet);
    if (!login) return E_FAIL;
    login->SetProperty(L"externalToken", Variant(token));
    if (referer && *referer) login->SetProperty(L"externalReferer", Variant(referer));
    connection->putref_Properties(login.get());
  }
  // What an earlier layer has left would be taken for this one's.
  m_isOrgItem = m_isHosted = m_isDataDownloaded = false;
  m_adminState = m_federationState = notAsked;
  // The empty m_requestUrl is what makes ready() run Setup again for the new address.
  m_requestUrl = m_whereClause = m_definitionQuery = BString();
  m_portalError = String();
  m_filterGeometry.reset(), m_layerDefinition.reset(), m_adminLayer.reset();
  m_changedFields.reset(), m_recordSet.reset();
  // Behind a "?" or a "#" may stand a login, and messages name the address.
  const std::wstring_view given = url ? url : L"";
  // "Roads/FeatureServer/0?f=json" is kept as "Roads/FeatureServer/0". Without either sign the
  // search gives npos, and substr keeps the whole text.
  m_url = given.substr(0, given.find_first_of(L"?#"));
  m_connection = connection;
  return S_OK;
}

HRESULT HostedGPInputLayer::SetScratchWorkspace(IWorkspace* workspace) {
  // Null keeps the workspace that was set before. Initialize does not clear it either, so it
  // serves one layer after another.
  if (workspace) m_scratchWorkspace = workspace;
  return S_OK;
}
// Not checked here: IsSingleFetch takes a negative number as 0, and then a single row is already
// too many.
HRESULT HostedGPInputLayer::SetMaxDownloadSize(std::int32_t rows) { return m_maxDownloadSize = rows, S_OK; }

// Setup fills m_requestUrl as its last step, so after a failure the address is still empty and the
// next caller tries again.
HRESULT HostedGPInputLayer::ready() { return m_requestUrl.IsEmpty() ? Setup() : S_OK; }

HRESULT HostedGPInputLayer::GetLayerDef(IJSONObject** definition) {
  if (!definition) return E_POINTER;
  *definition = nullptr;
  if (!m_layerDefinition) {
    RETURN_IF_FAILED(ready());
    RETURN_IF_FAILED(GetLayerDefinition());
  }
  return m_layerDefinition.copyTo(definition);
}

HRESULT HostedGPInputLayer::GetRecordSet(IQueryFilter* filter, IRecordSet** recordSet) {
  if (!recordSet) return E_POINTER;
  *recordSet = nullptr;
  m_portalError = String();
  RETURN_IF_FAILED(ready());
  RETURN_IF_FAILED(GetLayerDefinition());
  // Needs the definition from the step before: SetFilter looks there to see whether the layer has
  // shapes at all.
  RETURN_IF_FAILED(SetFilter(filter));

  // Only what the portal itself knows as the organisation's is read with the server's rights.
  ComPtr<IServerEnvironment> environment;
  if (SUCCEEDED(GetCurrentServerEnvironment(environment.out()))) {
    // The result may be ignored: a check that fails leaves the state at notAsked, and the rows are
    // then downloaded.
    if (m_federationState == notAsked) LayerFederationCheck(false);
    if (m_federationState == yes) CheckLayerItem();
  }
  if (m_federationState == yes && m_isOrgItem && m_isHosted && environment) {
    const HRESULT read = readDirectly(environment.get(), recordSet);
    // S_FALSE alone means that the direct way is not open, and the download follows. Any other
    // result is final, a failure too.
    if (read != S_FALSE) return read;
    LogCOMError(true);
  }
  return DownloadData(recordSet);
}

HRESULT HostedGPInputLayer::GetRowCount(std::int32_t* count) {
  if (!count) return E_POINTER;
  // Rows that were already fetched are counted in their table. For an item of the organisation, or
  // before any rows are there, the service counts, with the filter that the last GetRecordSet left
  // or with none.
  if (m_recordSet && !m_isOrgItem) {
    ComPtr<ITable> table;
    if (FAILED(m_recordSet->get_Table(table.out())) || !table) return E_FAIL;
    return table->RowCount(nullptr, count);
  }
  RETURN_IF_FAILED(ready());
  const auto parameters = create<IRESTParameters>(CLSID_RESTParameters);
  if (!parameters) return E_FAIL;
  RETURN_IF_FAILED(m_connection->put_Timeout(kSeconds));
  RETURN_IF_FAILED(parameters->AddBoolean(L"returnCountOnly", VARIANT_TRUE));
  RETURN_IF_FAILED(AddQueryFilterParams(m_whereClause, m_filterGeometry.get(), parameters.get()));
  RETURN_IF_FAILED(parameters->AddText(L"f", L"json"));
  ComPtr<IJSONObject> reply;
  const std::wstring url = m_requestUrl.c_str() + std::wstring(L"/query");
  const HRESULT sent = m_connection->SendRequest(url.c_str(), 0, parameters.get(), reply.out());
  if (FAILED(sent)) return failedRequest(sent, L"/query");
  // A reply can arrive well and still hold no count, so this is logged apart from a failed
  // request.
  if (!hasMember(reply.get(), L"count")) {
    LogErrorMessage(String::formatted(L"Count query on layer %s returned invalid result", m_url), false);
    return E_FAIL;
  }
  VARIANT_BOOL found = VARIANT_FALSE;
  return SUCCEEDED(reply->GetLong(L"count", count, &found)) && found ? S_OK : E_FAIL;
}

HRESULT HostedGPInputLayer::GetChangedFields(IPropertySet** changed) {
  // Without changed fields the answer is S_OK and the caller's pointer stays unwritten.
  return m_changedFields ? m_changedFields.copyTo(changed) : S_OK;
}
HRESULT HostedGPInputLayer::GetDefinitionQuery(BSTR* query) { return giveText(m_definitionQuery, query); }
HRESULT HostedGPInputLayer::GetPortalErrorMessage(BSTR* message) { return giveText(m_portalError, message); }

// Does not call ready(), so the address is the one that an earlier question has settled.
HRESULT HostedGPInputLayer::GetUpdatedUrl(BSTR* url, BSTR* token, BSTR* referer) {
  if (!url) return E_POINTER;
  ComPtr<IPropertySet> login;
  if (m_connection) m_connection->get_Properties(login.out());
  const BString own = textIn(login.get(), L"externalToken");
  const BString from = textIn(login.get(), L"externalReferer");
  // Checked before anything is written: a caller who has no place for an existing token or referer
  // gets an error, not half an answer.
  if ((!own.IsEmpty() && !token) || (!from.IsEmpty() && !referer)) return E_POINTER;
  RETURN_IF_FAILED(giveText(own, token));
  RETURN_IF_FAILED(giveText(from, referer));
  return m_requestUrl.copyTo(url);
}

HRESULT HostedGPInputLayer::get_IsOwner(VARIANT_BOOL* owner) {
  if (!owner) return E_POINTER;
  if (FAILED(ready())) return E_FAIL;
  const KeptError kept;
  if (m_federationState == notAsked) LayerFederationCheck(false);
  // Only a federated layer is worth this question. If either check fails, its state does not
  // become yes and the answer is false.
  if (m_federationState == yes && m_adminState == notAsked) GetHostedLayerAdmin(true);
  return answerBool(m_federationState == yes && m_adminState == yes, owner);
}
HRESULT HostedGPInputLayer::get_IsRecordSetAvailable(VARIANT_BOOL* available) {
  return answerBool(m_recordSet != nullptr, available);
}
HRESULT HostedGPInputLayer::get_IsFederationMatch(VARIANT_BOOL* match) {
  if (!match) return E_POINTER;
  if (FAILED(ready())) return E_FAIL;
  const KeptError kept;
  if (m_federationState == notAsked) LayerFederationCheck(false);
  return answerBool(m_federationState == yes, match);
}
HRESULT HostedGPInputLayer::get_IsHosted(VARIANT_BOOL* hosted) {
  if (!hosted) return E_POINTER;
  if (FAILED(ready())) return E_FAIL;
  const KeptError kept;
  // CheckLayerItem takes the item's id from the definition, so that must be loaded first. Without
  // it m_isHosted is answered as it stands.
  if (m_federationState != no && SUCCEEDED(GetLayerDefinition())) CheckLayerItem();
  return answerBool(m_isHosted, hosted);
}
HRESULT HostedGPInputLayer::get_IsDataDownloaded(VARIANT_BOOL* downloaded) {
  return answerBool(m_isDataDownloaded, downloaded);
}

// Finds the address that requests go to, while m_url stays as the caller gave it, for messages. An
// inner address from the portal replaces the rewritten one and is itself rewritten before use.
HRESULT HostedGPInputLayer::Setup() {
  if (!m_connection) return E_FAIL;
  BString url = m_url, inner;
  const auto rewrite = [&] {
    BString rewritten;
    const HRESULT done = m_connection->RewriteUrl(url, rewritten.out());
    // An empty result means no change, so the address from before stays in use.
    if (!rewritten.IsEmpty()) url = rewritten;
    return done;
  };
  if (FAILED(rewrite())) return ReportInvalidLayerUrl(m_url);
  // The portal is asked about services alone.
  if (String(m_url).FindNoCase(L"/rest/services/") > 0)
    RETURN_IF_FAILED(PortalHelper::GetPrivateServiceUrl(m_url, inner.out()));
  if (!inner.IsEmpty()) {
    url = inner;
    if (FAILED(rewrite())) return ReportInvalidLayerUrl(m_url);
  }
  RETURN_IF_FAILED(m_connection->put_ServerUrl(url));  // the login is for this server
  m_requestUrl = url;
  return S_OK;
}

HRESULT HostedGPInputLayer::GetLayerDefinition() {
  if (m_layerDefinition) return S_OK;
  // -1 is an address without this part, and 0 one with nothing before it; neither can name a
  // layer.
  if (String(m_url).FindNoCase(L"/rest/services/") <= 0) return ReportInvalidLayerUrl(m_url);
  // The first try uses the connection as it is. Only when that gives no definition is a token for
  // the federated server set, and the second try made with it.
  const HRESULT first = RequestJson(m_requestUrl, m_connection.get(), m_layerDefinition.out());
  if (SUCCEEDED(first) && m_layerDefinition) return S_OK;

  // A layer that is not for everybody may be for the portal's users.
  BString reason;
  GetComErrorText(reason);
  const bool mayAsk = SUCCEEDED(LayerFederationCheck(true)) && m_federationState == yes;
  // The reason of the first failure is already held in reason; what the check itself left must not
  // take its place.
  if (!mayAsk) takeErrorText();
  if (mayAsk) {
    const HRESULT second = RequestJson(m_requestUrl, m_connection.get(), m_layerDefinition.out());
    if (SUCCEEDED(second) && m_layerDefinition) return S_OK;
    GetComErrorText(reason);
  }
  m_portalError = reason.IsEmpty() ? portalError(5, m_url) : portalError(6, m_url, reason);
  if (!reason.IsEmpty()) reportError(E_FAIL, reason.view());
  // The code of the first try is returned even if the second failed otherwise. E_FAIL stands in
  // where the first succeeded but brought no definition.
  return ReportUrlAccessError(FAILED(first) ? first : E_FAIL, m_url);
}

// Starts from an empty filter, so null means all rows. A layer without geometryType is a table:
// its where clause counts, and the area is passed over.
HRESULT HostedGPInputLayer::SetFilter(IQueryFilter* filter) {
  m_whereClause = BString();
  m_filterGeometry.reset();
  if (!filter) return S_OK;
  return answer([&] {
    check(filter->get_WhereClause(m_whereClause.out()));
    const auto spatial = query<ISpatialFilter>(filter);
    const bool isTable = m_layerDefinition && textIn(m_layerDefinition.get(), L"geometryType").empty();
    ComPtr<IGeometry> area;
    if (spatial && !isTable) check(spatial->get_Geometry(area.out()));
    if (!area) return;
    ComPtr<IEnvelope> envelope = query<IEnvelope>(area);
    // The service is given only the rectangle around the area. For an L-shaped area, rows in the
    // empty corner match too.
    if (!envelope) check(area->get_Envelope(envelope.out()));
    const auto json = create<IJSONObject>(CLSID_JSONObject);
    const auto converter = create<IJSONGeometryConverter>(CLSID_JSONGeometryConverter);
    check(converter->WriteGeometry(query<IGeometry>(envelope).get(), VARIANT_FALSE, json.get()));
    m_filterGeometry = json;
  });
}

// The reason goes to the portal's users, and the address to the caller.
HRESULT HostedGPInputLayer::failedRequest(HRESULT code, const wchar_t* operation) {
  const BString url = String(m_url) + operation;
  BString reason;
  // Message 6 has room for a reason and message 5 has none.
  m_portalError = GetComErrorText(reason) ? portalError(6, url, reason) : portalError(5, url);
  return ReportUrlAccessError(code, url);
}

void HostedGPInputLayer::LogErrorMessage(const BString& text, bool isWarning) {
  m_logger.LogMessage(isWarning ? ServerLogger::warning : ServerLogger::error, kLogCode, text);
}
void HostedGPInputLayer::LogCOMError(bool isWarning) {
  BString text;
  if (GetComErrorText(text)) LogErrorMessage(text, isWarning);
}

}  // namespace qiro::HostedGPUtil
