// The names of the files in a folder. A folder that has not changed since it was read is not read again:
// whoever lists its tables, then its feature classes, reads it once.
#pragma once

#include <memory>
#include <string>
#include <vector>

namespace qiro::store {

using FileNames = std::shared_ptr<const std::vector<std::wstring>>;

// Sorted, without folders. Throws for a folder that cannot be read.
FileNames fileNamesIn(const std::wstring& folder);

}  // namespace qiro::store
