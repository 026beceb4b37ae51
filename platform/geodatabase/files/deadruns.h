// What dead runs have begun in a folder with tables is ended. Whoever writes there calls this first.
#pragma once

#include <filesystem>

#include "platform/os/tidying.h"

namespace qiro::store {

// Throws an unfinished::Unreadable where half of something may lie. What cannot come back now waits for the next one,
// as does what processes have open that help a run.
void endDeadRuns(const std::filesystem::path& folder, Tidying tidying);

}  // namespace qiro::store
