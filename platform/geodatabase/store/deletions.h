// Who finds rows gone asks whether they are so by the hands of this process: then it is no news.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

// Counts the deletions of a table, or of a whole workspace for "", by this process and those that it has forked. Two tables
// may have one count: then less is known of both.
using DeletionCount = std::atomic<std::uint32_t>;
DeletionCount& deletionsIn(const WorkspaceStore& workspace, const std::wstring& table);

}  // namespace qiro::store
