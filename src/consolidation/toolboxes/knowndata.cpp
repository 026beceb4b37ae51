/*
 * Finds data by its place in two steps: a multimap narrows the search to namesakes, and only these
 * are compared as places, which costs more.
 */
#include "src/consolidation/toolboxes/knowndata.h"

#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/place.h"

namespace qiro::consolidation {
namespace {

// Without the owner of a table, or the ending of a file.
String plainName(const String& path) {
  // "city.sde/OWNER.Mid" gives "Mid". Without a dot ReverseFind answers -1, and the whole name
  // stays.
  const GPCatalogPath place(path);
  const String name = place.GetFile(), database = place.GetDatabase();
  const bool isInDatabase = !database.IsEmpty() && database != path;
  return isInDatabase ? name.Mid(name.ReverseFind(L'.') + 1) : place.GetBaseName();
}

bool isSame(const String& path, const String& other) {
  return path == other || Place::at(path, L"") == Place::at(other, L"");
}

}  // namespace

void KnownData::add(const String& path, const String& noted) {
  byName_.emplace(plainName(path), Data{path, noted});
}

const String* KnownData::find(const String& path) const {
  const auto [first, last] = byName_.equal_range(plainName(path));
  // Of data added twice the first entry answers. The pointer is good as long as this object lives.
  for (auto known = first; known != last; ++known)
    if (isSame(known->second.path, path)) return &known->second.noted;
  return nullptr;
}

}  // namespace qiro::consolidation
