// Selected rows may be gone. When this process has deleted some of their table, or a worker that it has forked, that is no
// news: who uses the selection gets what is left. When others have, and the table has new rows, these were written anew,
// and he must not take the selection for an empty one.
#pragma once

#include "platform/geodatabase/table/tableobject.h"

namespace qiro {

// What is to be known of a table when rows of it are selected; nothing where its ids tell too little.
std::optional<SortedIds::Moment> momentOf(TableObject& table);
// Whether all of these rows are gone since, by the hands of others, and the table has newer ones.
bool areRenewed(TableObject& table, const SortedIds& selected);
// How many of them are gone so.
std::size_t renewedOf(TableObject& table, const SortedIds& selected);

// GrowingTable::filling and fillingNow, of the table whose rows these are.
std::int64_t fillingOf(TableObject& table);
std::int64_t fillingNowOf(TableObject& table);

// How often rows of it were deleted by this process, or one that it has forked.
std::uint32_t deletionsOf(TableObject& table);
// Deletes rows for a caller of this process.
void removeRows(TableObject& table, std::span<const std::int64_t> ids);
// Some rows may be deleted, in any of the tables.
void noteStatement(store::WorkspaceStore& workspace);

}  // namespace qiro
