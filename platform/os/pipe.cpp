#include "platform/os/pipe.h"

#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <filesystem>

#include "platform/os/descriptor.h"
#include "platform/os/files.h"
#include "platform/os/folders.h"

namespace qiro {
namespace {

constexpr const char* kOurs = "qiro-";
bool isOurs(const std::filesystem::path& path) { return path.filename().string().starts_with(kOurs); }

// "\\.\pipe\NAME" is how other systems write the name.
std::string pathOf(std::wstring_view name) {
  constexpr std::wstring_view kPrefix = L"\\\\.\\pipe\\";
  if (name.starts_with(kPrefix)) name.remove_prefix(kPrefix.size());
  const std::string text = toUtf8(name);
  if (text.find('/') != std::string::npos) return text;
  const char* const runtime = std::getenv("XDG_RUNTIME_DIR");
  return (runtime && *runtime == '/' ? std::string(runtime) : toUtf8(privateTemporaryFolder())) + "/" +
         kOurs + text;
}

bool addressOf(const std::string& path, sockaddr_un& address) {
  address = {};
  address.sun_family = AF_UNIX;
  if (path.size() >= sizeof address.sun_path) {
    setLastError(ENAMETOOLONG);
    return false;
  }
  std::memcpy(address.sun_path, path.c_str(), path.size() + 1);
  return true;
}

int newSocket() { return ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0); }

// Whether a host that was killed has left the name behind: nobody listens to it.
bool isDeserted(const std::string& path, const sockaddr_un& address, int probe) {
  struct stat before = {}, now = {};
  if (::lstat(path.c_str(), &before) != 0 || !S_ISSOCK(before.st_mode)) return false;
  const bool refused = ::connect(probe, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 &&
                       errno == ECONNREFUSED;
  return refused && ::lstat(path.c_str(), &now) == 0 && now.st_ino == before.st_ino;
}

// Those that killed hosts have left in a folder, each with a name of its own. Who lives is not asked, as it would serve
// whoever connects: the system lists it. Who has just begun may not listen yet.
void removeDeserted(const std::filesystem::path& folder) {
  constexpr std::chrono::minutes kBegins{1};
  const auto now = std::filesystem::file_time_type::clock::now();
  std::string living;
  sockaddr_un address;
  std::error_code error;
  for (const auto& entry : std::filesystem::directory_iterator(folder, error)) {
    std::error_code gone;
    const std::string path = entry.path().string();
    if (!isOurs(entry.path()) || !entry.is_socket(gone) || now - entry.last_write_time(gone) < kBegins ||
        gone)
      continue;
    if (living.empty() && !readFile(L"/proc/net/unix", living)) return;
    const int probe = living.find(" " + path + "\n") == std::string::npos ? newSocket() : -1;
    if (probe < 0) continue;
    if (addressOf(path, address) && isDeserted(path, address, probe)) ::unlink(path.c_str());
    ::close(probe);
  }
}

// A name in a folder that all can write to may have been taken by somebody else.
bool isOwnPeer(int file) {
  ucred peer{};
  socklen_t size = sizeof peer;
  const bool known = ::getsockopt(file, SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0;
  if (known && (peer.uid == ::geteuid() || peer.uid == 0)) return true;
  errno = EACCES;
  return false;
}

// Another server that wanted the name only looked whether somebody listens, and is gone again.
bool hasLeft(int file) {
  char byte = 0;
  return ::recv(file, &byte, 1, MSG_PEEK | MSG_DONTWAIT) == 0;
}

HANDLE failed(int file) {
  setLastError(static_cast<std::uint32_t>(errno));
  if (file >= 0) ::close(file);
  return INVALID_HANDLE_VALUE;
}

}  // namespace

HANDLE openPipe(std::wstring_view name) {
  sockaddr_un address;
  if (!addressOf(pathOf(name), address)) return INVALID_HANDLE_VALUE;
  const int file = newSocket();
  if (file < 0 || ::connect(file, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
      !isOwnPeer(file)) {
    return failed(file);
  }
  return handleOf(file);
}

DWORD processBehind(HANDLE pipe) {
  ucred peer{};
  socklen_t size = sizeof peer;
  const bool known = ::getsockopt(descriptorOf(pipe), SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0;
  return known ? static_cast<DWORD>(peer.pid) : 0;
}

bool hasWords(HANDLE pipe) {
  char first = 0;
  return ::recv(descriptorOf(pipe), &first, 1, MSG_PEEK | MSG_DONTWAIT) > 0;
}

bool awaitWords(HANDLE pipe, std::chrono::milliseconds patience) {
  pollfd socket{descriptorOf(pipe), POLLIN, 0};
  return ::poll(&socket, 1, static_cast<int>(patience.count())) > 0;
}

void endTalk(HANDLE pipe) { ::shutdown(descriptorOf(pipe), SHUT_RDWR); }

PipeServer::PipeServer(std::wstring_view name) : path_(pathOf(name)) {
  sockaddr_un address;
  if (!addressOf(path_, address)) return;
  if (isOurs(path_)) removeDeserted(std::filesystem::path(path_).parent_path());
  if (const int probe = newSocket(); probe >= 0) {
    if (isDeserted(path_, address, probe)) ::unlink(path_.c_str());
    ::close(probe);
  }
  const int file = newSocket();
  // The name is closed to others before anybody can connect.
  const bool listening = file >= 0 &&
                         ::bind(file, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 &&
                         ::chmod(path_.c_str(), 0600) == 0 && ::listen(file, 8) == 0;
  listener_ = listening ? handleOf(file) : failed(file);
}

PipeServer::~PipeServer() {
  if (!isListening()) return;
  ::close(descriptorOf(listener_));
  ::unlink(path_.c_str());
}

std::wstring PipeServer::path() const { return fromUtf8(path_); }

void PipeServer::stop() {
  if (isListening()) ::shutdown(descriptorOf(listener_), SHUT_RDWR);
}

HANDLE PipeServer::accept() {
  while (true) {
    const int file = ::accept4(descriptorOf(listener_), nullptr, nullptr, SOCK_CLOEXEC);
    if (file >= 0 && !hasLeft(file)) return handleOf(file);
    if (file < 0 && errno != EINTR) return failed(file);
    if (file >= 0) ::close(file);
  }
}

}  // namespace qiro
