#include "platform/os/handle.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdint>
#include <ctime>

#include "platform/os/descriptor.h"
#include "platform/os/files.h"

namespace qiro {
namespace {

bool isPipe(int file) {
  struct stat status {};
  return ::fstat(file, &status) == 0 && (S_ISFIFO(status.st_mode) || S_ISSOCK(status.st_mode));
}

// Writing to a pipe without a reader raises a signal that would end the process: it is held back,
// taken away if it came from here, and the failure of the call remains.
ssize_t writeQuietly(int file, const void* buffer, std::size_t bytes) {
  const ssize_t sent = ::send(file, buffer, bytes, MSG_NOSIGNAL);
  if (sent >= 0 || errno != ENOTSOCK) return sent;
  sigset_t pipeSignal, before, pending;
  ::sigemptyset(&pipeSignal);
  ::sigaddset(&pipeSignal, SIGPIPE);
  ::sigpending(&pending);
  ::pthread_sigmask(SIG_BLOCK, &pipeSignal, &before);
  const ssize_t written = ::write(file, buffer, bytes);
  const int error = errno;
  if (written < 0 && error == EPIPE && !::sigismember(&pending, SIGPIPE)) {
    const timespec now{};
    ::sigtimedwait(&pipeSignal, nullptr, &now);
  }
  ::pthread_sigmask(SIG_SETMASK, &before, nullptr);
  errno = error;
  return written;
}

template <class Call>
bool transfer(DWORD* done, Call call) {
  ssize_t count = 0;
  do {
    count = call();
  } while (count < 0 && errno == EINTR);
  setLastError(count < 0 ? static_cast<std::uint32_t>(errno) : 0);
  if (done) *done = count < 0 ? 0 : static_cast<DWORD>(count);
  return count >= 0;
}

}  // namespace

HANDLE createFile(std::wstring_view path, bool scratch) {
  const std::filesystem::path name = toSystemPath(path);
  const int file = ::open(name.c_str(), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, scratch ? 0600 : 0666);
  setLastError(file < 0 ? static_cast<std::uint32_t>(errno) : 0);
  if (file >= 0 && scratch) ::unlink(name.c_str());
  return handleOf(file);
}

HANDLE openFile(std::wstring_view path) {
  const int file = ::open(toSystemPath(path).c_str(), O_RDONLY | O_CLOEXEC);
  setLastError(file < 0 ? static_cast<std::uint32_t>(errno) : 0);
  return handleOf(file);
}

HANDLE standardInput() { return handleOf(STDIN_FILENO); }
HANDLE standardOutput() { return handleOf(STDOUT_FILENO); }

bool ReadFile(HANDLE handle, void* buffer, DWORD bytes, DWORD* done) {
  DWORD count = 0;
  const int file = descriptorOf(handle);
  bool read = transfer(&count, [&] { return ::read(file, buffer, bytes); });
  if (read && count == 0 && bytes > 0 && isPipe(file)) {
    setLastError(EPIPE);
    read = false;
  }
  if (done) *done = count;
  return read;
}

bool WriteFile(HANDLE handle, const void* buffer, DWORD bytes, DWORD* done) {
  return transfer(done, [&] { return writeQuietly(descriptorOf(handle), buffer, bytes); });
}

bool FlushFileBuffers(HANDLE handle) {
  const int file = descriptorOf(handle);
  if (isPipe(file)) return true;
  const bool flushed = ::fsync(file) == 0;
  setLastError(flushed ? 0 : static_cast<std::uint32_t>(errno));
  return flushed;
}

bool CloseHandle(HANDLE handle) {
  const bool closed = ::close(descriptorOf(handle)) == 0;
  setLastError(closed ? 0 : static_cast<std::uint32_t>(errno));
  return closed;
}

}  // namespace qiro
