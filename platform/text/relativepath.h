// Paths as seen from a folder, for files that travel together.
//
// Relative paths are stored in documents and packages, so they are written with "\" on every
// system. Both separators are read.
#pragma once

#include "platform/text/string.h"

namespace qiro {

// "/data/city/a.shp" from "/data/city" is ".\a.shp", "/data/city/b/a.shp" "b\a.shp", "/data/a.shp"
// "..\a.shp", and the folder itself ".". What lies in the folder is seen from there, also when its path or the folder's goes
// by a link. False, and `result` as it was, for paths that are not absolute or lie on different drives or servers.
bool ConvertToRelativePath(const String& base, const String& path, String& result);

// The way back, written with the separators of `base`. False, and `result` as it was, when the base is
// not absolute or the path leads above its root.
bool ConvertToFullPath(const String& base, const String& path, String& result);

}  // namespace qiro
