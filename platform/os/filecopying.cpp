#include "platform/os/filecopying.h"

#include <fcntl.h>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cerrno>

#include "platform/com/answer.h"
#include "platform/os/descriptor.h"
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
std::error_code copyWithMode(const fs::path& from, const fs::path& to) {
  struct stat status = {};
  const Opened source(::open(from.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  if (!source || ::fstat(source.get(), &status) != 0) return lastOne();
  if (!S_ISREG(status.st_mode)) return std::make_error_code(std::errc::not_supported);
  const mode_t mode = status.st_mode & ALLPERMS;
  Opened target(::open(to.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode));
  if (!target) return lastOne();
  static_cast<void>(::fchmod(target.get(), mode));
  ssize_t count = 1;
  while (count > 0) count = copyPiece(source.get(), target.get());
  // Network drives may say only here that they have no room.
  return count < 0 || ::close(target.release()) != 0 ? lastOne() : std::error_code();
}

}  // namespace

std::error_code copyPlainFile(const fs::path& from, const fs::path& to) {
  const std::error_code error = copyWithMode(from, to);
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

std::error_code takePlace(const fs::path& made, const fs::path& place) {
  std::error_code error;
  if (fs::exists(place, error) && !saveTogether({fromUtf8(made.string())}).empty())
    return {static_cast<int>(lastError()), std::generic_category()};
  fs::rename(made, place, error);
  return error;
}

void requireSaved(const std::vector<std::wstring>& paths) {
  if (const std::wstring lost = saveTogether(paths); !lost.empty())
    throw Failure{lastErrorCode(), L"'" + lost + L"' cannot be saved: " + errorText(lastError())};
}

}  // namespace qiro
