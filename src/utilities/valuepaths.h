// All paths inside a value, changed where they stand: in lists, tables, layers, variables and field maps too.
//
//   changePaths(value, [](const String& path) { return NewPath{L"/elsewhere/" + path}; });
#pragma once

#include <functional>

#include "platform/gp/value.h"
#include "platform/text/string.h"

namespace qiro {

// What becomes of a path, and whether the children of a data element that has it are looked at too.
struct NewPath {
  String path;  // empty: the old one stays
  bool withChildren = true;
};
using PathChange = std::function<NewPath(const String& path)>;

void changePaths(IGPValue* value, const PathChange& change);

// The same with the texts that tools read as they like, and the addresses of services' files and records:
// `changeText` answers the new one, or the same.
using TextChange = std::function<String(const String& text)>;
void changePaths(IGPValue* value, const PathChange& change, const TextChange& changeText);

}  // namespace qiro
