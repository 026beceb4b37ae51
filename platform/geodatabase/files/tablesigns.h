// How a text table writes its numbers, told by all of its columns at once:
//
//   A;1.234;9,5    9,5 can be read in one way only, so 1.234 people are 1234, where others are 567
//   A,1.234,9.5    1.234 is less than 2
//   A;1.234        nobody can tell: a text
//   10.30;9,5      a table has one sign before decimals: this is a time, a position, or whatever else
//   1.9, 1.10      in one column: counted, not measured
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "platform/geodatabase/files/texttablecolumn.h"

namespace qiro::store {

// How a column is read: as numbers by this sign, or as texts.
struct ColumnReading {
  std::optional<DecimalSign> decimal = {};
  std::string reason = {};  // of texts that look like numbers or dates
};
std::vector<ColumnReading> readingsOf(std::span<const TextColumn> columns, char separator);

}  // namespace qiro::store
