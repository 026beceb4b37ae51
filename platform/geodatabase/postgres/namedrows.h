// Numbers for rows that the server tells apart by something else: a text, several columns, all that is in
// them. A row has the same one as long as its table is open.
//
// The names of the rows lie in a scratch file; about 30 bytes a row stay in memory.
#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/os/scratchfile.h"

namespace qiro::store::postgres {

class NamedRows {
 public:
  std::int64_t numberOf(std::string_view name);
  std::optional<std::string> nameOf(std::int64_t number);   // nothing for a number that no row has
  void rename(std::int64_t number, std::string_view name);  // of a row that holds something else by now

 private:
  struct Row {
    std::uint64_t start;  // of its name
    std::uint32_t size, hash;
  };
  // These need the lock that the caller has taken.
  std::string_view name(std::size_t row);
  Row keptName(std::string_view name);
  std::uint32_t& slotOf(std::uint32_t hash, const std::string_view* name);
  void grow();

  std::mutex mutex_;
  ScratchArray<char> names_;
  std::vector<Row> rows_;             // the first has number 1
  std::vector<std::uint32_t> table_;  // rows by the hash of their names, also of earlier ones; 0 for none
  std::size_t taken_ = 0;             // places of it
};

}  // namespace qiro::store::postgres
