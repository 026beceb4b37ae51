// What tells one state of a file or folder from the next, so that it is not read again while it stays the
// same:
//
//   const auto state = FileState::of(path);                        // before it is read
//   const bool isSettled = state && state->isSettled();
//   if (isSettled && state == known.state) return known.content;
//
// What was read of one that is not settled is good for once.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <filesystem>
#include <optional>

namespace qiro {

struct FileState {
  dev_t device;
  ino_t number;
  // Nanoseconds since 1970. Programs that unpack or copy turn the first one back, and some systems keep the
  // second one as it is.
  std::int64_t modified, changed;

  static std::optional<FileState> of(const std::filesystem::path& path);  // none where nothing is
  // A change within the same tick of the clock that stamps files would leave no trace.
  bool isSettled() const;

  friend bool operator==(const FileState&, const FileState&) = default;
};

}  // namespace qiro
