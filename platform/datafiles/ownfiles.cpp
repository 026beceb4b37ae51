/*
 * Reads files that lie beside a dataset, and refuses those that a link leads into another folder,
 * that isOfNamesake sorts out, or that are no regular files. openOwn checks and opens; readOwnFile
 * reads from its descriptor and leaves the reason of a failure in the last error, by which
 * readOwnText chooses between an empty text and a Failure. isOwnFile makes the checks without
 * opening the file.
 */
#include "platform/datafiles/ownfiles.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "platform/com/answer.h"
#include "platform/datafiles/sharedfiles.h"
#include "platform/os/descriptor.h"
#include "platform/os/files.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

bool isPlain(const struct stat& status) { return S_ISREG(status.st_mode); }

// Links are followed only where there are any: most data has none.
fs::path followed(const fs::path& path) {
  struct stat status;
  // Only the last part is tested, so links among the folders may stay in the path; isSameFolder
  // therefore compares device and inode.
  if (::lstat(path.c_str(), &status) == 0 && !S_ISLNK(status.st_mode)) return path;
  std::error_code error;
  fs::path real = fs::canonical(path, error);
  return error ? path : real;
}

fs::path folderOf(const fs::path& file) { return file.has_parent_path() ? file.parent_path() : "."; }

bool isSameFolder(const fs::path& one, const fs::path& other) {
  struct stat a, b;
  return one == other || (::stat(one.c_str(), &a) == 0 && ::stat(other.c_str(), &b) == 0 &&
                          a.st_dev == b.st_dev && a.st_ino == b.st_ino);
}

// Nothing is opened that could wait, begin something, or never end. What takes the file's place meanwhile is
// no link either.
Opened openOwn(std::wstring_view dataset, std::wstring_view file) {
  const fs::path data = toSystemPath(dataset), written = toSystemPath(file), place = followed(written);
  const bool isElsewhere = !isSameFolder(folderOf(followed(data)), folderOf(place));
  if (isElsewhere || isOfNamesake(data, written)) {
    // A namesake's file counts as missing, one elsewhere as forbidden. readOwnText throws for
    // neither, since isOwnFile denies both.
    errno = isElsewhere ? EACCES : ENOENT;
    return Opened(-1);
  }
  const Opened folder(::open(folderOf(place).c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
  struct stat status;
  if (!folder || ::fstatat(folder.get(), place.filename().c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0)
    return Opened(-1);
  // Set beforehand, because isPlain refuses without a system call that fails.
  errno = EACCES;
  if (!isPlain(status)) return Opened(-1);
  Opened opened(
      ::openat(folder.get(), place.filename().c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  // Asked again of the descriptor, as another file may have come under the name since fstatat.
  return opened && ::fstat(opened.get(), &status) == 0 && isPlain(status) ? std::move(opened) : Opened(-1);
}

}  // namespace

bool isOwnFile(std::wstring_view dataset, std::wstring_view file) {
  const fs::path data = toSystemPath(dataset), written = toSystemPath(file), place = followed(written);
  struct stat status;
  return ::lstat(place.c_str(), &status) == 0 && isPlain(status) &&
         isSameFolder(folderOf(followed(data)), folderOf(place)) && !isOfNamesake(data, written);
}

bool readOwnFile(std::wstring_view dataset, std::wstring_view file, std::string& bytes, std::size_t most) {
  bytes.clear();
  const Opened opened = openOwn(dataset, file);
  const bool done = opened && readAll(opened.get(), bytes, most);
  // The descriptor is still open here, so closing it cannot change errno first.
  setLastError(done ? 0 : static_cast<std::uint32_t>(errno));
  return done;
}

std::string readOwnText(std::wstring_view dataset, std::wstring_view file) {
  std::string text;
  if (readOwnFile(dataset, file, text)) return text;
  const std::uint32_t why = lastError();
  if (why != ENOENT && isOwnFile(dataset, file))
    throw Failure{E_ACCESSDENIED, L"'" + std::wstring(file) + L"' cannot be read: " + errorText(why) + L"."};
  return {};
}

bool isReadable(std::wstring_view file) {
  char first = 0;
  const Opened opened(::open(toSystemPath(file).c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  // A folder can be opened but not read, so one byte is tried; an empty file gives 0 and is
  // readable.
  return opened && ::read(opened.get(), &first, 1) >= 0;
}

std::wstring placeOfData(std::wstring_view dataset) {
  return fromUtf8(followed(toSystemPath(dataset)).string());
}

bool isSameFolder(std::wstring_view one, std::wstring_view other) {
  return isSameFolder(folderOf(followed(toSystemPath(one))), folderOf(followed(toSystemPath(other))));
}

bool isLink(std::wstring_view path) {
  const fs::path place = toSystemPath(path);
  std::error_code ignored;
  // "/data/link/" has no file name, and its parent path is "/data/link"; with the slash, the link
  // itself would be followed.
  return fs::is_symlink(place.has_filename() ? place : place.parent_path(), ignored);
}

}  // namespace qiro
