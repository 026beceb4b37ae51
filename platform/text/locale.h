// The user's language and what depends on it.
#pragma once

#include "platform/os/module.h"
#include "platform/text/string.h"

namespace qiro {

class QIROLocale {
 public:
  // Language ("en") and country ("US") of the user interface; may be empty.
  static String GetUILangIDString();
  static String GetUICountryIDString();
  // The number of the language in other programs' tables; 4, 17 and 18 (Chinese, Japanese,
  // Korean) matter, others are answered as 9, English.
  static int GetLangID();
  // The module that holds the localized texts of another one; null when that one serves itself.
  static HINSTANCE LoadLocalizedRes(HINSTANCE module);
};

}  // namespace qiro
