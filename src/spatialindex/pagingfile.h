// Paging_file: bytes that are written and read anywhere, as many as the disk holds, gone with the object.
//
//   Paging_file file;
//   file.write(bytes);                        // at the position, which moves on
//   file.seek(0);
//   const std::string_view page = file.read(4096);
//
// For data that changes after it was written; what only grows goes into a ScratchArray. The file has no name:
// a killed process leaves nothing. Everything throws a Failure: a full disk, a read beyond the end.
#pragma once

#include <memory>
#include <string_view>

#include "platform/geodatabase/randomfile.h"

namespace qiro::Geometry_index {

// A new file that its name has been taken from.
std::shared_ptr<store::RandomFile> namelessFile();

class Paging_file {
 public:
  std::uint64_t size() const { return size_; }
  void seek(std::uint64_t position);  // up to the end
  void write(std::string_view bytes);
  std::string_view read(std::size_t count);  // good until the next call
  void close();                              // back to an empty file

 private:
  std::shared_ptr<store::RandomFile> file_ = namelessFile();
  store::FileWindow window_{*file_};
  std::uint64_t position_ = 0, size_ = 0;
};

}  // namespace qiro::Geometry_index
