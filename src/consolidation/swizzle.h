// Points paths and names at what a server has registered for the same data, while a toolbox is made ready for
// it. Nothing is copied, and connection files that others use stay as they are.
#pragma once

#include <optional>

#include "platform/geodatabase/name.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// The path as the server knows it; nothing for one that no store has. For data behind a connection file the
// file is changed, if it lies in the toolbox's folder, or gets a changed copy there. A layer file or a map that
// no store has is pointed at the server's data itself, if it lies in that folder.
std::optional<String> swizzledPath(PackageRun& run, const String& path);

// The last alone, for whoever has found what a script names. All other files stay as they are.
void swizzleIfDocument(PackageRun& run, const String& path);

// A text that scripts and tools read as they like, with the paths in it as the server knows them: one, or
// several with ";" between them. Only whole paths count: "town" is a word, also when there is such a folder.
String swizzledText(PackageRun& run, const String& text);

// Whether a file is the toolbox's own or was staged with it, and may be changed with it: others use the rest.
bool isToolboxs(const PackageRun& run, const String& file);

// Whether the name leads to the server's data now. `withConnections`: also one of a database without a
// connection file.
bool swizzleWorkspace(PackageRun& run, IName* dataset, bool withConnections);

}  // namespace qiro::consolidation
