// Files and folders of toolboxes and packages: free names, where scripts lie, new folders.
#pragma once

#include "platform/gp/environment.h"
#include "platform/gp/toolbox.h"
#include "platform/text/string.h"

namespace qiro::GeoprocessingUtil {

// The first free path for a new toolbox: "Tools.tbx", "Tools (2).tbx", … A name is taken when a toolbox of
// either kind, .tbx or .pyt, has it. `toolboxFirst`: the answer ends in .tbx.
bool GenerateNewToolbox(String basePath, String& path, bool toolboxFirst);

// Whether outputs can lie in a folder as files: it is neither a file nor a geodatabase.
bool EnsureFolderIsNotGDB(IGPEnvironmentManager* environments, const wchar_t* path);

// The folder of a script tool's script; for a script inside a toolbox the path of what holds it. S_FALSE for
// other tools, E_FAIL when the tool names no script. The caller frees the path.
HRESULT GetScriptToolPath(IGPTool* tool, BSTR* path);

// One new folder. S_FALSE when it exists; E_FAIL, with a message, when it cannot be made. Waits up to ten
// seconds for a busy file system.
HRESULT CreateDirectoryW(const String& path);

}  // namespace qiro::GeoprocessingUtil
