// Who may use a file, and the same for the one that comes in its place or lies beside it: whoever could read or write
// the old one can do so with the new one. All other new files are made with 0666 and the umask, and the folder decides
// (setgid, lists of rights).
//
//   if (const auto rights = rightsOf(old)) takeRights(made, *rights);
//
// Root gives a file its owner back, others its group where they may. Where a list of rights (ACL) counts, the old one's
// or that of the folder, who has lost the file by that stands in it by name. Without a list, a group that gets the file
// for another one may do what all others may. A drive may know neither groups nor modes: a refusal is no failure.
#pragma once

#include <sys/types.h>

#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace qiro {

struct FileRights {
  // "group:4711" and "rw-", as a list of rights (ACL) has them.
  using People = std::map<std::string, std::string>;

  uid_t owner = 0;
  gid_t group = 0;
  mode_t mode = 0;        // as in 0664; of folders also that new files get their group
  People people, forNew;  // of folders: the list that new files get there
};

// None where there is no plain file or folder.
std::optional<FileRights> rightsOf(const std::filesystem::path& file);
std::optional<FileRights> rightsOf(int opened);  // of a plain file

void takeRights(int opened, const FileRights& rights);
void takeRights(const std::filesystem::path& file, const FileRights& rights);

// Makes the file for a copy, and answers it open for writing, or -1. It has the original's mode, and its owner may write
// to it. Where it gets another group than the original has, this one may do what all others may, unless the folder gives
// its group to new files: who copies there shares them with it. Where the folder gives them a list, that counts: a narrower
// mode would keep the people in it away. What is closed to everybody but its owner stays so.
int makeFileForCopy(const std::filesystem::path& copy, const FileRights& original);

// For what is written beside a dataset: those of the old file of the name, or else of the dataset's main one. Colleagues
// who may replace the dataset could not do so if they had no rights to a file beside it.
std::optional<FileRights> rightsBeside(const std::filesystem::path& main, const std::filesystem::path& file);
// Writes such a file. Data may come from strangers, so a link there does not say where it goes, and gives way.
bool writeFileBeside(const std::filesystem::path& main, const std::filesystem::path& file,
                     std::string_view bytes);

}  // namespace qiro
