#include "platform/text/locale.h"

#include <cstdlib>
#include <string>

#include "platform/os/files.h"

namespace qiro {
namespace {

// "de_AT.UTF-8" of the first setting that names a locale; empty for "C".
std::string uiLocale() {
  for (const char* setting : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
    const char* const value = std::getenv(setting);
    if (value && *value) {
      const std::string name(value);
      return name.starts_with("C") || name == "POSIX" ? std::string() : name;
    }
  }
  return {};
}

}  // namespace

String QIROLocale::GetUILangIDString() {
  const std::string name = uiLocale();
  return fromUtf8(name.substr(0, name.find_first_of("_.@")));
}

String QIROLocale::GetUICountryIDString() {
  const std::string name = uiLocale();
  const std::size_t underline = name.find('_');
  return underline == std::string::npos ? String() : String(fromUtf8(name.substr(underline + 1, 2)));
}

int QIROLocale::GetLangID() {
  const String language = GetUILangIDString();
  return language == L"zh" ? 4 : language == L"ja" ? 17 : language == L"ko" ? 18 : 9;
}

// Localized texts are files beside the module itself, so that it serves every language.
HINSTANCE QIROLocale::LoadLocalizedRes(HINSTANCE) { return nullptr; }

}  // namespace qiro
