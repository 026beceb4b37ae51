// The standard library's copy of a file, which calls a disk that gets full on the way an I/O error.
#pragma once

#include <filesystem>
#include <system_error>

namespace qiro {

// The true reason when it fails.
std::error_code copyPlainFile(const std::filesystem::path& from, const std::filesystem::path& to,
                              std::filesystem::copy_options options = std::filesystem::copy_options::none);

}  // namespace qiro
