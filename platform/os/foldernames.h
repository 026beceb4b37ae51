// The names in a folder. A folder that has not changed since it was read is not read again: whoever lists its
// tables, then its feature classes, or asks for many files that are not there, reads it once.
#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <system_error>
#include <vector>

namespace qiro {

// Of the files alone, sorted.
using FileNames = std::shared_ptr<const std::vector<std::wstring>>;
FileNames fileNamesIn(const std::filesystem::path& folder, std::error_code& error);

// The entry whose name is this one apart from letter case; empty for none.
std::string entryNoCase(const std::filesystem::path& folder, const std::string& name);

}  // namespace qiro
