// The places that packaged values name without saying where they are: each machine fills in its own.
#pragma once

#include "platform/text/string.h"

namespace qiro::consolidation {

inline constexpr wchar_t kPackageWorkspace[] = L"%packageWorkspace%";
inline constexpr wchar_t kWorkspace[] = L"%workspace%";
inline constexpr wchar_t kScratchWorkspace[] = L"%scratchWorkspace%";
inline constexpr wchar_t kScratchGDB[] = L"%scratchGDB%";
inline constexpr wchar_t kScratchFolder[] = L"%scratchFolder%";

// Whether a path is the place or lies in it: "in_memory_old.gdb" does not lie in "in_memory".
inline bool startsWithPlace(const String& path, std::wstring_view place) {
  const auto end = static_cast<int>(place.size());
  return path.StartsWithNoCase(place) &&
         (path.GetLength() == end || path.GetAt(end) == L'/' || path.GetAt(end) == L'\\');
}

// Data in memory and in the scratch places is made by the tools that use it, and not packed.
inline bool isInMemory(const String& path) { return startsWithPlace(path, L"in_memory"); }
inline bool staysOutside(const String& path) {
  return isInMemory(path) || startsWithPlace(path, kScratchWorkspace) || startsWithPlace(path, kScratchGDB) ||
         startsWithPlace(path, kScratchFolder);
}

}  // namespace qiro::consolidation
