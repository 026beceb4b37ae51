// Files that are copied and take their places.
#pragma once

#include <filesystem>
#include <string>
#include <system_error>
#include <vector>

namespace qiro {

// The standard library's copy of a file, which calls a disk that gets full on the way an I/O error. Answers the true
// reason when it fails.
std::error_code copyPlainFile(const std::filesystem::path& from, const std::filesystem::path& to);

// Gives a copy the time of its original: who looks for the newest of several finds the same one among the copies.
void keepTime(const std::filesystem::path& from, const std::filesystem::path& to);

// Gives a finished file its place. Where an older one lies there, the new one is on the disk first: whatever stops the
// machine leaves one of them whole.
std::error_code takePlace(const std::filesystem::path& made, const std::filesystem::path& place);

// Returns when all are on the disk, and throws when one cannot be saved.
void requireSaved(const std::vector<std::wstring>& paths);

}  // namespace qiro
