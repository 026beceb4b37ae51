#include "platform/os/process.h"

#include <pwd.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <mutex>
#include <thread>

#include "platform/os/descriptor.h"
#include "platform/os/files.h"

extern char** environ;

namespace qiro {
namespace {

// The processes that were started here and how they ended. An id is asked of the system only until
// its process has ended: afterwards the system may give the number to a stranger.
struct Children {
  std::mutex mutex;
  std::map<DWORD, DWORD> exitCodes;
  std::map<std::string, std::string> variables;  // other ones than this process has
};

Children& children() {
  static auto* const instance = new Children;
  return *instance;
}

DWORD currentCode(std::map<DWORD, DWORD>::iterator child) {
  int status = 0;
  if (child->second != STILL_ACTIVE) return child->second;
  const pid_t ended = ::waitpid(static_cast<pid_t>(child->first), &status, WNOHANG);
  if (ended == 0 || (ended < 0 && errno == EINTR)) return STILL_ACTIVE;
  const int code = ended < 0 ? 0 : WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
  return child->second = static_cast<DWORD>(code);
}

std::vector<char*> pointersTo(std::vector<std::string>& texts) {
  std::vector<char*> pointers;
  for (std::string& text : texts) pointers.push_back(text.data());
  pointers.push_back(nullptr);
  return pointers;
}

std::vector<std::string> environmentWith(const std::map<std::string, std::string>& variables) {
  std::vector<std::string> all;
  for (char** each = environ; *each; ++each) {
    const std::string_view text = *each;
    if (!variables.contains(std::string(text.substr(0, text.find('='))))) all.emplace_back(text);
  }
  for (const auto& [name, value] : variables) all.push_back(name + "=" + value);
  return all;
}

}  // namespace

DWORD GetCurrentProcessId() { return static_cast<DWORD>(::getpid()); }

std::wstring GetComputerNameW() {
  char name[256] = {};
  return ::gethostname(name, sizeof name - 1) == 0 ? fromUtf8(name) : std::wstring();
}

std::wstring currentUser() {
  static const std::wstring name = [] {
    const passwd* const user = ::getpwuid(::getuid());
    return user && user->pw_name ? fromUtf8(user->pw_name) : std::wstring();
  }();
  return name;
}

bool readEnvironment(const char* name, std::wstring& value, std::size_t most) {
  const char* const text = std::getenv(name);
  const std::wstring wide = text ? fromUtf8(text) : std::wstring();
  if (!text || wide.size() > most) return false;
  value = wide;
  return true;
}

DWORD GetTickCount() {
  timespec now{};
  ::clock_gettime(CLOCK_BOOTTIME, &now);
  return static_cast<DWORD>(now.tv_sec * 1000 + now.tv_nsec / 1000000);
}

void Sleep(DWORD milliseconds) { std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds)); }

void setForPrograms(const std::string& variable, std::wstring_view value) {
  Children& known = children();
  const std::lock_guard lock(known.mutex);
  known.variables[variable] = toUtf8(value);
}

DWORD startProcess(std::wstring_view program, const std::vector<std::wstring>& arguments, HANDLE input,
                   HANDLE errors) {
  std::vector<std::string> texts{toSystemPath(program).string()};
  for (const std::wstring& argument : arguments) texts.push_back(toUtf8(argument));
  Children& known = children();
  const std::lock_guard lock(known.mutex);
  // Nobody may ask again after those that have ended; the system keeps their places until then.
  for (auto child = known.exitCodes.begin(); child != known.exitCodes.end(); ++child) currentCode(child);
  pid_t id = 0;
  posix_spawn_file_actions_t files;
  ::posix_spawn_file_actions_init(&files);
  if (input != INVALID_HANDLE_VALUE)
    ::posix_spawn_file_actions_adddup2(&files, descriptorOf(input), STDIN_FILENO);
  if (errors != INVALID_HANDLE_VALUE)
    ::posix_spawn_file_actions_adddup2(&files, descriptorOf(errors), STDERR_FILENO);
  ::posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
  std::vector<std::string> environment = environmentWith(known.variables);
  const int error = ::posix_spawn(&id, texts[0].c_str(), &files, nullptr, pointersTo(texts).data(),
                                  pointersTo(environment).data());
  ::posix_spawn_file_actions_destroy(&files);
  setLastError(static_cast<std::uint32_t>(error));
  if (error) return 0;
  known.exitCodes[static_cast<DWORD>(id)] = STILL_ACTIVE;
  return static_cast<DWORD>(id);
}

DWORD exitCodeOf(DWORD process) {
  Children& known = children();
  const std::lock_guard lock(known.mutex);
  const auto child = known.exitCodes.find(process);
  return child == known.exitCodes.end() ? 0 : currentCode(child);
}

bool terminateProcess(DWORD process) {
  Children& known = children();
  const std::lock_guard lock(known.mutex);
  const auto child = known.exitCodes.find(process);
  if (child == known.exitCodes.end() || currentCode(child) != STILL_ACTIVE) return false;
  return ::kill(static_cast<pid_t>(process), SIGKILL) == 0;
}

bool openDocument(std::wstring_view path) {
  // An absolute path can be taken neither for an option nor for an address.
  std::error_code error;
  const std::wstring document = fromUtf8(std::filesystem::absolute(toSystemPath(path), error).string());
  const DWORD viewer = error || !FileExists(path) ? 0 : startProcess(L"/usr/bin/xdg-open", {document});
  return viewer != 0;
}

bool GlobalMemoryStatusEx(MEMORYSTATUSEX* status) {
  if (!status || status->dwLength != sizeof(MEMORYSTATUSEX)) return false;
  std::FILE* const file = std::fopen("/proc/meminfo", "re");
  if (!file) return false;
  std::map<std::string, std::uint64_t> bytes;
  char name[64];
  unsigned long long kilobytes = 0;
  while (std::fscanf(file, "%63[^:]: %llu%*[^\n]\n", name, &kilobytes) == 2) bytes[name] = kilobytes * 1024;
  std::fclose(file);
  const std::uint64_t total = bytes["MemTotal"], available = bytes["MemAvailable"];
  if (total == 0) return false;
  status->dwMemoryLoad = static_cast<DWORD>((total - available) * 100 / total);
  status->ullTotalPhys = total;
  status->ullAvailPhys = available;
  status->ullTotalPageFile = total + bytes["SwapTotal"];
  status->ullAvailPageFile = available + bytes["SwapFree"];
  status->ullTotalVirtual = status->ullAvailVirtual = std::uint64_t{1} << 47;
  return true;
}

void OutputDebugStringW(std::wstring_view text) {
  static const bool wanted = std::getenv("QIRO_TRACE") != nullptr;
  if (wanted) std::fputs(toUtf8(text).c_str(), stderr);
}

void ReportError(std::wstring_view text, std::wstring_view title) {
  std::fprintf(stderr, "%s: %s\n", toUtf8(title).c_str(), toUtf8(text).c_str());
}

}  // namespace qiro
