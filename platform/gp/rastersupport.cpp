/*
 * Makes a catalogue message with two inserts the error text of a failed call and appends what had
 * been reported before.
 */
#include "platform/gp/rastersupport.h"

#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/text/bstring.h"
#include "platform/text/errortext.h"
#include "platform/text/format.h"

namespace qiro {

HRESULT GSXErrorMgr::SetGpmMessageString2(HRESULT code, std::int32_t message, REFGUID, const wchar_t* first,
                                          const wchar_t* second) {
  const auto errors = create<IGPErrorService>(CLSID_GPErrorService);
  const String reason = takeErrorText();  // what the failing call said first
  BString text;
  // Without the service the text stays empty, and the earlier reason is still reported.
  if (errors) errors->GetCodeText(message, text.out());
  const std::initializer_list<FormatArg> inserts{FormatArg(first), FormatArg(second)};
  const String words = formatAny(text.view(), inserts).c_str();
  // "Cannot open a.tif." and the reason "File is locked." become "Cannot open a.tif. File is
  // locked."
  return reportError(code, reason.IsEmpty() ? words.str() : words.str() + L" " + reason.str());
}

}  // namespace qiro
