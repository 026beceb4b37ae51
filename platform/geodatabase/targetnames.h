// The names that a workspace has left for new datasets, among all that it holds and all that are on their
// way. They are read once; each that is given away is asked for again, since others take some meanwhile.
#pragma once

#include <set>

#include "platform/com/comptr.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/sqlsyntax.h"
#include "platform/geodatabase/workspace.h"
#include "platform/text/string.h"

namespace qiro {

class TargetNames {
 public:
  explicit TargetNames(IWorkspace& workspace);

  bool isTaken(std::wstring_view name) const { return taken_.contains(String(name)); }
  void take(std::wstring_view name) { taken_.insert(String(name)); }
  // The name that a new dataset gets: the wanted one as the workspace accepts it, with a number behind it
  // when another dataset is called so. Nobody else gets it.
  std::wstring takeFree(const std::wstring& wanted);
  // The name as the workspace accepts it.
  std::wstring corrected(const std::wstring& name) const;

 private:
  bool takeIfFree(const std::wstring& name);

  Place workspace_;
  ComPtr<IFieldChecker> rules_;
  std::set<String, LessNoCase> taken_;
};

// A dataset's own name: without database and owner, or without the ending of its file.
std::wstring bareName(std::wstring_view name, qiroWorkspaceType workspace);

}  // namespace qiro
