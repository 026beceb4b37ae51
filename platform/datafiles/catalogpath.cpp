/*
 * Splits a catalog path behind the first part that names a database and is not left again by "..".
 * GetDatabase and GetInnerPath both cut where databaseEnd says, so they agree. With 0 the database
 * is empty and the inner path is the whole.
 */
#include "platform/datafiles/catalogpath.h"

#include "platform/datafiles/dataformats.h"

namespace qiro {
namespace {
// "city.gdb/../roads.shp" lies beside the database.
bool leavesIt(std::wstring_view inner) {
  int depth = 0;
  for (std::size_t from = 0, end = 0; from < inner.size() && depth >= 0; from = end + 1) {
    end = std::min(inner.find_first_of(L"/\\", from), inner.size());
    const std::wstring_view part = inner.substr(from, end - from);
    if (part == L"..")
      --depth;
    else if (!part.empty() && part != L".")
      ++depth;
  }
  return depth < 0;
}
}  // namespace

std::size_t GPCatalogPath::databaseEnd() const {
  for (std::size_t from = 0; from < view().size();) {
    const std::size_t end = std::min(view().find_first_of(L"/\\", from), view().size());
    const std::wstring_view part = view().substr(from, end - from);
    const bool isOne = formatOf(part).holdsSeveral || (from == 0 && equalNoCase(part, L"in_memory"));
    // For "/data/city.gdb/roads" this gives 14, just behind "city.gdb"; the separator there goes
    // into neither half.
    if (isOne && !leavesIt(view().substr(end))) return end;
    from = end + 1;
  }
  return 0;
}

String GPCatalogPath::GetDatabase() const { return view().substr(0, databaseEnd()); }

String GPCatalogPath::GetInnerPath() const {
  const std::size_t end = databaseEnd();
  return end == 0 ? view() : end < view().size() ? view().substr(end + 1) : std::wstring_view();
}

}  // namespace qiro
