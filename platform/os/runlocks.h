// Tells which runs live that work in hidden folders, and who has the turn there:
//
//   if (const RunLock lock = RunLock::ofRun(folder, RunLock::now)) …     // it was a dead run's
//
// Each is two locks. The one on the folder serves disks that know no others. Network drives keep that within each
// machine, and share the other one: on a byte of the file "locks" beside the folder.
// What cannot be locked for another reason than that somebody has it, or that the drive knows no locks on bytes, is
// thrown: nothing may be tidied up there.
#pragma once

#include <sys/types.h>

#include <filesystem>
#include <memory>

#include "platform/os/lockedfile.h"

namespace qiro {

class RunLock {
 public:
  enum Patience { now, waiting };

  RunLock() = default;
  // Nobody's where the folder has gone or, for who does not wait, somebody else has the lock.
  static RunLock ofRun(const std::filesystem::path& folder, Patience patience);
  static RunLock ofTurn(const std::filesystem::path& holder);  // waits
  static bool isTaken(const std::filesystem::path& folder);    // a run's, by whoever has it

  RunLock(RunLock&& other) noexcept { *this = std::move(other); }
  RunLock& operator=(RunLock&& other) noexcept;
  ~RunLock() { release(); }
  void release() noexcept;  // takes the holder along if nobody else is left there

  explicit operator bool() const { return static_cast<bool>(folder_); }

  // The file with the locks. Nobody tidies it up but the last who lets go.
  static bool isFile(const std::filesystem::path& entry);
  static void removeEmpty(const std::filesystem::path& holder) noexcept;

 private:
  static RunLock take(const std::filesystem::path& folder, const std::filesystem::path& holder, off_t byte,
                      Patience patience);
  bool takeByte(Patience patience);

  class File;

  LockedFile folder_;
  std::shared_ptr<File> file_;
  off_t byte_ = 0;
  std::filesystem::path holder_;
};

}  // namespace qiro
