// Keeps workspaces open for a while. A tool looks its data up many times, by paths and names; without
// somebody who holds its workspaces each look would open their files anew.
//
//   const KeptWorkspaces kept;      // around a tool's run: what this thread opens stays open until the end
#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "platform/com/classid.h"
#include "platform/com/comptr.h"
#include "platform/geodatabase/onestate.h"
#include "platform/geodatabase/slowcaller.h"

namespace qiro {

struct IWorkspace;

class RecentWorkspaces;

class KeptWorkspaces {
 public:
  KeptWorkspaces() : KeptWorkspaces(nullptr) {}
  // What was opened goes on to `recent`, also from scopes within this one.
  explicit KeptWorkspaces(RecentWorkspaces* recent);
  ~KeptWorkspaces();
  KeptWorkspaces(const KeptWorkspaces&) = delete;
  KeptWorkspaces& operator=(const KeptWorkspaces&) = delete;

  static void keep(const ComPtr<IWorkspace>& workspace);  // does nothing where nobody keeps them
  // What this run has opened by just this path, which still leads to it; null for nothing.
  static ComPtr<IWorkspace> find(std::wstring_view path, REFCLSID factory);
  // Lets go of what this thread and all scripts keep, for whoever is about to move or delete a workspace.
  static void release();
  // For whoever ends what has outlived the call that opened it, as a cursor does: what scripts keep rests again.
  static void rest();

 private:
  std::optional<OneState> state_;  // kept for a script's call; its tools go on for long
  const ReadsOn readsOn_;
  KeptWorkspaces* outer_;
  bool isCall_;  // of a script
  RecentWorkspaces* recent_;
  std::vector<ComPtr<IWorkspace>> workspaces_;
};

// The last few geodatabases of a script stay open between its calls, since opening one takes the longer the
// more datasets it has, or the farther away its server is. Nobody notices: no lock stays, all that was
// written is kept, and one that was moved, deleted or replaced meanwhile is let go before the next call.
class RecentWorkspaces {
 public:
  RecentWorkspaces();
  ~RecentWorkspaces();
  RecentWorkspaces(const RecentWorkspaces&) = delete;
  RecentWorkspaces& operator=(const RecentWorkspaces&) = delete;

  void dropMoved();
  void keep(const std::vector<ComPtr<IWorkspace>>& opened);
  static void release();
  static void rest();

 private:
  std::vector<ComPtr<IWorkspace>> workspaces_;  // the last one first
};

}  // namespace qiro
