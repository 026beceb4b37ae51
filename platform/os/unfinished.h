// Reads what processes have noted about files that are on their way, and whether these are there. What cannot
// be read is not empty: who took it for that would delete somebody's old data. So nothing is found only where
// nothing is, and all else is thrown.
#pragma once

#include <sys/stat.h>

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "platform/com/answer.h"

namespace qiro::unfinished {

// Nobody can tell now which data counts, and nothing was changed.
struct Unreadable : Failure {
  Unreadable(const std::filesystem::path& path, int error);
};

std::optional<struct stat> statusOf(const std::filesystem::path& entry);  // a link's own
inline bool isThere(const std::filesystem::path& entry) { return statusOf(entry).has_value(); }
std::vector<std::filesystem::path> entriesOf(const std::filesystem::path& folder);
std::string textOf(const std::filesystem::path& file);

}  // namespace qiro::unfinished
