#include "platform/os/folderreading.h"

#include <fcntl.h>

#include "platform/os/descriptor.h"

namespace qiro {
namespace {

int openToLock(const std::filesystem::path& folder) {
  return ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
}

}  // namespace

FolderReading::FolderReading(const std::filesystem::path& folder) : opened_(openToLock(folder)) {
  lockBytes(opened_.get(), {}, LockedFor::several);
}

// Only looks: those who remove files do not keep each other from it.
bool FolderReading::isGoingOn(const std::filesystem::path& folder) {
  const Opened opened(openToLock(folder));
  return askForBytes(opened.get(), {}).answer == ByteLock::taken;
}

}  // namespace qiro
