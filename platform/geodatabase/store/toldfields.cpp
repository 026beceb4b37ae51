/*
 * Matches the fields that somebody was told against the table as it is now. The first
 * placesToWrite asks placeNow for each field and throws at the first one that does not fit; the
 * second hands it the numbers of all fields.
 */
#include "platform/geodatabase/store/toldfields.h"

#include <numeric>

namespace qiro::store {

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
    // placeNow answers -1 for a missing name and for another type alike, so the missing name is
    // sorted out first to get its own message.
    if (now.find(its.name) < 0)
      throw Failure{E_FAIL, L"The table '" + now.name + L"' has no field '" + its.name + L"' any more."};
    if (place < 0 || now.fields[static_cast<std::size_t>(place)].computed != its.computed)
      throw Failure{E_FAIL, L"Others have made another field of '" + its.name + L"' in '" + now.name +
                                L"'. Open the table again."};
    places.push_back(place);
  }
  return places;
}

std::vector<std::int32_t> placesToWrite(const TableInfo& told, const TableInfo& now) {
  std::vector<std::int32_t> all(told.fields.size());
  std::iota(all.begin(), all.end(), 0);
  return placesToWrite(told, all, now);
}

}  // namespace qiro::store
