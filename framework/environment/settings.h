// The environment settings that every manager knows: their types and what they are until somebody sets
// them.
#pragma once

#include <span>

namespace qiro {

struct SettingInfo {
  const wchar_t* name;
  const wchar_t* displayName;
  const wchar_t* dataType;
  const wchar_t* initial = L"";  // as text; empty for none
  bool secret = false;           // never written to a file
};

std::span<const SettingInfo> knownSettings();
const SettingInfo* findSetting(const wchar_t* name);  // without regard to case; null when unknown

}  // namespace qiro
