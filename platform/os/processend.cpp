#include "platform/os/processend.h"

#include <poll.h>
#include <signal.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace qiro {

OtherProcess::OtherProcess(DWORD process)
    : file_(static_cast<int>(::syscall(SYS_pidfd_open, static_cast<pid_t>(process), 0))) {}
OtherProcess::~OtherProcess() {
  if (file_ >= 0) ::close(file_);
}

void OtherProcess::awaitEnd(const std::atomic<bool>& isOver) const {
  constexpr int kStep = 50;  // milliseconds
  pollfd end{file_, POLLIN, 0};
  while (file_ >= 0 && !isOver && ::poll(&end, 1, kStep) <= 0) {
  }
}

void OtherProcess::kill() const {
  if (file_ >= 0) ::syscall(SYS_pidfd_send_signal, file_, SIGKILL, nullptr, 0);
}

}  // namespace qiro
