// A package whose tools write into it has a file of this name beside its toolboxes, with the names of its scripts that do
// and the places of what tools hand to each other.
#pragma once

namespace qiro {

inline constexpr wchar_t kWritingScripts[] = L"writes.txt";

}  // namespace qiro
