// What the copy of a script says in the places of its findings. All that these name is packed on the way:
// data, toolboxes, tools, and the scripts that are imported.
#pragma once

#include "src/consolidation/scripts/opennames.h"
#include "src/consolidation/scripts/scriptfields.h"
#include "src/consolidation/session.h"

namespace qiro::consolidation {

struct ScriptInPackage {
  const String& path;      // where it lies here, or the toolbox that keeps it
  const OpenNames& names;  // of the script that is run
  bool isModule = false;   // what it sets holds for others too
  ToolState::SaidNames& said;
};

// Answers the fields of the data that the script names.
ScriptFields putNewValues(Session& session, const ScriptInPackage& script, IArray& findings);

}  // namespace qiro::consolidation
