// A file read and written in any place. Reading goes through a window of the file, so that records one
// behind the other cost one system call for many; writes go straight through.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace qiro::store {

class RandomFile {
 public:
  enum class Mode { read, write, create };

  // Throws when the file cannot be opened. `write` falls back on reading a file that is write-protected.
  RandomFile(const std::wstring& path, Mode mode);
  ~RandomFile();
  RandomFile(const RandomFile&) = delete;
  RandomFile& operator=(const RandomFile&) = delete;

  const std::wstring& path() const { return path_; }
  bool canWrite() const { return writable_; }
  std::uint64_t size() const;

  // Good until the next call. Throws when the file ends before.
  std::string_view read(std::uint64_t offset, std::size_t bytes);
  void forget();  // the next read sees what other programs wrote
  void write(std::uint64_t offset, std::string_view bytes);

 private:
  std::wstring path_;
  int file_ = -1;
  bool writable_ = false;
  std::string window_;
  std::uint64_t windowStart_ = 0;
};

}  // namespace qiro::store
