/*
 * Hashes codes so that equal values get equal hashes, and keeps the places right when a code goes.
 */
#include "platform/geodatabase/schema/codelist.h"

#include <functional>

namespace qiro {

// Equal values are numbers, or of one type.
std::size_t CodeList::Hash::operator()(const Variant& value) const {
  if (value.isNumber() || value.vt == VT_DATE) return std::hash<double>()(value.number());
  if (value.isText()) return std::hash<std::wstring_view>()(textOf(value.bstrVal));
  // Values of other types share one hash for each type; comparison tells them apart.
  return value.vt;
}

void CodeList::remove(const Variant& value) {
  const auto found = places_.find(value);
  if (found == places_.end()) return;
  const std::size_t place = found->second;
  places_.erase(found);
  codes_.erase(codes_.begin() + static_cast<std::ptrdiff_t>(place));
  // All behind the gap move up by one: without the second of three, the third goes from place 2 to
  // 1.
  for (std::size_t i = place; i < codes_.size(); ++i) places_.insert_or_assign(codes_[i].value, i);
}

}  // namespace qiro
