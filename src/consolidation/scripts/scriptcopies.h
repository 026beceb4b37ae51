// Scripts on their way into a package. Their data, toolboxes and tools are packed, and the copies name them
// as seen from the package's folder; modules beside a script come along under their own names. The sources
// are only read.
#pragma once

#include "platform/gp/toolbox.h"
#include "src/consolidation/scripts/opennames.h"
#include "src/consolidation/session.h"

namespace qiro::consolidation {

// The path of the copy. Each script has one, also when scripts import each other.
String packScript(Session& session, const String& path);
// A toolbox that is a script, with the files that describe it and its tools.
String packPythonToolbox(Session& session, const String& path);
// `importers`: the names of the script that imports this one; null for one that runs by itself.
void copyScript(Session& session, const String& path, const String& copy, const OpenNames* importers);
// One that scripts of the package import, to a place that its caller has chosen. Nothing may lie there.
void packModule(Session& session, const String& path, const String& copy);
// For who writes the script himself: what its parser has found gets the values that the package needs. `path`
// is where the script lies here.
void packFindings(Session& session, const String& path, IArray& findings);
// At the end: all copies are on the disk then.
void syncScripts(const Session& session);
// At the end of a run that has failed, also those outside of the package.
void removeScripts(const Session& session);
// For those that its toolbox keeps: its own and the one that checks its parameters. The tool is the packaged
// one.
void packKeptScripts(Session& session, IGPScriptTool& tool);

}  // namespace qiro::consolidation
