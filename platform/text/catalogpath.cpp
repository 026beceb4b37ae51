/*
 * Splits a path behind its first part that is a database, judged by the spelling alone:
 * "/data/city.gdb/roads" gives "/data/city.gdb" and "roads".
 */
#include "platform/text/catalogpath.h"

namespace qiro {
namespace {
constexpr const wchar_t* kDatabaseEnds[] = {L".gdb", L".geodatabase", L".gpkg", L".mdb", L".pld", L".gds"};

bool isDatabase(const String& part) {
  for (const wchar_t* end : kDatabaseEnds) {
    if (part.EndsWithNoCase(end)) return true;
  }
  return false;
}
}  // namespace

std::size_t GPCatalogPath::databaseEnd() const {
  for (std::size_t from = 0; from < view().size();) {
    const std::size_t end = std::min(view().find_first_of(L"/\\", from), view().size());
    const String part = view().substr(from, end - from);
    // "in_memory" counts only as the very first part; elsewhere it is an ordinary folder name.
    if (isDatabase(part) || (from == 0 && part.CompareNoCase(L"in_memory") == 0)) return end;
    from = end + 1;
  }
  return 0;
}

String GPCatalogPath::GetDatabase() const { return view().substr(0, databaseEnd()); }

String GPCatalogPath::GetInnerPath() const {
  const std::size_t end = databaseEnd();
  // 0 means that no database was found, and the whole path is then the inner one.
  return end == 0 ? view() : end < view().size() ? view().substr(end + 1) : std::wstring_view();
}

}  // namespace qiro
