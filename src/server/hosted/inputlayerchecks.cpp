// Whose an input layer is: what its server and the portal say about it. Nothing is believed that the layer's
// own server says alone.
#include <algorithm>
#include <mutex>
#include <set>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/os/utf8.h"
#include "platform/server/http.h"
#include "platform/server/portalhelper.h"
#include "platform/server/requests.h"
#include "platform/text/errortext.h"
#include "qiro/server/hostedinputlayer.h"
#include "qiro/server/serviceaddresses.h"
#include "src/server/hosted/errors.h"
#include "src/server/hosted/hostingserver.h"

namespace qiro::HostedGPUtil {
namespace {

constexpr int kInvalidUrl = 272;
constexpr int kNoRestInfo = 247;
constexpr std::int32_t kMinutes = 300;

// The hosts that were found to belong to a portal, for all layers of the process. Each portal has its own:
// one process may work for several.
class FederationCache {
 public:
  struct Pair {
    std::wstring portal, host;
    auto operator<=>(const Pair&) const = default;
  };
  static bool holds(const Pair& pair) {
    const std::lock_guard lock(one().mutex_);
    return one().pairs_.contains(pair);
  }
  static void add(const Pair& pair) {
    const std::lock_guard lock(one().mutex_);
    if (one().pairs_.size() < kMost) one().pairs_.insert(pair);
  }

 private:
  static constexpr std::size_t kMost = 100;
  static FederationCache& one() {
    static FederationCache cache;
    return cache;
  }
  std::mutex mutex_;
  std::set<Pair> pairs_;
};

HRESULT IsSameOwningSystem(IJSONObject* restInfo, const wchar_t* owningSystemUrl) {
  const std::wstring owner = textIn(restInfo, L"owningSystemUrl");
  BString its, wanted;
  const bool same = !owner.empty() && SUCCEEDED(GetHostnameFromUrl(owner.c_str(), its.out())) &&
                    SUCCEEDED(GetHostnameFromUrl(owningSystemUrl, wanted.out())) &&
                    its.CompareNoCase(wanted) == 0;
  return same ? S_OK : E_FAIL;
}

// Every server may say that it belongs to the portal. The portal gives tokens only for those that it knows.
bool isKnownToPortal(const wchar_t* url) {
  BString token, referer;
  const auto parameters = requests::parametersOf({{L"serverUrl", url}, {L"f", L"json"}});
  return SUCCEEDED(PortalHelper::GetServerToken(parameters.get(), token.out(), referer.out()));
}

// Item ids are letters and digits: anything else would be another question to the portal.
bool isItemId(const std::wstring& id) {
  return !id.empty() && std::ranges::all_of(id, [](wchar_t c) {
    return (c >= L'0' && c <= L'9') || (c >= L'a' && c <= L'z') || (c >= L'A' && c <= L'Z') || c == L'-' ||
           c == L'_';
  });
}

// "https://host/server/rest/services/Roads/FeatureServer": the layer's address lies below its service's.
bool liesBelow(const std::wstring& layer, const std::wstring& service) {
  try {
    const http::Address inner = http::addressOf(layer), outer = http::addressOf(service);
    const String path(fromUtf8(inner.path + "/")), place(fromUtf8(outer.path + "/"));
    return inner.isSameHost(outer) && inner.port == outer.port && path.StartsWithNoCase(place.view());
  } catch (const Failure&) {
    return false;
  }
}

bool hasKeyword(IJSONObject& item, const wchar_t* wanted) {
  const auto keywords = arrayIn(&item, L"typeKeywords");
  std::int32_t count = 0;
  if (keywords) keywords->get_Count(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    BString keyword;
    if (SUCCEEDED(keywords->GetText(i, keyword.out(), nullptr)) && keyword.CompareNoCase(wanted) == 0)
      return true;
  }
  return false;
}

}  // namespace

HRESULT HostedGPInputLayer::LayerFederationCheck(bool getToken) {
  if (m_federationState == notAsked) {
    BString host, portal;
    RETURN_IF_FAILED(GetHostnameFromUrl(m_requestUrl, host.out()));
    const KeptError kept;
    if (FAILED(PortalHelper::GetOwningSystemUrl(portal.out()))) return m_federationState = no, S_OK;
    const FederationCache::Pair pair = {portal.c_str(), host.c_str()};
    if (!FederationCache::holds(pair)) {
      ComPtr<IJSONObject> info;
      const bool isFederated = SUCCEEDED(GetRestInfo(info.out())) &&
                               SUCCEEDED(IsSameOwningSystem(info.get(), portal)) &&
                               isKnownToPortal(m_requestUrl);
      if (!isFederated) return m_federationState = no, S_OK;
      FederationCache::add(pair);
    }
    m_federationState = yes;
  }
  return m_federationState == yes && getToken ? SetRequestToken(m_requestUrl, kMinutes, m_connection.get())
                                              : S_OK;
}

HRESULT HostedGPInputLayer::GetRestInfo(IJSONObject** info) {
  if (!info || *info || !m_connection) return E_FAIL;
  const String url(m_requestUrl);
  const int services = url.FindNoCase(L"/rest/services/");
  if (services <= 0) {
    LogErrorMessage(tableText(kInvalidUrl, m_url), true);
    return E_FAIL;
  }
  const String place = url.Left(services) + requests::kInfo;
  const auto parameters = requests::parametersOf({{L"f", L"json"}});
  const HRESULT sent = m_connection->SendRequest(place, 0, parameters.get(), info);
  if (FAILED(sent)) {
    LogErrorMessage(tableText(kNoRestInfo, m_url), true);
    takeErrorText();
  }
  return sent;
}

HRESULT HostedGPInputLayer::CheckLayerItem() {
  ComPtr<IServerEnvironment> environment;
  const std::wstring id = textIn(m_layerDefinition.get(), L"serviceItemId");
  if (FAILED(GetCurrentServerEnvironment(environment.out())) || !isItemId(id)) return S_OK;
  BString organisation;
  if (FAILED(PortalHelper::GetUserInfo(environment.get(), nullptr, organisation.out()))) {
    LogCOMError(false);  // without it another organisation's item would do
    return S_OK;
  }
  const std::wstring whose =
      organisation.IsEmpty() ? L"" : L" AND accountid:" + std::wstring(organisation.view());
  ComPtr<IJSONObject> found;
  const auto parameters = requests::parametersOf({{L"q", L"id:" + id + whose}, {L"f", L"json"}});
  if (FAILED(PortalHelper::PortalSearch(parameters.get(), found.out())) || !found) {
    LogCOMError(true);
    return S_OK;
  }
  const auto results = arrayIn(found.get(), L"results");
  ComPtr<IJSONObject> item;
  if (results) results->GetObject(0, item.out(), nullptr);
  if (!item || String(textIn(item.get(), L"id")).CompareNoCase(id.c_str()) != 0) return S_OK;
  // A layer may name any item: it must be the one that has its address.
  if (!liesBelow(m_url.c_str(), textIn(item.get(), L"url"))) return S_OK;
  m_isOrgItem = true;
  if (String(textIn(item.get(), L"type")).CompareNoCase(L"Feature Service") == 0 &&
      hasKeyword(*item, L"Hosted Service"))
    m_isHosted = true;
  return S_OK;
}

}  // namespace qiro::HostedGPUtil
