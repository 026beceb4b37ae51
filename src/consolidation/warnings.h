// What is missing in a package is told, with its name and the reason.
#pragma once

#include "platform/com/errorinfo.h"
#include "platform/text/errortext.h"
#include "src/utilities/report.h"

namespace qiro::consolidation {

inline constexpr std::int32_t kNotEverythingPackaged = 1091;
inline constexpr std::int32_t kOnlySchemaWanted = 1089;

// Takes the words that are pending for the failure.
inline void warnOfLoss(const String& what, HRESULT failure) {
  const String words = takeErrorText();
  report(qiroGPMessageTypeWarning, kNotEverythingPackaged,
         words.IsEmpty() ? what + String::formatted(L" (0x%x)", failure) : what + L". " + words);
}

}  // namespace qiro::consolidation
