// Files that are copied and take their places.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

namespace qiro {

// A new file with the bytes of another one, or none. Its owner may write to it, also where the original is protected. Answers the
// true reason when it fails: the standard library calls a disk that gets full on the way an I/O error.
std::error_code copyPlainFile(const std::filesystem::path& from, const std::filesystem::path& to);

// Gives a copy the time of its original: who looks for the newest of several finds the same one among the copies.
void keepTime(const std::filesystem::path& from, const std::filesystem::path& to);

// A file that takes the place of another one leaves it as if somebody had written into that: where its links lead, and
// for the same people (filerights.h). Who may not write to the old one may not replace it. The new one is on the disk
// first: whatever stops the machine leaves one of them whole.
std::error_code takePlace(const std::filesystem::path& made, const std::filesystem::path& path);
// The same with a copy.
std::error_code putCopy(const std::filesystem::path& from, const std::filesystem::path& path);

// For who writes such a file himself: the place where it goes, or why nobody may write there.
std::filesystem::path placeToWrite(std::filesystem::path path, std::error_code& error);
// Writes a file as a whole (`writeFileWhole`), but a link there gives way. For what lies beside data, which may come from
// strangers.
bool writeFileHere(std::wstring_view path, std::string_view bytes);
// A name there for the new file until it is whole.
std::string nameBeside(const std::filesystem::path& place);
// Where a folder takes no second file, the old one gets the bytes, as soon as there is room for them.
bool takesNoFile(const std::filesystem::path& place);
std::error_code writeInto(const std::filesystem::path& place, std::uintmax_t size,
                          const std::function<bool(int file)>& write);

// Returns when all are on the disk, and throws when one cannot be saved.
void requireSaved(const std::vector<std::wstring>& paths);

}  // namespace qiro
