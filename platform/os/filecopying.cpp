#include "platform/os/filecopying.h"

namespace qiro {

namespace fs = std::filesystem;

std::error_code copyPlainFile(const fs::path& from, const fs::path& to, fs::copy_options options) {
  std::error_code error, ignored;
  if (fs::copy_file(from, to, options, error) || error != std::errc::io_error) return error;
  // What it has written is still there.
  const bool isFull = fs::space(to.parent_path(), ignored).available == 0;
  return isFull ? std::make_error_code(std::errc::no_space_on_device) : error;
}

}  // namespace qiro
