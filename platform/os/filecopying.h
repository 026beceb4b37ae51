// Files that are copied and take their places.
#pragma once

#include <sys/types.h>

#include <filesystem>
#include <string>
#include <system_error>
#include <vector>

namespace qiro {

// The standard library's copy of a file, which calls a disk that gets full on the way an I/O error. Answers the true
// reason when it fails.
std::error_code copyPlainFile(const std::filesystem::path& from, const std::filesystem::path& to,
                              mode_t more = 0);
// For who goes on with the copy: it is his, also where the original is protected.
std::error_code copyForOwner(const std::filesystem::path& from, const std::filesystem::path& to);

// Gives a copy the time of its original: who looks for the newest of several finds the same one among the copies.
void keepTime(const std::filesystem::path& from, const std::filesystem::path& to);

// A file that takes the place of another one leaves it as if somebody had written into that: where its links lead, and
// for the same people (filerights.h). Who may not write to the old one may not replace it. The new one is on the disk
// first: whatever stops the machine leaves one of them whole. Where the folder takes no second file, the old one gets its
// bytes.
std::error_code takePlace(const std::filesystem::path& made, const std::filesystem::path& path);
// The same with a copy.
std::error_code putCopy(const std::filesystem::path& from, const std::filesystem::path& path);

// For who writes such a file himself. The place where it goes, or why nobody may write there.
std::filesystem::path placeToWrite(std::filesystem::path path, std::error_code& error);
bool takesNoFile(const std::filesystem::path& place);  // though one lies there
std::string nameBeside(const std::filesystem::path& place);

// Returns when all are on the disk, and throws when one cannot be saved.
void requireSaved(const std::vector<std::wstring>& paths);

}  // namespace qiro
