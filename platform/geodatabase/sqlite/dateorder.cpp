/*
 * Orders date texts by the moment they name; the collation hands SQLite's two byte ranges, which
 * need no terminating zero, to the comparison that C++ callers use.
 */
#include "platform/geodatabase/sqlite/dateorder.h"

#include <sqlite3.h>

#include "platform/geodatabase/store/celldate.h"

namespace qiro::store {

int compareDates(std::string_view a, std::string_view b) {
  const auto first = parseMoment(a), second = parseMoment(b);
  if (!first && !second) return a.compare(b);
  if (!first || !second) return first ? -1 : 1;
  // Different texts of one moment are equal, so = under this collation finds them both.
  return *first < *second ? -1 : *first > *second ? 1 : 0;
}

void registerDateOrder(sqlite3* handle) {
  const auto compare = [](void*, int sizeA, const void* a, int sizeB, const void* b) {
    return compareDates({static_cast<const char*>(a), static_cast<std::size_t>(sizeA)},
                        {static_cast<const char*>(b), static_cast<std::size_t>(sizeB)});
  };
  sqlite3_create_collation_v2(handle, "qiro_date", SQLITE_UTF8, nullptr, compare, nullptr);
}

}  // namespace qiro::store
