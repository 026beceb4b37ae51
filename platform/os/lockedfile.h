// An open file whose locks (bytelocks.h) go with it, also where a program that was started or forked meanwhile has the file,
// too. A forked child has its parent's files: it closes them, and leaves the locks to the parent.
#pragma once

#include <unistd.h>

#include <utility>

#include "platform/os/bytelocks.h"
#include "platform/os/forks.h"

namespace qiro {

class LockedFile {
 public:
  explicit LockedFile(int file = -1) : file_(file) {}
  ~LockedFile() { close(); }
  LockedFile(const LockedFile&) = delete;
  LockedFile& operator=(const LockedFile&) = delete;

  int get() const { return file_; }
  explicit operator bool() const { return file_ >= 0; }
  bool isParents() const { return file_ >= 0 && forks_ != forksSoFar(); }
  void open(int file) { close(), file_ = file, forks_ = forksSoFar(); }
  void close() {
    if (file_ < 0) return;
    if (!isParents()) unlockBytes(file_);
    ::close(std::exchange(file_, -1));
  }

 private:
  int file_;
  unsigned forks_ = forksSoFar();
};

}  // namespace qiro
