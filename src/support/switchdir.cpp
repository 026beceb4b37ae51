/*
 * Switches the current directory of the process and keeps the former one in saved_, where empty
 * means nothing to undo.
 */
#include "qiro/support/switchdir.h"

#include <utility>

#include "platform/os/files.h"
#include "platform/os/process.h"

namespace qiro {

bool GPSwitchDir::ChangeDir(const String& folder) {
  // Only one level is kept: after A to B to C, saved_ is A, not B.
  if (!saved_.IsEmpty()) ChangeBack();
  if (folder.IsEmpty()) return false;
  const String before(currentDirectory());
  if (!setCurrentDirectory(folder.view())) return false;
  saved_ = before;
  OutputDebugStringW(formatText(L"CWD ChangeDir to %s\n", folder));
  return true;
}

bool GPSwitchDir::ChangeBack() {
  const String before = std::exchange(saved_, String());
  if (before.IsEmpty()) return false;
  OutputDebugStringW(formatText(L"CWD ChangeBack to %s\n", before));
  return setCurrentDirectory(before.view());
}

}  // namespace qiro
