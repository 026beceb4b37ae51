// Of text fields for which nobody has declared a length.
#pragma once

#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

inline constexpr std::int32_t kAnyLength = 0x7FFFFFFF;

// A text file declares none: the precision says how many letters its longest text has. Files of a fixed width go by that.
// A database forgets it, for texts that are still to come.
inline bool isMeasured(const FieldInfo& field) {
  return field.type == qiroFieldTypeString && field.length == kAnyLength && field.precision > 0;
}

}  // namespace qiro::store
