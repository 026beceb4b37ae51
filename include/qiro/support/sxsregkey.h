// SxsRegKey: a key of the user's registry. Installations that stand side by side keep their settings
// apart: below "Software\QIRO" the name of the current installation is put into the path.
//
//   SxsRegKey key;
//   if (key.Open(HKEY_CURRENT_USER, L"Software\\QIRO\\Vorlex\\Settings", KEY_READ) == 0)
//     folder = key.ReadText(L"My Toolboxes Folder");
#pragma once

#include "platform/os/registry.h"
#include "platform/text/string.h"

namespace qiro {

// Puts the installation's name behind "Software\QIRO" at the front of a path. False, and the path
// as it is, for other paths, for one that has the name already, and when no installation has one.
bool SxsMapKeyPath(const wchar_t* subkey, String& result);

class SxsRegKey {
 public:
  SxsRegKey() = default;
  ~SxsRegKey() { Close(); }
  SxsRegKey(const SxsRegKey&) = delete;
  SxsRegKey& operator=(const SxsRegKey&) = delete;

  // Opens an existing key of the user, whatever `parent` is. Answers the registry's error, 0 on
  // success; a failure keeps the key that was open.
  std::int32_t Open(HKEY parent, const wchar_t* subkey, DWORD access);
  std::int32_t Close();

  // `bytes` is the buffer's size, and then the text's, each with its terminating zero. A failure
  // empties the buffer; a value that is no text answers ERROR_INVALID_DATA.
  std::int32_t ReadText(wchar_t* text, DWORD* bytes, const wchar_t* name) const;
  String ReadText(const wchar_t* name) const;  // empty when there is none
  // Throws E_FAIL for a null text.
  std::int32_t WriteText(const wchar_t* text, const wchar_t* name);

  HKEY get() const { return key_; }
  DWORD GetView() const { return view_; }

 private:
  HKEY key_ = nullptr;
  DWORD view_ = 0;  // KEY_VIEW_BITS of the access it was opened with
};

}  // namespace qiro
