// What must not go along only because a toolbox or a folder names it. These may come from strangers, who
// could name a key of their reader's, or have a link to it.
//
//   if (!mayBring(session, L"/home/ann/.ssh/id_rsa")) …   // a warning has named it
//
// Whoever wants such a file in a package adds it to the package's own files.
#pragma once

#include "src/consolidation/session.h"

namespace qiro::consolidation {

// For what the toolbox that is packed now names. The first time a message says what lies outside of the
// toolbox's folder, and a warning what stays here.
bool mayBring(Session& session, const String& path);

// Whether a place belongs to the system or lies in a hidden folder: keys and settings do. One who keeps the
// folder `from` there as well has nothing to hide from it. Links are followed.
bool isPrivate(const std::wstring& path, const std::wstring& from);

// Whether a folder holds all files of this user, or of everybody: whoever names it does not mean that.
bool holdsHome(const String& folder);

}  // namespace qiro::consolidation
