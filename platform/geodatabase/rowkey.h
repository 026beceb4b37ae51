// A row's id as its store has it: `IRow::get_OID` has room for 32 bits alone.
#pragma once

#include <cstdint>

namespace qiro {

struct IRow;

std::int64_t keyOf(IRow& row);  // throws for rows without ids

}  // namespace qiro
