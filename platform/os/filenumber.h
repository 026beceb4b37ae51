// Which file something is, by whatever path or opening: no two that are there have the same number.
#pragma once

#include <sys/types.h>

#include <filesystem>
#include <utility>

namespace qiro {

using FileNumber = std::pair<dev_t, ino_t>;

// Zeros where nothing is. Links are followed.
FileNumber numberOfFile(const std::filesystem::path& path);
FileNumber numberOfFile(int opened);

}  // namespace qiro
