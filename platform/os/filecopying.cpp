#include "platform/os/filecopying.h"

#include "platform/com/answer.h"
#include "platform/os/files.h"

namespace qiro {

namespace fs = std::filesystem;

std::error_code copyPlainFile(const fs::path& from, const fs::path& to) {
  std::error_code error, ignored;
  if (fs::copy_file(from, to, error) || error != std::errc::io_error) return error;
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
