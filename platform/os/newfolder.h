// Folders that are handed to somebody else, who removes them when he is done.
#pragma once

#include <string>

namespace qiro {

// A new one in the folder for temporary files. Other users cannot look into it. Throws a Failure.
std::wstring newTemporaryFolder();

}  // namespace qiro
