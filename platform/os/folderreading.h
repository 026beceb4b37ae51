// Keeps what is in a folder while somebody copies it: who removes files there asks first, in any process.
// Where folders cannot be locked, nobody is seen.
#pragma once

#include <filesystem>

#include "platform/os/lockedfile.h"

namespace qiro {

class FolderReading {
 public:
  explicit FolderReading(const std::filesystem::path& folder);
  FolderReading(const FolderReading&) = delete;
  FolderReading& operator=(const FolderReading&) = delete;

  static bool isGoingOn(const std::filesystem::path& folder);

 private:
  const LockedFile opened_;
};

}  // namespace qiro
