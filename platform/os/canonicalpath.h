// One text for all ways to write a path.
#pragma once

#include <string>
#include <string_view>

namespace qiro {

// Links are followed, "." and ".." resolved; what does not exist stays as it is written.
std::wstring canonicalPath(std::wstring_view path);

}  // namespace qiro
