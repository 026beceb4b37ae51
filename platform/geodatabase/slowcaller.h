// Who does other work between the rows of a search, as scripts and other programs do, must not keep others from writing
// meanwhile. Where a reader would, it takes its rows along with the first one. A tool reads on at once while it runs
// (KeptWorkspaces), and so do steps like sorting:
//
//   const SlowCaller isQuick(false);        // for rows that the thread asks for until its end
//   rows->NextRow(row.out());
#pragma once

#include <utility>

namespace qiro {

class SlowCaller {
 public:
  // `isSlow`: false for steps within that read on at once, such as sorting.
  explicit SlowCaller(bool isSlow = true) : outer_(std::exchange(ofThread(), isSlow)) {}
  ~SlowCaller() { ofThread() = outer_; }
  SlowCaller(const SlowCaller&) = delete;
  SlowCaller& operator=(const SlowCaller&) = delete;
  static bool isHere() { return ofThread(); }

 private:
  static bool& ofThread();
  const bool outer_;
};

}  // namespace qiro
