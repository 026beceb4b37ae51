/*
 * Lets a caller keep using the field numbers of a table description it got earlier, though the
 * table's fields may have changed since. Fields are matched by name, type and column, and the
 * present schema is then rearranged into the earlier order.
 */
#include "platform/geodatabase/sqlite/toldfields.h"

#include <algorithm>
#include <numeric>

namespace qiro::store {

// Gives -1 both for a field that is gone and for one whose type or column differs; placesToWrite
// asks by name again to tell these apart.
std::int32_t placeNow(const FieldInfo& told, const TableInfo& now) {
  const std::int32_t place = now.find(told.name);
  if (place < 0) return -1;
  const FieldInfo& field = now.fields[static_cast<std::size_t>(place)];
  return field.type == told.type && field.column == told.column ? place : -1;
}

std::vector<std::int32_t> placesToWrite(const TableInfo& told, std::span<const std::int32_t> fields,
                                        const TableInfo& now) {
  std::vector<std::int32_t> places;
  for (const std::int32_t field : fields) {
    const FieldInfo& its = told.fields[static_cast<std::size_t>(field)];
    const std::int32_t place = placeNow(its, now);
    if (now.find(its.name) < 0)
      throw Failure{E_FAIL, L"The table '" + now.name + L"' has no field '" + its.name + L"' any more."};
    if (place < 0 || now.fields[static_cast<std::size_t>(place)].computed != its.computed)
      throw Failure{E_FAIL, L"Others have made another field of '" + its.name + L"' in '" + now.name +
                                L"'. Open the table again."};
    places.push_back(place);
  }
  return places;
}

std::shared_ptr<const TableSchema> withFieldsOf(const TableInfo& told,
                                                const std::shared_ptr<const TableSchema>& now) {
  if (&told == &now->info) return now;
  std::vector<std::int32_t> all(told.fields.size());
  std::iota(all.begin(), all.end(), 0);
  const std::vector<std::int32_t> places = placesToWrite(told, all, now->info);
  // Equal places do not suffice: with three fields told and a fourth added at the end, places are
  // 0, 1, 2, yet the present schema has one field more.
  if (places == all && all.size() == now->info.fields.size()) return now;

  // The copy still shares its indexes and extent with the present schema.
  const auto own = std::make_shared<TableSchema>(*now);
  const auto take = [&](auto& to, const auto& from) {
    to.clear();
    for (const std::int32_t place : places) to.push_back(from[static_cast<std::size_t>(place)]);
  };
  // The way back, from present to told: with places 0, 2, 3, present field 2 becomes 1, and field
  // 1, which was not told, becomes -1.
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
