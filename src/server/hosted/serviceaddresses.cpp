/*
 * Takes the addresses of REST services apart and makes the admin address of a hosted feature
 * service from its public one. GetHostnameFromUrl and ParseVQCServiceUrl let the platform's parser
 * judge the address first, and then cut most results from the text as it was written.
 * HostedServiceAdminUrlFromRest only searches the text for its two landmarks. Nothing is kept
 * between calls.
 */
#include "qiro/server/serviceaddresses.h"

#include <string>
#include <vector>

#include "platform/com/answer.h"
#include "platform/os/utf8.h"
#include "platform/server/http.h"
#include "src/server/hosted/errors.h"

namespace qiro::HostedGPUtil {
namespace {

constexpr std::wstring_view kServices = L"/rest/services/";
constexpr std::wstring_view kFeatureServer = L"/FeatureServer";

// False for null, and for an address at which addressOf throws, since answer makes a failed result
// of the throw.
bool parse(const wchar_t* url, http::Address& address) {
  const KeptError kept;
  return url && SUCCEEDED(answer([&] { address = http::addressOf(url); }));
}

// As it was written: the one who asks a server gets its signs in another form.
std::wstring pathIn(std::wstring_view url) {
  const std::size_t host = url.find(L"//");
  const std::size_t path = host == url.npos ? url.npos : url.find(L'/', host + 2);
  // Without a query or fragment the difference is still larger than what is left, so substr takes
  // all up to the end.
  return path == url.npos ? L"" : std::wstring(url.substr(path, url.find_first_of(L"?#", path) - path));
}

// A null out pointer means that the caller does not want this part, which is no error.
HRESULT give(std::wstring_view text, BSTR* out) { return out ? answerText(text, out) : S_OK; }

// The parts between the slashes of a path, without empty ones.
std::vector<std::wstring> partsOf(const std::wstring& path) {
  std::vector<std::wstring> parts;
  for (std::size_t begin = 0; begin < path.size();) {
    const std::size_t end = std::min(path.find(L'/', begin), path.size());
    if (end > begin) parts.push_back(path.substr(begin, end - begin));
    begin = end + 1;
  }
  return parts;
}

bool isPart(const std::wstring& part, const wchar_t* wanted) {
  return String(part).CompareNoCase(wanted) == 0;
}

// Where the feature service's type stands, as a part of its own; -1 when it does not.
int findFeatureServer(const String& place) {
  for (int at = place.FindNoCase(kFeatureServer); at >= 0; at = place.FindNoCase(kFeatureServer, at + 1)) {
    const int end = at + static_cast<int>(kFeatureServer.size());
    // In "Roads/FeatureServerOld/FeatureServer" the first find is followed by "O", so the search
    // goes on to the second, at 23.
    if (end == place.GetLength() || place.GetAt(end) == L'/' || place.GetAt(end) == L'?') return at;
  }
  return -1;
}

}  // namespace

HRESULT GetHostnameFromUrl(const wchar_t* url, BSTR* host) {
  if (!host) return E_POINTER;
  http::Address address;
  if (!parse(url, address)) return ReportInvalidLayerUrl(url);
  const String text(url), name(fromUtf8(address.host));
  // The parser may give the host in other letters than the caller wrote; its own form is the
  // answer only where the text does not have it.
  const int at = text.FindNoCase(name.view());
  return answerText((at < 0 ? name : text.Mid(at, name.GetLength())).view(), host);
}

HRESULT HostedServiceAdminUrlFromRest(const wchar_t* url, BSTR* adminUrl) {
  if (!adminUrl) return E_POINTER;
  const String text(url);
  const int services = text.FindNoCase(kServices);
  // Zero is refused like -1: a server must stand before the services, and below, a service name
  // before the type.
  if (services <= 0) return ReportInvalidLayerUrl(url);
  const String place = text.Mid(services + static_cast<int>(kServices.size()));
  const int type = findFeatureServer(place);
  if (type <= 0) return ReportInvalidLayerUrl(url);
  const String admin = text.Left(services) + L"/rest/admin/services/" + place.Left(type) + L"/FeatureServer";
  return answerText(admin.view(), adminUrl);
}

// Parts are handed out as they are found, so scheme and host may be set although a later step
// fails. Parts that the address lacks leave their out pointers untouched.
HRESULT ParseVQCServiceUrl(const wchar_t* url, const wchar_t* serviceTypes, BSTR* scheme, BSTR* host,
                           BSTR* firstPart, BSTR* folder, BSTR* serviceName, BSTR* serviceType,
                           BSTR* remainder) {
  http::Address address;
  if (!parse(url, address)) return E_FAIL;
  RETURN_IF_FAILED(give(fromUtf8(address.scheme), scheme));
  if (host) RETURN_IF_FAILED(GetHostnameFromUrl(url, host));

  const std::vector<std::wstring> parts = partsOf(pathIn(url));
  if (parts.size() < 5) return E_FAIL;
  std::size_t rest = 0;
  // Stops at the pair "rest", "services"; without one it ends at the last part, which the next
  // line refuses.
  while (rest + 1 < parts.size() && !(isPart(parts[rest], L"rest") && isPart(parts[rest + 1], L"services")))
    ++rest;
  if (rest + 1 == parts.size()) return E_FAIL;
  if (rest == 2) RETURN_IF_FAILED(give(parts[0], firstPart));

  // The type stands behind the name, and that perhaps behind a folder.
  const String types(serviceTypes);
  const auto isType = [&](std::size_t at) { return at < parts.size() && types.FindNoCase(parts[at]) >= 0; };
  // With rest at 1, "/x/rest/services/F/Roads/FeatureServer/0" has its type at 5, which is rest +
  // 4, so "F" is the folder. Without the folder the type is at rest + 3. Zero can mean "none", as
  // a type never stands before 3.
  const std::size_t type = isType(rest + 4) ? rest + 4 : isType(rest + 3) ? rest + 3 : 0;
  // A caller that names no types wants only the parts before the service, and has them by now.
  if (type == 0) return types.IsEmpty() ? S_OK : E_FAIL;
  if (type == rest + 4) RETURN_IF_FAILED(give(parts[rest + 2], folder));
  RETURN_IF_FAILED(give(parts[type - 1], serviceName));
  RETURN_IF_FAILED(give(parts[type], serviceType));
  std::wstring behind;
  for (std::size_t i = type + 1; i < parts.size(); ++i) behind += (behind.empty() ? L"" : L"/") + parts[i];
  return behind.empty() ? S_OK : give(behind, remainder);
}

}  // namespace qiro::HostedGPUtil
