// Who finds rows gone asks whether they are so by the hands of this process: then it is no news. What is counted here is
// shared with forked workers.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

// Counts the deletions of a table, or of a whole workspace for "", by this process and those that it has forked. Two tables
// may have one count: then less is known of both.
using DeletionCount = std::atomic<std::uint32_t>;
DeletionCount& deletionsIn(const WorkspaceStore& workspace, const std::wstring& table);

// The greatest id that they have deleted from a table, 0 for none: selections may have it still. Two tables may have one
// number here, too: then one of them gives greater ids than it must.
std::atomic<std::int64_t>& lastDeletedIn(const WorkspaceStore& workspace, const std::wstring& table);

// How the same processes have filled a table anew that has no place to say so (GrowingTable::filling).
class CountedFilling {
 public:
  CountedFilling(const WorkspaceStore& workspace, const std::wstring& table);
  void begin() const;
  std::int64_t number() const;  // 0: none of them has

 private:
  std::uint64_t table_;
};

}  // namespace qiro::store
