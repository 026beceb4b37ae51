// Numbers as they stand in a text table: 1.10 may be another position than 1.1.
#pragma once

#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

// A reader that knows them.
class WrittenNumbers {
 public:
  // As a text with a point before decimals, good until the next call; none for other values.
  virtual Cell written(std::int32_t field) = 0;

 protected:
  ~WrittenNumbers() = default;
};

inline Cell writtenNumber(RowReader& reader, std::int32_t field) {
  auto* const own = dynamic_cast<WrittenNumbers*>(&reader);
  return own ? own->written(field) : Cell();
}

}  // namespace qiro::store
