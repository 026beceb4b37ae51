#include "platform/os/processend.h"

#include <poll.h>
#include <signal.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>

namespace qiro {
namespace {

// Of a process by its number: "environ", "cmdline". Empty for one that has ended, and for those of other users.
std::string contentOf(const std::filesystem::path& process, const char* file) {
  std::ifstream text(process / file);
  return {std::istreambuf_iterator<char>(text), {}};
}

bool hasVariable(const std::filesystem::path& process, std::string_view variable) {
  const std::string all = '\0' + contentOf(process, "environ");
  return all.find('\0' + std::string(variable) + '\0') != all.npos;
}

}  // namespace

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

void killAllWith(std::string_view variable,
                 const std::function<bool(const std::string& commandLine)>& isMeant) {
  constexpr int kRounds = 100;  // one that hangs in the system ends later
  constexpr useconds_t kPause = 10'000;
  bool isOver = false;
  for (int round = 0; round < kRounds && !isOver; ++round) {
    if (round > 0) ::usleep(kPause);
    isOver = true;
    std::error_code ignored;
    for (const auto& entry : std::filesystem::directory_iterator("/proc", ignored)) {
      const DWORD number = static_cast<DWORD>(std::atol(entry.path().filename().c_str()));
      if (number == 0 || !hasVariable(entry.path(), variable)) continue;
      const OtherProcess process(number);  // whose number may be another's by now: it is asked again
      if (!hasVariable(entry.path(), variable) || !isMeant(contentOf(entry.path(), "cmdline"))) continue;
      process.kill();
      isOver = false;
    }
  }
}

}  // namespace qiro
