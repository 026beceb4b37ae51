#include "qiro/utilities/installation.h"

#include "platform/datafiles/catalogpath.h"
#include "platform/os/files.h"
#include "platform/os/folders.h"
#include "platform/os/installation.h"
#include "platform/text/locale.h"
#include "qiro/support/library.h"
#include "qiro/support/sxsregkey.h"
#include "src/utilities/installedadditions.h"

namespace qiro::GeoprocessingUtil {
namespace {

constexpr const wchar_t* kSettingsKey = L"Software\\QIRO\\Vorlex";

// It cannot change while the library is loaded.
const FileSystemPath& installFolder() {
  static const FileSystemPath folder = [] {
    const FileSystemPath recorded(QIROSxS::GetCurrentInstallDir());
    return recorded.IsEmpty() ? FileSystemPath(FileSystemPath(modulePath(libraryModule())).GetPath())
                              : recorded;
  }();
  return folder;
}

FileSystemPath inInstallation(std::initializer_list<const wchar_t*> names) {
  FileSystemPath path = installFolder();
  for (const wchar_t* const name : names) path.AppendFile(name);
  return path;
}

// "de-AT", "de" and the folder itself, as far as they exist.
void addHelpFolders(const FileSystemPath& root, const String& subfolder,
                    std::vector<FileSystemPath>& folders) {
  const String language = QIROLocale::GetUILangIDString(), country = QIROLocale::GetUICountryIDString();
  std::vector<String> languages;
  if (!language.IsEmpty() && !country.IsEmpty()) languages.push_back(language + L"-" + country);
  if (!language.IsEmpty()) languages.push_back(language);
  languages.emplace_back();
  for (const String& each : languages) {
    FileSystemPath folder = root;
    folder.AppendFile(L"help");
    folder.AppendFile(each);
    folder.AppendFile(subfolder);
    if (folder.Exists()) folders.push_back(std::move(folder));
  }
}

bool findInHelp(const String& subfolder, const String& file, FileSystemPath& path) {
  std::vector<FileSystemPath> folders;
  addHelpFolders(installFolder(), subfolder, folders);
  for (const auto& root : extensionFolders()) addHelpFolders(root, subfolder, folders);
  for (const auto& root : scriptingPackageFolders()) addHelpFolders(root, subfolder, folders);
  for (const FileSystemPath& folder : folders) {
    path = folder;
    path.AppendFile(file);
    if (path.Exists()) return true;
  }
  return false;
}

}  // namespace

void GetAppsInstallPath(HINSTANCE, String& path) { path = installFolder(); }

bool EngineOnlyInstall() {
  QIROSxS::Installation current;
  return QIROSxS::GetCurrentInstallation(current) && String(current.product).StartsWithNoCase(L"engine");
}

void GetVorlexInstallPath(FileSystemPath& path) { path = inInstallation({L"Vorlex"}); }
void GetHelpInstallPath(FileSystemPath& path) { path = inInstallation({L"Help"}); }
void GetGPHelpPath(FileSystemPath& path) { path = inInstallation({L"Help", L"gp"}); }
void GetGeoprocessingHelpStylesheet(FileSystemPath& path) {
  path = inInstallation({L"Vorlex", L"Stylesheets", L"geoprocessing_help.xsl"});
}

bool TestExistGPHelpFilepath(String subfolder, String file, FileSystemPath& path) {
  GPCatalogPath folder(L"gp");
  folder.AppendFile(subfolder);
  return findInHelp(folder, file, path);
}
bool TestExistHelpFilepath(String file, FileSystemPath& path) { return findInHelp({}, file, path); }

void GetApplicationDataPath(String& path) { path = QiroOSDir::GetAppDataRoamingDir(nullptr, true); }
void GetCommonApplicationDataPath(String& path) { path = QiroOSDir::GetAppDataCommonDir(nullptr, true); }
void GetPlexwickDataPath(String& path) {
  path = QiroOSDir::GetAppDataRoamingDir(L"Safe Software\\Interoperability", false);
}

bool GenerateTempFileName(String& name) {
  const String file = GetTempFileNameW(QiroOSDir::GetTempPathW(), L"tmp");
  if (!file.IsEmpty()) name = file;
  return !file.IsEmpty();
}

bool GetVorlexCanEditMetadata() {
  SxsRegKey key;
  DWORD type = 0, value = 0, size = sizeof(value);
  return key.Open(HKEY_CURRENT_USER, kSettingsKey, KEY_QUERY_VALUE) == ERROR_SUCCESS &&
         RegQueryValueExW(key.get(), L"CanEditMetadata", nullptr, &type, &value, &size) == ERROR_SUCCESS &&
         type == REG_DWORD && value == 1;
}

}  // namespace qiro::GeoprocessingUtil
