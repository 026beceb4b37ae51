// Locks on bytes of a file, which tell other threads and processes that something stands for itself there. They belong to
// the opening of the file that they were taken with, end with it, and never wait:
//
//   if (lockBytes(file, {kWriting, 1}) == ByteLock::taken) …     // somebody else writes
//
// Some drives know no locks: whoever asks decides whether he goes on there.
#pragma once

#include <cstdint>

namespace qiro {

enum class ByteLock { got, taken, unknown };  // errno says why it cannot be known
enum class LockedFor { oneAlone, several };

struct Bytes {
  std::int64_t first = 0;
  std::int64_t count = 0;  // 0: all that follow

  bool operator==(const Bytes&) const = default;
};

// What this opening has of them already becomes a lock of the new kind.
ByteLock lockBytes(int file, Bytes bytes, LockedFor whom = LockedFor::oneAlone);
// A program that is just being started may have the file, too, and would keep the locks: so they are given back before the
// file is closed.
void unlockBytes(int file, Bytes bytes = {});

// Whether somebody else has one of them so that this opening could not get them, and what he has. Nothing is locked.
struct OthersLock {
  ByteLock answer;  // "got" where nobody stands in the way
  LockedFor whom = LockedFor::oneAlone;
  Bytes bytes = {};
};
OthersLock askForBytes(int file, Bytes bytes, LockedFor whom = LockedFor::oneAlone);

}  // namespace qiro
