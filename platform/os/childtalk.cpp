/*
 * Starts a program with one end of a socket pair as its input and exchanges lines with it. ask
 * sends a question, waits in short steps so that a cancelled tool is noticed, and reads up to the
 * newline; what comes behind it stays in read_ for the next answer.
 */
#include "platform/os/childtalk.h"

#include <poll.h>
#include <sys/socket.h>

#include <utility>

#include "platform/com/runningtracker.h"
#include "platform/os/descriptor.h"
#include "platform/os/process.h"

namespace qiro {

ChildTalk::ChildTalk(std::wstring_view program, const std::vector<std::wstring>& arguments) {
  int ends[2] = {-1, -1};
  if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return;
  talk_ = handleOf(ends[0]);
  process_ = startProcess(program, arguments, handleOf(ends[1]));
  // With this copy left open, reading would not find the end when the program has gone.
  CloseHandle(handleOf(ends[1]));
}

ChildTalk::~ChildTalk() {
  if (talk_ != INVALID_HANDLE_VALUE) CloseHandle(talk_);
}

bool ChildTalk::ask(std::string_view question, std::string& answer) {
  const std::string line = std::string(question) + "\n";
  for (std::size_t sent = 0; sent < line.size();) {
    DWORD done = 0;
    if (!process_ || !WriteFile(talk_, line.data() + sent, static_cast<DWORD>(line.size() - sent), &done))
      return false;
    sent += done;
  }
  std::size_t end = read_.find('\n');
  for (char piece[1 << 14]; end == std::string::npos;) {
    DWORD done = 0;
    waitForAnswer();
    if (!ReadFile(talk_, piece, sizeof piece, &done)) return false;
    // The newline is sought only in the new bytes, as those before had none.
    const std::size_t before = read_.size();
    read_.append(piece, done);
    end = read_.find('\n', before);
  }
  answer = read_.substr(0, end);
  read_.erase(0, end + 1);
  return true;
}

// What keeps it busy does not look whether somebody still wants to know.
void ChildTalk::waitForAnswer() {
  constexpr int patience = 50;
  pollfd talk{descriptorOf(talk_), POLLIN, 0};
  while (::poll(&talk, 1, patience) == 0) {
    if (!RunningTracker::isCancelled()) continue;
    // Without a process each later ask fails at once, and exitCode answers 0.
    terminateProcess(std::exchange(process_, 0));
    throw E_ABORT;
  }
}

DWORD ChildTalk::exitCode() {
  if (!process_) return 0;
  // Closed before the wait: a program that reads until its input ends would else not go.
  if (talk_ != INVALID_HANDLE_VALUE) CloseHandle(std::exchange(talk_, INVALID_HANDLE_VALUE));
  DWORD code = STILL_ACTIVE;
  while ((code = exitCodeOf(process_)) == STILL_ACTIVE) Sleep(5);
  return code;
}

}  // namespace qiro
