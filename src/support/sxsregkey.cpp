/*
 * Wraps a registry key and leads paths under the maker's key to a branch for the current
 * installation. SxsMapKeyPath puts the installation's name behind that key, and Open opens the
 * outcome, mapped or not, under HKEY_CURRENT_USER. Reads and writes use the handle in key_, which
 * lasts until Close or the next successful Open.
 */
#include "qiro/support/sxsregkey.h"

#include <cwchar>
#include <utility>

#include "platform/os/installation.h"

namespace qiro {
namespace {

constexpr std::wstring_view kMakersKey = L"SOFTWARE\\QIRO";

// Whether a path is a key or lies below it.
bool isAtOrBelow(std::wstring_view path, std::wstring_view key) {
  // The separator matters: SOFTWARE\QIROX begins like the key but does not lie below it.
  return equalNoCase(path.substr(0, key.size()), key) &&
         (path.size() == key.size() || path[key.size()] == L'\\');
}

}  // namespace

bool SxsMapKeyPath(const wchar_t* subkey, String& result) {
  // Set first, so that the caller has a usable path even when the answer is false.
  result = subkey;
  if (!subkey) return false;
  const std::wstring_view path = subkey;
  const std::size_t start = path.starts_with(L'\\') ? 1 : 0;
  if (!isAtOrBelow(path.substr(start), kMakersKey)) return false;
  QIROSxS::Installation current;
  QIROSxS::GetCurrentInstallation(current);
  const std::wstring name = current.product + current.release;
  const std::size_t end = start + kMakersKey.size();
  // A path that already has the name is left alone. The limit keeps substr in range when the path
  // ends with the maker's key: for SOFTWARE\QIRO, end + 1 is 14 but the size 13.
  if (name.empty() || isAtOrBelow(path.substr(std::min(end + 1, path.size())), name)) return false;
  // With the name N, \SOFTWARE\QIRO\Tools becomes \SOFTWARE\QIRO\N\Tools.
  result = std::wstring(path.substr(0, end)) + L"\\" + name + std::wstring(path.substr(end));
  return true;
}

std::int32_t SxsRegKey::Open(HKEY, const wchar_t* subkey, DWORD access) {
  String path;
  SxsMapKeyPath(subkey, path);
  HKEY opened = nullptr;
  if (const std::int32_t error = RegOpenKeyExW(HKEY_CURRENT_USER, path, 0, access, &opened)) return error;
  // The old key is closed only now, so a failed Open leaves it in use. Close also clears view_,
  // which is why that is set afterwards.
  const std::int32_t closed = Close();
  key_ = opened;
  view_ = access & KEY_VIEW_BITS;
  return closed;
}

std::int32_t SxsRegKey::Close() {
  view_ = 0;
  const HKEY key = std::exchange(key_, nullptr);
  return key ? RegCloseKey(key) : ERROR_SUCCESS;
}

std::int32_t SxsRegKey::ReadText(wchar_t* text, DWORD* bytes, const wchar_t* name) const {
  // Noted beforehand, because the query overwrites *bytes.
  const DWORD room = text && bytes ? *bytes : 0;
  DWORD type = 0;
  std::int32_t error = RegQueryValueExW(key_, name, nullptr, &type, text, bytes);
  if (!error && type != REG_SZ) error = ERROR_INVALID_DATA;
  if (error && room >= sizeof(wchar_t)) *text = L'\0';
  return error;
}

String SxsRegKey::ReadText(const wchar_t* name) const { return readRegText(key_, name); }

std::int32_t SxsRegKey::WriteText(const wchar_t* text, const wchar_t* name) {
  if (!text) throw E_FAIL;
  // The size is in bytes and includes the terminating null.
  return RegSetValueExW(key_, name, 0, REG_SZ, text,
                        static_cast<DWORD>((std::wcslen(text) + 1) * sizeof(wchar_t)));
}

}  // namespace qiro
