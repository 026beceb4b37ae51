// Who does other work between the rows of a search, as scripts do, must not keep others from writing meanwhile:
//
//   const SlowCaller slow;            // cursors that the thread opens until its end
//   check(table->Search(…));
#pragma once

#include <utility>

namespace qiro {

class SlowCaller {
 public:
  SlowCaller() : outer_(std::exchange(ofThread(), true)) {}
  ~SlowCaller() { ofThread() = outer_; }
  SlowCaller(const SlowCaller&) = delete;
  SlowCaller& operator=(const SlowCaller&) = delete;
  static bool isHere() { return ofThread(); }

 private:
  static bool& ofThread();
  const bool outer_;
};

}  // namespace qiro
