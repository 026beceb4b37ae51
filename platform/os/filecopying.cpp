#include "platform/os/filecopying.h"

#include <fcntl.h>
#include <sys/sendfile.h>

#include <cerrno>

#include "platform/com/answer.h"
#include "platform/os/descriptor.h"
#include "platform/os/files.h"

namespace qiro {

namespace fs = std::filesystem;

namespace {

// Sticks and shares may know no modes, and the standard library's copy fails when it cannot give one.
std::error_code copyBytes(const fs::path& from, const fs::path& to) {
  constexpr std::size_t kPiece = 1 << 30;
  const Opened source(::open(from.c_str(), O_RDONLY | O_CLOEXEC));
  const Opened target(source ? ::open(to.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666) : -1);
  ssize_t count = target ? 1 : -1;
  while (count > 0) count = ::sendfile(target.get(), source.get(), nullptr, kPiece);
  return count < 0 ? std::error_code(errno, std::generic_category()) : std::error_code();
}

}  // namespace

std::error_code copyPlainFile(const fs::path& from, const fs::path& to) {
  std::error_code error, ignored;
  const bool isNew = !fs::exists(to, ignored);
  if (fs::copy_file(from, to, error)) return error;
  if (error == std::errc::operation_not_permitted && isNew) {
    fs::remove(to, ignored);
    error = copyBytes(from, to);
  }
  if (error != std::errc::io_error) return error;
  // What it has written is still there.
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
