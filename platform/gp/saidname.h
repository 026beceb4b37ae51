// The name by which somebody has said data, where its value holds the path. It may mean a layer by the time it is used.
#pragma once

#include <algorithm>

#include "platform/gp/gpvalue.h"
#include "platform/gp/valuetext.h"

namespace qiro {

// Empty for a path. "./lots" and "lots/" say no folder, and mean what "lots" means.
inline String nameIn(const String& words) {
  constexpr std::wstring_view kSlashes = L"/\\";
  std::wstring_view name = words.view().substr(0, words.view().find_last_not_of(kSlashes) + 1);
  while (name.size() > 1 && name[0] == L'.' && kSlashes.find(name[1]) != kSlashes.npos)
    name.remove_prefix(std::min(name.find_first_not_of(kSlashes, 1), name.size()));
  return name.find_first_of(kSlashes) == name.npos ? String(name) : String();
}
// "Town\Dots": a layer that lies in a group of a map.
inline bool isWithinGroups(const String& words) { return words.Find(L'\\') > 0 && words.Find(L'/') < 0; }
inline bool isPath(const String& words) {
  return !words.IsEmpty() && nameIn(words).IsEmpty() && !isWithinGroups(words);
}

// Empty for what was said by a path, or has the name as its text.
inline String saidNameOf(IGPValue* value) {
  const String words = wordsOf(value);
  return words != textOf(value) ? nameIn(words) : String();
}

inline void keepSaidName(IGPValue* value, const String& name) {
  if (!name.IsEmpty()) keepWords(value, name);
}

}  // namespace qiro
