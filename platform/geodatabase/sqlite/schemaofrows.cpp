/*
 * Gives an appender a schema that holds the fields he was told, in his order, built from the
 * table's present one. When both agree place by place, the shared schema itself comes back and no
 * copy is made.
 */
#include "platform/geodatabase/sqlite/schemaofrows.h"

#include <algorithm>
#include <ranges>

#include "platform/geodatabase/store/toldfields.h"

namespace qiro::store {

std::shared_ptr<const TableSchema> withFieldsOf(const TableInfo& told,
                                                const std::shared_ptr<const TableSchema>& now) {
  if (&told == &now->info) return now;
  const std::vector<std::int32_t> places = placesToWrite(told, now->info);
  if (std::ranges::equal(places, std::views::iota(0, static_cast<std::int32_t>(now->info.fields.size()))))
    return now;

  const auto own = std::make_shared<TableSchema>(*now);
  const auto take = [&](auto& to, const auto& from) {
    to.clear();
    for (const std::int32_t place : places) to.push_back(from[static_cast<std::size_t>(place)]);
  };
  // From a place in the table to one in the copy. With places {2, 0} the shape at 2 moves to 0,
  // while a key at 1 was not told and becomes -1, as one that was absent before stays.
  const auto placeOf = [&](std::int32_t field) {
    const auto found = std::ranges::find(places, field);
    return field < 0 || found == places.end() ? -1 : static_cast<std::int32_t>(found - places.begin());
  };
  take(own->info.fields, now->info.fields);
  take(own->columns, now->columns);
  take(own->defaults, now->defaults);
  own->info.oid = placeOf(now->info.oid);
  own->info.shape = placeOf(now->info.shape);
  return own;
}

}  // namespace qiro::store
