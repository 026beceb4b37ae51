#include "src/server/hosted/errors.h"

#include "platform/json/json.h"
#include "qiro/server/portalerrors.h"

namespace qiro {
namespace {

constexpr int kAccessFailedWith = 212;
constexpr int kAccessFailed = 222;
constexpr int kCollectionProperty = 211;
constexpr int kInvalidUrl = 272;

String escaped(const wchar_t* text) {
  const String quoted(quotedJson(text ? text : L""));
  return quoted.Mid(1, quoted.GetLength() - 2);
}

// "http://ada:secret@host/…" is refused, and nobody else is to read the password.
String withoutLogin(const wchar_t* url) {
  std::wstring text = url ? url : L"";
  const std::size_t scheme = text.find(L"://"), host = scheme == std::wstring::npos ? 0 : scheme + 3;
  const std::size_t login = text.substr(0, text.find_first_of(L"/\\?#", host)).rfind(L'@');
  if (login != std::wstring::npos && login >= host) text.erase(host, login + 1 - host);
  return text;
}

}  // namespace

bool GetComErrorText(BString& text) {
  ComPtr<IErrorInfo> error;
  if (GetErrorInfo(0, error.out()) != S_OK || !error) return false;
  error->GetDescription(text.out());
  return !text.IsEmpty();
}

HRESULT ReportUrlAccessError(HRESULT code, const BString& url) {
  BString reason;
  return ReportComError(code, GetComErrorText(reason) ? tableText(kAccessFailedWith, url, reason)
                                                      : tableText(kAccessFailed, url));
}

HRESULT ReportMissingCollectionProperty(const wchar_t* property) {
  return ReportComError(E_FAIL, tableText(kCollectionProperty, property));
}

HRESULT ReportInvalidLayerUrl(const wchar_t* url) {
  return ReportComError(E_FAIL, tableText(kInvalidUrl, withoutLogin(url)));
}

String portalError(int code, const wchar_t* first, const wchar_t* second) {
  BString json;
  if (FAILED(HostedGPUtil::PortalErrorString(code, json.out()))) return {};
  String text;
  text.FormatMessageW(json.c_str(), escaped(first), escaped(second));
  return text;
}

}  // namespace qiro
