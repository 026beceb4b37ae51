#pragma once

#include <string_view>

namespace qiro {

// "*" stands for any characters, "?" for one. Letter case does not count.
bool matchesWildcard(std::wstring_view text, std::wstring_view pattern);

}  // namespace qiro
