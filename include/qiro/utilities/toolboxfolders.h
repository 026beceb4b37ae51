// The folders that toolbox files lie in: those of the installation, and the user's own.
//
//   StringArray folders;
//   GetSystemToolboxesPaths(folders);
//   for (const String& folder : folders) …      // keep the files that InstalledToolbox accepts
#pragma once

#include "platform/gp/toolbox.h"
#include "platform/text/filesystempath.h"
#include "platform/text/stringarray.h"

namespace qiro::GeoprocessingUtil {

void GetSystemToolboxesPath(FileSystemPath& path);
// That folder, whether it exists or not, and those that extensions and scripting packages bring.
void GetSystemToolboxesPaths(StringArray& paths);

// Whether the programs that a toolbox of the installation needs are there. The file "programs.txt" in the
// system toolboxes folder lists them, "PROGRAM TOOLBOX.tbx" a line; it is read once.
bool InstalledToolbox(const wchar_t* toolbox);
bool InstalledToolbox(IGPToolbox* toolbox);

// The user's own toolboxes: in the folder that he chose (kept in the registry), or in the default one.
void GetDefaultMyToolboxesPath(String& path);
void GetMyToolboxesPathFromRegistry(String& path);   // empty when there is no choice
void SetMyToolboxesPathRegistryKey(String& path);    // an empty one takes the choice back
bool GenerateMyToolboxesPath(FileSystemPath& path);  // makes the default folder when it is missing

// Lists of texts as they travel through interfaces, and back. The caller releases the enumerator.
void StringArrayToEnumBSTR(StringArray& texts, IEnumBSTR** enumerator);
void EnumBSTRToStringArray(IEnumBSTR* enumerator, StringArray& texts);

}  // namespace qiro::GeoprocessingUtil
