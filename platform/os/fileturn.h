// A turn at a file that is read, changed and written anew as a whole: whoever else wants to change it, here
// or in another process, waits until this one is done.
//
//   const FileTurn turn(path);
//   readFile(path, bytes); … writeFileWhole(path, bytes);
//
// Readers need no turn. But whoever may read a file can lock it: the wait ends with the running tool, and after
// a while with a failure that names the file.
#pragma once

#include <chrono>
#include <filesystem>
#include <string_view>

#include "platform/os/lockedfile.h"

namespace qiro {

class FileTurn {
 public:
  // There is nothing to wait for when the file does not exist.
  explicit FileTurn(std::wstring_view path, std::chrono::milliseconds patience = std::chrono::minutes(1));

 private:
  LockedFile file_;
};

// Makes an empty file; false, with the reason in lastError(), when somebody has made it before.
bool makeNewFile(std::wstring_view path);
// The same for a name that is new in any letter case: its folder is not searched for it.
bool makeUniqueFile(const std::filesystem::path& path);

}  // namespace qiro
