#include "platform/os/filecopying.h"

#include <fcntl.h>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <cerrno>

#include "platform/com/answer.h"
#include "platform/os/descriptor.h"
#include "platform/os/filerights.h"
#include "platform/os/files.h"

namespace qiro {

namespace fs = std::filesystem;

namespace {

std::error_code lastOne() { return {errno, std::generic_category()}; }

// From where both are, and 0 at the end. Not every drive lets the system do it by itself.
ssize_t copyPiece(int from, int to) {
  const ssize_t sent = ::sendfile(to, from, nullptr, 1 << 30);
  if (sent >= 0 || (errno != EINVAL && errno != ENOSYS)) return sent;
  std::array<char, 1 << 16> bytes;
  const ssize_t count = ::read(from, bytes.data(), bytes.size());
  for (ssize_t done = 0; done < count;) {
    const ssize_t written = ::write(to, bytes.data() + done, static_cast<std::size_t>(count - done));
    if (written < 0) return written;
    done += written;
  }
  return count;
}

// The standard library's copy fails where a drive knows no modes.
std::error_code copyWithMode(const fs::path& from, const fs::path& to, mode_t more) {
  struct stat status = {};
  const Opened source(::open(from.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  if (!source || ::fstat(source.get(), &status) != 0) return lastOne();
  if (!S_ISREG(status.st_mode)) return std::make_error_code(std::errc::not_supported);
  const mode_t mode = (status.st_mode & ALLPERMS) | more;
  Opened target(::open(to.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode));
  if (!target) return lastOne();
  static_cast<void>(::fchmod(target.get(), mode));
  ssize_t count = 1;
  while (count > 0) count = copyPiece(source.get(), target.get());
  // Network drives may say only here that they have no room.
  return count < 0 || ::close(target.release()) != 0 ? lastOne() : std::error_code();
}

}  // namespace

std::error_code copyForOwner(const fs::path& from, const fs::path& to) {
  return copyPlainFile(from, to, S_IRUSR | S_IWUSR);
}

std::error_code copyPlainFile(const fs::path& from, const fs::path& to, mode_t more) {
  const std::error_code error = copyWithMode(from, to, more);
  if (error != std::errc::io_error) return error;
  // What it has written is still there.
  std::error_code ignored;
  const bool isFull = fs::space(to.parent_path(), ignored).available == 0;
  return isFull ? std::make_error_code(std::errc::no_space_on_device) : error;
}

void keepTime(const fs::path& from, const fs::path& to) {
  std::error_code error;
  const auto time = fs::last_write_time(from, error);
  if (!error) fs::last_write_time(to, time, error);
}

fs::path placeToWrite(fs::path path, std::error_code& error) {
  constexpr int kMostLinks = 40;
  struct stat status = {};
  error.clear();
  // The system follows no link that a stranger has put into a folder for all.
  if (::faccessat(AT_FDCWD, path.c_str(), W_OK, AT_EACCESS) != 0 && errno != ENOENT) error = lastOne();
  for (int i = 0; !error && ::lstat(path.c_str(), &status) == 0 && S_ISLNK(status.st_mode); ++i) {
    const fs::path goal = fs::read_symlink(path, error);
    if (i == kMostLinks) error = std::make_error_code(std::errc::too_many_symbolic_link_levels);
    path = path.parent_path() / goal;
  }
  return path;
}

bool takesNoFile(const fs::path& place) {
  const fs::path folder = place.has_parent_path() ? place.parent_path() : ".";
  std::error_code ignored;
  return fs::is_regular_file(place, ignored) && !isWritableFolder(fromUtf8(folder.string()));
}

std::string nameBeside(const fs::path& target) {
  static std::atomic<unsigned> number = 0;
  constexpr std::size_t most = 200;  // of the 255 bytes that a name may have
  const std::string name = target.filename().string().substr(0, most);
  return target.parent_path() / (name + "." + std::to_string(::getpid()) + "-" + std::to_string(number++));
}

namespace {

// The standard library's copy empties the old file before it finds out that it may not set its mode.
std::error_code copyInto(const fs::path& from, const fs::path& place) {
  const Opened source(::open(from.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  Opened target(::open(place.c_str(), O_WRONLY | O_NONBLOCK | O_CLOEXEC));
  ssize_t count = source && target ? 1 : -1;
  while (count > 0) count = copyPiece(source.get(), target.get());
  if (count < 0 || ::ftruncate(target.get(), ::lseek(target.get(), 0, SEEK_CUR)) != 0) return lastOne();
  return ::fsync(target.get()) != 0 || ::close(target.release()) != 0 ? lastOne() : std::error_code();
}

}  // namespace

std::error_code putCopy(const fs::path& from, const fs::path& path) {
  std::error_code error, ignored;
  const fs::path place = placeToWrite(path, error);
  if (error) return error;
  if (takesNoFile(place)) return copyInto(from, place);
  const fs::path copy = nameBeside(place);
  error = copyForOwner(from, copy);
  if (!error) error = takePlace(copy, place);
  if (error) fs::remove(copy, ignored);
  return error;
}

std::error_code takePlace(const fs::path& made, const fs::path& path) {
  std::error_code error;
  const fs::path place = placeToWrite(path, error);
  if (error) return error;
  if (const auto rights = rightsOf(place)) {
    if (::access(made.c_str(), R_OK) != 0)
      ::chmod(made.c_str(), S_IRUSR | S_IWUSR);  // else it cannot take them
    takeRights(made, *rights);
    if (!saveTogether({fromUtf8(made.string())}).empty())
      return {static_cast<int>(lastError()), std::generic_category()};
  }
  if (::rename(made.c_str(), place.c_str()) == 0) return {};
  if (errno != EXDEV && !takesNoFile(place)) return lastOne();
  error = putCopy(made, place);
  if (!error) fs::remove(made, error);
  return error;
}

void requireSaved(const std::vector<std::wstring>& paths) {
  if (const std::wstring lost = saveTogether(paths); !lost.empty())
    throw Failure{lastErrorCode(), L"'" + lost + L"' cannot be saved: " + errorText(lastError())};
}

}  // namespace qiro
