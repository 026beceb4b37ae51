// A folder that this process fills, marked as such until it is whole:
//
//   if (BegunFolder::removeAbandoned(path)) …   // what a dead process has begun there is gone
//   makeFolder(path);
//   BegunFolder begun(path);
//   … fill it …
//   begun.end();
//
// The mark is an empty file in the folder, locked as long as its process lives. It names the folder by its
// number in the file system: a copy of the folder, or one that was unpacked, is nobody's begun work.
#pragma once

#include <filesystem>

namespace qiro {

class BegunFolder {
 public:
  explicit BegunFolder(const std::filesystem::path& folder);  // one that cannot be marked is left as it is
  ~BegunFolder();                                             // the mark stays
  BegunFolder(const BegunFolder&) = delete;
  BegunFolder& operator=(const BegunFolder&) = delete;

  void end() noexcept;

  // True when the folder is gone now. One without a mark, or whose process lives, stays as it is.
  static bool removeAbandoned(const std::filesystem::path& folder);

 private:
  std::filesystem::path mark_;
  int lock_ = -1;
};

}  // namespace qiro
