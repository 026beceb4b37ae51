#include "platform/os/folderreading.h"

#include <fcntl.h>
#include <unistd.h>

#include "platform/os/bytelocks.h"

namespace qiro {
namespace {

int openFolder(const std::filesystem::path& folder) {
  return ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
}

}  // namespace

FolderReading::FolderReading(const std::filesystem::path& folder) : opened_(openFolder(folder)) {
  lockBytes(opened_.get(), {}, LockedFor::several);
}

// Only looks: those who remove files do not keep each other from it.
bool FolderReading::isGoingOn(const std::filesystem::path& folder) {
  const int opened = openFolder(folder);
  const bool isRead = askForBytes(opened, {}).answer == ByteLock::taken;
  if (opened >= 0) ::close(opened);
  return isRead;
}

}  // namespace qiro
