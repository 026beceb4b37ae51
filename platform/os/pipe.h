// Named pipes: two processes of one user talk through a stream of bytes each way. On this system a
// pipe is a local socket; a name without a "/" lies in the user's runtime folder, or in another one that
// nobody else can enter.
//
//   PipeServer server(L"scripts");            // the host; the name goes to the script's environment
//   HANDLE script = server.accept();          // waits for it
//   HANDLE host = openPipe(L"scripts");       // in the script
#pragma once

#include <chrono>
#include <string>
#include <string_view>

#include "platform/os/handle.h"

namespace qiro {

// The invalid handle when nobody listens there, or a process of another user does.
HANDLE openPipe(std::wstring_view name);
// The id of the process that opened the other end, or listened there; 0 when the system does not tell.
DWORD processBehind(HANDLE pipe);
// Whether the other side has said something that nobody has read yet.
bool hasWords(HANDLE pipe);
// Waits for that, or until the other side is gone. False when the time was too short.
bool awaitWords(HANDLE pipe, std::chrono::milliseconds patience);
// From any thread: nothing more comes or goes, and who waits at either end hears so. The handle stays the caller's.
void endTalk(HANDLE pipe);

// Listens under a name for as long as it stands. Only processes of the same user can connect.
class PipeServer {
 public:
  explicit PipeServer(std::wstring_view name);
  ~PipeServer();
  PipeServer(const PipeServer&) = delete;
  PipeServer& operator=(const PipeServer&) = delete;

  bool isListening() const { return listener_ != INVALID_HANDLE_VALUE; }
  // For processes that may have another runtime folder.
  std::wstring path() const;
  // Waits for the next process that opens the pipe; the handle is the caller's.
  HANDLE accept();
  // From another thread: those who wait already are still accepted, then come invalid handles.
  void stop();

 private:
  std::string path_;
  HANDLE listener_ = INVALID_HANDLE_VALUE;
};

}  // namespace qiro
