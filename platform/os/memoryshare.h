// How much of the machine's memory one piece of work may take for what could as well go to the disk: a sixteenth, at least
// 16 MB and at most 1 GB.
//
//   if (changed > memoryShare()) write();
//   limitMemoryShare(64 << 20);             // in a process that is one of several at the same work
#pragma once

#include <cstddef>

namespace qiro {

std::size_t memoryShare();                 // in bytes
void limitMemoryShare(std::size_t bytes);  // for all that begins from now on

}  // namespace qiro
