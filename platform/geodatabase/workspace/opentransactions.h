// The open transactions of a workspace, each in the one around it. Some have an owner (Transaction,
// platform/geodatabase/transaction.h), who alone ends them: whoever only counts, as callers of IWorkspaceTransaction do,
// might have lost his own with an outer one.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "platform/os/workingthread.h"

namespace qiro {

class Changes;

struct OpenTransaction {
  enum class End : std::uint8_t { open, kept, undone };
  const int depth;
  const bool isOwned;
  const std::shared_ptr<Changes> changes;  // what is written there
  std::atomic<End> end = End::open;        // maybe with an outer one
};

class OpenTransactions {
 public:
  using Level = std::shared_ptr<OpenTransaction>;

  Level begin(ThreadNumber thread, int depth, bool isOwned);
  // That of this depth, and what lies in it. The innermost comes first.
  std::vector<Level> end(ThreadNumber thread, int depth, OpenTransaction::End end);
  // The innermost down to this depth; null for none.
  Level at(ThreadNumber thread, int depth);

  // The edit session of a thread is one of its transactions, and an operation one within that.
  struct Edits {
    Level session, operation;  // null as soon as one around them has ended
    bool areKept = false;      // in the session
  };
  Edits& edits(ThreadNumber thread);

 private:
  std::mutex mutex_;  // threads share the workspace
  std::map<ThreadNumber, std::vector<Level>> levels_;
  std::map<ThreadNumber, Edits> edits_;
};

}  // namespace qiro
