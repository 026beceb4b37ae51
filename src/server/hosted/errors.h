// How the code of hosted layers reports what went wrong: words for the caller, and messages for the portal.
#pragma once

#include "platform/com/errorinfo.h"
#include "platform/text/bstring.h"
#include "qiro/support/library.h"

namespace qiro {

inline HRESULT ReportComError(HRESULT code, const String& message) {
  return reportError(code, message.view());
}
// A text of the string table, with its inserts.
template <class... Inserts>
String tableText(int id, const Inserts&... inserts) {
  String text;
  text.FormatMessageW(static_cast<unsigned>(id), resourceModule(), inserts...);
  return text;
}
// Takes the words that a failed call has left. False when there are none; without a report, `text` stays.
bool GetComErrorText(BString& text);

// "Accessing URL … failed with error …", with the words that are pending. Answers the code.
HRESULT ReportUrlAccessError(HRESULT code, const BString& url);
HRESULT ReportMissingCollectionProperty(const wchar_t* property);
HRESULT ReportInvalidLayerUrl(const wchar_t* url);

// The portal's message of a code, with its inserts.
String portalError(int code, const wchar_t* first, const wchar_t* second = L"");

}  // namespace qiro
