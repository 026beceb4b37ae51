// What is installed: the recorded installations, and the one that this library belongs to.
#include "platform/os/installation.h"

#include "platform/com/createinstance.h"
#include "platform/com/propertyset.h"
#include "platform/os/files.h"
#include "platform/os/registry.h"
#include "platform/text/stringarray.h"
#include "qiro/scripting/gpscriptbase.h"
#include "qiro/support/library.h"

namespace qiro {
namespace {

constexpr std::wstring_view kVersion = L"10.5.0.6491";  // the last number is the build
constexpr const wchar_t* kNotKnown = L"N/A";
constexpr const wchar_t* kMakersKey = L"Software\\qiro";

// Without a record the library itself says where it is and since when.
struct Installed {
  QIROSxS::Installation record;
  bool recorded = QIROSxS::GetCurrentInstallation(record);
  String date = kNotKnown, time = kNotKnown;

  Installed() {
    if (recorded) return;
    const auto file = toSystemPath(modulePath(libraryModule()));
    record = {L"Qiro", L"", fromUtf8(file.parent_path().string())};
    std::error_code error;
    const auto written = std::filesystem::last_write_time(file, error);
    if (error) return;
    const auto stamp = std::chrono::system_clock::to_time_t(std::chrono::file_clock::to_sys(written));
    std::tm local{};
    localtime_r(&stamp, &local);
    date = String::formatted(L"%d/%d/%d", local.tm_mon + 1, local.tm_mday, local.tm_year + 1900);
    time = String::formatted(L"%02d:%02d:%02d", local.tm_hour, local.tm_min, local.tm_sec);
  }
};

// The values of the installer, of the machine or else of the user. What is missing or too long is not known.
class InstallerValues {
 public:
  InstallerValues() {
    String path;
    if (GpScriptBase::GetInstallationKeyPath(path) &&
        RegOpenKeyExW(HKEY_LOCAL_MACHINE, path, 0, KEY_QUERY_VALUE, &key_) != ERROR_SUCCESS)
      RegOpenKeyExW(HKEY_CURRENT_USER, path, 0, KEY_QUERY_VALUE, &key_);
  }
  ~InstallerValues() {
    if (key_) RegCloseKey(key_);
  }
  InstallerValues(const InstallerValues&) = delete;
  InstallerValues& operator=(const InstallerValues&) = delete;

  String operator()(const wchar_t* name, DWORD characters, const String& missing = kNotKnown) const {
    std::wstring text(characters, L'\0');
    DWORD type = 0, bytes = characters * static_cast<DWORD>(sizeof(wchar_t));
    const bool read = key_ &&
                      RegQueryValueExW(key_, name, nullptr, &type, text.data(), &bytes) == ERROR_SUCCESS &&
                      type == REG_SZ;
    return read ? String(text.c_str()) : missing;
  }

 private:
  HKEY key_ = nullptr;
};

}  // namespace

bool GpScriptBase::GetInstallationKeyPath(String& path) {
  QIROSxS::Installation current;
  const bool found = QIROSxS::GetCurrentInstallation(current);
  path = kMakersKey;
  if (found) path += L"\\" + String(current.product + current.release);
  return found;
}

HRESULT GpScriptBase::GetInstallInfo(const wchar_t*, IPropertySet** info) {
  if (!info) return E_POINTER;
  *info = nullptr;
  const auto properties = create<IPropertySet>(CLSID_PropertySet);
  if (!properties) return E_FAIL;
  const Installed installed;
  const InstallerValues text;
  const bool desktop = String(installed.record.product).CompareNoCase(L"desktop") == 0;
  const std::size_t build = kVersion.rfind(L'.');
  std::wstring_view version = kVersion.substr(0, build);
  if (version.ends_with(L".0") && version.find(L'.') != version.rfind(L'.')) version.remove_suffix(2);

  const std::pair<const wchar_t*, String> values[] = {
      {L"InstallDir", installed.record.folder},
      {L"Installer", text(L"Installer", 320)},
      {L"ProductName", installed.record.product},
      {L"Version", String(version)},
      {L"SourceDir", text(desktop ? L"ImageLocation" : L"SourceDir", 1024)},
      {L"InstallType", text(L"InstallType", 128)},
      {L"BuildNumber", String(kVersion.substr(build + 1))},
      {L"InstallDate", text(L"InstallDate", 128, installed.date)},
      {L"InstallTime", text(L"InstallTime", 128, installed.time)},
      {L"SPNumber", text(L"SPNumber", 128)},
      {L"SPBuild", text(L"SPBuild", 128)}};
  for (const auto& [name, value] : values) RETURN_IF_FAILED(properties->SetProperty(name, Variant(value)));
  return properties.copyTo(info);
}

HRESULT GpScriptBase::GetInstallations(IStringArray** products) {
  std::vector<QIROSxS::Installation> installations;
  StringArray names;
  QIROSxS::GetInstallations(installations);
  if (installations.empty()) installations.push_back(Installed().record);
  for (const auto& each : installations) {
    String name(each.product);
    name.MakeLower();
    names.Add(name);
  }
  return names.copyTo(products);
}

}  // namespace qiro
