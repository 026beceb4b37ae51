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

}  // namespace qiro
