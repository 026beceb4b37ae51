#include "platform/os/processend.h"

#include <poll.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace qiro {

void awaitEndOf(DWORD process, const std::atomic<bool>& isOver) {
  constexpr int kStep = 50;  // milliseconds
  const int file = static_cast<int>(::syscall(SYS_pidfd_open, static_cast<pid_t>(process), 0));
  if (file < 0) return;
  pollfd end{file, POLLIN, 0};
  while (!isOver && ::poll(&end, 1, kStep) <= 0) {
  }
  ::close(file);
}

}  // namespace qiro
