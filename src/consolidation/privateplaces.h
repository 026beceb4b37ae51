// What must not go along only because a toolbox, a map or a folder names it. These may come from strangers, who
// could name a key of their reader's, or have a link to it.
//
//   if (!mayBring(run, L"/home/ann/.ssh/id_rsa")) …   // a warning has named it
//
// Whoever wants such a file in a package adds it to the package's own files.
#pragma once

#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// For what the toolbox or map that is packed now names, by the file that is really read: links are followed.
// The first time a message says what lies outside of the toolbox's folder, and a warning what stays here.
bool mayBring(PackageRun& run, const String& path);
// The same for a dataset with all files that it is made of.
bool mayBringData(PackageRun& run, const String& path);

// Whether a place belongs to the system or lies in a hidden folder: keys and settings do. One who keeps the
// folder `from` there as well has nothing to hide from it. Links are followed.
bool isPrivate(const std::wstring& path, const std::wstring& from);

// Whether a folder holds all files of this user, or of everybody: whoever names it does not mean that.
bool holdsHome(const String& folder);

}  // namespace qiro::consolidation
