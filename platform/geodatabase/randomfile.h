// A file written in any place, and windows to read it through: records one behind the other cost one
// system call for many. Each reader has its own window, so that threads do not meet; writes go straight
// through, and every window notices them.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "platform/os/asidefiles.h"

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
  bool isAt(const std::wstring& path) const;
  std::int64_t changedAt() const;  // in nanoseconds, whoever changed it
  std::uint64_t writes() const { return writes_; }

  void write(std::uint64_t offset, std::string_view bytes);
  void cut(std::uint64_t size);
  // Has the disk begin with what was written there, so that less is left to wait for when the file is saved.
  void beginSaving(std::uint64_t offset, std::uint64_t bytes);  // any thread may
  void save();                                                  // returns when all is on the disk

 private:
  friend class FileWindow;
  class Change;

  std::wstring path_;
  std::unique_ptr<const AsideFiles::Writing> noted_;  // null for reading
  int file_ = -1;
  bool writable_ = false;
  std::atomic<std::uint64_t> writes_ = 0;
};

class FileWindow {
 public:
  explicit FileWindow(const RandomFile& file) : file_(file) {}

  // Good until the next call. Throws when the file ends before.
  std::string_view read(std::uint64_t offset, std::size_t bytes);
  bool has(std::uint64_t offset, std::size_t bytes) const;  // without a look at the file
  void forget() { window_.clear(); }                        // the next read sees what other programs wrote

 private:
  void fill(std::uint64_t offset, std::size_t bytes);

  const RandomFile& file_;
  std::string window_;
  std::uint64_t start_ = 0;
  std::uint64_t writes_ = 0;  // of the file, when the window was filled
};

}  // namespace qiro::store
