// The folders that programs keep their settings and data in, by the usual places of the system.
// The environment variable QIRO_CONFIG_HOME moves all of them below one folder.
#pragma once

#include <string>

namespace qiro {

// Settings of this system: ~/.config/qiro for the user, /etc/xdg/qiro for the machine.
std::wstring configurationFolder(bool machine);

// A temporary folder of the user's own, which nobody else can read or put anything into. It stays for the
// next program. Empty when there can be none.
std::wstring privateTemporaryFolder();

// Folders for data. A sub-path is appended; with `create` the folder that holds the result is made
// when it is missing.
class QiroOSDir {
 public:
  static std::wstring GetAppDataRoamingDir(const wchar_t* subPath = nullptr, bool create = false);
  static std::wstring GetAppDataLocalDir(const wchar_t* subPath = nullptr, bool create = false);
  static std::wstring GetAppDataCommonDir(const wchar_t* subPath = nullptr, bool create = false);
  static std::wstring GetTempPathW();
};

}  // namespace qiro
