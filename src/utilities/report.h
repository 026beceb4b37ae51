// Messages of the catalogue for the running tool's list.
#pragma once

#include "platform/com/createinstance.h"
#include "platform/gp/messages.h"
#include "platform/gp/utilities.h"

namespace qiro {

// An insert chooses the call that takes one along; without it the code alone is sent. If the
// service cannot be created, the message is lost and the caller is not told.
inline void report(qiroGPMessageType type, std::int32_t code, const wchar_t* insert = nullptr) {
  const auto service = create<IGPErrorService>(CLSID_GPUtilities);
  if (!service) return;
  if (insert)
    service->AddWithInsert(type, code, insert, nullptr);
  else
    service->AddByCode(type, code, nullptr);
}

// The sentence itself is the text here, not a code of the catalogue.
inline void warn(const String& sentence) {
  if (const auto service = create<IGPErrorService>(CLSID_GPUtilities))
    service->AddWithText(qiroGPMessageTypeWarning, 1, sentence, nullptr);
}
inline void tell(const String& sentence) {
  if (const auto service = create<IGPErrorService>(CLSID_GPUtilities))
    service->AddWithText(qiroGPMessageTypeInformative, 0, sentence, nullptr);
}

}  // namespace qiro
