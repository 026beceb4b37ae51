// The ids of rows that a service names, and those whose rows have not come yet.
#pragma once

#include <cstdint>
#include <limits>
#include <string>
#include <unordered_set>
#include <vector>

#include "platform/json/json.h"

namespace qiro {

// In their order. A list of more than `most` is not read to its end. Throws for what is no whole number.
std::vector<std::int64_t> objectIdsIn(IJSONArray& ids,
                                      std::size_t most = std::numeric_limits<std::size_t>::max() - 1);
std::vector<std::int64_t> withoutRepeats(std::vector<std::int64_t> ids);

// A service may send other rows than it was asked for.
//
//   AwaitedRows awaited(ids);
//   … for each row of a reply: if (awaited.take(id)) … it belongs to the answer …
//   if (!awaited.settle()) … none of those that are still missing has come …
class AwaitedRows {
 public:
  explicit AwaitedRows(std::vector<std::int64_t> ids);

  bool isEmpty() const { return ids_.empty(); }
  const std::vector<std::int64_t>& ids() const { return ids_; }
  std::wstring text() const;  // "7,12,40"

  bool take(std::int64_t id);  // whether it is awaited
  bool settle();               // forgets those that have come; false when there were none

 private:
  std::vector<std::int64_t> ids_;  // sorted
  std::unordered_set<std::int64_t> came_;
};

}  // namespace qiro
