// A folder that several programs use, and that goes when nobody does any more. Who uses it has a lock on one of its files,
// beside all others; where a drive knows no locks the folder stays.
//
//   if (const auto use = useFolder(copy, "writes.txt")) …     // as long as `use` lives
//   removeUnused(olderCopy, "writes.txt", [&] { return !hasChanged(olderCopy); });
#pragma once

#include <filesystem>
#include <functional>
#include <memory>

namespace qiro {

// Null where the folder is not there, or is just going.
std::shared_ptr<const void> useFolder(const std::filesystem::path& folder, const char* file);
// `mayGo` is asked while nobody can begin to use it. One that cannot be deleted stays.
void removeUnused(const std::filesystem::path& folder, const char* file, const std::function<bool()>& mayGo);

}  // namespace qiro
