// What the packed copy of a script still says of this machine, when its data has got new places: folders that
// it puts names behind, or lists. Nobody can tell before a run what it finds there.
#pragma once

#include "src/consolidation/session.h"

namespace qiro::consolidation {

// Answers the text without the folders that it no longer reads from, and warns of the others. `path` is where
// the script lies here, and `before` what was found in it.
String withoutOldPlaces(Session& session, const String& path, IArray& before, const String& text);

}  // namespace qiro::consolidation
