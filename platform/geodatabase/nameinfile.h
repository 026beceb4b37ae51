// Which table a name means in a geodatabase that is a file: SQL calls the file's own tables "main.roads", but other
// programs have made tables whose names begin so themselves.
#pragma once

#include "platform/geodatabase/workspace.h"
#include "platform/text/string.h"

namespace qiro {

// Without "main." in front, unless a table is called so as a whole, or was until a new one takes its place.
String nameInFile(IWorkspace* workspace, const String& name);

}  // namespace qiro
