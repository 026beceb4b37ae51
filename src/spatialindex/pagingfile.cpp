/*
 * Moves one position through a temporary file for both reading and writing. seek(), write() and
 * read() keep that position at or below the size, and close() sets both to 0 so that the object
 * can be used again.
 */
#include "src/spatialindex/pagingfile.h"

#include <algorithm>

#include "platform/com/answer.h"
#include "platform/os/files.h"

namespace qiro::Geometry_index {

std::shared_ptr<store::RandomFile> namelessFile() {
  const std::wstring name = GetTempFileNameW(temporaryFolder(), L"btr");
  if (name.empty()) {
    throw Failure{lastErrorCode(), L"A temporary file cannot be made in " + temporaryFolder() + L": " +
                                       errorText(lastError())};
  }
  const auto file = std::make_shared<store::RandomFile>(name, store::RandomFile::Mode::create);
  // The file must be opened before its name is deleted.
  DeleteFileW(name);
  return file;
}

void Paging_file::seek(std::uint64_t position) {
  if (position > size_) throw Failure{E_INVALIDARG, L"The place lies beyond the end of the temporary file."};
  position_ = position;
}

void Paging_file::write(std::string_view bytes) {
  file_->write(position_, bytes);
  position_ += bytes.size();
  size_ = std::max(size_, position_);
}

std::string_view Paging_file::read(std::size_t count) {
  // The position is at most the size, so the subtraction cannot wrap: at 96 of 100 bytes, reading
  // 8 fails.
  if (count > size_ - position_) throw Failure{HRESULT_FROM_WIN32(30), L"The temporary file ends before."};
  const std::string_view bytes = window_.read(position_, count);
  position_ += count;
  return bytes;
}

void Paging_file::close() {
  file_->cut(0);
  position_ = size_ = 0;
}

}  // namespace qiro::Geometry_index
