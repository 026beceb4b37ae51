// Which runs live that work in hidden folders, told by locks on the bytes of one file beside them. Network drives
// share such locks between machines; those on folders stay within one.
//
//   if (const auto lock = RunLock::take(hidden, RunLock::byteOf("12-Xa81bc"), RunLock::now)) …
//
// Disks without locks answer that nobody else is there. The file is anybody's to make, and its last user takes it
// along: whoever has waited for it looks whether it is still the one.
#pragma once

#include <sys/types.h>

#include <filesystem>
#include <optional>
#include <string_view>
#include <utility>

namespace qiro {

class RunLock {
 public:
  enum Patience { now, waiting };
  static constexpr off_t kTurn = 0;
  static off_t byteOf(std::string_view folder);  // by the six letters that make its name unique

  static std::optional<RunLock> take(const std::filesystem::path& hidden, off_t byte, Patience patience);
  static bool isTaken(const std::filesystem::path& hidden, off_t byte);
  // Where nobody is left. The folder goes with it when it is empty.
  static void removeFile(const std::filesystem::path& hidden);
  static bool isFile(const std::filesystem::path& entry);

  RunLock(RunLock&& other) noexcept
      : file_(std::exchange(other.file_, -1)), hidden_(std::move(other.hidden_)) {}
  ~RunLock();  // takes the file along if it was the last
  RunLock& operator=(const RunLock&) = delete;

 private:
  explicit RunLock(int file) : file_(file) {}
  int file_;
  std::filesystem::path hidden_;  // once it is locked
};

}  // namespace qiro
