/*
 * Tells whether a toolbox of the installation can be used, by whether the program behind it is
 * there. A text file among the system toolboxes pairs programs with toolboxes, and one more
 * toolbox depends on a registry entry instead. The names of the missing ones are gathered on the
 * first question and kept for the life of the process; later questions only search them.
 */
#include "src/utilities/missingtoolboxes.h"

#include <algorithm>
#include <sstream>

#include "platform/datafiles/catalogpath.h"
#include "platform/os/files.h"
#include "platform/os/registry.h"
#include "platform/text/told.h"
#include "qiro/utilities/installation.h"
#include "qiro/utilities/toolboxfolders.h"

namespace qiro {
namespace {

constexpr const wchar_t* kWorkstationKeys[] = {L"Software\\QIRO\\Marnet\\Workstation\\8.0",
                                               L"Software\\Wow6432Node\\QIRO\\Marnet\\Workstation\\8.0"};
constexpr const wchar_t* kWorkstationToolbox = L"Coverage Tools.tbx";

// By the first of the keys that is there.
bool isWorkstationInstalled() {
  for (const wchar_t* const name : kWorkstationKeys) {
    HKEY key = nullptr;
    if (QIRONoSxS::QIRO_RegOpenKeyW(HKEY_LOCAL_MACHINE, name, KEY_QUERY_VALUE, &key) != ERROR_SUCCESS)
      continue;
    const std::wstring folder = readRegText(key, L"InstallDir");
    RegCloseKey(key);
    // The first key that opens decides, even with an empty InstallDir or a folder that is gone;
    // the second is then not tried.
    return !folder.empty() && FileExists(folder);
  }
  return false;
}

}  // namespace

std::vector<String> missingToolboxes(const FileSystemPath& list, const String& installation) {
  std::string bytes;
  if (!readFile(list.view(), bytes)) return {};
  std::vector<String> missing;
  std::istringstream lines(bytes);
  String previous;
  for (std::string word, rest; lines >> word && std::getline(lines, rest);) {
    const String program(fromUtf8(word));
    // The previous program starts out empty and a word that was read is not, so the first line
    // cannot end the list.
    if (program.CompareNoCase(previous) == 0) break;
    previous = program;
    String toolbox(fromUtf8(rest));
    toolbox.Trim();
    FileSystemPath file(installation);
    file.AppendFile(L"bin");
    file.AppendFile(program);
    if (!file.Exists()) missing.push_back(toolbox);
  }
  if (!isWorkstationInstalled()) missing.emplace_back(kWorkstationToolbox);
  return missing;
}

namespace GeoprocessingUtil {

bool InstalledToolbox(const wchar_t* toolbox) {
  // Programs that arrive later count only after a restart.
  static const std::vector<String> missing = [] {
    FileSystemPath list;
    String installation;
    GetSystemToolboxesPath(list);
    list.AppendFile(L"programs.txt");
    GetAppsInstallPath(nullptr, installation);
    return missingToolboxes(list, installation);
  }();
  return std::find(missing.begin(), missing.end(), GPCatalogPath(toolbox).GetFile()) == missing.end();
}

bool InstalledToolbox(IGPToolbox* toolbox) {
  return toolbox && InstalledToolbox(told(toolbox, &IGPToolbox::get_PathName));
}

}  // namespace GeoprocessingUtil
}  // namespace qiro
