// What a setting takes beyond what its data type reads: "sometimes" is a text, but none that says whether
// outputs have heights.
#pragma once

#include <optional>
#include <utility>

#include "framework/environment/settings.h"
#include "platform/gp/value.h"
#include "platform/text/string.h"

namespace qiro {

// "Same As Input, Enabled or Disabled", for messages and documents.
String whatIsTaken(const SettingInfo& setting);

// Whose work it changes, for people: "new feature classes". Some are only kept for tools of the user's own.
const wchar_t* whoHeeds(const SettingInfo& setting);

// Whether a filled value of the setting's type means something there.
bool hasMeaning(const SettingInfo& setting, IGPValue* value);

// Whether its text is the path of a workspace, a folder or a geodatabase, which is kept in full.
bool namesPlace(const SettingInfo& setting);

// The domain that a text like "0 100" names.
std::optional<std::pair<double, double>> domainIn(const String& text);

}  // namespace qiro
