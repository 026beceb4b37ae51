// The name by which somebody has said data, where its value holds the path. It may mean a layer by the time it is used.
#pragma once

#include "platform/gp/gpvalue.h"
#include "platform/gp/valuetext.h"

namespace qiro {

inline bool isPath(const String& words) {
  return words.view().find_first_of(L"/\\") != std::wstring_view::npos;
}
// Empty for a path.
inline String nameIn(const String& words) { return isPath(words) ? String() : words; }

// Empty for what was said by a path, or has the name as its text.
inline String saidNameOf(IGPValue* value) {
  const String words = wordsOf(value);
  return words != textOf(value) ? nameIn(words) : String();
}

inline void keepSaidName(IGPValue* value, const String& name) {
  if (!name.IsEmpty()) keepWords(value, name);
}

}  // namespace qiro
