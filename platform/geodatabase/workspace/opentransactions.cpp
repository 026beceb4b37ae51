/*
 * Keeps a stack of open transactions for each thread, the deepest at the back. begin() puts a
 * level on it whose changes are linked to those of the level around it, and end() takes off a
 * level with all that lies in it. One mutex guards the stacks and the edit sessions.
 */
#include "platform/geodatabase/workspace/opentransactions.h"

#include <algorithm>

#include "platform/geodatabase/workspace/changes.h"

namespace qiro {

OpenTransactions::Level OpenTransactions::begin(ThreadNumber thread, int depth, bool isOwned) {
  end(thread, depth, OpenTransaction::End::undone);  // lost since, as in a child process those of its parent
  // The stack holds nothing of this depth or deeper by now, so what is found is the transaction
  // around the new one.
  const Level outer = at(thread, depth);
  auto changes = std::make_shared<Changes>(outer ? outer->changes : nullptr);
  // Locked this late because end() and at() lock the same mutex, which cannot be taken twice.
  const std::lock_guard lock(mutex_);
  return levels_[thread].emplace_back(Level(new OpenTransaction{depth, isOwned, std::move(changes)}));
}

std::vector<OpenTransactions::Level> OpenTransactions::end(ThreadNumber thread, int depth,
                                                           OpenTransaction::End end) {
  const std::lock_guard lock(mutex_);
  std::vector<Level> ended;
  const auto own = levels_.find(thread);
  if (own == levels_.end()) return ended;
  // With depths 1, 2 and 3 open, ending 2 answers 3 and then 2, and leaves 1.
  for (auto& levels = own->second; !levels.empty() && levels.back()->depth >= depth; levels.pop_back())
    ended.push_back(levels.back()), ended.back()->end = end;
  if (own->second.empty()) levels_.erase(own);
  return ended;
}

OpenTransactions::Level OpenTransactions::at(ThreadNumber thread, int depth) {
  const std::lock_guard lock(mutex_);
  const auto own = levels_.find(thread);
  if (own == levels_.end()) return nullptr;
  const auto isOpen = [&](const Level& level) { return level->depth <= depth; };
  const auto found = std::find_if(own->second.rbegin(), own->second.rend(), isOpen);
  return found == own->second.rend() ? nullptr : *found;
}

OpenTransactions::Edits& OpenTransactions::edits(ThreadNumber thread) {
  const std::lock_guard lock(mutex_);
  // The reference is used after the lock is gone: entries of a std::map stay where they are when
  // others are added.
  return edits_[thread];
}

}  // namespace qiro
