// Scripts on their way into a package, with all that they need (program.h). The sources are only read.
#pragma once

#include "platform/gp/toolbox.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// The path of the copy. Each script has one, also when scripts import each other.
String packScript(PackageRun& run, const String& path);
// A script alone, as it is, in these letters: "Report.py" may lie beside "report.py", and "Tools" beside "tools", and imports
// tell them apart. All else that is written goes into the file that is there.
void copyAsCalled(const String& path, const String& copy);
// A module that needs nothing of the files around it, as it is.
void packSilentModule(PackageRun& run, const String& path);
// A toolbox that is a script, with the files that describe it and its tools. It keeps its name where none is wanted.
String packPythonToolbox(PackageRun& run, const String& path, const String& wantedName);
// One that scripts of the package import, to a place that its caller has chosen. Nothing may lie there.
void packModule(PackageRun& run, const String& path, const String& copy);
// For who writes the script himself: what its parser has found gets the values that the package needs.
void packFindings(PackageRun& run, IArray& findings);
// At the end: all copies are on the disk then, and the package says which scripts write into it.
void finishScripts(const PackageRun& run);
// At the end of a run that has failed, also those outside of the package.
void removeScripts(const PackageRun& run);
// For those that its toolbox keeps: its own and the one that checks its parameters. The tool is the packaged
// one.
void packKeptScripts(PackageRun& run, IGPScriptTool& tool);

}  // namespace qiro::consolidation
