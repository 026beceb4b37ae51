/*
 * Turns the library's wide paths into paths of the system and works on files with them: tests,
 * makes, removes, copies, reads and replaces them. Paths go through toSystemPath first, so that a
 * name in another letter case still reaches its file. done() keeps the errno value of an operation
 * in a number of this thread, which GetLastError() later translates for result codes and messages.
 * Writing as a rule fills a new file in the target's folder, saves it to the disk and only then
 * gives it the target's name. saveTogether does the saving for files that are written already,
 * with helper threads when there are many.
 */
#include "platform/os/files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <system_error>
#include <thread>

#include "platform/os/descriptor.h"
#include "platform/os/filecopying.h"
#include "platform/os/filerights.h"
#include "platform/os/foldernames.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

// An errno value, 0 after success. Each thread has its own, so what a helper thread meets must be
// carried over to the caller's, as saveTogether does.
thread_local std::uint32_t last = 0;

bool done(const std::error_code& error) {
  last = static_cast<std::uint32_t>(error.value());
  return !error;
}

// For calls that answer 0 on success. It reads errno, so nothing that may change errno can come
// between the call and this. Who has a descriptor passes -1 or 0 instead, since a good descriptor
// is seldom 0.
bool done(int result) {
  last = result == 0 ? 0 : static_cast<std::uint32_t>(errno);
  return result == 0;
}

// What is there under another letter case, else the name itself.
fs::path findEntry(const fs::path& folder, const fs::path& name) {
  // An empty folder is the current one. It is searched as ".", but the result is still put
  // together with the empty path, so a relative name stays as short as it was.
  const std::string found = entryNoCase(folder.empty() ? "." : folder, name.string());
  return folder / (found.empty() ? name : fs::path(found));
}

}  // namespace

// Looks for the exact name first and searches folders only when that is missing. With a folder
// "maps" on the disk, "/data/MAPS/a.shp" becomes "/data/maps/a.shp". What is found nowhere keeps
// its spelling, so the result also serves for files yet to be made. lstat lets a link count as
// present even when it leads nowhere.
fs::path toSystemPath(std::wstring_view path) {
  std::string name = toUtf8(path);
  std::replace(name.begin(), name.end(), '\\', '/');
  struct stat ignored;
  // What is longer than a path can be is none.
  if (name.empty() || name.size() >= PATH_MAX || ::lstat(name.c_str(), &ignored) == 0) return name;
  const fs::path whole(name), folder = whole.parent_path(), last = whole.filename();
  // When the folder is there as spelled, one search for the last name is enough. A path that ends
  // with a separator has an empty last name and takes the long way below.
  const bool isInFolder = !last.empty() && !folder.empty() && ::lstat(folder.c_str(), &ignored) == 0;
  if (isInFolder) return findEntry(folder, last);
  fs::path found;
  for (const fs::path& part : whole) {
    const fs::path next = found / part;
    // Goes from the left, so each part is searched in the folder as it was really found. The empty
    // part after a closing separator is kept and not searched.
    found = ::lstat(next.c_str(), &ignored) == 0 || part.empty() ? next : findEntry(found, part);
  }
  return found;
}

bool FileExists(std::wstring_view path) {
  std::error_code error;
  return !path.empty() && fs::exists(toSystemPath(path), error);
}

bool isFolder(std::wstring_view path) {
  std::error_code error;
  return !path.empty() && fs::is_directory(toSystemPath(path), error);
}

std::int64_t fileSize(std::wstring_view path) {
  std::error_code error;
  const auto size = fs::file_size(toSystemPath(path), error);
  return error ? -1 : static_cast<std::int64_t>(size);
}

bool CreateDirectories(std::wstring_view path) {
  std::error_code error;
  fs::create_directories(toSystemPath(path), error);
  // create_directories also answers false for a folder that was there before, so its answer is not
  // used: no error and a folder at the path make success.
  return done(error) && isFolder(path);
}

bool CreateDirectoryW(std::wstring_view path) { return done(::mkdir(toSystemPath(path).c_str(), 0777)); }

bool RemoveDirectoryW(std::wstring_view path) { return done(::rmdir(toSystemPath(path).c_str())); }

bool removeTree(std::wstring_view path) {
  std::error_code error;
  fs::remove_all(toSystemPath(path), error);
  // Nothing at the path is no error for remove_all, so removing what is gone already succeeds.
  return done(error);
}

bool DeleteFileW(std::wstring_view path) { return done(::unlink(toSystemPath(path).c_str())); }

bool CopyFileW(std::wstring_view from, std::wstring_view to, bool failIfExists) {
  const fs::path source = toSystemPath(from), target = toSystemPath(to);
  std::error_code ignored;
  const std::error_code error = copyPlainFile(source, target);
  // Only a target that is in the way leads on to replacing it, and only where the caller allows
  // that. A file copied onto itself under another path ends here with the "exists" error and is
  // not replaced by its own copy.
  if (failIfExists || error != std::errc::file_exists || fs::equivalent(source, target, ignored))
    return done(error);
  return done(putCopy(source, target));
}

bool MoveFileW(std::wstring_view from, std::wstring_view to) {
  // rename would replace an existing file without a word, so the target is looked for first. A
  // move to another file system fails with EXDEV, which GetLastError() gives as 17.
  if (FileExists(to)) {
    last = EEXIST;
    return false;
  }
  std::error_code error;
  fs::rename(toSystemPath(from), toSystemPath(to), error);
  return done(error);
}

bool setReadOnly(std::wstring_view path, bool readOnly) {
  std::error_code error;
  // Takes write permission from everybody but gives it back to the owner alone: 0664 becomes 0444,
  // and then 0644.
  const auto write = fs::perms::owner_write | fs::perms::group_write | fs::perms::others_write;
  fs::permissions(toSystemPath(path), readOnly ? write : fs::perms::owner_write,
                  readOnly ? fs::perm_options::remove : fs::perm_options::add, error);
  return done(error);
}

bool isWritableFolder(std::wstring_view path) {
  // Making a file in a folder needs both the right to write and the right to enter. AT_EACCESS
  // asks for the effective user, as a later open would.
  return isFolder(path) && ::faccessat(AT_FDCWD, toSystemPath(path).c_str(), W_OK | X_OK, AT_EACCESS) == 0;
}

std::wstring GetTempFileNameW(std::wstring_view folder, std::wstring_view prefix) {
  std::string name = (toSystemPath(folder) / (toUtf8(prefix) + "XXXXXX")).string();
  // mkstemp writes the letters it chose over the X's in name itself, and makes the file, so the
  // name is taken from then on.
  const int file = ::mkstemp(name.data());
  if (!done(file < 0 ? -1 : 0)) return {};
  ::close(file);
  return fromUtf8(name);
}

std::wstring GetTempName(std::wstring_view folder, std::wstring_view prefix) {
  const std::wstring name = GetTempFileNameW(folder, prefix);
  if (!name.empty()) DeleteFileW(name);
  return name;
}

std::wstring temporaryFolder() {
  std::error_code error;
  const fs::path folder = fs::temp_directory_path(error);
  return error ? L"/tmp" : fromUtf8(folder.string());
}

std::wstring currentDirectory() {
  std::error_code error;
  const fs::path folder = fs::current_path(error);
  return done(error) ? fromUtf8(folder.string()) : std::wstring();
}

bool setCurrentDirectory(std::wstring_view path) { return done(::chdir(toSystemPath(path).c_str())); }

namespace {

// For a file that takes the target's place, if there is one.
void takeRightsOf(const fs::path& target, int file) {
  // After a failed open nothing is called here, so errno still holds the reason when writeNew
  // reads it. Without an old file the new one keeps 0666 less the umask.
  const auto rights = file < 0 ? std::nullopt : rightsOf(target);
  if (rights) takeRights(file, *rights);
}

// Opens a new file beside the target.
int createBeside(const fs::path& target, std::string& name) {
  int file = -1;
  do {
    name = nameBeside(target);
    // O_EXCL refuses a name that is taken, even by a link, and the loop asks for another. Any
    // other error ends it.
    file = ::open(name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
  } while (file < 0 && errno == EEXIST);
  takeRightsOf(target, file);
  return file;
}

// A file without a name goes with a process that dies.
int createUnnamed(const fs::path& target) {
  // The folder must be the target's own: a link or a rename cannot go from one file system to
  // another.
  const fs::path folder = target.has_parent_path() ? target.parent_path() : ".";
  const int file = ::open(folder.c_str(), O_WRONLY | O_TMPFILE | O_CLOEXEC, 0666);
  takeRightsOf(target, file);
  return file;
}

bool giveName(int file, const std::string& name) {
  // Links the open file by its entry in /proc, which AT_SYMLINK_FOLLOW resolves to the file
  // itself. linkat does not replace anything: a name that is taken gives EEXIST.
  return ::linkat(AT_FDCWD, ("/proc/self/fd/" + std::to_string(file)).c_str(), AT_FDCWD, name.c_str(),
                  AT_SYMLINK_FOLLOW) == 0;
}

// Of a file's bytes, from its beginning.
bool writeAll(int file, std::string_view bytes) {
  // write may take fewer bytes than it is given, so the rest goes round again. The fsync at the
  // end comes before any rename, or a crash could leave the new name with missing content.
  while (!bytes.empty()) {
    const ssize_t count = ::write(file, bytes.data(), bytes.size());
    if (count <= 0) return false;
    bytes.remove_prefix(static_cast<std::size_t>(count));
  }
  return ::fsync(file) == 0;
}

// Where nothing has the target's name, the unnamed file gets it directly and name stays empty.
// Where an old file stands, giveName fails, the new one gets a name beside it, and rename puts it
// over the old one in one step. With named set, the file has such a name from the beginning.
bool writeNew(const fs::path& target, std::string_view bytes, bool named) {
  std::string name;  // empty once it is the target's
  const int file = named ? createBeside(target, name) : createUnnamed(target);
  if (!done(file < 0 ? -1 : 0)) return false;
  bool written = writeAll(file, bytes);
  if (written && !named && !giveName(file, target.string())) {
    do name = nameBeside(target);
    while (!(written = giveName(file, name)) && errno == EEXIST);
  }
  // errno is kept before close can change it. An error from close, where some drives first report
  // a failed write, counts only if nothing failed earlier.
  int error = written ? 0 : errno;
  if (::close(file) != 0 && !error) error = errno;
  if (!error && !name.empty() && ::rename(name.c_str(), target.c_str()) != 0) error = errno;
  // The target still has its old content here, and only the new file goes. One without a name is
  // gone with its last descriptor.
  if (error && !name.empty()) ::unlink(name.c_str());
  last = static_cast<std::uint32_t>(error);
  return !error;
}

// Not all systems know files without names, and not all folders take a second file.
bool writeAt(const fs::path& place, std::string_view bytes) {
  std::error_code missing;
  if (fs::is_other(fs::status(place, missing)))  // a device, which a file would take the place of
    return done(std::make_error_code(std::errc::invalid_argument));
  // The second attempt runs after any failure of the first, and its error is then the one in last.
  if (writeNew(place, bytes, false) || writeNew(place, bytes, true)) return true;
  return takesNoFile(place) &&
         done(writeInto(place, bytes.size(), [&](int file) { return writeAll(file, bytes); }));
}

}  // namespace

bool writeFileWhole(std::wstring_view path, std::string_view bytes) {
  std::error_code error;
  const fs::path place = placeToWrite(toSystemPath(path), error);
  return error ? done(error) : writeAt(place, bytes);
}

bool writeFileHere(std::wstring_view path, std::string_view bytes) {
  const fs::path place = toSystemPath(path);
  std::error_code missing;
  // For a link, rename takes the place of the link itself, and the file it leads to stays as it
  // was. Anything else is written as usual.
  return fs::is_symlink(place, missing) ? writeAt(place, bytes) : writeFileWhole(path, bytes);
}

namespace {

// The disk begins with it, and nobody waits.
void beginSaving(const std::string& name) {
  // O_NONBLOCK keeps a pipe without a writer from holding up the open. A failure here is not
  // reported, since save() opens the file again and tells.
  const int file = ::open(name.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
  if (file < 0) return;
  ::sync_file_range(file, 0, 0, SYNC_FILE_RANGE_WRITE);
  ::close(file);
}

// Who may not read a file cannot open it: the disk saves all that it has then.
bool save(const std::string& name) {
  int file = ::open(name.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
  const bool isClosed = file < 0 && errno == EACCES;
  // The "." makes a bare name lead to the current folder instead of an empty path. syncfs then
  // saves the whole file system that the folder is on.
  if (isClosed) file = ::open((fs::path(name).parent_path() / ".").c_str(), O_RDONLY | O_CLOEXEC);
  if (file < 0) return false;
  int result = isClosed ? ::syncfs(file) : ::fsync(file);
  if (result != 0 && errno == EINVAL) result = ::syncfs(file);  // some drives save no folders by themselves
  // close may change errno, and saveTogether reads it after the return.
  const int error = errno;
  ::close(file);
  errno = error;
  return result == 0;
}

}  // namespace

std::wstring saveTogether(const std::vector<std::wstring>& paths) {
  constexpr std::size_t most = 16;  // files at once: the disk's journal is written once for all that wait
  constexpr std::size_t few = 8;    // threads would cost more than they save
  std::vector<std::string> names;
  // One place for each path. No two threads get the same index from next, so they write here
  // without a lock.
  std::vector<int> errors(paths.size());
  std::atomic<std::size_t> next = 0;
  for (const std::wstring& path : paths) names.push_back(toSystemPath(path).string());
  if (names.size() <= few) {
    for (const std::string& name : names) beginSaving(name);
  }
  const auto saveNext = [&] {
    for (std::size_t i; (i = next++) < names.size();)
      if (!save(names[i])) errors[i] = errno;
  };
  {
    std::vector<std::jthread> helpers;
    try {
      // This thread works too and is counted as one: 10 files get 9 helpers, 40 files get 15. Up
      // to 8 files are saved by this thread alone, after the disk has been told to begin with all
      // of them.
      while (names.size() > few && helpers.size() + 1 < std::min(most, names.size()))
        helpers.emplace_back(saveNext);
    } catch (const std::system_error&) {
      // The user has no more threads: those that are there do it.
    }
    // The helpers are joined at the end of this block, so errors is complete when it is searched
    // below.
    saveNext();
  }
  // The first in the order of paths, whichever failed first in time.
  const auto lost = std::ranges::find_if(errors, [](int error) { return error != 0; });
  last = lost == errors.end() ? 0 : static_cast<std::uint32_t>(*lost);
  return lost == errors.end() ? std::wstring() : paths[static_cast<std::size_t>(lost - errors.begin())];
}

int openFolder(const fs::path& folder) {
  // Refuses a link as the last part of the path, and what is not a folder.
  return ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
}

bool isStillAt(int file, const fs::path& path) {
  struct stat opened = {}, named = {};
  // Device and inode number together name a file. While the file is open its number cannot go to
  // another one, so equal numbers mean the same file.
  return ::fstat(file, &opened) == 0 && ::stat(path.c_str(), &named) == 0 && opened.st_dev == named.st_dev &&
         opened.st_ino == named.st_ino;
}

// Some files of the system do not say their size: reading goes on until there is no more.
bool readAll(int file, std::string& bytes, std::size_t most) {
  struct stat status = {};
  bytes.clear();
  if (::fstat(file, &status) != 0) return false;
  if (!S_ISREG(status.st_mode)) return errno = S_ISDIR(status.st_mode) ? EISDIR : EACCES, false;
  const auto size = static_cast<std::size_t>(status.st_size);
  if (size > most) return errno = EFBIG, false;
  // The one byte more lets the end show without growing: for 5 bytes there is room for 6, the
  // first read brings 5, the next one 0. A file that gives its size as 0 begins with 1 byte, and
  // the room doubles as it fills.
  bytes.resize(size + 1);
  for (std::size_t at = 0;;) {
    if (at == bytes.size()) bytes.resize(2 * at);
    const ssize_t count = ::read(file, bytes.data() + at, bytes.size() - at);
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return bytes.resize(at), count == 0;
    at += static_cast<std::size_t>(count);
  }
}

bool readFile(std::wstring_view path, std::string& bytes) {
  constexpr std::size_t kMost = std::numeric_limits<std::uint32_t>::max();  // what a stream in memory takes
  bytes.clear();
  const Opened file(::open(toSystemPath(path).c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  // errno comes from the open or from readAll, whichever failed, and is read before the file is
  // closed.
  const bool isRead = file && readAll(file.get(), bytes, kMost);
  last = isRead ? 0 : static_cast<std::uint32_t>(errno);
  return isRead;
}

std::uint32_t lastError() { return last; }
void setLastError(std::uint32_t error) { last = error; }

std::wstring errorText(std::uint32_t error) {
  return fromUtf8(std::generic_category().message(static_cast<int>(error)));
}

namespace {

// Files of other programs and peers number errors in their own way.
constexpr struct ErrorNumber {
  // Numbers on both sides occur more than once, and the first row that fits wins, so the order
  // counts: ENOMEM goes out as 8 and not 14, EBUSY as 32, while 14 and 33 are still understood on
  // the way in. A 5 is read as EACCES.
  int here;
  std::uint32_t there;
} kErrorNumbers[] = {
    {ENOENT, 2},   {ENOTDIR, 3},     {EMFILE, 4},   {EACCES, 5},         {EPERM, 5},
    {EBADF, 6},    {ENOMEM, 8},      {ENOMEM, 14},  {EXDEV, 17},         {EROFS, 19},
    {EBUSY, 32},   {EBUSY, 33},      {EINVAL, 87},  {EPIPE, 109},        {ENOSPC, 112},
    {EDQUOT, 112}, {ENOTEMPTY, 145}, {EEXIST, 183}, {ENAMETOOLONG, 206},
};

}  // namespace

std::wstring textOfCodedError(std::uint32_t wanted) {
  for (const ErrorNumber& number : kErrorNumbers) {
    if (number.there == wanted) return errorText(static_cast<std::uint32_t>(number.here));
  }
  return {};
}

std::uint32_t GetLastError() {
  for (const ErrorNumber& number : kErrorNumbers) {
    if (static_cast<std::uint32_t>(number.here) == last) return number.there;
  }
  return last ? 31 : 0;  // "a device does not function"
}

// With no failure on record the number would be 0, which makes a code of success, hence E_FAIL.
// ENOENT gives 2 and so 0x80070002.
HRESULT lastErrorCode() { return last ? HRESULT_FROM_WIN32(GetLastError()) : E_FAIL; }

}  // namespace qiro
