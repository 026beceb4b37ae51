// Conditions on columns of text tables that have dates as people write them, which stay texts:
//
//   DAY >= '2026-01-15'    refused: letter by letter 21.01.2026 comes behind it, and 17.01.2026 before it
//   DAY = '2026-01-17'     refused where the others are written as 17.01.2026: no row would be found
//   DAY = '17.01.2026'     the rows of that day
//   ORDER BY DAY           refused like >=; who sorts all rows does so by days (table/tablesort.cpp)
#pragma once

#include <string>

#include "platform/geodatabase/store/comparednumbers.h"

namespace qiro::store {

// `date`: one of the column's. Refuses what would compare letters for days.
void compareDays(const std::wstring& date, const Expression& column, const Expression& other, By by,
                 const ConditionWords& words);
void sortDays(const std::wstring& date, const Expression& column, const ConditionWords& words);

}  // namespace qiro::store
