// PipeReader: reads from a pipe whose other side mostly answers at once, such as that of a script which asks
// its host for row after row. Being woken costs more than such an answer, so the reader stays awake for a
// moment first.
//
// Waits that were in vain make it sleep at once for the next ones, twice as many each time: long waits, a
// single processor and one that others want cost next to nothing.
#pragma once

#include <chrono>

#include "platform/os/handle.h"

namespace qiro {

class PipeReader {
 public:
  explicit PipeReader(HANDLE pipe) : pipe_(pipe) {}
  // As ReadFile does.
  bool read(void* buffer, DWORD bytes, DWORD* done);
  // False also when nothing has come by then.
  bool readWithin(std::chrono::milliseconds patience, void* buffer, DWORD bytes, DWORD* done);

 private:
  bool readAwake(void* buffer, DWORD bytes, DWORD* done);
  bool readSoon(void* buffer, DWORD bytes, DWORD* done);

  HANDLE pipe_;
  unsigned asleep_ = 0;     // so many waits begin with sleep
  unsigned afterMiss_ = 1;  // and so many will, after the next wait in vain
};

}  // namespace qiro
