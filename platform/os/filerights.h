// The rights of a file that is made for others to go on with: one that takes the place of an old file, or lies beside a
// database. It gets those of that file, so that whoever could use the one can use the other. All other new files are
// made with 0666 and the umask, and the folder decides (setgid, lists of rights).
//
//   if (const auto rights = rightsOf(old)) takeRights(made, *rights);
//
// Who may not give a file its group leaves it to another one, which gets no more than it had: what all others may do.
// A drive may know neither groups nor modes: a refusal is no failure.
#pragma once

#include <sys/types.h>

#include <filesystem>
#include <optional>
#include <string_view>

namespace qiro {

struct FileRights {
  mode_t mode = 0;  // the nine letters, as in 0664
  gid_t group = 0;
};

// None where there is no plain file.
std::optional<FileRights> rightsOf(const std::filesystem::path& file);

void takeRights(int opened, const FileRights& rights);
void takeRights(const std::filesystem::path& file, const FileRights& rights);

// For what is written beside a dataset: those of the old file of the name, or else of the dataset's main one. Colleagues
// who may replace the dataset could not do so if they had no rights to a file beside it.
std::optional<FileRights> rightsBeside(const std::filesystem::path& main, const std::filesystem::path& file);
// Writes such a file as `writeFileWhole` does.
bool writeFileBeside(const std::filesystem::path& main, const std::filesystem::path& file,
                     std::string_view bytes);

}  // namespace qiro
