// A package whose scripts write beside their data has a file of this name beside its toolboxes, with the names of
// those scripts.
#pragma once

namespace qiro {

inline constexpr wchar_t kWritingScripts[] = L"writes.txt";

}  // namespace qiro
