/*
 * Tells by the name alone, without opening anything, whether a file is a database or one of those
 * that lie beside a database.
 */
#include "platform/geodatabase/databasefiles.h"

#include <algorithm>

#include "platform/os/utf8.h"
#include "platform/text/string.h"

namespace qiro {

bool isDatabaseFile(std::wstring_view name) {
  constexpr std::wstring_view endings[] = {L".gpkg", L".geodatabase", L".sqlite", L".db"};
  return std::ranges::any_of(endings, [&](std::wstring_view ending) {
    // A name that is nothing but an ending, such as '.gpkg', does not count.
    return name.size() > ending.size() && equalNoCase(name.substr(name.size() - ending.size()), ending);
  });
}

bool isBesideDatabase(std::wstring_view name) {
  return std::ranges::any_of(kBesideDatabase, [&](const char* beside) {
    const std::wstring ending = fromUtf8(beside);
    return name.ends_with(ending) && isDatabaseFile(name.substr(0, name.size() - ending.size()));
  });
}

}  // namespace qiro
