// The files of a folder as those find them who only read. What another machine is replacing there, or was when its run
// died, is not decided: its old files count, where they lie aside. Who writes there tidies up before (Tidying::ofAll).
//
//   const SettledFiles files(folder);
//   read(files.folderOf("roads.dbf") / "roads.dbf");
#pragma once

#include <filesystem>
#include <string>

#include "platform/os/asidefiles.h"
#include "platform/os/foldernames.h"

namespace qiro {

class SettledFiles {
 public:
  explicit SettledFiles(std::filesystem::path folder)
      : folder_(std::move(folder)), undecided_(AsideFiles::undecidedElsewhere(folder_)) {}

  bool isAside(const std::string& name) const { return undecided_.contains(name); }
  // That of all old files where there was none of the name.
  const std::filesystem::path& folderOf(const std::string& name) const;
  // The same for a list of what lies in the folder, sorted.
  FileNames among(FileNames names) const;

 private:
  std::filesystem::path folder_;
  AsideFiles::Undecided undecided_;
};

}  // namespace qiro
