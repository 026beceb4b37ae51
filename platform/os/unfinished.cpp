/*
 * Asks the system about entries, folders and notes, and keeps apart "nothing is there" and "cannot
 * be known". The first gives an empty answer, the second throws Unreadable, so a caller never has
 * to look at errno.
 */
#include "platform/os/unfinished.h"

#include <fcntl.h>

#include <cerrno>

#include "platform/os/descriptor.h"
#include "platform/os/files.h"

namespace qiro::unfinished {
namespace {

namespace fs = std::filesystem;

// ENOTDIR comes when a part of the path before the last is a file: then nothing can lie below it.
bool saysNothingIsThere(int error) { return error == ENOENT || error == ENOTDIR; }

constexpr std::size_t kLongest = 64 << 20;

}  // namespace

Unreadable::Unreadable(const fs::path& path, int error)
    : Failure{E_ACCESSDENIED, L"'" + fromUtf8(path.string()) + L"' cannot be read: " +
                                  errorText(static_cast<std::uint32_t>(error)) +
                                  L". It tells which data counts there, so nothing was changed."} {}

std::optional<struct stat> statusOf(const fs::path& entry) {
  struct stat status = {};
  if (::lstat(entry.c_str(), &status) == 0) return status;
  if (!saysNothingIsThere(errno)) throw Unreadable(entry, errno);
  return {};
}

std::vector<fs::path> entriesOf(const fs::path& folder) {
  std::vector<fs::path> found;
  std::error_code error;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
    found.push_back(entry->path());
  // The loop also ends at an error midway. Half a list must not pass for the whole one.
  if (error && !saysNothingIsThere(error.value())) throw Unreadable(folder, error.value());
  return found;
}

// A pipe would wait for ever.
std::string textOf(const fs::path& file) {
  std::string text;
  // O_NOFOLLOW makes opening a link fail; as the link itself is there, that ends in Unreadable and
  // not in an empty text.
  const Opened opened(::open(file.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  if (opened && readAll(opened.get(), text, kLongest)) return text;
  // Another machine may have taken it away since it was opened. What was not there yet may just come: nothing is
  // noted before.
  const int error = errno;
  if ((opened || !saysNothingIsThere(error)) && isThere(file)) throw Unreadable(file, error);
  return {};
}

}  // namespace qiro::unfinished
