// What layers need of data beside its rows within the extent, recorded before the first row is copied.
//
// Tables that are joined or related, or that a condition reads, come whole: a partner may lie outside. Ids
// count where rows are selected by them, or where a condition, a join or a relate goes by them.
#pragma once

#include "platform/geodatabase/table.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// A layer with its members, or a standalone table. What does not open needs nothing.
void recordNeeds(PackageRun& run, IUnknown* layer);

// The same for what a layer file shows. Other files need nothing.
void recordNeedsOfFile(PackageRun& run, const String& path);

// The same for a condition over a table. Other texts need nothing.
void recordNeedsOfCondition(PackageRun& run, ITable& table, const String& condition);

// The same for rows that are found by their ids.
void recordNeedOfIds(PackageRun& run, ITable& table);

// Asked where an extent would cut the rows: the first time a message says that it does not.
bool isNeededWhole(PackageRun& run, ITable& table);
bool areIdsNeeded(const PackageRun& run, ITable& table);

}  // namespace qiro::consolidation
