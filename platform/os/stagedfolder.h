// New files for a folder, all or none: they are written in a hidden folder inside it and moved out at the
// end. What a program has left that was killed before, the next that writes there removes.
//
//   StagedFolder staged(L"/data/towns");
//   … write into staged.path(), and let go of what is open there …
//   staged.moveOut();
#pragma once

#include <filesystem>
#include <string>
#include <system_error>

#include "platform/os/draftfiles.h"

namespace qiro {

class StagedFolder {
 public:
  explicit StagedFolder(const std::wstring& folder);
  StagedFolder(const StagedFolder&) = delete;
  StagedFolder& operator=(const StagedFolder&) = delete;

  // Gives one of its entries a place outside. Never that of something else: file_exists.
  static std::error_code place(const std::filesystem::path& entry, const std::filesystem::path& target);

  const std::wstring& path() const { return path_; }
  // Throws when a name is taken by now; then none is moved.
  void moveOut();
  // The same for a single entry that gets another name outside.
  void moveOutAs(const std::wstring& name);

 private:
  void moveOut(const std::filesystem::path& name);

  std::wstring folder_;
  DraftFiles files_;  // all that was not moved goes with them
  std::wstring path_;
};

}  // namespace qiro
