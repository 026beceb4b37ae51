// Settings that name places keep them in full: a relative one would lead elsewhere from another folder, and paths that
// are made of it would be looked for below it once more.
#pragma once

#include "platform/text/string.h"

namespace qiro {

// A relative path from the current folder on. What is no path stays: variables, connections, addresses.
String wholePlace(const String& text);

}  // namespace qiro
