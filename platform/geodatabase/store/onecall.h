// What one call of a script or one run of a tool asks about tables is asked dozens of times. On a drive of other machines
// each look at the file is several ways to the server. So within a call a look counts for a moment:
//
//   const OneCall call;             // around all that the thread does for it
#pragma once

#include <chrono>

namespace qiro::store {

class OneCall {
 public:
  OneCall();
  ~OneCall();
  OneCall(const OneCall&) = delete;
  OneCall& operator=(const OneCall&) = delete;

  // When somebody has looked.
  class Look {
   public:
    static Look now();
    bool isRecent() const;  // within the same call, and nothing was stored by this program since

   private:
    unsigned call_ = 0, stored_ = 0;  // no call: never recent
    std::chrono::steady_clock::time_point time_;
  };
  static void hasStored();   // for whoever has committed something
  static unsigned number();  // of the thread's call; 0 for none
};

}  // namespace qiro::store
