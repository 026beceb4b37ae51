/*
 * Asks the system for the type of the file system that a path lies on, and looks it up in a list
 * of local ones. A type that the list lacks counts as not local.
 */
#include "platform/os/localdisk.h"

#include <linux/magic.h>
#include <sys/vfs.h>

#include <algorithm>
#include <iterator>

namespace qiro {
namespace {

// Which the system's headers do not name.
constexpr unsigned kZfs = 0x2FC12FC1, kNtfs = 0x7366746E, kJfs = 0x3153464A, kBcachefs = 0xCA451A4E;

// EXT4 stands for its forerunners, too, which have its number.
constexpr unsigned kLocal[] = {EXT4_SUPER_MAGIC,
                               XFS_SUPER_MAGIC,
                               BTRFS_SUPER_MAGIC,
                               F2FS_SUPER_MAGIC,
                               kZfs,
                               kBcachefs,
                               kJfs,
                               kNtfs,
                               MSDOS_SUPER_MAGIC,
                               EXFAT_SUPER_MAGIC,
                               TMPFS_MAGIC,
                               RAMFS_MAGIC,
                               OVERLAYFS_SUPER_MAGIC};

}  // namespace

// Also false when `statfs` fails, as for a path that does not exist. The cast lets a number with
// its top bit set, such as 0xCA451A4E, match even where the system's field is a signed one of 32
// bits.
bool isOnLocalDisk(const char* file) {
  struct statfs system {};
  return ::statfs(file, &system) == 0 &&
         std::ranges::find(kLocal, static_cast<unsigned>(system.f_type)) != std::end(kLocal);
}

}  // namespace qiro
