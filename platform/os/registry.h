// The registry of settings: keys are paths like "Software\QIRO\Vorlex", each holds named values.
// One tree belongs to the user, one to the machine. Names match without regard to letter case.
//
//   HKEY key = nullptr;
//   if (RegOpenKeyExW(HKEY_CURRENT_USER, L"Software\\QIRO\\Vorlex", 0, KEY_READ, &key) == 0) …
//   RegCloseKey(key);
//   GetRegInt(L"Software\\QIRO\\ZRM", L"JobCount", 1);      // of the machine
//
// The trees are text files that may be edited by hand: ~/.config/qiro/user.settings and
// /etc/xdg/qiro/machine.settings; the environment variable QIRO_CONFIG_HOME puts both in a folder of
// its own. Values are read anew at every use and changed under a lock, so processes share them.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/base/hresult.h"

namespace qiro {

struct RegistryKey;
using HKEY = const RegistryKey*;
extern const RegistryKey kCurrentUserKey, kLocalMachineKey;
inline constexpr HKEY HKEY_CURRENT_USER = &kCurrentUserKey;
inline constexpr HKEY HKEY_LOCAL_MACHINE = &kLocalMachineKey;

// Rights that a key is opened with. The two view bits are kept by callers and have no effect.
enum : DWORD {
  KEY_QUERY_VALUE = 0x1,
  KEY_SET_VALUE = 0x2,
  KEY_READ = 0x20019,
  KEY_WRITE = 0x20006,
  KEY_VIEW_BITS = 0x300,
};

enum : DWORD { REG_SZ = 1, REG_DWORD = 4 };

// The answers of the functions below.
enum : std::int32_t {
  ERROR_SUCCESS = 0,
  ERROR_FILE_NOT_FOUND = 2,
  ERROR_ACCESS_DENIED = 5,
  ERROR_INVALID_HANDLE = 6,
  ERROR_INVALID_DATA = 13,
  ERROR_INVALID_PARAMETER = 87,
  ERROR_MORE_DATA = 234,
};

// Opens an existing key. A failure leaves `*key` as it was.
std::int32_t RegOpenKeyExW(HKEY parent, const wchar_t* subkey, DWORD options, DWORD access, HKEY* key);
// Opens a key for reading and writing, made with its parents when it is missing.
std::int32_t RegCreateKeyW(HKEY parent, const wchar_t* subkey, HKEY* key);
std::int32_t RegCloseKey(HKEY key);

// A null or empty name is the key's default value. Sizes are in bytes; a text's includes its
// terminating zero. Without a buffer only type and size are answered; ERROR_MORE_DATA and the
// size needed for a buffer that is too small.
std::int32_t RegQueryValueExW(HKEY key, const wchar_t* name, DWORD* reserved, DWORD* type, void* data,
                              DWORD* size);
// REG_SZ (wide characters) and REG_DWORD (4 bytes); ERROR_INVALID_PARAMETER for other types.
std::int32_t RegSetValueExW(HKEY key, const wchar_t* name, DWORD reserved, DWORD type, const void* data,
                            DWORD size);
std::int32_t RegDeleteValueW(HKEY key, const wchar_t* name);

std::vector<std::wstring> subkeysOf(HKEY key);

// A value of a key of the machine; the default when it is missing or of the other type.
std::int32_t GetRegInt(const wchar_t* key, const wchar_t* name, std::int32_t otherwise);
std::wstring GetRegString(const wchar_t* key, const wchar_t* name, const wchar_t* otherwise);
// The same for a key that is open.
std::wstring readRegText(HKEY key, const wchar_t* name, const wchar_t* otherwise = L"");

class QIRONoSxS {
 public:
  // Opens a key by the path as it stands, whatever installation is current.
  static std::int32_t QIRO_RegOpenKeyW(HKEY root, const wchar_t* path, DWORD access, HKEY* key) {
    return RegOpenKeyExW(root, path, 0, access, key);
  }
};

}  // namespace qiro
