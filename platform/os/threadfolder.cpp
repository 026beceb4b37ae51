/*
 * Detaches the file system state of the calling thread, its current directory included, and leaves
 * the outcome as last error.
 */
#include "platform/os/threadfolder.h"

#include <sched.h>

#include <cerrno>

#include "platform/os/files.h"

namespace qiro {

bool separateCurrentDirectory() {
  const bool isSeparate = ::unshare(CLONE_FS) == 0;
  setLastError(isSeparate ? 0 : static_cast<std::uint32_t>(errno));
  return isSeparate;
}

}  // namespace qiro
