// SQL texts that were written for the database of one workspace, as that of another one reads them.
//
//   translatedQuery(L"[NAME] LIKE 'A*'", oldWorkspace, newWorkspace, false)   // "NAME" LIKE 'A%'
//
// Our own stores take one language, and need none of this. It is for texts that the parser of conditions does
// not know, and for workspaces of others, which say through ISQLSyntax how they write things.
#pragma once

#include "platform/geodatabase/workspace.h"
#include "platform/text/string.h"

namespace qiro::consolidation {

// Wildcards of LIKE, the signs around names, and names of functions. What is a plain letter to the one and a
// wildcard to the other is escaped. Where a workspace is null or says nothing of its SQL, the text stays.
// `leaveIdentifiers`: signs around names stay.
String translatedQuery(const String& query, IWorkspace* source, IWorkspace* target, bool leaveIdentifiers);

}  // namespace qiro::consolidation
