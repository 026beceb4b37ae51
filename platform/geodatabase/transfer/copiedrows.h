// copyRows: all that the rows of a table hold, for a table that was made like it. All arrive or none, where the
// target's workspace has transactions.
//
//   copyRows(*table, *copy, {.filter = filter});
#pragma once

#include <functional>

#include "platform/com/comptr.h"
#include "platform/geodatabase/workspace.h"

namespace qiro {

// Which rows go, and how.
struct CopiedRows {
  IQueryFilter* filter = nullptr;
  // The source's fields as the target was made from them: fields are paired by their places, for their names
  // may have been corrected, and one without a name stays behind. Null when both tables have the same.
  IFields* fields = nullptr;
  std::function<bool(IRow&)> wanted = nullptr;  // may leave rows out
  bool mayLoseShapes = false;                   // a refused shape stays behind, and not the row
  bool keepRowIds = false;                      // as in CopyOptions
};

// Copies rows with their ids into a table that was made like theirs. Ends with E_ABORT when the running tool
// is cancelled.
void copyRows(ITable& source, ITable& target, const CopiedRows& transfer);

}  // namespace qiro
