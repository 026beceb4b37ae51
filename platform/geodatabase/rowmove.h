// The loop that moves rows into a table: tools that copy features and transfers of whole datasets use it
// alike.
//
//   moveRows(*rows, *inserts, {.fill = [&](IRow& row) { return mover.moved(row); }});
//   check(inserts->Flush());
//
// Rows that the output's database passes over are told (platform/com/losses.h), and so are the values that do
// not fit: whoever writes them counts them, and the loop knows the row.
#pragma once

#include <functional>
#include <vector>

#include "platform/geodatabase/table.h"

namespace qiro {

enum class OnRefusal : std::uint8_t { tryAgain, leaveOut };

// All steps may throw, which ends the move.
struct RowMove {
  std::function<IRowBuffer*(IRow& row)> fill;  // the row as the table takes it; null: it stays behind
  // A row that the table refuses, and why; nothing here: it ends the move. Who tries again has changed the
  // buffer.
  std::function<OnRefusal(IRow& row, HRESULT code, bool again)> refused = nullptr;
  std::function<void(std::int32_t from, std::int32_t to)> moved = nullptr;  // tables without ids never tell
  std::function<void()> step = nullptr;  // behind each row; nothing here: the running tool may be cancelled
};

void moveRows(ICursor& rows, ICursor& inserts, const RowMove& move);

// The rows of a table as a list of their ids has them, each read when it is asked for. All come through one
// object.
ComPtr<ICursor> rowsInOrder(ITable& table, std::vector<std::int64_t> ids);

}  // namespace qiro
