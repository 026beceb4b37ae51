#include "platform/os/pipereader.h"

#include <sys/socket.h>

#include <algorithm>
#include <chrono>

#include "platform/os/descriptor.h"
#include "platform/os/pipe.h"

namespace qiro {
namespace {

constexpr std::chrono::microseconds kAwake(50);
constexpr unsigned kMostAsleep = 256;

}  // namespace

bool PipeReader::read(void* buffer, DWORD bytes, DWORD* done) {
  return readAwake(buffer, bytes, done) || ReadFile(pipe_, buffer, bytes, done);
}
bool PipeReader::readWithin(std::chrono::milliseconds patience, void* buffer, DWORD bytes, DWORD* done) {
  return readAwake(buffer, bytes, done) ||
         (awaitWords(pipe_, patience) && ReadFile(pipe_, buffer, bytes, done));
}

bool PipeReader::readAwake(void* buffer, DWORD bytes, DWORD* done) {
  if (asleep_ == 0) return readSoon(buffer, bytes, done);
  --asleep_;
  return false;
}

// It does not yield: where others want the processor, too, that would cost their whole turn.
bool PipeReader::readSoon(void* buffer, DWORD bytes, DWORD* done) {
  const auto arrived = [&] {
    const ssize_t count = ::recv(descriptorOf(pipe_), buffer, bytes, MSG_DONTWAIT);
    if (count > 0) *done = static_cast<DWORD>(count);
    return count > 0;
  };
  if (arrived()) return true;  // without a wait, which says nothing about the next one
  const auto end = std::chrono::steady_clock::now() + kAwake;
  while (std::chrono::steady_clock::now() < end)
    if (arrived()) return afterMiss_ = 1, true;
  asleep_ = afterMiss_;
  afterMiss_ = std::min(2 * afterMiss_, kMostAsleep);
  return false;
}

}  // namespace qiro
