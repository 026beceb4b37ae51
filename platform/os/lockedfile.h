// A file that is open to be locked, by its bytes (bytelocks.h) or as a whole (flock):
//
//   LockedFile file(::open(place.c_str(), O_RDWR | O_CLOEXEC));
//   if (file && lockBytes(file.get(), {kWriting, 1}) == ByteLock::got) …
//
// A program that is being started, and a process that was forked, have the file open, too, and would keep the locks: so they
// are given back before it is closed. In the forked process they are still its parent's, and stay when it closes the file. Who
// wants a lock there opens the file anew.
#pragma once

#include <sys/file.h>
#include <unistd.h>

#include <utility>

#include "platform/os/bytelocks.h"
#include "platform/os/forks.h"

namespace qiro {

class LockedFile {
 public:
  LockedFile() = default;
  explicit LockedFile(int file) : file_(file) {}
  LockedFile(LockedFile&& other) noexcept { *this = std::move(other); }
  LockedFile& operator=(LockedFile&& other) noexcept {
    return std::swap(file_, other.file_), std::swap(forks_, other.forks_), *this;
  }
  ~LockedFile() { close(); }

  explicit operator bool() const { return file_ >= 0; }
  int get() const { return file_; }
  bool isParents() const { return file_ >= 0 && forks_ != forksSoFar(); }

  void close() noexcept {
    if (file_ < 0) return;
    if (!isParents()) unlockBytes(file_), ::flock(file_, LOCK_UN);
    ::close(std::exchange(file_, -1));
  }

 private:
  int file_ = -1;
  unsigned forks_ = forksSoFar();
};

}  // namespace qiro
