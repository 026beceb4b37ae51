// Which rows a condition can hold at all, by what it says of their ids: a file is read from the first to the
// last of them.
//
//   idsWithin(parsedCondition(L"FID >= 100 AND FID < 200 AND NAME = 'x'"), L"FID")   // 100 to 200
#pragma once

#include <limits>
#include <string_view>

#include "platform/geodatabase/condition.h"

namespace qiro::store {

// Both ends belong to it. Where the first is greater than the last, no row passes.
struct IdRange {
  double first = -std::numeric_limits<double>::infinity();
  double last = std::numeric_limits<double>::infinity();
};

// May be wider than what the condition says, but leaves out no row that passes it.
IdRange idsWithin(const Expression& condition, std::wstring_view idField);

}  // namespace qiro::store
