// The loop that inserts the rows of one cursor through another: all that copies rows goes through it. A whole
// table is copied into one that was made like it by copyRows (transfer/copiedrows.h), and by the fields that a
// tool's user has mapped by PerformCopyRows (src/copying/copyrows.h).
//
//   insertRows(*rows, *inserts, {.fill = [&](IRow& row) { return filler.filled(row); }});
//   check(inserts->Flush());
//
// Rows that the output's database passes over are told (platform/com/losses.h), and so are the values that do
// not fit: whoever writes them counts them, and the loop knows the row.
#pragma once

#include <functional>

#include "platform/geodatabase/table.h"

namespace qiro {

enum class OnRefusal : std::uint8_t { tryAgain, leaveOut };

// What happens with each row. All may throw, which ends the loop.
struct RowInserts {
  std::function<IRowBuffer*(IRow& row)> fill;  // the row as the table takes it; null: it stays behind
  // A row that the table refuses, and why; nothing here: it ends the loop. Who tries again has changed the
  // buffer.
  std::function<OnRefusal(IRow& row, HRESULT code, bool again)> refused = nullptr;
  // Under which id; tables without ids never tell.
  std::function<void(std::int32_t from, std::int32_t to)> inserted = nullptr;
  std::function<void()> step = nullptr;  // behind each row; nothing here: the running tool may be cancelled
};

void insertRows(ICursor& rows, ICursor& inserts, const RowInserts& steps);

}  // namespace qiro
