/*
 * Reads and writes a file at any offset through one descriptor. Each write or cut raises a
 * counter, and a FileWindow compares it with the count at its last filling, so it never answers
 * from bytes that were there before an own write. Changes by other programs do not raise it.
 * Failed system calls on the way become a Failure with the path and the system's text.
 */
#include "platform/geodatabase/randomfile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "platform/com/answer.h"
#include "platform/os/descriptor.h"
#include "platform/os/files.h"

namespace qiro::store {
namespace {

constexpr std::size_t kSmallWindow = 1 << 12;
constexpr std::size_t kWindow = 1 << 18;

[[noreturn]] void failWith(const std::wstring& path, const wchar_t* what) {
  // Kept first, as building the text may change errno.
  setLastError(static_cast<std::uint32_t>(errno));
  throw Failure{lastErrorCode(), L"'" + path + L"' " + what + L": " + errorText(lastError())};
}

}  // namespace

RandomFile::RandomFile(const std::wstring& path, Mode mode) : path_(path) {
  const auto place = toSystemPath(path);
  // Made before the file is opened, since O_TRUNC already changes it. It stays null for reading.
  if (mode != Mode::read) noted_ = std::make_unique<AsideFiles::Writing>(place, mode == Mode::create);
  constexpr int kHow = O_NONBLOCK | O_CLOEXEC;  // a pipe would wait for somebody who writes
  if (mode == Mode::create) {
    file_ = ::open(place.c_str(), O_RDWR | O_CREAT | O_TRUNC | kHow, 0666);
  } else if (mode == Mode::write) {
    file_ = ::open(place.c_str(), O_RDWR | kHow);
  }
  // Asked before the next attempt: a file that can only be opened for reading must not count as
  // writable.
  writable_ = file_ >= 0;
  if (file_ < 0 && mode != Mode::create) file_ = ::open(place.c_str(), O_RDONLY | kHow);
  if (file_ < 0) failWith(path, L"cannot be opened");
  struct stat status = {};
  // Folders and devices can be opened too, but are refused. The destructor does not run when a
  // constructor throws, so the file is closed by hand.
  if (::fstat(file_, &status) == 0 && S_ISREG(status.st_mode)) return;
  ::close(file_);
  throw Failure{E_ACCESSDENIED, L"'" + path + L"' cannot be opened: it is no plain file."};
}

RandomFile::~RandomFile() { ::close(file_); }

std::uint64_t RandomFile::size() const {
  struct stat status = {};
  // A failure looks like an empty file here.
  return fstat(file_, &status) == 0 ? static_cast<std::uint64_t>(status.st_size) : 0;
}

bool RandomFile::isAt(const std::wstring& path) const { return isStillAt(file_, toSystemPath(path)); }

std::int64_t RandomFile::changedAt() const {
  struct stat status = {};
  // In nanoseconds: 2 s and 5 ns give 2'000'000'005.
  return fstat(file_, &status) == 0 ? status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec : 0;
}

// Also after a failure: part of it may be there.
class RandomFile::Change {
 public:
  explicit Change(RandomFile& file) : file_(file) {
    if (file_.noted_) file_.noted_->begin();
  }
  ~Change() {
    if (file_.noted_) file_.noted_->end(file_.file_);
  }
  Change(const Change&) = delete;
  Change& operator=(const Change&) = delete;

 private:
  RandomFile& file_;
};

void RandomFile::write(std::uint64_t offset, std::string_view bytes) {
  const Change change(*this);
  while (!bytes.empty()) {
    // Less may be written than asked: if 4096 of 10000 bytes are done, the next round writes 5904
    // bytes 4096 further on.
    const ssize_t done = ::pwrite(file_, bytes.data(), bytes.size(), static_cast<off_t>(offset));
    if (done < 0 && errno == EINTR) continue;
    // Counted before the result is looked at, so that windows are filled anew after a failed write
    // too.
    ++writes_;
    if (done <= 0) failWith(path_, L"cannot be written");
    bytes.remove_prefix(static_cast<std::size_t>(done));
    offset += static_cast<std::uint64_t>(done);
  }
}

void RandomFile::cut(std::uint64_t size) {
  const Change change(*this);
  ++writes_;
  if (::ftruncate(file_, static_cast<off_t>(size)) != 0) failWith(path_, L"cannot be cut");
}

// Only starts the writing to the disk and ignores a failure; save() waits for it and throws.
void RandomFile::beginSaving(std::uint64_t offset, std::uint64_t bytes) {
  ::sync_file_range(file_, static_cast<off_t>(offset), static_cast<off_t>(bytes), SYNC_FILE_RANGE_WRITE);
}

void RandomFile::save() {
  if (::fsync(file_) != 0) failWith(path_, L"cannot be saved on the disk");
}

bool FileWindow::has(std::uint64_t offset, std::size_t bytes) const {
  return offset >= start_ && offset + bytes <= start_ + window_.size() && writes_ == file_.writes();
}

// The result points into the window, and is good until the window is filled again.
std::string_view FileWindow::read(std::uint64_t offset, std::size_t bytes) {
  if (!has(offset, bytes)) fill(offset, bytes);
  return std::string_view(window_).substr(offset - start_, bytes);
}

// Who reads on gets a larger window, who jumps or writes between his reads a small one.
void FileWindow::fill(std::uint64_t offset, std::size_t bytes) {
  const std::uint64_t writes = file_.writes();
  // A gap of up to 4096 bytes still counts as reading on. The window then grows from 4096 to
  // 16384, 65536 and at last 262144 bytes; a longer record gets a window of its own length.
  const bool readsOn =
      writes == writes_ && offset >= start_ && offset <= start_ + window_.size() + kSmallWindow;
  window_.resize(
      std::max(bytes, readsOn ? std::clamp(window_.size() * 4, kSmallWindow, kWindow) : kSmallWindow));
  start_ = offset;
  writes_ = writes;
  std::size_t filled = 0;
  while (filled < window_.size()) {
    const ssize_t got = ::pread(file_.file_, window_.data() + filled, window_.size() - filled,
                                static_cast<off_t>(offset + filled));
    if (got < 0 && errno == EINTR) continue;
    if (got < 0) failWith(file_.path(), L"cannot be read");
    if (got == 0) break;
    filled += static_cast<std::size_t>(got);
  }
  // A window may end with the file: with 300 bytes left, a question for 100 succeeds and one for
  // 400 fails.
  window_.resize(filled);
  if (filled < bytes)
    throw Failure{E_FAIL, L"'" + file_.path() + L"' ends too early: it is damaged or incomplete."};
}

}  // namespace qiro::store
