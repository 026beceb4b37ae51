/*
 * Sends refusals by number and warnings as text to an error service created for each call. If none
 * can be created the message is dropped, and refuse still returns its code.
 */
#include "src/overlay/locationmessages.h"

#include "platform/com/createinstance.h"
#include "platform/gp/messages.h"

namespace qiro {

HRESULT refuse(LocationMessage message, HRESULT code) {
  if (const auto service = create<IGPErrorService>(CLSID_GPErrorService))
    service->ReportByCode(qiroGPMessageTypeError, static_cast<std::int32_t>(message));
  return code;
}

void warn(const std::wstring& text) {
  if (const auto service = create<IGPErrorService>(CLSID_GPErrorService))
    service->AddWithText(qiroGPMessageTypeWarning, 0, text.c_str(), nullptr);
}

}  // namespace qiro
