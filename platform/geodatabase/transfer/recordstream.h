// The fields and rows of a table in a stream, as record sets travel with them. Object ids stay.
#pragma once

#include "platform/com/stream.h"
#include "platform/geodatabase/table.h"

namespace qiro {

// `rows` may come from another table with the same fields.
void saveRecords(IStream& stream, IFields& fields, ICursor& rows);

// Asks for a table when it knows the fields, and fills it.
struct RecordTarget {
  virtual ComPtr<ITable> makeTable(IFields& fields) = 0;

 protected:
  ~RecordTarget() = default;
};
void loadRecords(IStream& stream, RecordTarget& target);

}  // namespace qiro
