// Toolbox files (".tbx"): a user's own tools. Some stand for installed tools under names of his own, others
// are models, scripts and tasks. Opening a file, and looking at what is in it, runs nothing. A tool that is
// not installed on this machine is listed all the same, and says which toolbox it needs.
//
// Toolbox files are opened through CLSID_ToolboxWorkspaceFactory, or IGPUtilitiesData::OpenToolbox. Every
// question reads the file and every change writes it whole, so that all who have it open see the same; who
// changes it at the same moment waits for his turn.
#pragma once

#include "framework/tools/storedtools.h"
#include "platform/gp/toolbox.h"
#include "platform/text/string.h"

namespace qiro {

struct IWorkspace;

ComPtr<IWorkspace> toolboxFolder(const String& folder);
// The same object for the same file, as long as somebody holds it.
ComPtr<IGPToolbox> openToolboxFile(const String& path);

// How tools are found again, in this process and in others.
struct ToolReference {
  String installed;  // "CountFeatures_sample"; for a tool that stands for an installed one, the name of that
  String toolbox, name;  // the file that it lies in, and its name there; empty for an installed tool

  String label() const { return name.IsEmpty() ? installed : name; }
  friend bool operator==(const ToolReference&, const ToolReference&) = default;
};
ToolReference referenceTo(IGPTool* tool);
ComPtr<IGPTool> findTool(const ToolReference& reference);     // null when there is none here
ComPtr<IGPTool> missingTool(const ToolReference& reference);  // has the name, and says that it is not here

// For the tools of toolbox files. `before` is the tool as its user has read it: when somebody else has
// changed it since then, it stays as it is now, and this throws. Answers what the file has.
StoredTool storeTool(IGPToolbox* toolbox, const StoredTool& before, const StoredTool& tool);
ComPtr<IGPTool> addTool(IGPToolbox* toolbox, const StoredTool& tool);

}  // namespace qiro
