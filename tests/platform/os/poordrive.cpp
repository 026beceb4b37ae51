/*
 * Stands in front of the C library: functions with the names of system calls are defined here, so
 * the program's calls reach them first. Each looks at the shared settings and then either hands
 * the call on to the next definition of that name or sets errno and returns -1. The calls that
 * link, remove or rename also pass through countChange, which can end the process just before the
 * change. The settings are plain globals that are read anew at every call, so a test can alter
 * them between two calls.
 */
#include "tests/platform/os/poordrive.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdarg>
#include <cstring>

namespace qiro::test {

PoorDrive poorDrive;
std::string machine;

// The path is compared as text: relative paths and links are not resolved first.
bool isOnPoorDrive(const std::filesystem::path& path) {
  return !poorDrive.folder.empty() && path.string().starts_with(poorDrive.folder);
}
bool isOnPoorDrive(int file) {
  // readlink writes no terminator. The array is all zeros and its last byte is never offered, so
  // the text ends in any case.
  char path[4096] = {};
  return !poorDrive.folder.empty() &&
         ::readlink(("/proc/self/fd/" + std::to_string(file)).c_str(), path, sizeof path - 1) > 0 &&
         isOnPoorDrive(std::filesystem::path(path));
}
void countChange(const std::filesystem::path& path) {
  // With 2, two changes pass and the third ends the process before it is made. The order of the
  // conditions matters: changes elsewhere do not count down, and -1 stays as it is. _exit runs no
  // destructors or exit handlers, so nothing is tidied up, as after a crash.
  if (poorDrive.changesUntilDeath >= 0 && isOnPoorDrive(path) && poorDrive.changesUntilDeath-- == 0)
    ::_exit(1);
}

namespace {

template <class Function>
Function* systemsOwn(Function*, const char* name) {
  // RTLD_NEXT looks behind this definition. Calling the function by its name would come back here
  // without end. The first parameter only lends its type.
  return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}
int refuse(int error) {
  errno = error;
  return -1;
}
// The system looks first whether the name is free.
int refuseName(const char* name) {
  struct stat there = {};
  // lstat does not follow links, so a link that leads nowhere also counts as a taken name.
  return refuse(::lstat(name, &there) == 0 ? EEXIST : EPERM);
}

}  // namespace
}  // namespace qiro::test

using namespace qiro::test;

// The platform's calls arrive here.
extern "C" int link(const char* from, const char* to) noexcept {
  // Looked up at the first call and kept from then on.
  static auto* const own = systemsOwn(&link, "link");
  countChange(to);
  return poorDrive.hasLinks || !isOnPoorDrive(to) ? own(from, to) : refuseName(to);
}
extern "C" int linkat(int fromFolder, const char* from, int toFolder, const char* to, int how) noexcept {
  static auto* const own = systemsOwn(&linkat, "linkat");
  countChange(to);
  return poorDrive.hasLinks || !isOnPoorDrive(to) ? own(fromFolder, from, toFolder, to, how) : refuseName(to);
}
extern "C" int symlink(const char* goal, const char* path) noexcept {
  static auto* const own = systemsOwn(&symlink, "symlink");
  // Unlike link, this does not count as a change for changesUntilDeath.
  return poorDrive.hasSymbolicLinks || !isOnPoorDrive(path) ? own(goal, path) : refuseName(path);
}
extern "C" int mkdir(const char* path, mode_t mode) noexcept {
  static auto* const own = systemsOwn(&mkdir, "mkdir");
  const int made = own(path, mode);
  // A folder that could not be made uses up nothing. With foldersTakenAway at 1, the first folder
  // made on the drive is gone again at once and reported as ENOENT, and the next one stays.
  if (made != 0 || poorDrive.foldersTakenAway == 0 || !isOnPoorDrive(path)) return made;
  --poorDrive.foldersTakenAway, ::rmdir(path);
  return refuse(ENOENT);
}
extern "C" int unlink(const char* path) noexcept {
  static auto* const own = systemsOwn(&unlink, "unlink");
  countChange(path);
  return own(path);
}
extern "C" int remove(const char* path) noexcept {
  static auto* const own = systemsOwn(static_cast<int (*)(const char*) noexcept>(&remove), "remove");
  countChange(path);
  return own(path);
}
extern "C" int renameat2(int fromFolder, const char* from, int toFolder, const char* to,
                         unsigned how) noexcept {
  static auto* const own = systemsOwn(&renameat2, "renameat2");
  countChange(to);
  return own(fromFolder, from, toFolder, to, how);
}
extern "C" int fchmod(int file, mode_t mode) noexcept {
  static auto* const own = systemsOwn(&fchmod, "fchmod");
  return poorDrive.hasModes || !isOnPoorDrive(file) ? own(file, mode) : refuse(EPERM);
}
extern "C" int futimens(int file, const timespec* times) noexcept {
  static auto* const own = systemsOwn(&futimens, "futimens");
  return poorDrive.hasTimes || !isOnPoorDrive(file) ? own(file, times) : refuse(EPERM);
}
extern "C" int utimensat(int folder, const char* path, const timespec* times, int how) noexcept {
  static auto* const own = systemsOwn(&utimensat, "utimensat");
  return poorDrive.hasTimes || !isOnPoorDrive(path) ? own(folder, path, times, how) : refuse(EPERM);
}
extern "C" ssize_t sendfile(int to, int from, off_t* offset, size_t count) noexcept {
  static auto* const own = systemsOwn(&sendfile, "sendfile");
  // The file that is read decides, not the one that is written. EINVAL is also what Linux reports
  // for files that sendfile cannot handle, so callers can fall back to plain reading and writing.
  return poorDrive.sendsFiles || !isOnPoorDrive(from) ? own(to, from, offset, count) : refuse(EINVAL);
}
extern "C" int close(int file) {
  static auto* const own = systemsOwn(&close, "close");
  // Must be asked before closing, as afterwards the number no longer leads to a file. Files opened
  // only for reading close without the error.
  const bool fails =
      poorDrive.closeError != 0 && (::fcntl(file, F_GETFL) & O_ACCMODE) != O_RDONLY && isOnPoorDrive(file);
  const int closed = own(file);
  // The file is closed even when an error is reported, so a caller must not close the number
  // again.
  return fails ? refuse(poorDrive.closeError) : closed;
}
extern "C" int gethostname(char* name, size_t size) noexcept {
  static auto* const own = systemsOwn(&gethostname, "gethostname");
  if (machine.empty()) return own(name, size);
  std::strncpy(name, machine.c_str(), size);
  return 0;
}
extern "C" int fcntl(int file, int command, ...) {
  static auto* const own = systemsOwn(&fcntl, "fcntl");
  va_list arguments;
  va_start(arguments, command);
  // The type of the third argument depends on the command. It is taken as a pointer and handed on
  // without being looked at.
  void* const argument = va_arg(arguments, void*);
  va_end(arguments);
  // Only these two commands on locks of open file descriptions can be refused; F_GETFL, which
  // close uses above, passes through.
  const bool isLock = command == F_OFD_SETLK || command == F_OFD_GETLK;
  return isLock && poorDrive.lockError != 0 && isOnPoorDrive(file) ? refuse(poorDrive.lockError)
                                                                   : own(file, command, argument);
}
