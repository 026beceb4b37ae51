// Servers keep microseconds, cells do not: a moment is all of its millisecond. Written so, an index of the column serves:
//
//   STARTED = '2024-07-05 12:00'
//   STARTED >= '2024-07-05 12:00:00.000' AND STARTED < '2024-07-05 12:00:00.001'
#pragma once

#include "platform/geodatabase/condition.h"

namespace qiro::store::postgres {

// False where it compares no column of moments with dates, and stays as it is.
bool fitMoments(Expression& comparison);

}  // namespace qiro::store::postgres
