#include "platform/server/serviceutilities.h"

#include <map>

#include "platform/base/characters.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/connectiontext.h"
#include "platform/os/utf8.h"
#include "platform/server/datastores.h"
#include "platform/server/environment.h"
#include "platform/server/http.h"
#include "platform/server/portalhelper.h"
#include "platform/server/requests.h"
#include "platform/server/serverconnection.h"
#include "platform/text/variantvalue.h"

namespace qiro::ServiceUtilities {
namespace {

constexpr std::wstring_view kStoreId = L"DSID=";

std::wstring_view trimmed(std::wstring_view text) {
  const std::size_t first = text.find_first_not_of(L" \t");
  return first == std::wstring_view::npos ? std::wstring_view()
                                          : text.substr(first, text.find_last_not_of(L" \t") + 1 - first);
}

// Members of a connection text that do not say where it leads, nor as whom.
bool isBeside(std::wstring_view name) {
  return equalNoCase(name, L"password") || equalNoCase(name, L"pwd") ||
         equalNoCase(name, L"persist security info");
}

// "Data Source=srv;Initial Catalog=city": names and values, without regard to their order.
std::map<String, std::wstring, LessNoCase> membersOf(std::wstring_view text) {
  std::map<String, std::wstring, LessNoCase> members;
  while (!text.empty()) {
    const std::size_t sign = std::min(text.find(L'='), text.size());
    const std::wstring_view name = trimmed(text.substr(0, sign));
    text.remove_prefix(std::min(sign + 1, text.size()));
    text.remove_prefix(std::min(text.find_first_not_of(L" \t"), text.size()));
    // A value in quotes may hold the separator.
    const bool isQuoted = text.starts_with(L'"') || text.starts_with(L'\'');
    const std::size_t behind = isQuoted ? text.find(text.front(), 1) : 0;
    const std::size_t end = std::min(text.find(L';', std::min(behind, text.size())), text.size());
    std::wstring_view value = trimmed(text.substr(0, end));
    if (isQuoted && value.size() > 1) value = value.substr(1, value.size() - 2);
    if (!name.empty() && !isBeside(name)) members[String(name)] = value;
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return members;
}

BString textOf(const std::string& utf8) { return std::wstring_view(fromUtf8(utf8)); }

std::wstring informationOf(IDiscoveryDataSpaceItem& item, const wchar_t* name) {
  ComPtr<IPropertySet> information;
  Variant value;
  check(item.get_Information(information.out()));
  if (!information || FAILED(information->GetProperty(name, value.out()))) return {};
  return value.text().str();
}

bool isManaged(IDiscoveryDataSpaceItem& item) {
  ComPtr<IPropertySet> information;
  Variant value;
  return SUCCEEDED(item.get_Information(information.out())) && information &&
         SUCCEEDED(information->GetProperty(L"isManaged", value.out())) && value.vt == VT_BOOL &&
         value.boolean();
}

}  // namespace

HRESULT ParseUrl(const wchar_t* url, BString& scheme, BString& host, BString& port, BString& path,
                 BString& query) {
  if (!url) return E_POINTER;
  return answer([&] {
    const http::Address address = http::addressOf(url);
    scheme = textOf(address.scheme), host = textOf(address.host), port = textOf(address.port);
    path = textOf(address.path), query = textOf(address.query);
  });
}

HRESULT ParsePath(const wchar_t* path, BString& first, BString& rest) {
  if (!path) return E_POINTER;
  std::wstring_view text = path;
  text.remove_prefix(std::min(text.find_first_not_of(L'/'), text.size()));
  const std::size_t end = std::min(text.find(L'/'), text.size());
  first = text.substr(0, end);
  rest = text.substr(std::min(end + 1, text.size()));
  return S_OK;
}

BString BuildUrl(const wchar_t* scheme, const wchar_t* host, const wchar_t* port, const wchar_t* path,
                 const wchar_t* query) {
  const auto part = [](const wchar_t* before, const wchar_t* text) {
    return text && *text ? before + std::wstring(text) : std::wstring();
  };
  const std::wstring url = part(L"", scheme) + L"://" + part(L"", host) + part(L":", port) +
                           part(path && *path == L'/' ? L"" : L"/", path) + part(L"?", query);
  return std::wstring_view(url);
}

ComPtr<IJSONObject> GetRestInfoForService(const wchar_t* url) {
  const KeptError kept;
  const String text(url);
  const int end = text.FindNoCase(requests::kServices);
  ComPtr<IJSONObject> info;
  if (end > 0)
    answer([&] {
      info = requests::ask(*requests::connectionWith(L"", L""), text.Left(end).str() + requests::kInfo);
    });
  return info;
}

bool IsDSIDConnectionString(const BString& connection) {
  return String(connection).StartsWithNoCase(kStoreId);
}

// Registered texts may have the id of their store in front.
HRESULT GetUnmodifiedOleDBConnString(const BString& registered, BString& connection) {
  std::wstring_view text = registered.view();
  if (IsDSIDConnectionString(registered)) text.remove_prefix(std::min(text.find(L';'), text.size() - 1) + 1);
  connection = BString(text);
  return S_OK;
}

bool IsOleDBConnectionStringSame(const BString& a, const BString& b) {
  const auto first = membersOf(a.view()), second = membersOf(b.view());
  return !first.empty() && std::equal(first.begin(), first.end(), second.begin(), second.end(),
                                      [](const auto& one, const auto& other) {
                                        return one.first.CompareNoCase(other.first) == 0 &&
                                               equalNoCase(one.second, other.second);
                                      });
}

HRESULT GetCurrRequestIdentity(IServerEnvironment* environment, BSTR* token, BSTR* referer) {
  const auto request = query<IServerRequest>(environment);
  return request ? request->GetIdentity(token, referer) : E_FAIL;
}

bool RunningInAHostedServer(IVQCServerConnectionAdmin*) {
  const ServerRequest* const request = ServerRequestScope::current();
  Variant hosts;
  return request && request->properties &&
         SUCCEEDED(request->properties->GetProperty(L"IsHostingServer", hosts.out())) && hosts.boolean();
}

HRESULT GetConnToMyHostingServer(IJSONObject* description, IVQCServerConnection** connection) {
  if (!description || !connection) return E_POINTER;
  *connection = nullptr;
  return answer([&] {
    const std::wstring url = textIn(description, L"url");
    BString token, referer;
    check(PortalHelper::GetServerToken(requests::parametersOf({{L"serverUrl", url}, {L"f", L"json"}}).get(),
                                       token.out(), referer.out()));
    const auto properties = create<IPropertySet>(CLSID_PropertySet);
    check(properties->SetProperty(L"url", Variant(std::wstring_view(url))));
    check(properties->SetProperty(L"externaltoken", Variant(token)));
    check(properties->SetProperty(L"externalreferer", Variant(referer)));
    ComPtr<IUnknown> opened;
    check(create<IServerConnectionFactory>(CLSID_ServerConnectionFactory)
              ->Open(properties.get(), 0, opened.out()));
    return query<IVQCServerConnection>(opened).copyTo(connection);
  });
}

HRESULT GetManagedEgdbDataStoreItem(IDiscoveryServerObjectAdmin* admin, IDiscoveryDataSpaceItem** item) {
  if (!admin || !item) return E_POINTER;
  *item = nullptr;
  ComPtr<IEnumDataSpaceItem> items;
  RETURN_IF_FAILED(admin->ItemsUnder(kEnterpriseDatabases, items.out()));
  for (ComPtr<IDiscoveryDataSpaceItem> each; items && items->Next(each.out()) == S_OK && each;) {
    if (isManaged(*each)) return each.copyTo(item);
  }
  return reportError(E_FAIL, L"The server has no database for the layers of its portal.");
}

HRESULT GetEgdbConnectionString(IDiscoveryDataSpaceItem* item, BSTR* connection) {
  if (!item || !connection) return E_POINTER;
  *connection = nullptr;
  return answer([&] {
    const std::wstring text = informationOf(*item, L"connectionString");
    if (text.empty()) throw Failure{E_FAIL, L"The server does not say how its database is reached."};
    return answerText(text, connection);
  });
}

HRESULT GetEgdbConnectionStringWithDSID(IDiscoveryDataSpaceItem* item, BSTR* connection) {
  if (!item || !connection) return E_POINTER;
  *connection = nullptr;
  BString path;
  RETURN_IF_FAILED(item->get_Path(path.out()));
  return answerText(std::wstring(kStoreId) + path.c_str(), connection);
}

}  // namespace qiro::ServiceUtilities
