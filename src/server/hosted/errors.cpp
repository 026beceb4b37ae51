#include "src/server/hosted/errors.h"

#include "platform/json/json.h"
#include "qiro/server/portalerrors.h"
#include "qiro/support/library.h"

namespace qiro {
namespace {

constexpr int kAccessFailedWith = 212;
constexpr int kAccessFailed = 222;
constexpr int kCollectionProperty = 211;
constexpr int kInvalidUrl = 272;

template <class... Inserts>
String message(int id, const Inserts&... inserts) {
  String text;
  text.FormatMessageW(static_cast<unsigned>(id), resourceModule(), inserts...);
  return text;
}

String escaped(const wchar_t* text) {
  const String quoted(quotedJson(text ? text : L""));
  return quoted.Mid(1, quoted.GetLength() - 2);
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
  return ReportComError(
      code, GetComErrorText(reason) ? message(kAccessFailedWith, url, reason) : message(kAccessFailed, url));
}

HRESULT ReportMissingCollectionProperty(const wchar_t* property) {
  return ReportComError(E_FAIL, message(kCollectionProperty, property));
}

HRESULT ReportInvalidLayerUrl(const wchar_t* url) {
  return ReportComError(E_FAIL, message(kInvalidUrl, url));
}

String portalError(int code, const wchar_t* first, const wchar_t* second) {
  BString json;
  if (FAILED(HostedGPUtil::PortalErrorString(code, json.out()))) return {};
  String text;
  text.FormatMessageW(json.c_str(), escaped(first), escaped(second));
  return text;
}

}  // namespace qiro
