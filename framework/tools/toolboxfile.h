// Toolbox files (".tbx"): a user's own choice of tools, under names of his own. A file names installed tools
// and holds no program; opening it runs nothing. A tool that is not installed on this machine is listed all
// the same, and says which toolbox it needs.
//
// Toolbox files are opened through CLSID_ToolboxWorkspaceFactory, or IGPUtilitiesData::OpenToolbox. Every
// question reads the file and every change writes it whole, so that all who have it open see the same.
#pragma once

#include "platform/gp/toolbox.h"
#include "platform/text/string.h"

namespace qiro {

struct IWorkspace;

ComPtr<IWorkspace> toolboxFolder(const String& folder);

// By what name `findTool` finds the tool in every process: "CountFeatures_sample". For a tool of a toolbox
// file that of the installed tool.
String installedNameOf(IGPTool* tool);
// A tool of that name, whether it is installed or not. It belongs to no toolbox file.
ComPtr<IGPTool> toolByName(const String& installedName);

}  // namespace qiro
