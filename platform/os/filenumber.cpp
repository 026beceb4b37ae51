/*
 * Tells files apart by device and inode, and adds the time of birth for numbers that are kept
 * longer, as a free inode may be given out again.
 */
#include "platform/os/filenumber.h"

#include <fcntl.h>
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

LastingNumber lastingNumberOfFile(const std::filesystem::path& path) {
  constexpr std::int64_t kNanoseconds = 1'000'000'000;
  // Zeros stay where the file system knows no time of birth.
  struct statx found {};
  ::statx(AT_FDCWD, path.c_str(), 0, STATX_BTIME, &found);
  return {numberOfFile(path), found.stx_btime.tv_sec * kNanoseconds + found.stx_btime.tv_nsec};
}

}  // namespace qiro
