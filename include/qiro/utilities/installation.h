// Where things lie on this machine: the installation with its help and style sheets, and the folders for data
// and temporary files.
//
//   INSTALLATION/Help/gp, Help/de/gp, …                         help, by language
//   INSTALLATION/Vorlex/Stylesheets/geoprocessing_help.xsl      makes pages of metadata
//   INSTALLATION/Vorlex/Toolboxes                               toolbox files (toolboxfolders.h)
//
// INSTALLATION is the folder that is recorded for this installation (platform/os/installation.h), or else the
// one that the library lies in: PREFIX/lib/qiro.
#pragma once

#include "platform/os/module.h"
#include "platform/text/filesystempath.h"

namespace qiro::GeoprocessingUtil {

void GetAppsInstallPath(HINSTANCE module, String& path);  // the same for every module
// Whether only the engine is installed, without programs of its own.
bool EngineOnlyInstall();

void GetVorlexInstallPath(FileSystemPath& path);
void GetHelpInstallPath(FileSystemPath& path);
void GetGPHelpPath(FileSystemPath& path);
void GetGeoprocessingHelpStylesheet(FileSystemPath& path);

// Look for a file in the help folders of the installation, its extensions and scripting packages, those in
// the user's language first. `path` is then the file, or the last place where it was looked for.
bool TestExistGPHelpFilepath(String subfolder, String file, FileSystemPath& path);
bool TestExistHelpFilepath(String file, FileSystemPath& path);

// Folders for data: of the user, of all users, and of the programs that exchange data with others.
void GetApplicationDataPath(String& path);
void GetCommonApplicationDataPath(String& path);
void GetPlexwickDataPath(String& path);

// A new empty file in the folder for temporary files; a failure leaves `name` as it was.
bool GenerateTempFileName(String& name);

// Whether the user may edit metadata, by the registry.
bool GetVorlexCanEditMetadata();

}  // namespace qiro::GeoprocessingUtil
