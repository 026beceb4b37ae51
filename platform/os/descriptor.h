// Open files by their number in the system; for the files of this folder alone. A handle holds one.
#pragma once

#include <unistd.h>

#include <cstdint>
#include <filesystem>
#include <string>
#include <utility>

#include "platform/os/handle.h"

namespace qiro {

inline HANDLE handleOf(int file) { return reinterpret_cast<HANDLE>(static_cast<std::intptr_t>(file)); }
inline int descriptorOf(HANDLE handle) { return static_cast<int>(reinterpret_cast<std::intptr_t>(handle)); }

// Closed at the end of its scope.
class Opened {
 public:
  explicit Opened(int file) : file_(file) {}
  ~Opened() {
    if (file_ >= 0) ::close(file_);
  }
  Opened(Opened&& other) noexcept : file_(std::exchange(other.file_, -1)) {}
  Opened& operator=(Opened&&) = delete;
  int get() const { return file_; }
  int release() { return std::exchange(file_, -1); }
  explicit operator bool() const { return file_ >= 0; }

 private:
  int file_;
};

// The folder itself, and no link to one. Below 0, with the reason in errno, when it cannot be opened.
int openFolder(const std::filesystem::path& folder);

// Whether a path still leads to an open file: another one may have taken its name.
bool isStillAt(int file, const std::filesystem::path& path);

// All that a plain file holds. False, with the reason in errno, for one that is longer than `most`, and for
// pipes and devices, which may never end.
bool readAll(int file, std::string& bytes, std::size_t most);

}  // namespace qiro
