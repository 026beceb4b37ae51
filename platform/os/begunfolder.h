// A folder that this process fills, marked as such until it is whole:
//
//   BegunFolder begun(path);
//   … fill it …
//   begun.end();
//
// The mark is the file ".begun" in the folder, locked as long as its process lives. It names what lay there
// before: all else is half until the end. What a dead process has begun stays as it is: files of the folder's
// user may lie among it.
#pragma once

#include <filesystem>

#include "platform/os/lockedfile.h"

namespace qiro {

class BegunFolder {
 public:
  // Throws, with words for its user, when the folder is marked already or cannot be.
  explicit BegunFolder(const std::filesystem::path& folder);
  ~BegunFolder();  // the mark stays
  BegunFolder(const BegunFolder&) = delete;
  BegunFolder& operator=(const BegunFolder&) = delete;

  // All that has come is on the disk, and then the mark goes. Throws when either fails: the folder still
  // counts as half.
  void end();
  void giveUp() noexcept;  // what has come is gone again

  // For who opens what lies there: whether a folder above it was not filled to the end, or itself. What this
  // process fills it may read.
  static bool isHalf(const std::filesystem::path& path);

 private:
  void release() noexcept;

  std::filesystem::path folder_;
  LockedFile lock_;
};

}  // namespace qiro
