// What the script of a tool uses, without running or copying anything: data, toolboxes, other scripts.
#pragma once

#include "platform/com/trackcancel.h"
#include "platform/gp/toolbox.h"
#include "platform/text/bitset.h"
#include "src/consolidation/scripts/scripttexts.h"

namespace qiro::consolidation {

// All that a script tool's script says. Null when the tool has no script, or one that cannot be read.
ComPtr<IArray> findingsOfScript(IGPTool* tool, ITrackCancel* cancel);
// With what the script says that checks the tool's parameters.
ComPtr<IArray> findingsOfTool(IGPTool* tool, ITrackCancel* cancel);

// The texts that are given to tools, or the others. A text that is an output anywhere has its mark set. The
// scripts that are imported count too, each once.
struct ListedTexts {
  StringArray paths;
  BitSet outputs;
};
ListedTexts listTexts(const PackageRun& run, const String& scriptFolder, IArray* findings, bool inToolCalls,
                      ITrackCancel* cancel);
// The same as sets of properties that say where each stands: "SOURCE_TOOL", "SOURCE_SCRIPT", "SOURCE_LINENO",
// "DATA_VALUE".
void recordTexts(const PackageRun& run, IGPTool* tool, const String& scriptFolder, IArray* findings,
                 bool inToolCalls, IArray* records, ITrackCancel* cancel);

StringArray listImports(IArray* findings);  // of the script itself, as often as it says them
StringArray listToolboxes(const PackageRun& run, const String& scriptFolder, IArray* findings,
                          ITrackCancel* cancel);

// The folder where the paths of a tool's script begin.
String scriptFolderOf(IGPTool* tool);

}  // namespace qiro::consolidation
