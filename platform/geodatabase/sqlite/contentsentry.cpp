/*
 * Writes what was noted since the last settling into the table's entry in gpkg_contents: the time,
 * and the extent widened by grown_.
 */
#include "platform/geodatabase/sqlite/contentsentry.h"

#include "platform/geodatabase/sqlite/geopackageschema.h"

namespace qiro::store {

void ContentsEntry::settle() {
  if (!changed_) return;
  if (!store_.findListed(L"gpkg_contents")) return abandon();  // a database of others
  // SQLite's min of two values is NULL if either is, so each coalesce puts in the other: 5 and 3
  // give 3, 5 and NULL give 5. With ?6 set, an unknown extent stays NULL.
  static const std::string update =
      "UPDATE gpkg_contents SET last_change = strftime('%Y-%m-%dT%H:%M:%fZ','now'), "
      "min_x = iif(?6 AND min_x IS NULL, NULL, min(coalesce(min_x, ?1), coalesce(?1, min_x))), "
      "min_y = iif(?6 AND min_y IS NULL, NULL, min(coalesce(min_y, ?2), coalesce(?2, min_y))), "
      "max_x = iif(?6 AND max_x IS NULL, NULL, max(coalesce(max_x, ?3), coalesce(?3, max_x))), "
      "max_y = iif(?6 AND max_y IS NULL, NULL, max(coalesce(max_y, ?4), coalesce(?4, max_y))) "
      "WHERE table_name = " +
      nameInList("gpkg_contents", "?5");
  Statement contents = store_.database().prepare(update);
  // Parameters left unbound are NULL, which keeps the old extent.
  if (!grown_.IsEmpty())
    contents.bind(1, grown_.XMin).bind(2, grown_.YMin).bind(3, grown_.XMax).bind(4, grown_.YMax);
  contents.bind(6, std::int64_t{isPart_});
  store_.changeState(table_, [&] { contents.bind(5, table_).run(); });
  // Comes last: if the update throws, the change still waits.
  abandon();
}

}  // namespace qiro::store
