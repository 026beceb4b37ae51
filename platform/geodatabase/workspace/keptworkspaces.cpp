#include "platform/geodatabase/keptworkspaces.h"

#include <algorithm>
#include <utility>

#include "platform/geodatabase/workspace.h"

namespace qiro {
namespace {
thread_local KeptWorkspaces* innermost = nullptr;
}

KeptWorkspaces::KeptWorkspaces() : outer_(innermost) { innermost = this; }
KeptWorkspaces::~KeptWorkspaces() { innermost = outer_; }

void KeptWorkspaces::keep(const ComPtr<IWorkspace>& workspace) {
  if (!innermost) return;
  auto& kept = innermost->workspaces_;
  if (std::ranges::find(kept, workspace) == kept.end()) kept.push_back(workspace);
}

void KeptWorkspaces::release() {
  for (KeptWorkspaces* each = innermost; each; each = each->outer_) std::exchange(each->workspaces_, {});
}

}  // namespace qiro
