#include "platform/os/filenumber.h"

#include <sys/stat.h>

namespace qiro {

FileNumber numberOfFile(const std::filesystem::path& path) {
  struct stat found {};
  return ::stat(path.c_str(), &found) == 0 ? FileNumber(found.st_dev, found.st_ino) : FileNumber();
}
FileNumber numberOfFile(int opened) {
  struct stat found {};
  return ::fstat(opened, &found) == 0 ? FileNumber(found.st_dev, found.st_ino) : FileNumber();
}

}  // namespace qiro
