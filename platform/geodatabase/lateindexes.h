// The spatial indexes of many new tables, made together behind them: a geodatabase in a file goes through its
// whole schema with each statement that changes it, and an index takes ten.
//
//   LateIndexes indexes(*workspace);
//   for (…) copyTable(…);
//   indexes.make();
//
// Until then areas are searched for row by row. Work that fails leaves them out, and goes itself.
#pragma once

#include <set>
#include <string>

#include "platform/com/comptr.h"
#include "platform/geodatabase/workspace.h"

namespace qiro {

class LateIndexes {
 public:
  // `late`: false makes those of the next tables at once.
  explicit LateIndexes(IWorkspace& workspace, bool late = true);
  ~LateIndexes();
  LateIndexes(const LateIndexes&) = delete;
  LateIndexes& operator=(const LateIndexes&) = delete;

  static bool areLate(IWorkspace& workspace);
  // For whoever began first; others leave it to him.
  void make();

 private:
  ComPtr<IWorkspace> workspace_;
  bool wereLate_ = false;
  std::set<std::wstring> others_;  // which other programs have left without one
};

}  // namespace qiro
