// A folder that this process fills, marked as such until it is whole:
//
//   if (BegunFolder::removeAbandoned(path)) …   // what a dead process has begun there is gone
//   makeFolder(path);
//   BegunFolder begun(path);
//   … fill it …
//   if (!begun.end()) …             // nobody will take it for whole
//
// The mark is a file in the folder, locked as long as its process lives. It says which number the folder has
// in the file system: a copy of the folder, or one that was unpacked, is nobody's begun work, and not whole
// either.
#pragma once

#include <filesystem>

namespace qiro {

class BegunFolder {
 public:
  explicit BegunFolder(const std::filesystem::path& folder);  // one that cannot be marked is left as it is
  ~BegunFolder();                                             // the mark stays
  BegunFolder(const BegunFolder&) = delete;
  BegunFolder& operator=(const BegunFolder&) = delete;

  bool end() noexcept;  // false when the mark cannot be deleted: the folder still counts as half

  // For who opens what lies there. What this process fills it may read.
  static bool isHalf(const std::filesystem::path& folder);

  // True when what a dead process has begun there is gone now. A folder without a mark, or whose process
  // lives, stays as it is.
  static bool emptyAbandoned(const std::filesystem::path& folder);
  // With the folder itself.
  static bool removeAbandoned(const std::filesystem::path& folder);

 private:
  void release() noexcept;

  std::filesystem::path mark_;
  int lock_ = -1;
};

}  // namespace qiro
