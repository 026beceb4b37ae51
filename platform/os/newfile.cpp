/*
 * Writes into a staged folder made for the target's own folder, and `finish` lets the file take
 * the target's place. Failures go through `require`, which words them from errno, so errno must
 * still be that of the failed call.
 */
#include "platform/os/newfile.h"

#include <unistd.h>

#include <cerrno>

#include "platform/com/answer.h"
#include "platform/os/filecopying.h"
#include "platform/os/files.h"

namespace qiro {
namespace {

std::wstring folderOf(const std::wstring& path) {
  const std::size_t slash = path.find_last_of(L"/\\");
  return slash == std::wstring::npos ? L"." : path.substr(0, slash + 1);
}

}  // namespace

NewFile::NewFile(const std::wstring& path)
    : path_(path),
      staged_(folderOf(path)),
      written_(toSystemPath(staged_.path()) / "file"),
      file_(std::fopen(written_.c_str(), "w+b")) {
  require(file_);
}
NewFile::~NewFile() {
  if (file_) std::fclose(file_);
}

void NewFile::require(bool done) const {
  if (done) return;
  setLastError(static_cast<std::uint32_t>(errno));
  throw Failure{lastErrorCode(), L"'" + path_ + L"' cannot be written: " + errorText(lastError())};
}

void NewFile::write(std::string_view piece) {
  require(std::fwrite(piece.data(), 1, piece.size(), file_) == piece.size());
}

std::string NewFile::beginning(std::size_t most) {
  std::string bytes(most, '\0');
  std::rewind(file_);
  bytes.resize(std::fread(bytes.data(), 1, most, file_));
  // A stream must be positioned anew between reading and writing; the next piece goes to the end.
  std::fseek(file_, 0, SEEK_END);
  return bytes;
}

void NewFile::finish() {
  // The data is on the disk before the file takes its place. Errors of buffered writes may show
  // only here.
  require(std::fflush(file_) == 0 && ::fsync(::fileno(file_)) == 0);
  // The exchange keeps the destructor from closing the file again, also when this fails.
  require(std::fclose(std::exchange(file_, nullptr)) == 0);
  const std::error_code error = takePlace(written_, toSystemPath(path_));
  errno = error.value();
  require(!error);
}

}  // namespace qiro
