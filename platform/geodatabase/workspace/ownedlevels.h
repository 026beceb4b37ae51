// The open transactions of a workspace that have an owner (Transaction, platform/geodatabase/transaction.h): he alone
// ends them. Whoever only counts, as callers of IWorkspaceTransaction do, might have lost his own with an outer one.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "platform/os/workingthread.h"

namespace qiro {

struct OwnedLevel {
  enum class End : std::uint8_t { open, kept, undone };
  const int depth;
  std::atomic<End> end = End::open;  // maybe with an outer one
};

class OwnedLevels {
 public:
  std::shared_ptr<OwnedLevel> add(ThreadNumber thread, int depth) {
    const std::lock_guard lock(mutex_);
    return levels_[thread].emplace_back(std::make_shared<OwnedLevel>(depth));
  }
  bool has(ThreadNumber thread, int depth) {
    const std::lock_guard lock(mutex_);
    const auto own = levels_.find(thread);
    return own != levels_.end() && own->second.back()->depth == depth;
  }
  // Those of this depth, and what lies in them.
  void end(ThreadNumber thread, int depth, OwnedLevel::End end) {
    const std::lock_guard lock(mutex_);
    const auto own = levels_.find(thread);
    if (own == levels_.end()) return;
    auto& levels = own->second;
    for (; !levels.empty() && levels.back()->depth >= depth; levels.pop_back()) levels.back()->end = end;
    if (levels.empty()) levels_.erase(own);
  }

 private:
  std::mutex mutex_;  // threads share the workspace
  std::map<ThreadNumber, std::vector<std::shared_ptr<OwnedLevel>>> levels_;
};

}  // namespace qiro
