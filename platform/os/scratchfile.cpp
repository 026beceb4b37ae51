/*
 * Keeps bytes in a nameless temporary file that the first append opens and that vanishes with its
 * descriptor. Appends and replacements share one loop of positioned writes; reading goes through a
 * mapping that is renewed once the size has changed. A move swaps descriptor, size and mapping
 * together, so each file keeps one owner.
 */
#include "platform/os/scratchfile.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>
#include <string>
#include <utility>

#include "platform/com/answer.h"
#include "platform/os/files.h"

namespace qiro {
namespace {

[[noreturn]] void fail(const wchar_t* what) {
  // errno is put by first, as the calls that build the message may change it.
  setLastError(static_cast<std::uint32_t>(errno));
  const HRESULT code = lastErrorCode();
  throw Failure{code, std::wstring(what) + L" in " + temporaryFolder() + L": " + errorText(lastError())};
}

int openNameless() {
  const std::string folder = toUtf8(temporaryFolder());
  const int file = ::open(folder.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0600);
  if (file >= 0 || (errno != EOPNOTSUPP && errno != EISDIR)) return file;
  // File systems that know no files without names.
  std::string name = folder + "/qiroXXXXXX";
  const int named = ::mkostemp(name.data(), O_CLOEXEC);
  if (named >= 0) ::unlink(name.c_str());
  return named;
}

}  // namespace

ScratchFile::~ScratchFile() {
  unmap();
  if (file_ >= 0) ::close(file_);
}

ScratchFile& ScratchFile::operator=(ScratchFile&& other) noexcept {
  std::swap(file_, other.file_);
  std::swap(size_, other.size_);
  std::swap(mapped_, other.mapped_);
  std::swap(mappedSize_, other.mappedSize_);
  return *this;
}

void ScratchFile::append(const void* bytes, std::size_t count) {
  if (count == 0) return;
  if (file_ < 0 && (file_ = openNameless()) < 0) fail(L"A temporary file cannot be made");
  write(size_, bytes, count);
  // Counted only when all is written: after a failure the next append starts at the same place
  // again.
  size_ += count;
}

void ScratchFile::replace(std::uint64_t place, const void* bytes, std::size_t count) {
  // Subtracted, not added, so that nothing overflows: of 10 bytes, place 8 with count 3 is
  // refused, as 3 > 2.
  if (place > size_ || count > size_ - place)
    throw Failure{E_INVALIDARG, L"Only what is in a temporary file can be replaced."};
  write(place, bytes, count);
}

void ScratchFile::write(std::uint64_t place, const void* bytes, std::size_t count) {
  const char* from = static_cast<const char*>(bytes);
  while (count > 0) {
    // A write may take fewer bytes than asked; the rest follows from there.
    const ssize_t written = ::pwrite(file_, from, count, static_cast<off_t>(place));
    if (written < 0 && errno == EINTR) continue;
    if (written < 0) fail(L"A temporary file cannot be written");
    from += written;
    place += static_cast<std::uint64_t>(written);
    count -= static_cast<std::size_t>(written);
  }
}

const std::byte* ScratchFile::map() {
  // An empty file gives null and never reaches mmap, which refuses a length of zero.
  if (mappedSize_ != size_) {
    unmap();
    void* const mapped = ::mmap(nullptr, size_, PROT_READ, MAP_SHARED, file_, 0);
    if (mapped == MAP_FAILED) fail(L"A temporary file cannot be read");
    mapped_ = mapped;
    mappedSize_ = size_;
  }
  return static_cast<const std::byte*>(mapped_);
}

void ScratchFile::unmap() {
  if (mapped_) ::munmap(mapped_, mappedSize_);
  mapped_ = nullptr;
  mappedSize_ = 0;
}

}  // namespace qiro
