// Finds the shapes of a file that meet an area, by an R-tree in memory. It takes about 60 bytes a shape and
// as long to build as a few questions without it.
#pragma once

#include <span>

#include "platform/geodatabase/sqlite/database.h"
#include "platform/geodatabase/store/searchbox.h"

namespace qiro::store {

class RowBoxes {
 public:
  struct Entry {
    std::uint32_t row;
    Box box;
  };
  explicit RowBoxes(std::span<const Entry> entries);

  // In ascending order; a few that only come near may be among them.
  std::vector<std::int64_t> rowsMeeting(const SearchBox& area);

 private:
  Database database_{L"", Database::Mode::memory};
  Statement find_;
};

}  // namespace qiro::store
