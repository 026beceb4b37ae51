#include "platform/os/leftstates.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <utility>

#include "platform/os/descriptor.h"
#include "platform/os/unfinished.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

constexpr timespec kBeingWritten = {};  // when the state was read last, as long as its file is being written
constexpr time_t kLongestWriting = 2;   // seconds

bool isSame(const timespec& one, const timespec& other) {
  return one.tv_sec == other.tv_sec && one.tv_nsec == other.tv_nsec;
}

// Some drives give all files to root, and only an owner may set times: there they are written into the state.
// Drives in user space may know no other words for a time (UTIME_NOW, UTIME_OMIT), so both are said.
void setTime(int state, const timespec& time) {
  const timespec times[] = {time, time};
  if (::futimens(state, times) != 0) static_cast<void>(::pwrite(state, times, sizeof times, 0));
}
void takeWrittenTimes(const fs::path& file, struct stat& state) {
  timespec times[2] = {};
  const Opened opened(state.st_size > 0 ? ::open(file.c_str(), O_RDONLY | O_NOFOLLOW | O_CLOEXEC) : -1);
  if (!opened || ::pread(opened.get(), times, sizeof times, 0) <= 0) return;
  state.st_atim = times[0], state.st_mtim = times[1];
}

// Its writer has died between the mark and the next state. What others have done since came later, or brought
// an older time along.
bool isOfMarkedChange(const struct stat& file, const struct stat& state) {
  const auto isBefore = [](const timespec& a, const timespec& b) {
    return std::pair(a.tv_sec, a.tv_nsec) < std::pair(b.tv_sec, b.tv_nsec);
  };
  const timespec end = {state.st_ctim.tv_sec + kLongestWriting, state.st_ctim.tv_nsec};
  return isSame(state.st_atim, kBeingWritten) && !isBefore(file.st_mtim, state.st_ctim) &&
         isBefore(file.st_mtim, end);
}

bool isPlainFile(const fs::path& file, struct stat& status) {
  const auto found = unfinished::statusOf(file);
  if (found) status = *found;
  return found && S_ISREG(status.st_mode);
}

}  // namespace

bool LeftStates::areOf(const fs::path& file, const fs::path& main) {
  const fs::path ending = file.extension();
  return file.filename() == main.filename() ||
         (file.stem() == main.stem() && (ending == ".shp" || ending == ".shx" || ending == ".dbf"));
}

int LeftStates::openNew(const std::string& name) const {
  ::mkdir((hidden_ / "came").c_str(), 0700);
  ::mkdir((hidden_ / "states").c_str(), 0700);
  ::unlink(linkOf(name).c_str());
  return ::open(stateOf(name).c_str(), O_WRONLY | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600);
}

void LeftStates::note(const fs::path& file) const { noteAs(file.filename().string(), file); }

void LeftStates::noteAs(const std::string& name, const fs::path& file) const {
  struct stat status = {};
  if (!isPlainFile(file, status)) return;
  const Opened state(openNew(name));
  if (!state) return;
  static_cast<void>(::link(file.c_str(), linkOf(name).c_str()));  // where there are none the time must do
  setTime(state.get(), status.st_mtim);
}

std::vector<std::string> LeftStates::names() const {
  std::vector<std::string> names;
  for (const fs::path& state : unfinished::entriesOf(hidden_ / "states"))
    names.push_back(state.filename().string());
  return names;
}

bool LeftStates::hold(const fs::path& file) const {
  const std::string name = file.filename().string();
  struct stat own = {}, state = {}, link = {};
  if (!isPlainFile(file, own) || !isPlainFile(stateOf(name), state)) return false;
  takeWrittenTimes(stateOf(name), state);
  if (isPlainFile(linkOf(name), link) && link.st_ino != own.st_ino) return false;
  return isSame(state.st_mtim, own.st_mtim) || isOfMarkedChange(own, state);
}

void LeftStates::create(const fs::path& file) const {
  struct stat status = {};
  if (::lstat(file.c_str(), &status) == 0) return;
  const std::string name = file.filename().string();
  const Opened state(openNew(name));
  if (!state) return;
  markWriting(state.get());
  const fs::path link = linkOf(name);
  const Opened made(::open(link.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
  if (made && ::link(link.c_str(), file.c_str()) != 0) ::unlink(link.c_str());
}

int LeftStates::open(const fs::path& file) const {
  return ::open(stateOf(file.filename().string()).c_str(), O_WRONLY | O_NOFOLLOW | O_CLOEXEC);
}
void LeftStates::markWriting(int state) {
  struct stat status = {};
  const bool isKnown = ::fstat(state, &status) == 0;
  const timespec times[] = {kBeingWritten, status.st_mtim};
  if (!isKnown || ::futimens(state, times) != 0)
    static_cast<void>(::pwrite(state, &kBeingWritten, sizeof kBeingWritten, 0));
}
void LeftStates::put(int state, int file) {
  struct stat status = {};
  if (::fstat(file, &status) == 0) setTime(state, status.st_mtim);
}

}  // namespace qiro
