// Who may use a file, and the same for the one that comes in its place or lies beside it: whoever could read or write
// the old one can do so with the new one, and nobody else. All other new files are made with 0666 and the umask, and the
// folder decides (setgid, lists of rights).
//
//   if (const auto rights = rightsOf(old)) takeRights(made, *rights);
//
// Root gives a file its owner back. For all others it is theirs from now on: where the old one has a list of rights
// (ACL), its owner and his group stand in that by their names. Without a list, who may not give a file its group leaves it
// to another one, which gets what all others may do. A drive may know neither groups nor modes: a refusal is no failure.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace qiro {

struct FileRights {
  struct Entry {  // as the system keeps them
    std::uint16_t who, letters;
    std::uint32_t id;
    bool operator==(const Entry&) const = default;
  };
  uid_t owner = 0;
  gid_t group = 0;
  mode_t special = 0;         // of folders: that new files get their group
  std::vector<Entry> people;  // three say what the nine letters do, more are a list
  std::string forNew;         // of folders: the list that new files get

  // Of what lies beside a file that its owner has protected.
  void letOwnerWrite();
};

// None where there is no plain file or folder.
std::optional<FileRights> rightsOf(const std::filesystem::path& file);

void takeRights(int opened, const FileRights& rights);
void takeRights(const std::filesystem::path& file, const FileRights& rights);

// For what is written beside a dataset: those of the old file of the name, or else of the dataset's main one. Colleagues
// who may replace the dataset could not do so if they had no rights to a file beside it.
std::optional<FileRights> rightsBeside(const std::filesystem::path& main, const std::filesystem::path& file);
// Writes such a file as `writeFileWhole` does, but for one that is a link out of the folder: that gives way.
bool writeFileBeside(const std::filesystem::path& main, const std::filesystem::path& file,
                     std::string_view bytes);

}  // namespace qiro
