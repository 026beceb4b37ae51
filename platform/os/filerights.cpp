#include "platform/os/filerights.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/os/descriptor.h"
#include "platform/os/files.h"
#include "platform/os/utf8.h"

namespace qiro {
namespace {

constexpr mode_t kLetters = 0777;

}  // namespace

std::optional<FileRights> rightsOf(const std::filesystem::path& file) {
  struct stat status {};
  if (::lstat(file.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) return {};
  return FileRights{status.st_mode & kLetters, status.st_gid};
}

void takeRights(int opened, const FileRights& rights) {
  struct stat now {};
  if (::fstat(opened, &now) != 0 || !S_ISREG(now.st_mode)) return;
  mode_t mode = rights.mode;
  if (rights.group != now.st_gid && ::fchown(opened, static_cast<uid_t>(-1), rights.group) != 0)
    mode &= ~static_cast<mode_t>(S_IRWXG) | ((mode & S_IRWXO) << 3);
  if (mode != (now.st_mode & kLetters)) static_cast<void>(::fchmod(opened, mode));
}

void takeRights(const std::filesystem::path& file, const FileRights& rights) {
  const Opened opened(::open(file.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  if (opened) takeRights(opened.get(), rights);
}

std::optional<FileRights> rightsBeside(const std::filesystem::path& main, const std::filesystem::path& file) {
  const auto own = rightsOf(file);
  return own ? own : rightsOf(main);
}

bool writeFileBeside(const std::filesystem::path& main, const std::filesystem::path& file,
                     std::string_view bytes) {
  const auto rights = rightsBeside(main, file);
  if (!writeFileWhole(fromUtf8(file.string()), bytes)) return false;
  if (rights) takeRights(file, *rights);
  return true;
}

}  // namespace qiro
