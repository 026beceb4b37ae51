#include "platform/os/folderreading.h"

#include <fcntl.h>
#include <unistd.h>

namespace qiro {
namespace {

int openFolder(const std::filesystem::path& folder) {
  return ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
}

}  // namespace

FolderReading::FolderReading(const std::filesystem::path& folder) : opened_(openFolder(folder)) {
  struct flock all {};
  all.l_type = F_RDLCK;
  ::fcntl(opened_, F_OFD_SETLK, &all);
}

FolderReading::~FolderReading() {
  if (opened_ >= 0) ::close(opened_);
}

// Only looks: those who remove files do not keep each other from it.
bool FolderReading::isGoingOn(const std::filesystem::path& folder) {
  const int opened = openFolder(folder);
  struct flock found {};
  found.l_type = F_WRLCK;
  const bool isKnown = ::fcntl(opened, F_OFD_GETLK, &found) == 0;
  if (opened >= 0) ::close(opened);
  return isKnown && found.l_type != F_UNLCK;
}

}  // namespace qiro
