// Which file something is, by whatever path or opening: no two that are there have the same number.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <filesystem>
#include <utility>

namespace qiro {

using FileNumber = std::pair<dev_t, ino_t>;

// Zeros where nothing is. Links are followed.
FileNumber numberOfFile(const std::filesystem::path& path);
FileNumber numberOfFile(int opened);

// The same for who does not keep the file open: a new one may get the number of one that is gone, but is younger.
using LastingNumber = std::pair<FileNumber, std::int64_t>;
LastingNumber lastingNumberOfFile(const std::filesystem::path& path);

}  // namespace qiro
