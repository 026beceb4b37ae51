// New files for a folder, all or none: they are written in a hidden folder inside it and moved out at the
// end. A program that is killed before leaves that one, and no dataset; the next that writes there removes
// it.
//
//   StagedFolder staged(L"/data/towns");
//   … write into staged.path(), and let go of what is open there …
//   staged.moveOut();
#pragma once

#include <filesystem>
#include <string>
#include <system_error>

namespace qiro {

class StagedFolder {
 public:
  explicit StagedFolder(const std::wstring& folder);
  ~StagedFolder();  // with all that was not moved
  StagedFolder(const StagedFolder&) = delete;
  StagedFolder& operator=(const StagedFolder&) = delete;

  // Whether an entry of a folder is one of these: nobody needs what is in it.
  static bool isOne(const std::filesystem::path& entry);

  // Gives one of its entries a place outside. Never that of something else: file_exists.
  static std::error_code place(const std::filesystem::path& entry, const std::filesystem::path& target);

  const std::wstring& path() const { return path_; }
  // Throws when a name is taken by now; then none is moved.
  void moveOut();
  // The same for a single entry that gets another name outside.
  void moveOutAs(const std::wstring& name);

 private:
  void moveOut(const std::filesystem::path& name);

  std::wstring folder_, path_;
  int lock_ = -1;
};

}  // namespace qiro
