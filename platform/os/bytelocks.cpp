/*
 * Takes, gives back and asks for locks on byte ranges that belong to one opening of a file. All
 * three go through one loop, which repeats a call that a signal has interrupted. A refusal becomes
 * "taken", any other error "unknown".
 */
#include "platform/os/bytelocks.h"

#include <fcntl.h>

#include <cerrno>

namespace qiro {
namespace {

short kindOf(LockedFor whom) { return whom == LockedFor::oneAlone ? F_WRLCK : F_RDLCK; }

// Some network drives can be interrupted, though nobody waits.
int ask(int file, int command, short kind, Bytes bytes, struct flock& range) {
  int result = 0;
  do {
    // Filled anew in each round, as the system may write into it. These locks also require l_pid
    // to be zero.
    range = {};
    range.l_type = kind, range.l_whence = SEEK_SET;
    range.l_start = bytes.first, range.l_len = bytes.count;
    result = ::fcntl(file, command, &range);
  } while (result != 0 && errno == EINTR);
  return result;
}

}  // namespace

ByteLock lockBytes(int file, Bytes bytes, LockedFor whom) {
  struct flock range {};
  if (ask(file, F_OFD_SETLK, kindOf(whom), bytes, range) == 0) return ByteLock::got;
  return errno == EAGAIN || errno == EACCES ? ByteLock::taken : ByteLock::unknown;
}

void unlockBytes(int file, Bytes bytes) {
  struct flock range {};
  ask(file, F_OFD_SETLK, F_UNLCK, bytes, range);
}

OthersLock askForBytes(int file, Bytes bytes, LockedFor whom) {
  struct flock range {};
  if (ask(file, F_OFD_GETLK, kindOf(whom), bytes, range) != 0) return {ByteLock::unknown};
  // The system overwrites the kind: F_UNLCK when nothing is in the way, else that of a lock which
  // is.
  if (range.l_type == F_UNLCK) return {ByteLock::got};
  return {ByteLock::taken,
          range.l_type == F_WRLCK ? LockedFor::oneAlone : LockedFor::several,
          {range.l_start, range.l_len}};
}

}  // namespace qiro
