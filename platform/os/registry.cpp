#include "platform/os/registry.h"

#include <fcntl.h>

#include <cerrno>
#include <cstring>
#include <functional>

#include "platform/os/files.h"
#include "platform/os/folders.h"
#include "platform/os/lockedfile.h"
#include "platform/os/settingsfile.h"

namespace qiro {

struct RegistryKey {
  bool machine = false;
  bool writable = true;
  std::wstring path;  // empty for the tree itself
};

const RegistryKey kCurrentUserKey{false, true, {}};
const RegistryKey kLocalMachineKey{true, true, {}};

namespace {

bool isTree(HKEY key) { return key == HKEY_CURRENT_USER || key == HKEY_LOCAL_MACHINE; }

std::wstring fileOf(const RegistryKey& key) {
  return configurationFolder(key.machine) + (key.machine ? L"/machine.settings" : L"/user.settings");
}

std::int32_t codeOfLastError() {
  return lastError() == ENOENT || lastError() == ENOTDIR ? ERROR_FILE_NOT_FOUND : ERROR_ACCESS_DENIED;
}

// A tree without a file is empty.
std::int32_t readTree(const RegistryKey& key, SettingsFile& tree) {
  std::string bytes;
  if (!readFile(fileOf(key), bytes)) {
    const std::int32_t error = codeOfLastError();
    return error == ERROR_FILE_NOT_FOUND ? ERROR_SUCCESS : error;
  }
  tree.parse(bytes);
  return ERROR_SUCCESS;
}

// Keeps other processes and threads from changing a tree.
class TreeLock {
 public:
  explicit TreeLock(const RegistryKey& key)
      : file_(::open(toUtf8(fileOf(key) + L".lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666)) {
    while (file_ && ::flock(file_.get(), LOCK_EX) != 0 && errno == EINTR) {
    }
  }
  bool held() const { return static_cast<bool>(file_); }

 private:
  const LockedFile file_;
};

// Reads the tree, lets `change` work on it, and writes it when that answers success.
std::int32_t changeTree(const RegistryKey& key, const std::function<std::int32_t(SettingsFile&)>& change) {
  if (!key.writable || !CreateDirectories(configurationFolder(key.machine))) return ERROR_ACCESS_DENIED;
  const TreeLock lock(key);
  if (!lock.held()) return ERROR_ACCESS_DENIED;
  SettingsFile tree;
  if (const std::int32_t error = readTree(key, tree)) return error;
  if (const std::int32_t error = change(tree)) return error;
  return writeFileWhole(fileOf(key), tree.text()) ? ERROR_SUCCESS : ERROR_ACCESS_DENIED;
}

RegistryKey keyBelow(const RegistryKey& parent, const wchar_t* subkey, bool writable) {
  std::wstring name = subkey ? subkey : L"";
  while (name.starts_with(L'\\')) name.erase(0, 1);
  while (name.ends_with(L'\\')) name.pop_back();
  const bool joined = !parent.path.empty() && !name.empty();
  return {parent.machine, writable, parent.path + (joined ? L"\\" : L"") + name};
}

std::int32_t answer(const void* value, DWORD bytes, void* data, DWORD* size) {
  if (!size) return data ? ERROR_INVALID_PARAMETER : ERROR_SUCCESS;
  const DWORD room = *size;
  *size = bytes;
  if (!data) return ERROR_SUCCESS;
  if (room < bytes) return ERROR_MORE_DATA;
  std::memcpy(data, value, bytes);
  return ERROR_SUCCESS;
}

// The value of a key of the machine, when it is of type T.
template <class T>
T machineValue(const wchar_t* key, const wchar_t* name, T otherwise) {
  SettingsFile tree;
  if (readTree(kLocalMachineKey, tree) != ERROR_SUCCESS) return otherwise;
  const SettingsValue* const value =
      tree.find(keyBelow(kLocalMachineKey, key, false).path, name ? name : L"");
  const T* const typed = value ? std::get_if<T>(value) : nullptr;
  return typed ? *typed : otherwise;
}

}  // namespace

std::int32_t RegOpenKeyExW(HKEY parent, const wchar_t* subkey, DWORD, DWORD access, HKEY* key) {
  if (!parent) return ERROR_INVALID_HANDLE;
  if (!key) return ERROR_INVALID_PARAMETER;
  const RegistryKey wanted = keyBelow(*parent, subkey, (access & KEY_SET_VALUE) != 0);
  SettingsFile tree;
  if (const std::int32_t error = readTree(wanted, tree)) return error;
  if (!wanted.path.empty() && !tree.hasKey(wanted.path)) return ERROR_FILE_NOT_FOUND;
  *key = new RegistryKey(wanted);
  return ERROR_SUCCESS;
}

std::int32_t RegCreateKeyW(HKEY parent, const wchar_t* subkey, HKEY* key) {
  if (!parent) return ERROR_INVALID_HANDLE;
  const RegistryKey wanted = keyBelow(*parent, subkey, true);
  if (!key || wanted.path.empty() || wanted.path.find_first_of(L"\r\n") != std::wstring::npos)
    return ERROR_INVALID_PARAMETER;
  const std::int32_t error = changeTree(wanted, [&](SettingsFile& tree) {
    tree.addKey(wanted.path);
    return ERROR_SUCCESS;
  });
  if (!error) *key = new RegistryKey(wanted);
  return error;
}

std::int32_t RegCloseKey(HKEY key) {
  if (!key) return ERROR_INVALID_HANDLE;
  if (!isTree(key)) delete key;
  return ERROR_SUCCESS;
}

std::int32_t RegQueryValueExW(HKEY key, const wchar_t* name, DWORD*, DWORD* type, void* data, DWORD* size) {
  if (!key) return ERROR_INVALID_HANDLE;
  SettingsFile tree;
  if (const std::int32_t error = readTree(*key, tree)) return error;
  const SettingsValue* const value = tree.find(key->path, name ? name : L"");
  if (!value) return ERROR_FILE_NOT_FOUND;
  const auto* const text = std::get_if<std::wstring>(value);
  if (type) *type = text ? REG_SZ : REG_DWORD;
  if (text)
    return answer(text->c_str(), static_cast<DWORD>((text->size() + 1) * sizeof(wchar_t)), data, size);
  return answer(&std::get<std::uint32_t>(*value), sizeof(std::uint32_t), data, size);
}

std::int32_t RegSetValueExW(HKEY key, const wchar_t* name, DWORD, DWORD type, const void* data, DWORD size) {
  if (!key) return ERROR_INVALID_HANDLE;
  SettingsValue value;
  if (type == REG_DWORD && data && size == sizeof(std::uint32_t)) {
    std::uint32_t number = 0;
    std::memcpy(&number, data, sizeof number);
    value = number;
  } else if (type == REG_SZ && (data || size == 0) && size % sizeof(wchar_t) == 0) {
    std::wstring text(size / sizeof(wchar_t), L'\0');
    if (size) std::memcpy(text.data(), data, size);
    value = text.substr(0, text.find(L'\0'));
  } else {
    return ERROR_INVALID_PARAMETER;
  }
  return changeTree(*key, [&](SettingsFile& tree) {
    tree.set(key->path, name ? name : L"", value);
    return ERROR_SUCCESS;
  });
}

std::int32_t RegDeleteValueW(HKEY key, const wchar_t* name) {
  if (!key) return ERROR_INVALID_HANDLE;
  return changeTree(*key, [&](SettingsFile& tree) {
    return tree.remove(key->path, name ? name : L"") ? ERROR_SUCCESS : ERROR_FILE_NOT_FOUND;
  });
}

std::vector<std::wstring> subkeysOf(HKEY key) {
  SettingsFile tree;
  return key && readTree(*key, tree) == ERROR_SUCCESS ? tree.subkeys(key->path) : std::vector<std::wstring>();
}

std::int32_t GetRegInt(const wchar_t* key, const wchar_t* name, std::int32_t otherwise) {
  return static_cast<std::int32_t>(machineValue(key, name, static_cast<std::uint32_t>(otherwise)));
}

std::wstring GetRegString(const wchar_t* key, const wchar_t* name, const wchar_t* otherwise) {
  return machineValue<std::wstring>(key, name, otherwise ? otherwise : L"");
}

std::wstring readRegText(HKEY key, const wchar_t* name, const wchar_t* otherwise) {
  DWORD type = 0, size = 0;
  if (RegQueryValueExW(key, name, nullptr, &type, nullptr, &size) != ERROR_SUCCESS || type != REG_SZ)
    return otherwise;
  std::wstring text(size / sizeof(wchar_t), L'\0');
  // Another process may have changed the value in between.
  if (RegQueryValueExW(key, name, nullptr, &type, text.data(), &size) != ERROR_SUCCESS || type != REG_SZ)
    return otherwise;
  return text.c_str();
}

}  // namespace qiro
