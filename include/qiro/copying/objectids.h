// Rows by their object ids, and ids by what a filter selects. A filter may carry a set of ids of its own:
// its rows are those that pass the condition and belong to the set.
#pragma once

#include <cstdint>

#include "platform/com/unknown.h"

namespace qiro {

struct ICursor;
struct IFeatureClass;
struct IFeatureCursor;
struct IFIDSet;
struct IQueryFilter;
struct ITable;

// The ids of the rows that pass the filter and belong to the set; either may be null. The caller frees
// them with delete[]. Where no row is left the list holds -1 alone.
HRESULT GenerateOIDs(ITable* table, IQueryFilter* filter, IFIDSet* idSet, std::int32_t* count,
                     std::int32_t** ids);
// Makes "ID IN (5,9)" the condition of the filter; a null set stands for the one that it carries.
void AddFIDSet2QF(ITable* table, IQueryFilter* filter, IFIDSet* idSet);

HRESULT GetTableSearchCursor(ITable* table, IQueryFilter* filter, IFIDSet* idSet, VARIANT_BOOL recycling,
                             ICursor** cursor);
HRESULT GetFCSearchCursor(IFeatureClass* featureClass, IQueryFilter* filter, IFIDSet* idSet,
                          VARIANT_BOOL recycling, IFeatureCursor** cursor);
// Sort the ids in place and leave each once.
HRESULT GetTableSearchCursorByID(ITable* table, std::int32_t count, std::int32_t* ids, VARIANT_BOOL recycling,
                                 ICursor** cursor);
// Not fetched directly, features come without their shapes.
HRESULT GetFCSearchCursorByID(IFeatureClass* featureClass, std::int32_t count, std::int32_t* ids,
                              VARIANT_BOOL recycling, VARIANT_BOOL fetchDirectly, IFeatureCursor** cursor);

}  // namespace qiro
