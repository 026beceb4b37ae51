#include "qiro/utilities/toolboxfolders.h"

#include "platform/os/files.h"
#include "platform/os/folders.h"
#include "platform/text/bstring.h"
#include "qiro/support/enumbstr.h"
#include "qiro/support/library.h"
#include "qiro/support/sxsregkey.h"
#include "qiro/utilities/installation.h"
#include "src/utilities/installedadditions.h"

namespace qiro::GeoprocessingUtil {
namespace {

// "Software\QIRO\Vorlex\Settings" and its value "My Toolboxes Folder".
String settingsKey() { return String(206, resourceModule()); }
String myToolboxes() { return String(207, resourceModule()); }

void makeSettingsKey() {
  String path;
  HKEY key = nullptr;
  SxsMapKeyPath(settingsKey(), path);
  if (RegCreateKeyW(HKEY_CURRENT_USER, path, &key) == ERROR_SUCCESS) RegCloseKey(key);
}

}  // namespace

void GetSystemToolboxesPath(FileSystemPath& path) {
  GetVorlexInstallPath(path);
  path.AppendFile(L"Toolboxes");
}

void GetSystemToolboxesPaths(StringArray& paths) {
  FileSystemPath own;
  GetSystemToolboxesPath(own);
  paths.RemoveAll();
  paths.Add(own);
  const auto addExisting = [&](FileSystemPath folder, const wchar_t* toolboxes) {
    folder.AppendFile(toolboxes);
    if (folder.Exists()) paths.Add(folder);
  };
  for (const auto& folder : extensionFolders()) addExisting(folder, L"Vorlex/Toolboxes");
  for (const auto& folder : scriptingPackageFolders()) addExisting(folder, L"toolboxes");
}

void GetDefaultMyToolboxesPath(String& path) {
  path = QiroOSDir::GetAppDataRoamingDir(L"\\QIRO\\Vorlex\\My Toolboxes", true);
}

void GetMyToolboxesPathFromRegistry(String& path) {
  SxsRegKey key;
  path.Empty();
  if (key.Open(HKEY_CURRENT_USER, settingsKey(), KEY_READ) == ERROR_SUCCESS)
    path = key.ReadText(myToolboxes());
}

// The first choice makes the key.
void SetMyToolboxesPathRegistryKey(String& path) {
  if (!path.IsEmpty()) makeSettingsKey();
  SxsRegKey key;
  if (key.Open(HKEY_CURRENT_USER, settingsKey(), KEY_READ | KEY_WRITE) != ERROR_SUCCESS) return;
  if (path.IsEmpty())
    RegDeleteValueW(key.get(), myToolboxes());
  else
    key.WriteText(path, myToolboxes());
}

bool GenerateMyToolboxesPath(FileSystemPath& path) {
  GetMyToolboxesPathFromRegistry(path);
  if (!path.IsEmpty() && path.Exists()) return true;
  GetDefaultMyToolboxesPath(path);
  return path.Exists() || CreateDirectoryW(path.view());
}

void StringArrayToEnumBSTR(StringArray& texts, IEnumBSTR** enumerator) {
  if (!enumerator) return;
  const std::vector<BString> owned(texts.begin(), texts.end());
  BaseArray<BSTR> list;
  for (const BString& text : owned) list.Add(text.get());
  ComPtr<IEnumBSTR>::attach(new EnumBSTR(list)).copyTo(enumerator);
}

void EnumBSTRToStringArray(IEnumBSTR* enumerator, StringArray& texts) {
  texts.RemoveAll();
  if (!enumerator) return;
  enumerator->Reset();
  for (BString text; enumerator->Next(text.out()) == S_OK;) texts.Add(text.c_str());
}

}  // namespace qiro::GeoprocessingUtil
