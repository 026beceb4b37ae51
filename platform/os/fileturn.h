// A turn at a file that is read, changed and written anew as a whole: whoever else wants to change it, here
// or in another process, waits until this one is done.
//
//   const FileTurn turn(path);
//   readFile(path, bytes); … writeFileWhole(path, bytes);
//
// Readers need no turn.
#pragma once

#include <filesystem>
#include <string_view>

namespace qiro {

class FileTurn {
 public:
  explicit FileTurn(std::wstring_view path);  // there is nothing to wait for when the file does not exist
  ~FileTurn();
  FileTurn(const FileTurn&) = delete;
  FileTurn& operator=(const FileTurn&) = delete;

 private:
  int file_ = -1;
};

// Makes an empty file; false, with the reason in lastError(), when somebody has made it before.
bool makeNewFile(std::wstring_view path);
// The same for a name that is new in any letter case: its folder is not searched for it.
bool makeUniqueFile(const std::filesystem::path& path);

}  // namespace qiro
