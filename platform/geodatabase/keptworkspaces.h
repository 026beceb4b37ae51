// Keeps workspaces open for a while. A tool looks its data up many times, by paths and names; without
// somebody who holds its workspaces each look would open their files anew.
//
//   const KeptWorkspaces kept;      // around a tool's run: what this thread opens stays open until the end
#pragma once

#include <vector>

#include "platform/com/comptr.h"

namespace qiro {

struct IWorkspace;

class KeptWorkspaces {
 public:
  KeptWorkspaces();
  ~KeptWorkspaces();
  KeptWorkspaces(const KeptWorkspaces&) = delete;
  KeptWorkspaces& operator=(const KeptWorkspaces&) = delete;

  static void keep(const ComPtr<IWorkspace>& workspace);  // does nothing where nobody keeps them
  // Lets go of what this thread keeps, for whoever is about to move or delete a workspace.
  static void release();

 private:
  KeptWorkspaces* outer_;
  std::vector<ComPtr<IWorkspace>> workspaces_;
};

}  // namespace qiro
