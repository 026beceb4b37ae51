// The kinds of workspaces that data comes from, and what packages and servers can do with them: one table.
#pragma once

#include "platform/com/guid.h"

namespace qiro::consolidation {

struct WorkspaceKind {
  CLSID factory;
  const wchar_t* name;  // in messages
  bool isReadHere;      // nothing of the others can be packed: there is nobody who reads them
  bool isReadByServers;
  bool goesAsFiles;  // rather than as rows, where it is to work on a server
};

// Null for geodatabases and all others that have nothing special.
const WorkspaceKind* workspaceKindOf(REFCLSID factory);

}  // namespace qiro::consolidation
