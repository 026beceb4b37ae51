#include "platform/os/folders.h"

#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>

#include "platform/os/files.h"

namespace qiro {
namespace {

// An environment variable that names an absolute path; others count as not set.
std::wstring folderSetting(const char* name) {
  const char* const value = std::getenv(name);
  return value && *value == '/' ? fromUtf8(value) : std::wstring();
}

std::wstring homeFolder() {
  if (std::wstring home = folderSetting("HOME"); !home.empty()) return home;
  const passwd* const user = ::getpwuid(::getuid());
  return user && user->pw_dir ? fromUtf8(user->pw_dir) : temporaryFolder();
}

std::wstring dataFolder(const char* setting, const wchar_t* belowHome, const wchar_t* moved) {
  if (const std::wstring all = folderSetting("QIRO_CONFIG_HOME"); !all.empty()) return all + moved;
  if (std::wstring folder = folderSetting(setting); !folder.empty()) return folder;
  return homeFolder() + belowHome;
}

std::wstring withSubPath(std::wstring folder, const wchar_t* subPath, bool create) {
  std::wstring below = subPath ? subPath : L"";
  std::replace(below.begin(), below.end(), L'\\', L'/');
  below.erase(0, std::min(below.find_first_not_of(L'/'), below.size()));
  if (!below.empty()) folder += L'/' + below;
  if (create) CreateDirectories(folder.substr(0, folder.rfind(L'/')));
  return folder;
}

}  // namespace

std::wstring configurationFolder(bool machine) {
  if (const std::wstring all = folderSetting("QIRO_CONFIG_HOME"); !all.empty()) return all;
  if (machine) return L"/etc/xdg/qiro";
  const std::wstring folder = folderSetting("XDG_CONFIG_HOME");
  return (folder.empty() ? homeFolder() + L"/.config" : folder) + L"/qiro";
}

namespace {

// Others may have taken the name: the folder counts when it is the user's and closed to all others.
bool isPrivate(const std::string& folder) {
  struct stat status;
  return ::lstat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == ::geteuid() &&
         ((status.st_mode & 077) == 0 || ::chmod(folder.c_str(), 0700) == 0);
}

}  // namespace

std::wstring privateTemporaryFolder() {
  const std::string name = toUtf8(temporaryFolder()) + "/qiro-" + std::to_string(::geteuid());
  if (::mkdir(name.c_str(), 0700) == 0 || isPrivate(name)) return fromUtf8(name);
  static const std::string other = [&] {
    std::string made = name + "-XXXXXX";
    return ::mkdtemp(made.data()) ? made : std::string();
  }();
  return fromUtf8(other);
}

std::wstring QiroOSDir::GetAppDataRoamingDir(const wchar_t* subPath, bool create) {
  return withSubPath(dataFolder("XDG_DATA_HOME", L"/.local/share", L"/data"), subPath, create);
}

std::wstring QiroOSDir::GetAppDataLocalDir(const wchar_t* subPath, bool create) {
  return withSubPath(dataFolder("XDG_CACHE_HOME", L"/.cache", L"/local"), subPath, create);
}

std::wstring QiroOSDir::GetAppDataCommonDir(const wchar_t* subPath, bool create) {
  const std::wstring all = folderSetting("QIRO_CONFIG_HOME");
  return withSubPath(all.empty() ? L"/var/lib" : all + L"/common", subPath, create);
}

std::wstring QiroOSDir::GetTempPathW() { return temporaryFolder(); }

}  // namespace qiro
